// How the two ends of a shared socket make sure of each other. Only the receive thread sends and answers.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

enum class Heartbeat { request, answer };

std::int32_t ccxSendHeartbeat(Work* work, CONV* primary, Heartbeat kind);
// Answers a request of the partner.
std::int32_t ccxReceiveHeartbeat(Work* work, CONV* primary, std::uint8_t flags);

}  // namespace kx
