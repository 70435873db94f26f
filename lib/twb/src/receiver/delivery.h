// Which thread delivers which stream, and when. A topic is delivered by one thread at a time.
#pragma once

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// ---- Scheduling ----

// Has a MessageAnnouncer, or with UseNoMA a PacketProcessor, look at the stream.
void schedule_stream_delivery(VyrRxInstance& instance, vyrRxStream& stream);

// Before this a stream is not delivered.
void markAnnounced(VyrRxInstance& instance, vyrRxStream& stream);

// For a PacketProcessor that holds no lock. With UseNoMA it delivers the stream, if one is given, and all
// others that wait; else it only schedules.
void deliver_ordered(VyrRxInstance& instance, vyrRxStream* stream);

// The thread's body.
void message_announcer_loop(VyrRxInstance& instance);

// Marks the stream as removed. False, and nothing is done, while it is being delivered.
bool withdraw_stream_from_delivery_queue(VyrRxInstance& instance, vyrRxStream& stream);

// ---- A topic's operation lock ----

// With a time of 0 only a free lock is taken.
bool tp_lock(VyrRxInstance& instance, vyrRxTopic& topic, std::int64_t milliseconds, TopicOwner requester);
void tp_unlock(VyrRxInstance& instance, vyrRxTopic& topic);

class OperationHold {
 public:
  OperationHold(VyrRxInstance& instance, vyrRxTopic& topic, std::int64_t milliseconds, TopicOwner requester)
      : instance_(instance), topic_(topic), held_(tp_lock(instance, topic, milliseconds, requester)) {}
  ~OperationHold() {
    if (held_) tp_unlock(instance_, topic_);
  }
  OperationHold(const OperationHold&) = delete;
  OperationHold& operator=(const OperationHold&) = delete;

  explicit operator bool() const { return held_; }

 private:
  VyrRxInstance& instance_;
  vyrRxTopic& topic_;
  const bool held_;
};

}  // namespace kx::twb::rx
