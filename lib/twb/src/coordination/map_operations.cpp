// The operations that take and free a node's map slots.
#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/sending.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// A request for a map and one for a store's location are refused alike, in other words.
struct Refusals {
  // ofMap and ofStore fill these fields by position and all five have one type, so a new order
  // here must be followed in both, or a refusal logs the wrong message.
  LogMessage name, type, transport, notConnected, slotsUsed;
};
constexpr Refusals ofMap{says::mapNameNotValid, says::mapTypeNotValid, says::mapTransportNotValid,
                         says::mapNotConnected, says::mapSlotsUsed};
constexpr Refusals ofStore{says::storeNameNotValid, says::storeTypeNotValid, says::storeTransportNotValid,
                           says::storeNotConnected, says::storeSlotsUsed};

// Logs the first rule that the entry breaks and looks at no later one. Both callers give up with
// VYR_ERR_FATAL before a slot is taken, so a refused entry leaves the node's map records as they
// were.
bool isValid(const twbCMNode& node, const twbCMTmapEntry& entry, const Refusals& refusals) {
  // Checked for a transmitter only. A receiver passes with whatever number stands here, and
  // takeSlot records noTransport for it.
  const std::int32_t transport = entry.params.transport;
  // A name of exactly longestSentTopicName characters is refused too, so writeTopicName has
  // nothing to cut from a name that passed here.
  if (entry.topic_name.empty() || entry.topic_name.size() >= longestSentTopicName)
    vyr_log(node.logger, refusals.name, entry.topic_type, node.id(), entry.topic_name.size());
  else if (entry.topic_type != tmapReceiverTopic && !entry.isTransmitter())
    vyr_log(node.logger, refusals.type, entry.topic_name, node.id(), entry.topic_type, tmapReceiverTopic,
            tmapTransmitterTopic);
  else if (entry.isTransmitter() && (transport < VYR_TRANSPORT_MULTICAST || transport > VYR_TRANSPORT_MBU_LB))
    vyr_log(node.logger, refusals.transport, entry.topic_name, entry.topic_type, node.id(), transport,
            VYR_TRANSPORT_MULTICAST, VYR_TRANSPORT_MBU_LB);
  else
    return true;
  return false;
}

// Gives the slot, which is then requested, or -1 with the error.
std::int32_t takeSlot(twbCMNode& node, const twbCMTmapEntry& entry, const Refusals& refusals, int* error) {
  if (node.conn_status != State::connected) {
    vyr_log(node.logger, refusals.notConnected, entry.topic_name, entry.topic_type, node.id());
    return fail(error, TWBCM_ERR_NOT_CONNECTED);
  }
  for (std::int32_t tried = 0; tried < slotCount; ++tried) {
    // The search starts at numTmapRecs, which goes up with each slot taken, and wraps round, so
    // each slot is tried once at most. Were slotCount 4 and numTmapRecs 6, the order would be 2,
    // 3, 0, 1.
    const std::int32_t slot = (node.numTmapRecs + tried) % slotCount;
    MapRecord& map = node.maps[static_cast<std::size_t>(slot)];
    if (map.status != MapStatus::free) continue;
    // The whole record is replaced, so fields not named here keep nothing of the slot's last map.
    // The new generation makes handles to that earlier map stale, because removableMap compares it
    // with the handle's own.
    map = {.status = MapStatus::requested,
           .generation = ++node.last_map_generation,
           .topic_type = entry.topic_type,
           .transport = entry.isTransmitter() ? entry.params.transport : noTransport,
           .entry = std::make_unique<twbCMTmapEntry>(keptPartOf(entry))};
    ++node.numTmapRecs;
    return slot;
  }
  vyr_log(node.logger, refusals.slotsUsed, entry.topic_name, entry.topic_type, node.id(), slotCount);
  return fail(error, VYR_ERR_FATAL);
}

void logResolving(const twbCMNode& node, const twbCMTmapEntry& entry, std::int32_t slot) {
  const twbCMTmapParams& params = entry.params;
  vyr_log(node.logger, says::resolvingMap, entry.topic_name, slot, entry.topic_type, params.reliability,
          params.brisk_lane_mode, params.enable_msg_properties, entry.protocol, params.transport,
          params.feedback_mode, params.mbu_ipver, params.filter_by_stream_mode, node.id(), node.client.id());
}

