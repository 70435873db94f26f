// A node's topic records follow what it tells the manager, so that it can tell the next manager the same.
#pragma once

#include "lib/twb/src/coordination/sending.h"

namespace kx::twb::cm {

// Bits of a qualifier: what the key of a durable subscription is made of.
inline constexpr std::int32_t byObjectName = 1, byClientId = 2, byApplicationId = 4;
inline constexpr std::int32_t byAllIdentifiers = byObjectName | byClientId | byApplicationId;

// Null, with a line in the log, when the node has none for the notification's object name.
TransmitterTopicRecord* twbcm_cli_find_topicT_record(twbCMNode& node, const twbCMNotifyRecord& topic);
ReceiverTopicRecord* twbcm_cli_find_topicR_record(twbCMNode& node, const twbCMNotifyRecord& topic);
UploadMarks* findUploadMarks(twbCMNode& node, const twbCMNotifyRecord& topic);

// For a notification that a topic was created or closed, or a destination added or removed.
void applyRecordRule(twbCMNode& node, MessageType type, const twbCMNotifyRecord& notification);

// ---- Durable subscriptions ----

std::string durableKey(const twbCMNode& node, std::string_view objectName, std::int32_t qualifier);
DurableRecord* twbcm_cli_find_ds_record(twbCMNode& node, const twbCMNotifyRecord& topic,
                                        std::string_view key);

// Both keep the receiver topic record in step.
void twbcm_cli_add_ds_record(twbCMNode& node, const twbCMNotifyRecord& topic);
void twbcm_cli_remove_ds_record(twbCMNode& node, const twbCMNotifyRecord& topic, std::string_view key);

void twbcm_update_TopicR_DS_Position(Logger logger, ReceiverTopicRecord& record,
                                     const vyrStorePosition& position);
// For a removal with room for that many.
Positions::Parting twbcm_get_TopicR_DS_Position(Logger logger, const ReceiverTopicRecord* record,
                                                std::size_t room);

}  // namespace kx::twb::cm
