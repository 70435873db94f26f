/*
 * Ends requests that await an answer and manages the pool buffers they live in. An outstanding
 * request sits in client.requests, sorted by sequence number, and may sit in the transmitter queue
 * as well, so its flags queued and completed settle which holder frees it. endRequest takes it off
 * the list and hands a copy of its facts to settleRequest, which wakes the waiter and then settles
 * the map, notification slot, connecting state or leadership concerned. Callers hold the instance
 * lock, which may be released while a listener is told.
 */
#include "lib/twb/src/coordination/requests.h"

#include <cstring>

#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/coordination/sending.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// What is left of a request once its buffer is gone.
struct EndedRequest {
  MessageType type;
  std::int32_t slot;
  Ending ending;
  std::int32_t status;

  // What a listener is told.
  std::int32_t reason() const {
    // A status counts for errorStatus alone. Discarded requests are reported as not connected.
    return ending == Ending::errorStatus ? status
           : ending == Ending::timedOut  ? statusTimedOut
                                         : statusNotConnected;
  }
};

// Binary search by distance from the oldest number; it relies on handOverRequest appending in
// rising order. One-way messages use up numbers too, so the list has gaps: with 100, 103 and 107
// in it, 103 has age 3 and is found, while 105 lands on 107, fails the last comparison and yields
// end().
auto placeOf(std::deque<twbCMRequest*>& requests, SequenceNumber msg_sqn) {
  if (requests.empty()) return requests.end();
  const auto age = [first = requests.front()->msg_sqn](SequenceNumber number) {
    return number.value - first.value;
  };
  const auto place = std::ranges::lower_bound(requests, age(msg_sqn), {},
                                              [&](const twbCMRequest* other) { return age(other->msg_sqn); });
  return place != requests.end() && (*place)->msg_sqn == msg_sqn ? place : requests.end();
}

void clearDiscardedMap(twbCMNode& node, std::int32_t slot, const LogMessage& message) {
  const MapRecord& map = node.maps[static_cast<std::size_t>(slot)];
  // Logged before clearMap, which resets the record that `map` refers to; hence the count less
  // one.
  vyr_log(node.logger, message, slot, map.topic_type, map.transport, node.client.id(), node.id(),
          node.client.serverId(), node.numTmapRecs - 1);
  clearMap(node, slot);
}

void settleResolve(twbCMNode& node, MapRecord& map, const EndedRequest& ended) {
  // Kept aside, as clearMap wipes the record before the listener is told.
  void* const userPointer = map.user_pointer;
  switch (ended.ending) {
    case Ending::answered: return;
    case Ending::notHandedOver: return clearMap(node, ended.slot);
    case Ending::discarded: clearDiscardedMap(node, ended.slot, says::resolveDiscarded); break;
    case Ending::errorStatus:
      clearMap(node, ended.slot);
      vyr_log(node.logger, says::mapRefused, ended.slot, node.client.id(), node.id(), node.client.serverId(),
              node.numTmapRecs, ended.status);
      break;
    case Ending::timedOut:  // it may be only the answers that were lost
      // The status has to change before the send. If the removal cannot be handed over,
      // settleRequest runs inside that send and clears the slot, but only when it finds it in
      // removing. If it is handed over, the slot stays taken until the removal ends.
      map.status = MapStatus::removing;
      twbcm_cli_send_message(node.client,
                             {.type = TWBCM_MSG_REMOVE_MAP, .node = &node, .topic_id = ended.slot});
      break;
  }
  tellMapResolved(node, nullptr, ended.reason(), userPointer);
}

// The slot is cleared whatever the ending; a refused or unanswered removal is not repeated.
void settleRemoval(twbCMNode& node, const MapRecord& map, const EndedRequest& ended) {
  if (ended.ending == Ending::discarded) return clearDiscardedMap(node, ended.slot, says::removalDiscarded);
  if (ended.ending == Ending::timedOut)
    vyr_log(node.logger, says::removalTimedOut, ended.slot, map.topic_type, node.client.id(), node.id(),
            node.client.serverId(), node.numTmapRecs - 1);
  clearMap(node, ended.slot);
}

