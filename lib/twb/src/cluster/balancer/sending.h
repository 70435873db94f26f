// Takes the messages of a topic to its partitions.
#pragma once

#include "lib/twb/src/cluster/balancer/records.h"

namespace kx::twb::tx {

// By how soon the topic wants its next turn.
enum class SendResult {
  more,       // at once
  congested,  // the queue of an inner topic is full, and nothing tells when it has room again
  idle,       // when the thread is woken: all is sent, or the windows or the history are full
};

// For the thread: sends the chain, or else the next pending messages.
SendResult vyrlb_send_messages(VyrLBTopic& topic);

// For a submitter who holds the pending-queue lock and is the sender. What would have to wait is left to the
// thread.
void sendDirectly(VyrLBTopic& topic, VyrLBMessage& message);

// Breaks off the thread's wait for room in an inner topic of this stream.
void releaseBlockedThread(VyrLoadBalancer& balancer, const vyrTxTopic& outer);

}  // namespace kx::twb::tx
