// Send and receive exits: the segments of every verb pass through them.
#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/exit_answers.h"
#include "lib/client/exits/exit_entries.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/segments/session_segments.h"
#include "lib/wire/segment_writer.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t longerThanSegment = 0x20009195;
constexpr std::int32_t shortestSegment = tshLength;  // for the rest of a header the partner would wait
constexpr std::uint32_t smallestSendRoom = 4000;
static_assert(smallestSendRoom <= smallestSegmentBuffer);

// A segment on its way through the exits of one kind.
struct Chain {
  ExitRun run;
  ExitList& exits;
  ExitData data;
  std::int32_t longest = 0;  // segment that leaves room for the exits that are still to come
  std::int32_t closed = 0;   // an exit wants the channel closed, and the others to run all the same
};

bool sends(const Chain& chain) {
  return chain.run.kind.Id == KXXT_SEND;
}

// ---- What an exit answers ----

std::int32_t reportTooLong(const Chain& chain, const rexEXIT& exit, std::int32_t length) {
  rexResetExitEntries(chain.run.work);
  return reportExitFailure(chain.run, exit, longerThanSegment, length, chain.longest);
}

std::int32_t adopt(Chain& chain, const rexEXIT& exit, const ExitData& returned) {
  const ExitRun& run = chain.run;
  if (const auto result = rexCheckDataLength(run, exit, returned); result != 0) return result;
  if (sends(chain) && returned.length > chain.longest) return reportTooLong(chain, exit, returned.length);
  if (const auto result = rexCheckExitBuffer(run, exit); result != 0) return result;
  if (returned.length < shortestSegment) return reportExitFailure(run, exit, dataTooShort, returned.length);
  chain.data.length = returned.length;
  if (usesExitBuffer(run)) {
    chain.data.buffer = static_cast<char*>(exit.ExitBuffer);
    chain.data.room = exit.ExitBufferLength;
  }
  return 0;
}

void suppress(const Chain& chain, rexEXIT& exit) {
  exit.State = ExitState::silent;
  --chain.exits.Running;
  if (sends(chain)) settleExitSpace(chain.run.work->pSess);
}

std::int32_t takeAnswer(Chain& chain, rexEXIT& exit, const ExitData& returned) {
  const ExitRun& run = chain.run;
  if (const auto result = rexCheckResponseFlags(run, exit); result != 0) return result;
  switch (run.parameters.ExitResponse) {
    case KXXA_SUPPRESS_EXIT: suppress(chain, exit); [[fallthrough]];
    case KXXA_CONTINUE: return adopt(chain, exit, returned);
    case KXXA_CLOSE:
      if (sends(chain)) rrxReportError(&run.work->Error);
      run.work->pSess->Flags |= sessionEndedByExit;
      chain.closed = reportClosedByExit(run, exit);
      return (run.parameters.ExitResponseFlags & KXXF_CONTINUE_CHAIN) != 0 ? 0 : chain.closed;
    default:
      if (sends(chain)) rrxReportError(&run.work->Error);
      return reportBadAnswer(run, exit);
  }
}

// ---- The way through ----

void begin(Chain& chain) {
  ExitRun& run = chain.run;
  RSES& session = *run.work->pSess;
  const std::lock_guard hold(session.Exits->DefinitionMutex);  // under which the choices are renewed
  const auto& compression = session.Compression[(run.work->Flags & workCompressionSlot) != 0 ? 1 : 0];
  run.parameters.HdrCompression = compression.HeaderCode;
  run.parameters.MsgCompression = compression.MessageCode;
  chain.longest = static_cast<std::int32_t>(session.MaxSize - (sends(chain) ? session.ExitSpace : 0));
}

std::int32_t passThrough(Chain& chain) {
  begin(chain);
  KXCXP& parameters = chain.run.parameters;
  std::int32_t number = 0;
  std::int32_t result = 0;
  for (rexEXIT& exit : chain.exits.Exits) {
    ++number;
    if (exit.State != ExitState::running) continue;
    chain.longest += exit.ExitSpace;
    parameters.ExitNumber = number;
    parameters.MaxSegmentLength = chain.longest;
    ExitData returned = chain.data;
    callExit(chain.run, exit, &returned);
    result = takeAnswer(chain, exit, returned);
    if (result != 0 || (parameters.ExitResponseFlags & KXXF_SUPPRESS_CHAIN) != 0) break;
  }
  endRun(chain.run);
  return result != 0 ? result : chain.closed;
}