// Store location requests are tested first: they await requested as well, and settleResolve would
// tell the listener about a map that was never asked for. A restore goes back to resolved even
// when it failed, so the map stays usable.
void settleMap(twbCMNode& node, MapStatus awaited, const EndedRequest& ended) {
  MapRecord& map = node.maps[static_cast<std::size_t>(ended.slot)];
  if (isStoreLocationRequest(ended.type))
    clearMap(node, ended.slot);
  else if (awaited == MapStatus::requested)
    settleResolve(node, map, ended);
  else if (awaited == MapStatus::restoring)
    map.status = MapStatus::resolved;
  else
    settleRemoval(node, map, ended);
}

void settleNotification(twbCMNode& node, const EndedRequest& ended) {
  node.pending_notifications.reset(static_cast<std::size_t>(ended.slot));
  if (ended.ending == Ending::errorStatus)
    vyr_log(node.logger, says::notificationRefused, ended.slot, node.client.id(), node.id(),
            node.client.serverId(), ended.type, ended.status);
}

// A leadership request that fails sets the leadership to 0 and tells the listener. A release tells
// nobody, and when it is discarded the leadership keeps its value.
void settleLeadership(twbCMNode& node, const EndedRequest& ended) {
  if (ended.ending == Ending::answered || ended.ending == Ending::notHandedOver) return;
  const bool asked = ended.type == TWBCM_MSG_TIER_LEADERSHIP_REQUEST;
  if (asked || ended.ending != Ending::discarded) node.leadership = 0;
  if (asked) tellLeadership(node, ended.reason());
}

// What is still connecting when its connect has ended is connected anew by the time-out task.
void settleConnect(State& state, Ending ending) {
  if (ending != Ending::answered && state == State::connecting) state = State::disconnected;
}

}  // namespace

twbCMRequest* twbcm_cli_find_request(twbCMClientInstance& client, SequenceNumber msg_sqn) {
  const auto place = placeOf(client.requests, msg_sqn);
  return place != client.requests.end() ? *place : nullptr;
}

MapStatus mapStatusAwaiting(MessageType request) {
  switch (request) {
    case TWBCM_MSG_RESOLVE_TX_MAP:
    case TWBCM_MSG_RESOLVE_RX_MAP:
    case TWBCM_MSG_RX_STORE_LOCATION:
    case TWBCM_MSG_TX_STORE_LOCATION: return MapStatus::requested;
    case TWBCM_MSG_RESTORE_TX_MAP:
    case TWBCM_MSG_RESTORE_RX_MAP: return MapStatus::restoring;
    case TWBCM_MSG_REMOVE_MAP: return MapStatus::removing;
    // Free can stand for "no map" because no request awaits its answer in a free slot.
    default: return MapStatus::free;
  }
}

// The generation catches a slot that was cleared and taken again. If slot 7 was requested under
// generation 12 and now holds generation 13, the status matches once more, yet the late ending
// must not touch the new map.
bool hasLostItsMap(twbCMClientInstance& client, const twbCMRequest& request) {
  const MapStatus awaited = mapStatusAwaiting(request.msg_type);
  if (awaited == MapStatus::free) return false;
  const MapRecord& map = nodeAt(client, request.node)->maps[static_cast<std::size_t>(request.topic_id)];
  return map.status != awaited || map.generation != request.map_generation;
}

void settleRequest(twbCMClientInstance& client, const twbCMRequest& request, Ending ending,
                   std::int32_t status) {
  const EndedRequest ended{request.msg_type, request.topic_id, ending, status};
  twbCMNode* node = nodeAt(client, request.node);
  // The waiter is served before anything that may release the lock: once it is released,
  // sendAndWait can return and the Waiter in its frame is gone.
  if (request.waiter != nullptr) request.waiter->ending = ending;
  // All are woken, since threads with different conditions share this variable and each checks its
  // own.
  client.changed.notify_all();

  if (ended.type == TWBCM_MSG_CONNECT)
    settleConnect(client.state, ending);
  else if (ended.type == TWBCM_MSG_CONNECT_NODE)
    settleConnect(node->state, ending);
  else if (ended.type == TWBCM_MSG_TIER_LEADERSHIP_REQUEST || ended.type == TWBCM_MSG_TIER_LEADERSHIP_RELEASE)
    settleLeadership(*node, ended);
  else if (takesNotificationSlot(ended.type))
    settleNotification(*node, ended);
  else if (const MapStatus awaited = mapStatusAwaiting(ended.type);
           awaited != MapStatus::free && !hasLostItsMap(client, request))
    settleMap(*node, awaited, ended);
}

