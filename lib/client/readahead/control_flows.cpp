/*
 * Builds the flows that tell the queue manager how the connection and its consumers stand, and
 * decides when the pending flow may go. The rpqSend functions work out a value, sendControlFlow
 * packs it into a body, and sendFlow passes it through transmit, which adds the header, runs the
 * send exits and either sends or exchanges. What cannot be told yet is remembered in
 * Consumption.Marks: consumePendingFlowDue is set for a later attempt and cleared once the
 * consumers are reported idle or none of them waits.
 */
#include "lib/client/readahead/control_flows.h"

#include <utility>

#include "lib/client/connection/transaction_model.h"
#include "lib/client/consume/consume.h"
#include "lib/client/conversation/conversation.h"
#include "lib/client/flows/flow_segments.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/sharing/shared_connections.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// Bits of the value in a state flow.
constexpr std::uint32_t stateSuspended = 0x1;
constexpr std::uint32_t stateStarted = 0x2;
constexpr std::uint32_t stateStartedWithWait = 0x4;
// Goes out for a consumer, while the two bits above are the connection's; both use stateSuspended.
// A suspended consumer is 0x10 | 0x1 = 0x11, a connection started with wait 0x2 | 0x4 = 0x6.
constexpr std::uint32_t stateRegistered = 0x10;

// A dispatcher sends without a verb. Verbs of the exits are refused all the same.
class CurrentConnectionScope {
 public:
  // The destructor puts the outer connection back on each way out of transmit, the early returns
  // included.
  CurrentConnectionScope(Work* work, RKXC* connection)
      : work_(work), outer_(std::exchange(work->CurrentConnection, connection)) {}
  ~CurrentConnectionScope() { work_->CurrentConnection = outer_; }
  CurrentConnectionScope(const CurrentConnectionScope&) = delete;
  CurrentConnectionScope& operator=(const CurrentConnectionScope&) = delete;

 private:
  Work* work_;
  RKXC* outer_;
};

std::int32_t sendAlone(const VerbCall& call, char* segment, std::uint32_t length) {
  constexpr std::uint32_t noReplyAwaited = 1;  // in place of a request's own identifier
  std::uint32_t transferState = 0;  // the session's own is that of the thread that holds its connection
  const auto code =
      cccSend(call.work, call.session->Conversation, length, segment, noReplyAwaited, &transferState);
  if (code == 0) countSegment(call.session->StatusEntry->Sent, length);
  return recordCommsError(call.work, code);
}

// Whatever the reply says, it comes behind all that the queue manager has sent in answer.
std::int32_t exchange(const VerbCall& call, char* segment, std::uint32_t length) {
  call.connection->Consumption.IdleIndex = noIndex;  // each of these flows takes back that all are idle
  IncomingSegment reply;
  // openSegment runs only after a successful exchange, but giveBackSegment in either case, so a
  // received buffer is not lost on failure.
  auto code = recordCommsError(call.work, ccxExchange(call.work, call.session->Conversation, length, segment,
                                                      &reply.length, &reply.received));
  if (code == 0) code = openSegment(call, &reply);
  giveBackSegment(call, &reply);
  return code;
}

std::int32_t transmit(const VerbCall& call, std::uint8_t flags, std::string_view body) {
  auto length = static_cast<std::uint32_t>(tshLength + body.size());
  // The extra ExitSpace leaves the send exits room to lengthen the segment; runSendExits then
  // updates length, and that is what goes out.
  SegmentBuffer segment(call, length + call.session->ExitSpace);
  if (segment.data == nullptr) return rrxError2(&call.work->Error, channelNoStorage);
  SegmentWriter writer(segment.data, length);
  writeSegmentHeader(writer, call.verb.Type, flags, call.session->LocalCcsid);
  writer.raw(body.data(), body.size());

  const CurrentConnectionScope current(call.work, call.connection);
  if (const auto code = checkConversion(call.work, segment.data, length); code != 0) return code;
  if (const auto code = runSendExits(call, segment, &length); code != 0) return code;
  return (flags & flowAnswerExpected) != 0 ? exchange(call, segment.data, length)
                                           : sendAlone(call, segment.data, length);
}

std::int32_t sendControlFlow(Work* work, RKXC* connection, std::int32_t serverHandle, ControlFlow type,
                             std::uint32_t value, bool awaitsReply) {
  FunctionTrace trace(componentClient, proxyControlFlow);
  constexpr std::int32_t version = 1;
  char body[16];
  SegmentWriter writer(body, sizeof body);
  // Four fields of four bytes fill the 16 bytes exactly; a further field needs a larger body.
  writer.s32(version);
  writer.s32(serverHandle);
  writer.s32(static_cast<std::int32_t>(type));
  writer.u32(value);
  const std::uint8_t flags = awaitsReply ? flowFirst | flowAnswerExpected : flowFirst;
  return trace.result(sendFlow(work, connection, segmentNotify, flags, {body, sizeof body}));
}

}  // namespace

bool canSendFlows(const Work* work, const RKXC* connection) {
  if (work->pSess == nullptr || work->pSess->Conversation == nullptr) return false;
  // The thread that re-establishes the connection carries workReconnecting and may send, though
  // the connection's flags still hold others back.
  return (work->Flags & workReconnecting) != 0 || (connection->Flags & (connBroken | connReconnecting)) == 0;
}

std::int32_t transmitFlow(Work* work, RKXC* connection, SegmentType type, std::uint8_t flags,
                          std::string_view body) {
  VerbRequest request{.Type = type};
  // The call structure needs a place for these two; they are dropped here, and the returned code
  // alone tells the outcome.
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  return transmit({work, connection, work->pSess, request, &compCode, &reason}, flags, body);
}

