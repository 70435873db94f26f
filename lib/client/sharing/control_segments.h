// What the two ends of a shared socket tell each other about the socket and its conversations. These segments
// go out on the primary conversation.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"
#include "lib/client/sharing/received_segments.h"

namespace kx {

enum class SocketActionCode : std::uint32_t {
  startConversation = 1,
  endConversation = 2,
  connectionQuiescing = 3,
  requestKeyReset = 4,
  resetKey = 5,
  keyResetDone = 6,
  queueManagerQuiescing = 7,
  conversationStarted = 8,
  noMoreConversations = 9,
};

// Follows the segment's header.
struct SocketAction {
  std::uint32_t ConversationId = 0;
  std::uint32_t RequestId = 0;
  SocketActionCode Code{};
  std::uint32_t Parameter1 = 0;
  std::uint32_t Parameter2 = 0;
};

std::int32_t sendSocketAction(Work* work, CONV* primary, const SocketAction& action, std::uint8_t flags = 0);
// The segment is at least as long as its header and an action.
SocketAction readSocketAction(const ReceivedSegment& segment);

// A segment of this type with this flag byte; a header and what follows it.
std::int32_t sendControlSegment(Work* work, CONV* primary, std::uint8_t type, std::uint8_t flags,
                                const void* data, std::uint32_t length);

}  // namespace kx
