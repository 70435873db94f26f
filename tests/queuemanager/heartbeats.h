#pragma once

#include "tests/queuemanager/conversation.h"

// How the ends of a socket tell each other that they are alive. On a shared socket the heartbeats belong to
// none of its conversations.
namespace standin {

struct Heartbeats {
  int unanswered = 0;  // of our own
  Clock::time_point next = Clock::time_point::max();
};

// Any conversation of the socket will do.
void sendHeartbeat(Heartbeats& heartbeats, const Conversation& conversation);
void takeHeartbeat(Heartbeats& heartbeats, const Conversation& conversation, const SegmentHeader& header);

// While a get waits, one goes out every interval that the client has asked for.
void beginInterval(Heartbeats& heartbeats, const Conversation& conversation);
void sendHeartbeatWhenDue(Heartbeats& heartbeats, const Conversation& conversation);

}  // namespace standin
