/*
 * Runs the sending passes of topics on the FireOut threads. A topic with work enters the queue
 * that its slot selects, and the thread that serves this queue is signalled. The thread takes the
 * topic out, runs a pass, and queues it again if the pass leaves more to do. The wishes gathered
 * in a round decide how long the thread then waits. A queue's lock guards the entries but is not
 * held during a pass, so a topic can be scheduled again meanwhile.
 */
#include "lib/twb/src/transmitter/fireout.h"

#include <algorithm>
#include <thread>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/send_pass.h"
#include "lib/twb/src/transmitter/topic.h"
#include "lib/twb/src/transmitter/trimming.h"

namespace kx::twb::tx {
namespace {

using namespace std::chrono_literals;

constexpr const char* threadName = "FireOutThread";
// Used twice: as the rest of a topic whose pass failed, and as the longest wait of a thread whose
// most urgent wish is afterFailure.
constexpr auto restAfterFailure = 20ms;

// While the two counts stay the same, a slot keeps its queue and its thread, so one thread runs
// all passes of a topic. With 8 queues and 3 threads, slot 12 goes to queue 4 and so to thread 4 %
// 3 = 1, which serves queues 1, 4 and 7.
std::size_t queueIndex(const vyrTxTopic& topic) {
  return static_cast<std::size_t>(topic.slot) % topic.instance.fireOutQueues.size();
}

void enqueue(vyrTxTopic& topic) {
  FireOutQueue& queue = topic.instance.fireOutQueues[queueIndex(topic)];
  const std::lock_guard hold(queue.lock);
  if (!queue.topics.push(topic.scheduled)) return;
  topic.scheduled.topic = topic.shared_from_this();
  topic.scheduled.queued = true;
}

// The mark goes before the pass begins, so that work which comes during the pass queues the topic again.
std::shared_ptr<vyrTxTopic> dequeue(FireOutQueue& queue) {
  const std::lock_guard hold(queue.lock);
  // Needs an entry in the queue. Only the queue's own thread takes topics out, so a length above 0
  // that it has read still holds here. The queue's reference moves to the caller and keeps the
  // topic alive through its pass.
  Scheduled& entry = *queue.topics.pop();
  entry.queued = false;
  return std::move(entry.topic);
}

std::size_t lengthOf(FireOutQueue& queue) {
  const std::lock_guard hold(queue.lock);
  return queue.topics.size();
}

// A topic that could not send rests, while its thread goes on with the others.
bool isResting(Sender& sender) {
  if (sender.restsUntil && std::chrono::steady_clock::now() >= *sender.restsUntil) sender.restsUntil.reset();
  return sender.restsUntil.has_value();
}

NextPass serve(vyrTxTopic& topic, FireOutThread& thread) {
  if (!topic.isServed()) return NextPass::whenScheduled;
  // Stands for a topic that rests and for a pass that ends without an answer. In both cases the
  // topic is queued again, so its work is tried later and not forgotten.
  NextPass next = NextPass::afterFailure;
  if (isResting(topic.sender)) {
    enqueue(topic);
    return next;
  }
  runPass(threadName, [&] {
    DueEvents events;
    next = fireout_send_packets(topic, thread, events);
    raiseEvents(topic, events);
  });
  if (next == NextPass::afterFailure)
    topic.sender.restsUntil = std::chrono::steady_clock::now() + restAfterFailure;
  if (next != NextPass::whenScheduled) enqueue(topic);
  return next;
}

// One pass for each topic that is queued now. Gives the most urgent of their wishes.
NextPass serveQueues(VyrTxInstance& instance, FireOutThread& thread) {
  NextPass next = NextPass::whenScheduled;
  for (std::size_t i = thread.index; i < instance.fireOutQueues.size(); i += instance.fireOut.size()) {
    FireOutQueue& queue = instance.fireOutQueues[i];
    // The length is read once, because serve may put a topic straight back. With 3 topics queued,
    // 3 are served, and those that return wait for the next round. Asking anew each time could
    // hold the thread at one queue.
    for (std::size_t left = lengthOf(queue); left > 0; --left)
      next = std::min(next, serve(*dequeue(queue), thread));
  }
  return next;
}

void waitForWork(FireOutThread& thread, std::optional<std::chrono::microseconds> limit) {
  ++thread.waits;
  poll_wait(thread.work, 1, limit);
}

void waitForBatch(VyrTxInstance& instance, FireOutThread& thread) {
  const AdvancedSettings& settings = instance.settings;
  if (settings.AdaptiveFeedback != 0) return std::this_thread::yield();
  instance.nextFlush = vyr_time_now() + settings.minBatchingSeconds();
  waitForWork(thread, std::chrono::microseconds(settings.MinBatchingMicro));
}

bool hasWork(const vyrTxTopic& topic, std::uint64_t now) {
  const std::int32_t keep = topic.instance.memory.trimCount;
  return topic.pending.size > 0 || (topic.packer.openMessages > 0 && !topic.holdsBatches()) ||
         topic.heartbeat.spmDue || topic.heartbeat.spmRebuild || trimIsDue(topic, now) ||
         (isBehindTrimGeneration(topic) && keep >= 0 && topic.history.size >= keep);
}

}  // namespace

void schedule_tx_topic_fireout(vyrTxTopic& topic) {
  std::deque<FireOutThread>& threads = topic.instance.fireOut;
  // The topic must be in the queue before the signal: a thread that woke earlier could find
  // nothing and wait again without a limit.
  enqueue(topic);
  poll_wait_signal(threads[queueIndex(topic) % threads.size()].work);
}

void scheduleForData(vyrTxTopic& topic) {
  if (!topic.scheduled.queued && !topic.suspended()) schedule_tx_topic_fireout(topic);
}

void kickFireOut(VyrTxInstance& instance) {
  const std::uint64_t now = vyr_tx_clock_ms(instance);
  forEachTopic(instance, [now](vyrTxTopic& topic) {
    if (topic.isServed() && !topic.scheduled.queued && hasWork(topic, now)) schedule_tx_topic_fireout(topic);
  });
}

void runFireOutThread(VyrTxInstance& instance, FireOutThread& thread) {
  const Logger logger = instance.logger();
  vyr_log(logger, says::threadRunning, threadName, currentThreadId(), currentSystemThreadId());
  if (const std::int32_t spins = thread.work.timer.spinCount; spins > 0)
    vyr_log(logger, says::fireOutPolling, thread.index, spins, spins);

  // The flag is read between rounds, so a round that has begun still serves its topics.
  while (!instance.stop.requested()) {
    ++thread.loops;
    switch (serveQueues(instance, thread)) {
      case NextPass::atOnce: break;
      case NextPass::afterBatchTime: waitForBatch(instance, thread); break;
      case NextPass::afterTcpRetry:
      case NextPass::afterSubmitters: waitForWork(thread, 1ms); break;
      case NextPass::afterFailure: waitForWork(thread, restAfterFailure); break;
      case NextPass::whenScheduled: waitForWork(thread, std::nullopt); break;
    }
  }
  vyr_log(logger, says::threadStopped, threadName, currentThreadId());
}

}  // namespace kx::twb::tx
