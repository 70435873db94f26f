/*
 * Joins the topics' side to the coordination client: it builds a node's parameters, starts the
 * node, and has the manager map a topic while the creating thread waits. The waiting side and the
 * answering side meet in twbCMTopicMap. MapInCreation::resolve sends the map as the request's user
 * pointer and sleeps on its condition variable until endMapRequest, under the map's lock, replaces
 * the waiting status. startNode has to come first, because it fills the client handle that resolve
 * uses. The remaining functions pass a call on to the client or turn a code into text.
 */
#include "lib/twb/src/coordination/binding.h"

#include <ranges>

#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb {
namespace cm {
namespace {

// Logged when the reason says success and yet no entry came with it; the request then counts as
// failed.
constexpr LogMessage answerWithoutEntry{
    11148, Level::warning,
    "The TWB-CM Client topic mapping response does not contain the expected information."};

// Runs with map.lock held by endMapRequest. The handler covers the whole body, so running out of
// memory while the answer is copied becomes a failed request and does not leave as an exception.
MapRequestStatus takeAnswer(twbCMTopicMap& map, const twbCMTmapEntry* entry, std::int32_t reason) try {
  if (reason != statusSuccess)
    return reason == statusTimedOut ? MapRequestStatus::timedOut : MapRequestStatus::failed;
  if (entry == nullptr) {
    vyr_log(map.logger, answerWithoutEntry);
    return MapRequestStatus::failed;
  }
  // Set before the copy below, which may throw. The request then fails, but the manager already
  // has the map, and ~MapInCreation still sees that it must be removed.
  map.registered = true;
  map.answer = *entry;
  return entry->params.dests.empty() ? MapRequestStatus::withoutDestinations
                                     : MapRequestStatus::withDestinations;
} catch (const std::bad_alloc&) {
  logAllocationFailure(map.logger, "on_map_resolved");
  return MapRequestStatus::failed;
}

// Waits at most half a second, so that resolve can look for an overdue request between two waits.
// The predicate also covers an answer that came before the wait began.
bool endsSoon(twbCMTopicMap& map) {
  std::unique_lock hold(map.lock);
  return map.ended.wait_for(hold, std::chrono::milliseconds(500),
                            [&] { return map.status != MapRequestStatus::waiting; });
}

// That is the TaskTimer's work, but the waiting creation may be in an event callback on that very thread.
void endIfOverdue(const twbCMMapHandle& map) {
  const NodeAccess node(map.node);
  if (!node) return;
  // Node, generation and type must match together, so that another map's request, or a removal of
  // this one, is not ended. It returns right after endRequest, which may change the list being
  // walked.
  for (twbCMRequest* request : node->client.requests)
    if (request->node == node->index && request->map_generation == map.generation &&
        mapStatusAwaiting(request->msg_type) == MapStatus::requested &&
        clientMilliseconds() >= request->timeout)
      return endRequest(node->client, *request, Ending::timedOut);
}

}  // namespace

twbCMNodeParameters nodeParametersOf(const twbCMClient& client, NodeType type,
                                     const std::array<std::uint8_t, 8>& identity,
                                     const twbCMParameters& parameters) {
  twbCMNodeParameters node;
  // The last byte goes in first and ends on top, so identity[0] is the lowest byte: {1, 2, 0, 0,
  // 0, 0, 0, 0} gives 0x0201, or 513.
  for (const std::uint8_t byte : identity | std::views::reverse) node.node_id = node.node_id << 8 | byte;
  copyText(node.application_id, textOf(parameters.application_id));
  copyText(node.client_id, textOf(parameters.client_id));
  node.node_type = type;
  node.instance_name = client.context.instance_name;
  node.instance_handle = client.context.instance_handle;
  return node;
}

bool startNode(twbCMClient& client, const twbCMParameters& parameters, const twbCMNodeParameters& node,
               twbCMListener listener, int* error) {
  // The listener is a copy, so the caller's own stays as it was. The client must keep its address
  // from here on, since events find it through this pointer.
  listener.user = &client;
  const twbCMClientConfig config{topicService, &parameters, &node, &listener, client.context.logger};
  return twbCMClientInit(&client.context.handle, &config, error) == VYR_SUCCESS;
}

ManagerAddress::ManagerAddress(const twbCMServerAddress* manager)
    : text(manager != nullptr ? textOf(manager->ip_address) : "Unknown"),
      port(manager != nullptr ? manager->port_number : 0) {}

MapInCreation::~MapInCreation() {
  // After release() map_ is null and the topic has to withdraw the map itself.
  if (map_ != nullptr && map_->registered) cm::twbCMClientRemoveMap(&map_->handle, nullptr);
}

int MapInCreation::resolve(const twbCMClient& client, const twbCMTmapEntry& request, std::int32_t userValue) {
  twbCMTopicMap& map = *map_;
  // Filled in before the request goes out, because endMapRequest may use the logger and the name
  // before the call below returns.
  map.logger = client.context.logger;
  map.instance = client.context.instance_handle;
  map.topicName = request.topic_name;
  if (twbCMClientResolveMap(&client.context.handle, &map.handle, &request, &map, userValue, nullptr) !=
      VYR_SUCCESS)
    return VYR_ERR_TOPIC_MAPPING;

  while (!endsSoon(map)) endIfOverdue(map.handle);
  if (map.status == MapRequestStatus::timedOut) return VYR_ERR_TOPIC_MAPPING_TIMEOUT;
  return map.status == MapRequestStatus::failed ? VYR_ERR_TOPIC_MAPPING : 0;
}

int endMapRequest(twbCMTopicMap& map, const twbCMTmapEntry* entry, std::int32_t reason,
                  const LogMessage& notWaiting) {
  const std::lock_guard hold(map.lock);
  const bool waits = map.status == MapRequestStatus::waiting;
  // An answer that finds the request already ended is logged, and the line below then marks the
  // map as failed.
  if (!waits) vyr_log(map.logger, notWaiting, map.status, MapRequestStatus::waiting, map.topicName);
  map.status = waits ? takeAnswer(map, entry, reason) : MapRequestStatus::failed;
  // Notified with the lock still held: the creation needs that lock to see the new status, so it
  // cannot free the map in the middle of this call.
  map.ended.notify_one();
  return map.status > MapRequestStatus::waiting ? VYR_SUCCESS : VYR_FAILURE;
}

std::string errorText(int code) {
  char text[256];
  vyr_error_text(code, text, sizeof text);
  return text;
}

std::string reasonText(std::int32_t reason) {
  char text[256];
  twbcm_map_error_string(reason, text, sizeof text);
  return text;
}

}  // namespace cm

int setCoordinationStructureParameters(int type, void* structure, int version, int* error) {
  return cm::twbCMClientInitStructure(type, structure, version, error);
}

int stopCoordinationClient(twbCMClient& client, std::int32_t timeoutMilli, int* error) {
  return cm::twbCMClientStop(&client.context.handle, timeoutMilli, error);
}

std::int32_t twbCMClientStatus(const twbCMClient& client) {
  return client.connected;
}

void twbCMClientPrint(const twbCMClient& client, const VyrLogRecord& record) {
  cm::twbCMClientPrint(&client.context.handle, &record, nullptr);
}

int withdrawTopicMap(twbCMTopicMap& map, int* error) {
  return cm::twbCMClientRemoveMap(&map.handle, error);
}

}  // namespace kx::twb
