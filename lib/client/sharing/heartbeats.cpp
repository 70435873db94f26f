/*
 * Sends and answers heartbeats for a shared socket. One flag bit tells a request from an answer,
 * and its meaning is reversed at one protocol level, so sending and receiving work it out in the
 * same function.
 */
#include "lib/client/sharing/heartbeats.h"

#include "lib/client/records/session_record.h"
#include "lib/client/sharing/control_segments.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/wire/protocol.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// The flag marks the requests, but at one level the answers.
std::uint8_t flagOf(Heartbeat kind, std::uint8_t level) {
  // At the reversed level a request gives true != true and goes without the flag, while an answer
  // carries it; at other levels it is the other way round.
  return (kind == Heartbeat::request) != (level == levelOfReversedHeartbeats) ? flowAnswerExpected : 0;
}

}  // namespace

std::int32_t ccxSendHeartbeat(Work* work, CONV* primary, Heartbeat kind) {
  FunctionTrace trace(componentCommunications, sharingSendHeartbeat);
  const auto level = sharedWord(primary->pSess->ProtocolLevel).load();
  if (kind == Heartbeat::request) setOption(primary, convHeartbeatSent);
  traceWithEcho(work, consoleConversations, "Heartbeat: FAP level is %d (send)", level);
  sharedWord(primary->SSLCF).fetch_and(~(convHeartbeatSeen | convHeartbeatAnswered));
  return trace.result(sendControlSegment(work, primary, segmentHeartbeat, flagOf(kind, level), nullptr, 0));
}

std::int32_t ccxReceiveHeartbeat(Work* work, CONV* primary, std::uint8_t flags) {
  FunctionTrace trace(componentCommunications, sharingReceiveHeartbeat);
  const auto level = sharedWord(primary->pSess->ProtocolLevel).load();
  traceWithEcho(work, consoleConversations, "Heartbeat: FAP level is %d (receive)", level);
  // Anything not marked as a request ends the exchange here; answering an answer would keep both
  // ends sending without end.
  if ((flags & flowAnswerExpected) != flagOf(Heartbeat::request, level)) return 0;
  return trace.result(ccxSendHeartbeat(work, primary, Heartbeat::answer));
}

}  // namespace kx
