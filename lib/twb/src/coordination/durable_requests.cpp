// What a durable subscription asks of the manager: to know it, and to keep its positions.
#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/coordination/message_bodies.h"
#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/record_upkeep.h"

namespace kx::twb {

// It finds its records by key at each use: they go with the node.
struct twbCMDSHandle {
  // Turned into a node by NodeAccess at each call, which is how a registration can outlive its
  // client.
  cm::twbCMClientHandle client;
  std::string topicName, objectName;
  std::optional<std::string> key;  // none when the registration was refused

  // Names the topic only; the callers add the qualifier and whatever else their message needs.
  cm::twbCMNotifyRecord topic() const { return {.topic_name = topicName, .object_name = objectName}; }
};

namespace {

using namespace cm;

// A name of 249 characters is accepted; one of 250 is refused, as is an empty one.
constexpr std::size_t longestDurableTopicName = 249;

// The four operations refuse for the same reasons, each with its own numbers. In the texts {0} is its action.
struct Refusals {
  // The numbers stand in the order in which the tests are made, with the slot last, and the
  // constants below are filled by position.
  const char* action;
  std::uint32_t topicName, objectName, oldManager, notConnected, noSlot;
};

constexpr Refusals ofAdding{"add the durable subscription topic", 65256, 65257, 65258, 65259, 65260};
constexpr Refusals ofRemoving{"remove the durable subscription topic", 65261, 65262, 65263, 65264, 65265};
constexpr Refusals ofGetting{"get the durable subscription position", 65186, 65234, 65235, 65236, 65413};
// Storing takes no notification slot in this code, so its last number is not used.
constexpr Refusals ofStoring{"store the durable subscription position", 65186, 65232, 65411, 65412, 0};

// The action fills {0}, and mayAsk adds the node's id after the arguments of the refusal, so in
// these texts the id must be the last placeholder.
constexpr const char* topicNameText =
    "TWB-CM client failed to {0} because the topic name length ({1}) is not valid. Additional Information: "
    "(topic name ={2}, instance id={3}).";
constexpr const char* objectNameText =
    "TWB-CM client failed to {0} because the topic object name length ({1}) is not valid. Additional "
    "Information: (topic object name ={2}, instance id={3}).";
constexpr const char* oldManagerText =
    "TWB-CM client failed to {0} (topic object name={1}, nodeID={2}), because the TWB-CM Server that this "
    "TWB-CM client connected to is not 2500 version or above.";
constexpr const char* notConnectedText =
    "TWB-CM client failed to {0} (topic object name={1}, nodeID={2}), because the node is not connected.";
// Here the id stands in the middle, so slotForRequest logs this text itself.
constexpr const char* noSlotText =
    "TWB-CM client failed to {0} (topic_name={1}, nodeID={2}, notification type={3}), the maximum number of "
    "allowed notifications ({4}) is already used";
constexpr LogMessage storedWithoutRecord{
    65292, Level::error,
    "TWB-CM client failed to store the durable subscription position (topic object name={0}, nodeID={1}), "
    "because the durable subscription topic record is NULL."};

// Stops at the first reason, so one refusal logs one message. The names are tested before the
// manager's version and the connection.
bool mayAsk(const twbCMNode& node, const twbCMDSHandle& handle, const Refusals& refusals) {
  // Gives false, so that logging and refusing fit into one return.
  const auto refuse = [&](std::uint32_t number, const char* text, const auto&... arguments) {
    vyr_log(node.logger, {number, Level::error, text}, refusals.action, arguments..., node.id());
    return false;
  };
  if (handle.topicName.empty() || handle.topicName.size() > longestDurableTopicName)
    return refuse(refusals.topicName, topicNameText, handle.topicName.size(), handle.topicName);
  if (handle.objectName.empty()) return refuse(refusals.objectName, objectNameText, 0, handle.objectName);
  if (!speaks2500(node.client.server_version))
    return refuse(refusals.oldManager, oldManagerText, handle.objectName);
  return node.conn_status == State::connected ||
         refuse(refusals.notConnected, notConnectedText, handle.objectName);
}

// A notification slot for the request, or -1 when it is refused.
std::int32_t slotForRequest(const twbCMNode& node, const twbCMDSHandle& handle, const Refusals& refusals) {
  if (!mayAsk(node, handle, refusals)) return -1;
  const std::int32_t slot = freeNotificationSlot(node);
  if (slot < 0)
    vyr_log(node.logger, {refusals.noSlot, Level::error, noSlotText}, refusals.action, handle.topicName,
            node.id(), TWBCM_MSG_DS_POSITION_UPDATE, slotCount);
  return slot;
}

// Null when the registration was refused or the node no longer has the record. The result is for
// immediate use: after a wait it must be looked up again.
DurableRecord* recordOf(twbCMNode& node, const twbCMDSHandle& handle) {
  return handle.key ? twbcm_cli_find_ds_record(node, handle.topic(), *handle.key) : nullptr;
}

// The message points to removal, so the qualifier and the positions set further down are part of
// what is finally sent.
void sendRemoval(twbCMNode& node, const twbCMDSHandle& handle, std::int32_t slot) {
  twbCMNotifyRecord removal = handle.topic();
  // Stands only if no record is found; otherwise the qualifier it was registered with replaces it.
  removal.qualifier = byAllIdentifiers;
  const OutgoingMessage message{
      .type = TWBCM_MSG_DS_DEL_TOPIC, .node = &node, .topic_id = slot, .record = &removal};
  Positions::Parting positions;
  if (const DurableRecord* record = recordOf(node, handle)) {
    removal.qualifier = record->qualifier;
    // Splits the positions by the room in the message: those within travel with the removal, those
    // before it in messages of their own.
    positions = twbcm_get_TopicR_DS_Position(node.logger, node.topics.receiverOf(*record),
                                             positionsThatFit(node.client, message));
  }
  // These go first, while the manager still knows the topic. The removal gets its own share only
  // afterwards, because the same record is handed to sendPositions.
  sendPositions(node, removal, positions.before);
  removal.positions = positions.within;
  twbcm_cli_send_message(node.client, message);
}

// A refusal and a timeout look alike to the caller. A discarded request has a code of its own, and
// an ending not named here counts as an internal error.
int errorOf(Ending ending) {
  switch (ending) {
    case Ending::answered: return 0;
    case Ending::errorStatus:
    case Ending::timedOut: return TWBCM_ERR_REQUEST_FAILED;
    case Ending::discarded: return TWBCM_ERR_NO_ANSWER;
    default: return VYR_ERR_INTERNAL;
  }
}

}  // namespace

// There are three results: null when the client is stopping or gone, a handle without a key when
// the registration was refused or could not be sent, and a handle with a key once it was sent. The
// manager's answer is not awaited.
std::shared_ptr<twbCMDSHandle> twb_cm_ds_add_topic(const twbCMClient& client, std::string_view objectName,
                                                   std::string_view topicName, std::int32_t qualifier,
                                                   std::int32_t intervalMilli,
                                                   std::int32_t intervalPositions) {
  const auto handle = std::make_shared<twbCMDSHandle>(
      twbCMDSHandle{client.context.handle, std::string(topicName), std::string(objectName), std::nullopt});
  const NodeAccess node(handle->client);
  if (!node) return nullptr;
  // Were its last removal sent again only afterwards, a subscription would begin at an older position.
  awaitDurableRemovals(*node, node->request_timeout_milli);
  // Tested after the wait, during which the node may have begun to stop. The slot is also chosen
  // only now, so that it is still free when used.
  if (isStopping(*node)) return nullptr;
  const std::int32_t slot = slotForRequest(*node, *handle, ofAdding);
  if (slot < 0) return handle;

  twbCMNotifyRecord registration = handle->topic();
  // A manager older than 2603 is given the general qualifier instead of the caller's.
  registration.qualifier = speaks2603(node->client.server_version) ? qualifier : byAllIdentifiers;
  registration.interval_milli = intervalMilli;
  registration.interval_positions = intervalPositions;
  // No record is kept of a registration that was not sent, and without a key the later calls find
  // none.
  if (!twbcm_cli_send_message(
          node->client,
          {.type = TWBCM_MSG_DS_ADD_TOPIC, .node = &*node, .topic_id = slot, .record = &registration}))
    return handle;
  twbcm_cli_add_ds_record(*node, registration);
  // The key is built from the qualifier that was registered, not from the argument. With an older
  // manager the two may differ, and recordOf would then miss the record.
  handle->key = durableKey(*node, objectName, registration.qualifier);
  return handle;
}

void twb_cm_ds_del_topic(twbCMDSHandle& handle) {
  const NodeAccess node(handle.client);
  if (!node) return;
  // Comes before the test of the key, so that a reason for refusal is logged even for a handle
  // without one.
  const std::int32_t slot = slotForRequest(*node, handle, ofRemoving);
  if (!handle.key) return;
  // Must come before the record is removed, because the last positions are taken through it.
  if (slot >= 0) sendRemoval(*node, handle, slot);
  // Also when the manager cannot be told: the next one must not hear of it.
  twbcm_cli_remove_ds_record(*node, handle.topic(), *handle.key);
  // A second call then ends at the test of the key.
  handle.key.reset();
}

int twb_cm_ds_get_position(const twbCMDSHandle& handle, std::vector<vyrStorePosition>& positions,
                           int* error) {
  // Cleared first, so that a failure does not leave the caller with old positions.
  positions.clear();
  const NodeAccess node(handle.client);
  // Each step depends on the one before: without a node there is no slot, and without a slot no
  // look-up. The caller sees one error code for all of these, while the reason for a refused slot
  // is in the log.
  const std::int32_t slot = node ? slotForRequest(*node, handle, ofGetting) : -1;
  const DurableRecord* record = slot >= 0 ? recordOf(*node, handle) : nullptr;
  if (record == nullptr) return fail(error, VYR_ERR_INTERNAL);

  twbCMNotifyRecord question = handle.topic();
  question.qualifier = record->qualifier;
  Waiter waiter;
  // The record must not be used after this wait, since it may have been removed meanwhile; it is
  // looked up anew below.
  const int code = errorOf(sendAndWait(
      {.type = TWBCM_MSG_DS_GET_POSITION, .node = &*node, .topic_id = slot, .record = &question}, waiter));
  setError(error, code);
  if (code != 0) return VYR_FAILURE;
  positions = std::move(waiter.positions);
  // For the next manager, and for the subscription's end.
  if ((record = recordOf(*node, handle)) != nullptr)
    if (ReceiverTopicRecord* receiver = node->topics.receiverOf(*record))
      receiver->positions.takeOver(positions);
  return VYR_SUCCESS;
}

int twb_cm_ds_store_position(const twbCMDSHandle& handle, const vyrStorePosition& position) {
  const NodeAccess node(handle.client);
  if (!node) return VYR_FAILURE;
  // A refusal does not end the call: the position is still recorded below, so that a later manager
  // can be given it.
  const bool managerTakesIt = mayAsk(*node, handle, ofStoring);
  DurableRecord* record = recordOf(*node, handle);
  ReceiverTopicRecord* receiver = record != nullptr ? node->topics.receiverOf(*record) : nullptr;
  if (receiver == nullptr) {
    // Logged only if mayAsk has passed, as otherwise it has already given a reason.
    if (managerTakesIt) vyr_log(node->logger, storedWithoutRecord, handle.objectName, node->id());
    return VYR_FAILURE;
  }
  twbcm_update_TopicR_DS_Position(node->logger, *receiver, position);
  // Counts the changes since the interval is in positions: 4 becomes 5, while INT32_MAX stays
  // where it is instead of overflowing. Without such an interval the count stays 0.
  record->changes = record->interval_positions > 0 ? std::min(record->changes, INT32_MAX - 1) + 1 : 0;
  positionChanged(node->client, *record);
  // Failure here can also mean that the position was kept but no manager could take it now.
  return managerTakesIt ? VYR_SUCCESS : VYR_FAILURE;
}

}  // namespace kx::twb
