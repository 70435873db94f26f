// The manager's acknowledgements of notifications and uploads. Ending the request frees its slot.
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/message_texts.h"
#include "lib/twb/src/coordination/record_codec.h"
#include "lib/twb/src/coordination/record_upkeep.h"

namespace kx::twb::cm {
namespace {

constexpr LogMessage nameTooLong{65385, Level::error,
                                 "The topic name length ({0}) in the request (msg_type={1}, msg_sqn={2}, "
                                 "clientID={3}, nodeID={4}) is not valid."};

// Decodes into a local vector and hands it to the waiter only when the whole body was readable, so
// a damaged message leaves the waiter's positions as they were.
bool takePositions(ReceivedMessage& message) {
  std::vector<vyrStorePosition> positions;
  DecodedPointees none;
  for (int count = message.body.u16(); count > 0; --count)
    if (!twbcm_decode_record(positionTable, message.body, &positions.emplace_back(), none)) return false;
  // Also catches a body that ends within the count, where the loop itself need not fail.
  if (!message.body.ok()) return false;
  message.request->waiter->positions = std::move(positions);
  return true;
}

// The member pointer says which of the topic's marks is settled, so config and latency uploads
// share this code. False means only that the body could not be read: a name that is too long is
// logged, a topic without marks is passed over, and both give true.
bool settleTopicUpload(ReceivedMessage& message, UploadMark UploadMarks::*mark) {
  twbCMNode& node = *message.requester;
  // The two texts are read in the order in which they stand here, as braces guarantee; swapping
  // them would swap the names.
  const twbCMNotifyRecord topic{.topic_name = readShortText(message.body),
                                .object_name = readShortText(message.body)};
  if (!message.body.ok()) return false;
  // The limit itself is already too long.
  if (topic.topic_name.size() >= longestSentTopicName)
    vyr_log(node.logger, nameTooLong, topic.topic_name.size(), message.type, message.msg_sqn,
            node.client.id(), node.id());
  else if (UploadMarks* marks = findUploadMarks(node, topic))
    (marks->*mark).acknowledge(message.request->msg_sqn);
  return true;
}

}  // namespace

// The request must be set, since it tells what is being acknowledged: the switch goes by the
// request's type, not by that of the message.
bool handleAcknowledgement(twbCMClientInstance&, ReceivedMessage& message) {
  // Node and slot are taken from the request: several types do not tell the manager their slot.
  message.body.skip(sizeof(std::uint64_t) + sizeof(std::uint32_t));
  // The skip passes over 12 bytes, 8 and 4; a shorter body is refused before any mark or waiter is
  // touched.
  if (!message.body.ok()) return false;

  switch (message.request->msg_type) {
    case TWBCM_MSG_DS_GET_POSITION: return takePositions(message);
    case TWBCM_MSG_MON_TX_TOPIC_CONFIG:
    case TWBCM_MSG_MON_RX_TOPIC_CONFIG: return settleTopicUpload(message, &UploadMarks::config);
    case TWBCM_MSG_MON_TX_TOPIC_LATENCY_CONFIG:
    case TWBCM_MSG_MON_RX_TOPIC_LATENCY_CONFIG:
      return settleTopicUpload(message, &UploadMarks::latencyConfig);
    case TWBCM_MSG_MON_TX_CONFIG_STATS:
    case TWBCM_MSG_MON_RX_CONFIG_STATS:
      message.requester->config_mark.acknowledge(message.request->msg_sqn);
      return true;
    // Other requests have nothing to record, so their acknowledgement is simply accepted.
    default: return true;
  }
}

}  // namespace kx::twb::cm
