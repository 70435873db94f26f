/*
 * Builds messages, hands them to the transmitter queue and, for those that expect an answer, keeps
 * them outstanding. twbcm_cli_send_message is the common path: it writes the message, gives it the
 * next sequence number, queues it if the connection allows, and notes the resulting state. A
 * request that could not be taken is settled at once, so a waiter or a map is never left hanging.
 * On top of this path stand the blocking send, the map update requests and the positions of
 * durable subscriptions, while resendDueRequests queues outstanding requests again. Everything
 * runs under the instance lock.
 */
#include "lib/twb/src/coordination/sending.h"

#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/message_bodies.h"
#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// In milliseconds. A removal or connect started at 100000 with the default of 5000 times out at
// 105000; a message without a node gets 0 unless its type is listed here.
std::int32_t timeLimitOf(const OutgoingMessage& message) {
  switch (message.type) {
    case TWBCM_MSG_CONNECT:
    case TWBCM_MSG_CONNECT_NODE:
    case TWBCM_MSG_REMOVE_MAP:
    case TWBCM_MSG_GET_MAP_UPDATE: return periods.connectTimeoutMilli;
    default: return message.node != nullptr ? message.node->request_timeout_milli : 0;
  }
}

twbCMRequest bookkeepingOf(twbCMClientInstance& client, const OutgoingMessage& message) {
  // topic_id may be a map or a notification slot. It may index the maps only when the type awaits
  // a map.
  const bool ofMap = mapStatusAwaiting(message.type) != MapStatus::free;
  return {
      .node = message.node != nullptr ? message.node->index : -1,
      .topic_id = message.topic_id,
      .map_generation = ofMap ? message.node->maps[static_cast<std::size_t>(message.topic_id)].generation : 0,
      .msg_type = message.type,
      .msg_sqn = client.msg_sqn,
      .timeout = clientMilliseconds() + static_cast<std::uint64_t>(timeLimitOf(message)),
      .waiter = message.waiter,
      .restored = message.restored};
}

// A connect needs nothing, a node's connect needs the instance to be connected, and other messages
// of a node need that node to be connected.
bool mayGoOut(twbCMClientInstance& client, const twbCMRequest& request) {
  if (request.msg_type == TWBCM_MSG_CONNECT) return true;
  if (request.node < 0 || request.msg_type == TWBCM_MSG_CONNECT_NODE) return client.state == State::connected;
  return nodeAt(client, request.node)->state == State::connected;
}

void logQueueFull(twbCMClientInstance& client, const twbCMRequest& request, const LogMessage& message) {
  logToConcerned(client, nodeAt(client, request.node), [&](twbCMNode& node) {
    vyr_log(node.logger, message, request.msg_type, request.msg_sqn, client.id(), node.id());
  });
}

// On false the request still belongs to the caller. It must not be queued already: a second entry
// would outlive the buffer that the first one frees.
bool enqueue(twbCMClientInstance& client, twbCMRequest& request, const LogMessage& whenFull) {
  if (!client.tx_queue.push(&request)) {
    logQueueFull(client, request, whenFull);
    return false;
  }
  request.queued = true;
  client.wake.notify_one();
  return true;
}

// Null for a message that cannot be built.
twbCMRequest* build(twbCMClientInstance& client, const OutgoingMessage& message) {
  // The area is shared by the whole instance, so one message is built at a time; makeRequest
  // copies the bytes out before the next.
  PacketWriter out(client.message_area);
  if (!writeMessage(client, message, out)) {
    logToConcerned(client, message.node, [&](twbCMNode& node) {
      vyr_log(node.logger, says::unknownTypeNotSent, message.type, client.id(), node.id());
    });
    return nullptr;
  }
  if (out.ok()) return makeRequest(client, bookkeepingOf(client, message), out.written());
  logToConcerned(client, message.node, [&](twbCMNode& node) {
    vyr_log(node.logger, says::tooLongNotSent, message.type, client.id(), node.id());
  });
  return nullptr;
}

// Without a connection the message is dropped and this still returns true, as repeating it would
// not help. False means that the queue was full. The number is used up either way.
bool handOverOnce(twbCMClientInstance& client, twbCMRequest& message) {
  ++client.msg_sqn;
  const bool wanted = mayGoOut(client, message);
  const bool ofPositions = message.msg_type == TWBCM_MSG_DS_POSITION_UPDATE;
  if (wanted && enqueue(client, message, ofPositions ? says::queueFullForPositions : says::queueFull))
    return true;
  releaseRequest(client, message);
  return !wanted;
}

