// Building a message and handing it over to the MessageTransmitter.
#pragma once

#include <span>
#include <string_view>

#include "lib/twb/include/vyr_transmitter.h"
#include "lib/twb/src/coordination/records.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb::cm {

// What a notification, a durable-subscription message, an upload or an answer to the manager is built from.
// It owns nothing. Each type takes the fields that it needs.
struct twbCMNotifyRecord {
  std::string_view topic_name = {};
  std::string_view object_name = {};
  std::int32_t topic_handle = 0;
  std::int32_t instance_handle = 0;

  std::int32_t dest_id = 0;
  std::span<const vyrTxDestination> destinations = {};

  std::int32_t qualifier = 0;
  std::int32_t interval_milli = 0, interval_positions = 0;  // for the durable record; they do not travel
  std::span<const vyrStorePosition> positions = {};

  // Writes all of an upload that follows the node identifier, or for a topic's upload the common prefix.
  std::function<void(PacketWriter&)> upload = {};

  std::uint64_t answered_id = 0;  // the node or tier that the manager's request named
  std::int32_t result = 0;
};

struct OutgoingMessage {
  MessageType type;
  twbCMNode* node = nullptr;  // null: of the instance as a whole
  std::int32_t topic_id = -1;
  const twbCMTmapEntry* entry = nullptr;
  const twbCMNotifyRecord* record = nullptr;
  SequenceNumber update_sqn = {};  // that a map-update request asks for
  std::uint32_t req_sqn = 0;       // of the manager's request that it answers
  Waiter* waiter = nullptr;
  const void* restored = nullptr;  // the node's record that a restore tells of
};

// The lowest slot that is free, or -1. Sending takes it, and the request's end frees it.
std::int32_t freeNotificationSlot(const twbCMNode& node);

// True when the message is queued, or kept until its node is connected. Never releases the lock. A request
// that is refused has ended: its slot or map is as after a discard, and no callback comes. It changes no
// topic record.
bool twbcm_cli_send_message(twbCMClientInstance& client, const OutgoingMessage& message);

// Sends a node's request and waits, without the lock, until it has ended or the node is no longer connected,
// which counts as a discard. The waiter is not touched afterwards.
Ending sendAndWait(OutgoingMessage message, Waiter& waiter);

// After a durable record was changed. One that is due is sent at once, any other by the position task.
void positionChanged(twbCMClientInstance& client, const DurableRecord& record);

inline constexpr int mostUpdateRequests = 256;

// Asks for each map update after the node's number up to `last`, and advances the number that far. It stops
// after the most requests or a refused one. True when the number has reached `last`.
bool requestMapUpdates(twbCMNode& node, SequenceNumber last);

// Queues the requests that were never sent or whose answer is overdue, if their node is connected.
void resendDueRequests(twbCMClientInstance& client);

// Queues the changed positions of a connected node's durable subscriptions: of all, or only of those that are
// due and that the manager knows. True when some are left.
bool twbcm_cli_queue_positions(twbCMNode& node, bool onlyDue);

// Queues updates with these positions, as many as it takes. False when one is refused.
bool sendPositions(twbCMNode& node, twbCMNotifyRecord subscription, const Positions::List& positions);

// The removal of a durable subscription carries its last positions. Waits, without the lock, while one of the
// node's is outstanding and the node is connected.
void awaitDurableRemovals(twbCMNode& node, std::int32_t limitMilli);

}  // namespace kx::twb::cm
