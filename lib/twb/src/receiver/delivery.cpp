/*
 * Hands queued streams to the threads that deliver them, never two on one topic at once. A stream
 * with something to hand out joins a queue under the delivery lock. A pass takes the first whose
 * topic is free, owns the topic while it runs without that lock, and queues the stream again if
 * more is left. The same owner field is the topic's operation lock, so callers of tp_lock and
 * delivery exclude each other.
 */
#include "lib/twb/src/receiver/delivery.h"

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/delivery_pass.h"
#include "lib/twb/src/receiver/messages.h"

namespace kx::twb::rx {
namespace {

using DeliveryHold = std::unique_lock<std::mutex>;

// Whoever waits for the operation lock gets it before the next pass.
bool isFree(const vyrRxTopic& topic) {
  return topic.owner == TopicOwner::none && topic.waiters == 0;
}

// False when there is no use in waking anybody: whoever has the topic looks at the queue when he lets go.
bool enqueue(DeliveryQueue& queue, vyrRxStream& stream) {
  if (stream.removed || !stream.isAnnounced) return false;
  if (queue.streams.push(stream)) stream.counters.timesScheduled.add();
  return isFree(*stream.topic);
}

// Busy topics are skipped, not waited for, so their streams do not hold up those queued behind
// them.
vyrRxStream* firstDeliverable(const DeliveryQueue& queue) {
  for (vyrRxStream* stream = queue.streams.front(); stream != nullptr; stream = queue.streams.next(*stream))
    if (isFree(*stream->topic) && !stream->topic->closing) return stream;
  return nullptr;
}

// Without the delivery lock.
void wakeDeliverer(VyrRxInstance& instance) {
  if (instance.advanced.UseNoMA == 0) return instance.delivery.scheduled.notify_one();
  {
    // The flag outlasts the notification, which a thread that is not yet waiting would miss.
    const std::lock_guard hold(instance.ready.lock);
    instance.ready.deliveryPending = true;
  }
  instance.ready.changed.notify_one();
}

// Wants the delivery lock. All topics share one condition variable, so waking a single thread
// might pick one that waits for another topic.
void release(DeliveryQueue& queue, vyrRxTopic& topic) {
  topic.owner = TopicOwner::none;
  if (topic.waiters > 0) queue.topicReleased.notify_all();
}

// One pass over the first stream that can be delivered. False when there is none.
bool deliverNext(VyrRxInstance& instance, DeliveryHold& hold) {
  DeliveryQueue& queue = instance.delivery;
  vyrRxStream* stream = instance.stop.requested() ? nullptr : firstDeliverable(queue);
  if (stream == nullptr) return false;
  // Taken out before the pass, so that packets arriving meanwhile can queue it again.
  queue.streams.remove(*stream);
  stream->beingDelivered = true;  // which keeps it in the table
  stream->topic->owner = TopicOwner::delivery;
  queue.delivering.add();
  // Asked after the owner is set, so the other streams of this topic do not count. With a single
  // topic nothing else could be free.
  const bool othersWait = instance.topicCount > 1 && firstDeliverable(queue) != nullptr;
  hold.unlock();

  if (othersWait) wakeDeliverer(instance);
  bool more = true;
  runPass("MessageAnnouncer", [&] { more = runDeliveryPass(instance, *stream); });

  hold.lock();
  queue.delivering.add(-1);
  release(queue, *stream->topic);
  stream->beingDelivered = false;
  // The result can be dropped: both callers loop and look at the queue again themselves.
  if (more) enqueue(queue, *stream);
  return true;
}

}  // namespace

void schedule_stream_delivery(VyrRxInstance& instance, vyrRxStream& stream) {
  DeliveryHold hold(instance.delivery.lock);
  const bool wanted = enqueue(instance.delivery, stream);
  hold.unlock();
  if (wanted) wakeDeliverer(instance);
}

void markAnnounced(VyrRxInstance& instance, vyrRxStream& stream) {
  {
    // Packets that came earlier did not queue the stream, as enqueue refuses it until this is set.
    // Hence the scheduling afterwards.
    const DeliveryHold hold(instance.delivery.lock);
    stream.isAnnounced = true;
  }
  schedule_stream_delivery(instance, stream);
}

void deliver_ordered(VyrRxInstance& instance, vyrRxStream* stream) {
  if (instance.advanced.UseNoMA == 0)
    return stream != nullptr ? schedule_stream_delivery(instance, *stream) : void();
  DeliveryHold hold(instance.delivery.lock);
  if (stream != nullptr && !enqueue(instance.delivery, *stream)) return;
  while (deliverNext(instance, hold)) continue;
}

void message_announcer_loop(VyrRxInstance& instance) {
  DeliveryQueue& queue = instance.delivery;
  DeliveryHold hold(queue.lock);
  for (;;) {
    if (deliverNext(instance, hold)) continue;
    if (instance.stop.requested()) return;
    queue.idleAnnouncers.add();
    // The queue was found empty under the same hold that the wait gives up, so a stream queued in
    // between is not missed.
    queue.scheduled.wait(hold);
    queue.idleAnnouncers.add(-1);
  }
}

bool withdraw_stream_from_delivery_queue(VyrRxInstance& instance, vyrRxStream& stream) {
  const DeliveryHold hold(instance.delivery.lock);
  if (stream.beingDelivered) return false;
  // From here on enqueue refuses the stream, so it cannot return to the queue.
  stream.removed = true;
  instance.delivery.streams.remove(stream);
  return true;
}

bool tp_lock(VyrRxInstance& instance, vyrRxTopic& topic, std::int64_t milliseconds, TopicOwner requester) {
  DeliveryHold hold(instance.delivery.lock);
  const auto released = [&] { return topic.owner == TopicOwner::none; };
  if (!released() && milliseconds > 0) {
    // A waiter makes a running pass stop before its next packet, and isFree keeps a new one from
    // starting.
    topic.waiters.add();
    if (!instance.delivery.topicReleased.wait_until(hold, deadlineIn(milliseconds), released))
      vyr_log(instance.logger, message::operationLockBusy, topic.name, topic.owner.get(), requester);
    topic.waiters.add(-1);
  }
  if (!released()) return false;
  topic.owner = requester;
  return true;
}

void tp_unlock(VyrRxInstance& instance, vyrRxTopic& topic) {
  DeliveryHold hold(instance.delivery.lock);
  release(instance.delivery, topic);
  // Streams queued while the topic was held woke nobody, so this looks for them.
  const bool wanted = firstDeliverable(instance.delivery) != nullptr;
  hold.unlock();
  if (wanted) wakeDeliverer(instance);
}

}  // namespace kx::twb::rx