bool handOverRequest(twbCMClientInstance& client, twbCMRequest& request) {
  const bool full = std::ssize(client.requests) >= queueLimit;
  if (full) logQueueFull(client, request, says::requestsFull);
  // On the list before it is queued. Should either fail to take it here, the number is not
  // advanced, and the next message uses it.
  if (full || !runPass("twbcm_cli_send_message", [&] { client.requests.push_back(&request); })) {
    releaseRequest(client, request);
    return false;
  }
  ++client.msg_sqn;
  // One that finds the queue full is outstanding all the same, and the resend step takes it.
  if (mayGoOut(client, request)) enqueue(client, request, says::queueFull);
  return true;
}

// Called after a successful hand-over, so a failed send leaves no connecting state and no pending
// slot behind.
void noteSending(twbCMClientInstance& client, const OutgoingMessage& message) {
  if (message.type == TWBCM_MSG_HEARTBEAT) client.last_heartbeat_milli = clientMilliseconds();
  if (message.type == TWBCM_MSG_CONNECT) client.state = State::connecting;
  if (message.type == TWBCM_MSG_CONNECT_NODE) message.node->state = State::connecting;
  if (takesNotificationSlot(message.type))
    message.node->pending_notifications.set(static_cast<std::size_t>(message.topic_id));
}

// Until then the manager may not know whose positions an update brings.
bool awaitsRestore(const twbCMClientInstance& client, const DurableRecord& record) {
  // Compares addresses: `restored` is the very record that twbcm_cli_restore_ds_records passed.
  return std::ranges::any_of(client.requests,
                             [&](const twbCMRequest* request) { return request->restored == &record; });
}

}  // namespace

// Finds the lowest free slot without reserving it; two calls with no send between them return the
// same one. -1 when all are pending.
std::int32_t freeNotificationSlot(const twbCMNode& node) {
  for (std::int32_t slot = 0; slot < slotCount; ++slot)
    if (!node.pending_notifications[static_cast<std::size_t>(slot)]) return slot;
  return -1;
}

bool twbcm_cli_send_message(twbCMClientInstance& client, const OutgoingMessage& message) {
  twbCMRequest* request = nullptr;
  runPass("twbcm_cli_send_message", [&] { request = build(client, message); });
  const bool once = expectsNoAnswer(message.type);
  // Both functions consume the request: on false it has been released, so the failure path below
  // rebuilds its facts from the message.
  if (request != nullptr && (once ? handOverOnce : handOverRequest)(client, *request)) {
    noteSending(client, message);
    return true;
  }
  if (!once) settleRequest(client, bookkeepingOf(client, message), Ending::notHandedOver);
  return false;
}

Ending sendAndWait(OutgoingMessage message, Waiter& waiter) {
  twbCMNode& node = *message.node;
  twbCMClientInstance& client = node.client;
  // The number that the request is about to get, read before the send advances it.
  const SequenceNumber msg_sqn = client.msg_sqn;
  const NodeInUse inUse(node);
  message.waiter = &waiter;
  // The result can be ignored. A failed hand-over sets waiter.ending through settleRequest, and
  // the wait returns at once.
  twbcm_cli_send_message(client, message);

  // It keeps its own time: the caller may be a callback on the TaskTimer.
  const bool inTime = client.changed.wait_until(client.lock, deadlineIn(timeLimitOf(message)), [&] {
    return waiter.ending || node.state != State::connected;
  });
  // The request points into this frame, so it has to end before the return. It is still on the
  // list, as ending it would have set waiter.ending. A wait cut short by a lost connection ends as
  // discarded, one that ran out as timedOut.
  if (!waiter.ending)
    endRequest(client, *twbcm_cli_find_request(client, msg_sqn),
               inTime ? Ending::discarded : Ending::timedOut);
  return *waiter.ending;
}

