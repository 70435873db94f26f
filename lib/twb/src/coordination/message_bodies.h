// The bytes of each message that the client sends.
#pragma once

#include "lib/twb/src/coordination/sending.h"

namespace kx::twb::cm {

// Writes the whole message, its length first, with the instance's next number and for the manager's version.
// False for a type that the client does not send. One that is too long shows in the writer.
bool writeMessage(twbCMClientInstance& client, const OutgoingMessage& message, PacketWriter& out);

// How many positions the message, which has none yet, can carry: at least 1, though that may be refused.
std::size_t positionsThatFit(twbCMClientInstance& client, const OutgoingMessage& message);

}  // namespace kx::twb::cm