// Null, and logged, when the handle's map is no longer there to be removed.
MapRecord* removableMap(twbCMNode& node, const twbCMMapHandle& handle) {
  // Keeps a negative or too large slot from being used as an index below.
  if (handle.slot < 0 || handle.slot >= slotCount) {
    vyr_log(node.logger, says::mapHandleNotValid, node.client.id(), node.id(), handle.slot);
    return nullptr;
  }
  MapRecord& map = node.maps[static_cast<std::size_t>(handle.slot)];
  // The slot may hold another map by now: a handle with slot 3 and generation 7 is refused once
  // slot 3 is at generation 8. A map already being removed is refused as well, so a second removal
  // request is not sent.
  if (map.generation == handle.generation && map.status != MapStatus::free &&
      map.status != MapStatus::removing)
    return &map;
  // The type and transport logged are what the slot holds now, which after a reuse belong to a
  // different map than the handle's.
  vyr_log(node.logger, says::mapNotResolved, node.client.id(), node.id(), handle.slot, map.topic_type,
          map.transport);
  return nullptr;
}

const char* textOfReason(std::int32_t reason) {
  switch (reason) {
    case statusNotConnected: return "Client is not connected to an TWB-CM server";
    case 2: return "The topic mapping service rejected the topic mapping request ";
    case 3: return "The topic mapping service could not find a match for the topic mapping request ";
    case 4:
      return "The topic mapping service could not find a match for the topic mapping request due to server "
             "side "
             "topic mapping user error ";
    case statusUnknownNode:
    case 7:
    case 8:
      return "The topic mapping service could not resolve the topic mapping request due to missing "
             "information ";
    case statusTimedOut: return "The topic mapping request could not be resolved within the given timeout ";
    case 100:
      return "The topic mapping service could not resolve the topic mapping request due to internal error ";
    default: return nullptr;
  }
}

}  // namespace

// Returns once the request is sent, without waiting for the answer, so success does not mean that
// the map is resolved. *map is written last, and a failed call leaves the caller's handle as it
// was.
int twbCMClientResolveMap(const twbCMClientHandle* handle, twbCMMapHandle* map, const twbCMTmapEntry* entry,
                          void* userPointer, std::int32_t userValue, int* error) {
  if (!handle || !map || !entry) return fail(error, VYR_ERR_FATAL);
  setError(error, 0);
  return runOperation("twbCMClientResolveMap", error, [&] {
    const NodeAccess node(*handle);
    if (!node || !isValid(*node, *entry, ofMap)) return fail(error, VYR_ERR_FATAL);
    const std::int32_t slot = takeSlot(*node, *entry, ofMap, error);
    // takeSlot has already set the error. Calling fail again would replace an exact one such as
    // TWBCM_ERR_NOT_CONNECTED.
    if (slot < 0) return VYR_FAILURE;

    MapRecord& record = node->maps[static_cast<std::size_t>(slot)];
    // Set after takeSlot, which overwrites the whole record, and before the send, so that both are
    // in place by the time an answer can come.
    record.user_pointer = userPointer;
    record.user_value = userValue;
    logResolving(*node, *entry, slot);
    const MessageType type = entry->isTransmitter() ? TWBCM_MSG_RESOLVE_TX_MAP : TWBCM_MSG_RESOLVE_RX_MAP;
    if (!twbcm_cli_send_message(node->client,
                                {.type = type, .node = &*node, .topic_id = slot, .entry = entry}))
      return fail(error, VYR_ERR_FATAL);
    *map = {*handle, slot, record.generation};
    return VYR_SUCCESS;
  });
}

