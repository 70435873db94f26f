#pragma once

#include "tests/queuemanager/conversation.h"

// What comes before the connect: initial data, user identifier, authentication, security messages. The
// functions return the answer, which is empty when none is due.
namespace standin {

Bytes answerInitialData(Conversation& conversation, std::span<const std::uint8_t> segment,
                        const Fault& fault);
void takeUserIdentifier(Conversation& conversation, std::span<const std::uint8_t> segment);
Bytes answerAuthentication(Conversation& conversation, std::span<const std::uint8_t> segment);

Bytes securitySegment(std::uint16_t ccsid, const Bytes& message);
Bytes readSecurityMessage(std::span<const std::uint8_t> segment);

Bytes statusSegment(std::uint16_t ccsid, Status status);

}  // namespace standin
