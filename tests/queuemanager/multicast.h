// What the queue manager has to do with multicast: it names the group of a topic, and takes statistics.
#pragma once

#include <span>
#include <string>

#include "tests/queuemanager/conversation.h"

namespace standin {

// The definition that this client is told for the topic, or null. With the mutex of the queues held.
const MulticastDefinition* multicastDefinitionOf(const Conversation& conversation, const std::string& topic);

// Adds the part that replies to open and subscribe carry when the client has announced that it reads it.
void writeMulticastPart(ReplyWriter& reply, const Conversation& conversation, const Handle& handle,
                        const Fault& fault);

void takeStatistics(Conversation& conversation, std::span<const std::uint8_t> segment);

}  // namespace standin