int twbCMClientRemoveMap(twbCMMapHandle* map, int* error) {
  if (map == nullptr) return fail(error, VYR_ERR_FATAL);
  setError(error, 0);
  return runOperation("twbCMClientRemoveMap", error, [&] {
    const NodeAccess node(map->node);
    MapRecord* record = node ? removableMap(*node, *map) : nullptr;
    if (record == nullptr) return fail(error, VYR_ERR_FATAL);

    // Empties the caller's handle before the send, so it no longer names the map even if the send
    // fails. The slot number is kept because the removal message still needs it.
    const std::int32_t slot = std::exchange(*map, {}).slot;
    // Logged before the status changes, so that it shows the state in which the removal found the
    // map.
    vyr_log(node->logger, says::removingMap, slot, record->topic_type, record->transport, record->status,
            node->id(), node->client.id());
    // True for a status other than resolved, such as requested, where a request may still be held
    // for sending again. For a resolved map the flush is skipped.
    const bool wasAwaited = std::exchange(record->status, MapStatus::removing) != MapStatus::resolved;
    // Sent again after the removal, its resolve or restore would enter the map anew.
    if (wasAwaited)
      twbcm_cli_flush_requests(
          *node, [&](const twbCMRequest& request) { return hasLostItsMap(node->client, request); });
    // The slot is not freed here. It stays at removing, and takeSlot passes over it until its
    // status is free again.
    if (!twbcm_cli_send_message(node->client,
                                {.type = TWBCM_MSG_REMOVE_MAP, .node = &*node, .topic_id = slot}))
      return fail(error, VYR_ERR_FATAL);
    return VYR_SUCCESS;
  });
}

// Unlike twbCMClientResolveMap, this waits for the outcome and gives back no handle. Its slot
// comes from the same table as the maps, so both kinds of request share the slotCount slots.
int twbCMClientResolveStoreLocation(const twbCMClientHandle* handle, twbCMStoreLocation* location,
                                    const twbCMTmapEntry* entry, int* error) {
  if (!handle || !entry) return fail(error, VYR_ERR_FATAL);
  setError(error, 0);
  return runOperation("twbCMClientResolveStoreLocation", error, [&] {
    const NodeAccess node(*handle);
    if (!node) return fail(error, VYR_ERR_INSTANCE_INVALID);
    if (!isValid(*node, *entry, ofStore)) return fail(error, VYR_ERR_FATAL);
    // Tested after the node and entry, because the log names both, and before takeSlot, so that no
    // slot is used up.
    if (location == nullptr) {
      vyr_log(node->logger, says::storeObjectMissing, entry->topic_name, entry->topic_type, node->id());
      return fail(error, VYR_ERR_FATAL);
    }
    // Set ahead of the next refusals, so the caller finds a version even when the store manager is
    // too old. The move from the waiter overwrites it, which is why it is set again at the end.
    location->version = clientVersion;
    if (node->client.server_version == oldestVersion) {
      vyr_log(node->logger, says::storeManagerTooOld, entry->topic_name, entry->topic_type, node->id());
      return fail(error, TWBCM_ERR_MANAGER_TOO_OLD);
    }
    const std::int32_t slot = takeSlot(*node, *entry, ofStore, error);
    if (slot < 0) return VYR_FAILURE;

    Waiter waiter;
    const MessageType type =
        entry->isTransmitter() ? TWBCM_MSG_TX_STORE_LOCATION : TWBCM_MSG_RX_STORE_LOCATION;
    const Ending ending =
        sendAndWait({.type = type, .node = &*node, .topic_id = slot, .entry = entry}, waiter);
    if (ending != Ending::answered)
      return fail(error, ending == Ending::timedOut ? TWBCM_ERR_REQUEST_FAILED : TWBCM_ERR_NO_ANSWER);
    *location = std::move(waiter.location);
    location->version = clientVersion;
    return VYR_SUCCESS;
  });
}

int twbcm_map_error_string(std::int32_t reason, char* buffer, int size) {
  // A size below 1 has no room for the terminator, and a negative one would become a huge size_t
  // in the cast below.
  if (buffer == nullptr || size < 1) return VYR_FAILURE;
  const auto room = static_cast<std::size_t>(size);
  if (reason == statusSuccess) {
    copyText(buffer, room, " reason_code=0 : SUCCESS");
    return VYR_SUCCESS;
  }
  const char* text = textOfReason(reason);
  // snprintf cuts the text to the room and terminates it. Reason 2 gives " error_code=2 : The
  // topic mapping service rejected the topic mapping request ". An unlisted reason still fills the
  // buffer, though the result is VYR_FAILURE.
  std::snprintf(buffer, room, " error_code=%d : %s", reason,
                text != nullptr ? text : "Unrecognized error_code");
  return text != nullptr ? VYR_SUCCESS : VYR_FAILURE;
}

}  // namespace kx::twb::cm
