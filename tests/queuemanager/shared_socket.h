#pragma once

#include <span>

#include "tests/queuemanager/fault.h"
#include "tests/queuemanager/wire.h"

// What travels on a socket that several conversations share.
namespace standin {

enum class Action : std::int32_t {
  startConversation = 1,
  endConversation = 2,
  connectionQuiescing = 3,
  requestKeyReset = 4,
  resetKey = 5,
  keyResetDone = 6,
  queueManagerQuiescing = 7,
  conversationStarted = 8,
  noMoreConversations = 9,  // parameter 1: 1 asks reconnectable clients to connect elsewhere
};

struct SocketAction {
  Action action;
  std::uint32_t conversation = 0;
  std::uint32_t parameter1 = 0;
  std::uint32_t parameter2 = 0;
  bool answerWanted = false;  // of the end of a conversation
};

// Which conversation a segment belongs to, and which request of it. 0 is the request of an ordinary verb.
struct Address {
  std::uint32_t conversation = 1;
  std::uint32_t request = 0;
};

// What the queue manager may send unasked: a segment of the socket, and a reply without a request.
Bytes socketAction(const SocketAction& action, std::uint16_t ccsid = 0);
Bytes strayReply(Address address);

// The forms that plain segments take: of the socket, or of a conversation. The latter are filled up to a
// multiple of 4.
Bytes control(Bytes segment);
Bytes addressed(std::span<const std::uint8_t> segments, Address address);

// Takes the address off, which leaves a plain segment.
Address takeAddress(std::span<std::uint8_t>& segment);

Bytes startedSegment(std::uint32_t conversation, std::uint16_t ccsid);
SocketAction readSocketAction(std::span<const std::uint8_t> segment);

}  // namespace standin