// ---- Buffers ----

// From an exit's own buffer into one that can be sent.
std::int32_t bringBack(Work* work, const ExitData& data, std::uint32_t room, char** segment) {
  const auto length = static_cast<std::uint32_t>(data.length);
  if (length <= room) {
    std::memmove(*segment, data.buffer, length);
    return 0;
  }
  char* larger = nullptr;
  if (const auto result = newSessionSegment(work, length, &larger); result != 0) return result;
  std::memcpy(larger, data.buffer, length);
  freeSessionSegment(work, std::exchange(*segment, larger));
  return 0;
}

// Other segments may follow in the receive buffer. The exits get one that has room for theirs alone.
std::int32_t moveOut(Work* work, std::uint32_t room, std::uint32_t length, char** received) {
  char* own = nullptr;
  if (const auto result = newSessionSegment(work, room, &own); result != 0) return result;
  std::memcpy(own, *received, length);
  freeSessionSegment(work, std::exchange(*received, own));
  return 0;
}

// ---- The turn of the receive exits, which may last beyond the call ----

void takeReceiveTurn(Work* work) {
  if ((work->Flags & workReceiveExitHeld) != 0) return;
  if (xcsRequestThreadMutexSem(work->pSess->Exits->ReceiveExitMutex, waitWithoutLimit) == rcOk)
    work->Flags |= workReceiveExitHeld;
}

std::int32_t runReceiveExits(Work* work, char** received, std::uint32_t* dataLength, char** data) {
  const RSES* session = work->pSess;
  ExitList& exits = session->Exits->Receive;
  if (exits.Running == 0) return 0;
  const auto room = std::max(session->Conversation->MaxSize, *dataLength);
  if (const auto result = moveOut(work, room, *dataLength, received); result != 0) return result;
  *data = *received;
  Chain chain{{work, receiveKind, KXXR_DATA},
              exits,
              {*data, static_cast<std::int32_t>(room), static_cast<std::int32_t>(*dataLength)}};
  const auto result = passThrough(chain);
  *data = chain.data.buffer;
  *dataLength = static_cast<std::uint32_t>(chain.data.length);
  return result;
}

}  // namespace

std::int32_t rexCallSendExit(Work* work, std::uint32_t bufferLength, std::uint32_t* dataLength,
                             char** segment) {
  const RSES* session = work->pSess;
  if (session->Exits == nullptr || session->Exits->Send.Exits.empty()) return 0;
  FunctionTrace trace(componentClient, exitsSend);
  const MutexHold turn(session->Exits->SendExitMutex);
  if (session->Exits->SendDisabled)
    return trace.result(rrxError2(&work->Error, exitFailed, {.text = {{}, channelNameOf(session)}}));
  const auto room = std::max(bufferLength, smallestSendRoom);
  SegmentWriter(*segment + tshSegmentLength, sizeof *dataLength).u32BigEndian(*dataLength);
  Chain chain{{work, sendKind, KXXR_DATA},
              session->Exits->Send,
              {*segment, static_cast<std::int32_t>(room), static_cast<std::int32_t>(*dataLength)}};
  if (const auto result = passThrough(chain); result != 0) return trace.result(result);
  if (chain.data.buffer != *segment)
    if (const auto result = bringBack(work, chain.data, room, segment); result != 0)
      return trace.result(result);
  *dataLength = static_cast<std::uint32_t>(chain.data.length);
  return 0;
}

std::int32_t rexCallReceiveExit(Work* work, char** received, std::uint32_t* dataLength, char** data) {
  const RSES* session = work->pSess;
  if (session->Exits == nullptr || session->Exits->Receive.Exits.empty()) return 0;
  FunctionTrace trace(componentClient, exitsReceive);
  takeReceiveTurn(work);
  const auto result = runReceiveExits(work, received, dataLength, data);
  // Data in an exit's own buffer is good as long as the exit does not run again.
  if (result != 0 || *data == *received) rexUnlockExits(work);
  return trace.result(result);
}

void rexUnlockExits(Work* work) {
  if ((work->Flags & workReceiveExitHeld) == 0) return;
  work->Flags &= ~workReceiveExitHeld;
  xcsReleaseThreadMutexSem(work->pSess->Exits->ReceiveExitMutex);
}

}  // namespace kx
