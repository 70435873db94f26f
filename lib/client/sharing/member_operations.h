// What a conversation leaves to its socket when it shares one.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Takes the next segment that the receive thread delivered to the member, or waits for it.
std::int32_t ccxReceiveForMember(Work* work, CONV* member, std::uint32_t* length, char** segment);

// What cccFreeMem does with a member: the last one takes the socket along.
std::int32_t ccxFreeMember(Work* work, CONV* last);

}  // namespace kx
