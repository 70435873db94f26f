#pragma once

#include "tests/queuemanager/conversation.h"

// The other ends of a client's send and receive exits. They run from the first verb of a conversation on.
namespace standin {

// Leaves the segment alone where there is no exit; otherwise it lies in `changed` afterwards.
std::span<const std::uint8_t> throughReceiveExit(Conversation& conversation,
                                                 std::span<const std::uint8_t> segment, Bytes& changed);
Bytes throughSendExit(const Conversation& conversation, Bytes segments);

}  // namespace standin
