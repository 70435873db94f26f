// Which messages a topic wants, by Brisklane tag and selector, and the properties of one that it got.
#pragma once

#include <span>

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// Decides on a message that the reader has taken apart, whole or put together from pieces, and fills in all
// of its record but number and stream. False when the topic does not want it. Needs the topic's operation
// lock.
bool parse_props(const VyrRxInstance& instance, vyrRxTopic& topic, MessageLayout layout,
                 const MessageParts& parts, vyrMessage& record);

// Reads the headers of a packet of stored messages, and marks each as selected or not; one whose header is
// not sound is not. Gives the number of those that are. Needs no lock.
std::int32_t markWantedMessages(const VyrRxInstance& instance, vyrRxTopic& topic, vyrPacket& stored);

// Fills as many records as fit, and gives the number of properties that the message carries.
std::int32_t get_msg_properties(const vyrMessage& delivered, std::span<vyrMessageProperty> records);

}  // namespace kx::twb::rx