void endRequest(twbCMClientInstance& client, twbCMRequest& request, Ending ending, std::int32_t status) {
  // The request may be freed below, before it is settled, so settling works on this copy.
  const twbCMRequest facts{.node = request.node,
                           .topic_id = request.topic_id,
                           .map_generation = request.map_generation,
                           .msg_type = request.msg_type,
                           .waiter = request.waiter};
  // Off the list before settling, so that no other thread can find and end it a second time while
  // the lock is released. The request must be on the list.
  client.requests.erase(placeOf(client.requests, request.msg_sqn));
  request.completed = true;
  if (!request.queued) releaseRequest(client, request);
  settleRequest(client, facts, ending, status);
}

void twbcm_cli_flush_requests(twbCMNode& node, const std::function<bool(const twbCMRequest&)>& chosen) {
  twbCMClientInstance& client = node.client;
  // Numbers, not pointers: endRequest changes the list and may release the lock, and another
  // thread may end some of these meanwhile. Each is therefore looked up again, and skipped if it
  // has gone.
  std::vector<SequenceNumber> doomed;
  for (const twbCMRequest* request : client.requests)
    if (request->node == node.index && (!chosen || chosen(*request))) doomed.push_back(request->msg_sqn);
  for (const SequenceNumber msg_sqn : doomed)
    if (twbCMRequest* request = twbcm_cli_find_request(client, msg_sqn))
      endRequest(client, *request, Ending::discarded);
}

void twbcm_cli_flush_tx_queue(twbCMClientInstance& client, const twbCMNode* node) {
  // One turn of the ring, bounded by the size at the start. Messages that stay are pushed to the
  // back again and so keep their order: A1, B1, A2 flushed for node A leaves B1.
  for (std::size_t left = client.tx_queue.size(); left > 0; --left) {
    twbCMRequest* message = client.tx_queue.pop();
    const bool stays =
        node != nullptr && (message->node != node->index || message->msg_type == TWBCM_MSG_DISCONNECT_NODE ||
                            message->msg_type == TWBCM_MSG_DS_POSITION_UPDATE);
    // An outstanding request survives this with queued false, so resendDueRequests can queue it
    // again.
    if (!stays || !client.tx_queue.push(message)) leaveQueue(client, *message);
  }
}

// ---- Buffers ----

twbCMRequest* makeRequest(twbCMClientInstance& client, twbCMRequest&& head, Bytes wire) noexcept {
  // The separate allocation comes before the pool buffer. If the pool is empty, `head` still owns
  // the bytes and frees them.
  if (wire.size() > roomInRequestBuffer) {
    head.large.reset(new (std::nothrow) std::uint8_t[wire.size()]);
    if (!head.large) return nullptr;
  }
  void* buffer = bpool_get(*client.pool);
  if (buffer == nullptr) return nullptr;

  auto* request = new (buffer) twbCMRequest(std::move(head));
  request->wire_length = static_cast<std::uint32_t>(wire.size());
  std::memcpy(request->large ? static_cast<void*>(request->large.get()) : request + 1, wire.data(),
              wire.size());
  return request;
}

Bytes wireOf(const twbCMRequest& request) {
  return {request.large ? request.large.get() : reinterpret_cast<const std::uint8_t*>(&request + 1),
          request.wire_length};
}

void releaseRequest(twbCMClientInstance& client, twbCMRequest& request) noexcept {
  // The destructor frees `large`; the pool knows nothing of it.
  request.~twbCMRequest();
  bpool_put(*client.pool, &request);
}

bool leaveQueue(twbCMClientInstance& client, twbCMRequest& message) noexcept {
  message.queued = false;
  // True means that client.requests still holds the message. A completed or one-way message had
  // the queue as its last holder.
  if (!message.completed && !expectsNoAnswer(message.msg_type)) return true;
  releaseRequest(client, message);
  return false;
}

}  // namespace kx::twb::cm