bool requestMapUpdates(twbCMNode& node, SequenceNumber last) {
  // With update_sqn at 10 and last at 13 it asks for 11, 12 and 13. The number advances after a
  // successful send only, so after false a later call resumes at the first update not yet asked
  // for.
  for (int asked = 0; node.update_sqn.before(last); ++asked, ++node.update_sqn) {
    const OutgoingMessage next{
        .type = TWBCM_MSG_GET_MAP_UPDATE, .node = &node, .update_sqn = node.update_sqn + 1};
    if (asked == mostUpdateRequests || !twbcm_cli_send_message(node.client, next)) return false;
  }
  return true;
}

void resendDueRequests(twbCMClientInstance& client) {
  const std::uint64_t now = clientMilliseconds();
  for (twbCMRequest* request : client.requests) {
    // One that is queued is on its way already, and one past its timeout is not sent again. A
    // request that never got into the queue has resend_time 0 and is due at once.
    if (request->queued || now < request->resend_time || now >= request->timeout ||
        !mayGoOut(client, *request))
      continue;
    logToConcerned(client, nodeAt(client, request->node), [&](twbCMNode& node) {
      vyr_log(node.logger, says::resent, request->msg_type, request->msg_sqn, request->completed,
              request->topic_id, request->num_sends, client.id(), node.id(), now, request->resend_time);
    });
    // If the queue is full the request stays unqueued, and the next pass tries again.
    enqueue(client, *request, says::queueFullForResend);
  }
}

// ---- Positions of durable subscriptions ----

void positionChanged(twbCMClientInstance& client, const DurableRecord& record) {
  client.positions_pending = true;
  // The transmitter is woken once; while positions_wanted is set, further changes need no signal.
  if (client.positions_wanted || !record.isDue(clientMilliseconds())) return;
  client.positions_wanted = true;
  client.wake.notify_one();
}

// Returns whether changed positions remain unsent, so that the caller knows to come back. Without
// onlyDue neither the due time nor an unanswered restore holds an update back.
bool twbcm_cli_queue_positions(twbCMNode& node, bool onlyDue) {
  const std::uint64_t now = clientMilliseconds();
  const bool managerTakesThem = node.state == State::connected && speaks2500(node.client.server_version);
  bool left = false;
  for (auto& [key, record] : node.topics.durables) {
    ReceiverTopicRecord* topic = node.topics.receiverOf(record);
    if (topic == nullptr || !topic->positions.haveChanged()) continue;
    const bool isTime = !onlyDue || (record.isDue(now) && !awaitsRestore(node.client, record));
    const twbCMNotifyRecord subscription{
        .topic_name = topic->topic_name, .object_name = topic->object_name, .qualifier = record.qualifier};
    if (!managerTakesThem || !isTime || !sendPositions(node, subscription, topic->positions.forUpdate())) {
      left = true;
      continue;
    }
    // Noted only when every part was handed over. After a failure midway the whole list counts as
    // changed and is sent again.
    topic->positions.noteUpdate();
    record.noteUpdate(now);
  }
  return left;
}

bool sendPositions(twbCMNode& node, twbCMNotifyRecord subscription, const Positions::List& positions) {
  // `update` points to the local `subscription`, so each part set in the loop is what the next
  // send writes.
  const OutgoingMessage update{
      .type = TWBCM_MSG_DS_POSITION_UPDATE, .node = &node, .topic_id = 0, .record = &subscription};
  // Measured while the subscription carries no positions yet. If 200 fit, 450 positions go out as
  // 200, 200 and 50; an empty list sends nothing and returns true.
  const std::size_t most = positionsThatFit(node.client, update);
  for (std::span left(positions); !left.empty(); left = left.subspan(subscription.positions.size())) {
    subscription.positions = left.first(std::min(most, left.size()));
    if (!twbcm_cli_send_message(node.client, update)) return false;
  }
  return true;
}

void awaitDurableRemovals(twbCMNode& node, std::int32_t limitMilli) {
  twbCMClientInstance& client = node.client;
  const auto isRemoval = [&](const twbCMRequest* request) {
    return request->node == node.index && request->msg_type == TWBCM_MSG_DS_DEL_TOPIC;
  };
  const NodeInUse inUse(node);
  // endRequest takes a removal off the list before it signals, so the condition sees the list
  // without it. When the limit passes this returns all the same, and the removals stay
  // outstanding.
  client.changed.wait_until(client.lock, deadlineIn(limitMilli), [&] {
    return node.state != State::connected || std::ranges::none_of(client.requests, isRemoval);
  });
}

}  // namespace kx::twb::cm
