/*
 * Ends the thread's current session: it sends a last status if the partner waits for one, frees
 * the conversation, ends the exits and the status entry, and then releases the memory. The session
 * record goes last, because the steps before it reach their data through work->pSess. A failing
 * step does not stop the later ones. The result is that of the last failure in ending the
 * conversation or the exits, while endConversation puts back the error that was pending when it
 * began to send.
 */
#include "lib/client/session/session_end.h"

#include <cstring>
#include <utility>

#include "lib/client/conversation/communications_trace_file.h"
#include "lib/client/conversation/conversation.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_record.h"
#include "lib/client/segments/remote_status.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/session/cluster_sender.h"
#include "lib/client/session/session_storage.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// The partner waits for this end only after it has sent something itself.
bool partnerListens(const RSES& session) {
  // takeAnswer sets sessionKindNone when the partner has closed the conversation without an error,
  // so such a partner gets no status.
  return session.ReceivedLast != 0 && session.Kind != sessionKindNone &&
         !hasOption(session.Conversation, convBroken);
}

std::int32_t sendFinalStatus(Work* work) {
  const RSES* session = work->pSess;
  // This is the capacity, not the length that is sent: room for the header, the longest status
  // data and what a send exit may add.
  const auto size = static_cast<std::uint32_t>(tshLength) + longestStatusData + session->ExitSpace;
  char* segment = nullptr;
  if (const auto result = newSessionSegment(work, size, &segment); result != 0) return result;

  // Without a pending error the segment is a bare header that closes. With one, flowError is added
  // and rfpBuildStatusCode appends the code and lengthens the segment.
  const bool failed = work->Error.Code != 0;
  SegmentWriter writer(segment, size);
  writeSegmentHeader(writer, segmentStatus, failed ? flowClose | flowError : flowClose, session->LocalCcsid);
  auto length = static_cast<std::uint32_t>(tshLength);
  if (failed) rfpBuildStatusCode(work, segment, &length);
  auto result = checkConversion(work, segment, length);
  // The exit gets the address of the pointer and may leave another segment there, so sending and
  // freeing both use the pointer as it is afterwards.
  if (result == 0) result = rexCallSendExit(work, size, &length, &segment);
  if (result == 0) result = sendSessionSegment(work, segment, length);
  freeSessionSegment(work, segment);
  return result;
}

// The trace is written out only for a failure but freed in either case. This has to run while the
// definition still exists, as the channel name is taken from there if possible.
void endCommsTrace(Work* work, const ChannelDefinition* definition, const char* channelName) {
  if (work->CommsTrace == nullptr) return;
  const auto code = work->Error.Code;
  if (isFailure(code))
    rmsDumpCommsTrace(work, definition != nullptr ? definition->Cd.ChannelName : channelName, code);
  freeCommsTrace(work);
}

std::int32_t endConversation(Work* work, const char* channelName) {
  RSES* session = work->pSess;
  // What is pending after a disconnect went wrong on another connection of the thread.
  if ((session->Flags & sessionDisconnected) != 0) work->Error = {};
  // A copy, because sending the status may put an error of its own into the work area.
  const RERR cause = work->Error;
  auto result = partnerListens(*session) ? sendFinalStatus(work) : 0;
  // Why the session ends matters more than what goes wrong meanwhile.
  if (cause.Code != 0)
    work->Error = cause;
  else
    rriCommsError(work, &session->Conversation->Memory, 0);
  endCommsTrace(work, session->Definition, channelName);

  // The session loses its pointer before the conversation is freed, so no later step can reach it
  // through the session.
  CONV* conversation = std::exchange(session->Conversation, nullptr);
  // A failure here replaces one from sending the status, but not the error in the work area that
  // was restored above.
  if (const auto freed = cccFreeMem(work, conversation, sessionEndFreeOptions); freed != 0) result = freed;
  return result;
}

// The entry is marked as ended before it is given back, and the session forgets it first. A
// session that failed before it got an entry has nothing to do here.
void endStatusEntry(RSES* session) {
  RSTE* entry = std::exchange(session->StatusEntry, nullptr);
  if (entry == nullptr) return;
  xtr_parms("ChannelStatus(%d) InstanceAttrs(%X)", entry->State, entry->Attributes);
  setChannelState(entry, channelEnded);
  rscFreeStatusEntry(entry);
}

}  // namespace

std::int32_t rmsEndSession(const char* channelName, Work* work) {
  FunctionTrace trace(componentClient, sessionEnd);
  RSES* session = work->pSess;
  // No session is a success. As pSess is cleared at the end, a second call comes out here.
  if (session == nullptr) return 0;

  std::int32_t result = 0;
  if (session->Conversation != nullptr) result = endConversation(work, channelName);
  if (const auto ended = rexTermChannelExits(work, terminateAllExits); ended != 0) result = ended;
  endStatusEntry(session);
  // Reads the name from the session record, so it has to come before freeSession.
  if (session->PartnerChannelName[0] != '\0')
    rmsDefineClusterSender(work, session->PartnerChannelName, channelName);

  xcsFreeMemFn(0, componentClient, 0, session->PartnerIssuerName);
  // A definition that the session does not own is left to its owner. Deleting it has to wait until
  // the conversation, the exits and the status entry are done with.
  if ((session->Flags & sessionOwnsDefinition) != 0) delete session->Definition;
  // The second record that startSharing made, if sharing began on this session.
  if (session->PrimarySession != nullptr) freeSession(session->PrimarySession);
  freeSession(session);
  work->pSess = nullptr;
  return trace.result(result);
}

}  // namespace kx