std::int32_t sendFlow(Work* work, RKXC* connection, SegmentType type, std::uint8_t flags,
                      std::string_view body) {
  const auto code = transmitFlow(work, connection, type, flags, body);
  if (code == 0) return 0;

  rrxReportError(&work->Error);
  // A thread that is itself reconnecting only returns the code, lest it start a reconnection
  // within its own.
  if ((work->Flags & workReconnecting) == 0 && !rrcStartReconnect(work, connection, connBroken))
    rpqRaiseConnEvent(work, connection, KXRC_CONNECTION_BROKEN);
  return code;
}

std::int32_t rpqSendControlFlow(Work* work, RKXC* connection, std::int32_t serverHandle, ControlFlow type,
                                std::uint32_t value, bool awaitsReply) {
  return canSendFlows(work, connection)
             ? sendControlFlow(work, connection, serverHandle, type, value, awaitsReply)
             : 0;
}

void rpqWithdrawLeave(Work* work, RKXC* connection) {
  if (work->pSess->Conversation == nullptr) return;
  // Calls sendControlFlow directly, past canSendFlows, and marks the pending flow as due, since
  // exchange takes back the idle report and it has to be made again.
  connection->Consumption.Marks |= consumePendingFlowDue;
  sendControlFlow(work, connection, wholeConnection, ControlFlow::check, 0, true);
}

std::int32_t rpqSendConnectionState(Work* work, RKXC* connection, bool awaitsReply) {
  const std::uint32_t flags = connection->Flags;
  std::uint32_t state = 0;
  if ((flags & connConsumeStarted) != 0) {
    const bool checks = (connection->Consumption.Marks & consumeCheckOutstanding) != 0;
    // While a check is outstanding the connection is reported as suspended whatever its flags say,
    // and consumeStateDue remembers that the real state is still to be sent.
    if (checks) connection->Consumption.Marks |= consumeStateDue;
    state = stateStarted;
    if ((flags & connStartedWithWait) != 0) state |= stateStartedWithWait;
    if ((flags & connConsumeSuspended) != 0 || checks) state |= stateSuspended;
  }
  return rpqSendControlFlow(work, connection, wholeConnection, ControlFlow::connectionState, state,
                            awaitsReply);
}

std::int32_t rpqSendConsumerState(Work* work, RKXC* connection, ProxyQueue* queue) {
  if (queue->Multicast || !canSendFlows(work, connection)) return 0;
  ShortLock lock(queue->Mutex);
  if (hasStatus(*queue, queueClosing) || queue->hConv != work->pSess->Conversation) return 0;
  std::uint32_t state = 0;
  if (hasConsumer(*queue) && !hasStatus(*queue, queueDeregistrationPending))
    state = hasStatus(*queue, queueSuspended) ? stateRegistered | stateSuspended : stateRegistered;
  // Copied under the lock, which must be free again before the flow goes out.
  const std::int32_t serverHandle = queue->ServerHandle;
  lock.unlock();

  // A suspension takes back that the consumers are idle, and the others are to go on.
  if (state != stateRegistered) connection->Consumption.Marks |= consumePendingFlowDue;
  return rpqSendControlFlow(work, connection, serverHandle, ControlFlow::consumerState, state, false);
}

// An active consumer with a message in hand ends the search with the flow still due: it must be
// tried again after that message. If no active consumer waits for a transactional get, nothing is
// due and the mark is cleared. Multicast queues do not count as waiting.
bool rpqTxnConsumerIdle(RKXC* connection) {
  ConsumptionState& consumption = connection->Consumption;
  const std::uint32_t flags = connection->Flags;
  if (!isDelivering(*connection)) return false;
  if (consumption.CallsInHand != 0 || (consumption.Marks & consumeAwaitsCheck) != 0 ||
      (flags & connUnitOfWorkLost) != 0) {
    consumption.Marks |= consumePendingFlowDue;
    return false;
  }

  bool isAwaited = false;
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& queue : *consumers) {
    const ShortLock lock(queue->Mutex);
    if (!hasActiveConsumer(*queue)) continue;
    if (queue->pQueueTop != nullptr) {
      consumption.Marks |= consumePendingFlowDue;
      return false;
    }
    isAwaited |= hasStatus(*queue, queueTransactionalGet) && !queue->Multicast;
  }
  if (!isAwaited) consumption.Marks &= ~consumePendingFlowDue;
  return isAwaited;
}

bool obtainUnitOfWork(RKXC* connection) {
  constexpr std::uint32_t model = transactionXaModel | transactionModelSettled;
  // Equal only if the XA bit is set and the settled bit is not; in the other cases no check is
  // needed.
  if ((connection->TransactionFlags & model) != transactionXaModel || rcxaCheckTxnModel(connection) == 0)
    return true;
  connection->Consumption.Marks |= consumePendingFlowDue;
  return false;
}

void noteConsumersReportedIdle(RKXC* connection, std::uint32_t index) {
  connection->Consumption.IdleIndex = index;
  connection->Consumption.Marks &= ~consumePendingFlowDue;
}

std::int32_t rpqSendPendingFlow(Work* work, RKXC* connection) {
  if (!canSendFlows(work, connection)) return 0;
  // Read before the queues are searched. Read afterwards, it could cover a message that arrived
  // behind the search, and the consumers would be reported idle in spite of it.
  const std::uint32_t index = work->pSess->GlobalMsgIndex;
  if (!rpqTxnConsumerIdle(connection) || !obtainUnitOfWork(connection)) return 0;
  // Done before the send, because the receive thread may set the mark again while the flow is on
  // its way, and clearing it later would lose that.
  noteConsumersReportedIdle(connection, index);
  return rpqSendControlFlow(work, connection, wholeConnection, ControlFlow::pending, index, false);
}

}  // namespace kx
