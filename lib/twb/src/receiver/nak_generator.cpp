/*
 * Runs one thread's loop, which serves three kinds of work: a single stream queued by
 * schedule_stream_nak, a queued response, and a cycle over all streams. Other threads fill the
 * queues in instance.nakWork under its lock and notify `arrived`. Each pass takes at most one
 * stream and one response in awaitWork and handles them after that lock is released. The Generator
 * belongs to the thread alone, and results of process_naks can only bring its next cycle forward.
 */
#include "lib/twb/src/receiver/nak_generator.h"

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/feedback.h"
#include "lib/twb/src/receiver/heartbeat.h"
#include "lib/twb/src/receiver/loss_detection.h"

namespace kx::twb::rx {
namespace {

using Clock = std::chrono::steady_clock;

// Between two cycles, however many packets ask for one.
constexpr std::chrono::milliseconds shortestPause{1};

struct Generator {
  VyrRxInstance& instance;
  std::uint64_t nextCycle;  // these two by the instance clock
  // Starting at 0 makes a cycle due on the first pass, because the earlier of the two times
  // counts.
  std::uint64_t nextHeartbeatCheck = 0;
  Clock::time_point earliestCycle{};
  std::vector<StreamRef> streams{};  // of the cycle under way
};

struct Work {
  std::optional<Response> response;
  StreamRef stream;
  bool cycle = false;
};

// When the next cycle is due, by the system's clock.
Clock::time_point timeOfCycle(const Generator& generator) {
  const std::uint64_t now = generator.instance.clock;
  const std::uint64_t due = std::min(generator.nextCycle, generator.nextHeartbeatCheck);
  // A requested or overdue cycle still keeps to earliestCycle. Leaving here also keeps the
  // unsigned subtraction below from wrapping. At clock 1000, with the two times at 1040 and 1025,
  // the wait is 25 ms.
  if (generator.instance.nakWork.cycleWanted || due <= now) return generator.earliestCycle;
  return Clock::now() + std::chrono::milliseconds(due - now);
}

// Nothing, after a wait that brought no work.
Work awaitWork(const Generator& generator) {
  NakWork& queues = generator.instance.nakWork;
  std::unique_lock hold(queues.lock);
  Work work;
  if (vyrRxStream* stream = queues.streams.pop()) work.stream = stream->shared_from_this();
  if (!queues.responses.empty()) {
    work.response = std::move(queues.responses.front());
    queues.responses.pop_front();
    // A response counts as taken here, before sendResponse has run for it.
    queues.responseTaken.notify_all();
  }
  const Clock::time_point cycleTime = timeOfCycle(generator);
  work.cycle = cycleTime <= Clock::now();
  if (!work.stream && !work.response && !work.cycle && !generator.instance.stop.requested())
    queues.arrived.wait_until(hold, cycleTime);
  return work;
}

// No lock is held from one stream to the next, and none of them can hold up another.
void runCycle(Generator& generator) {
  VyrRxInstance& instance = generator.instance;
  // Cleared before the streams are looked at, so a request that arrives during the cycle leads to
  // another one.
  instance.nakWork.cycleWanted = false;
  generator.earliestCycle = Clock::now() + shortestPause;
  generator.nextCycle = instance.clock + instance.advanced.NackGenerCycle;
  {
    // The references are copied under the lock and keep the streams alive through the loop, which
    // runs without it.
    const RwHold table(instance.streams.lock, RwHold::shared);
    generator.streams = instance.streams.inOrder;
  }
  // The exchange stands first so that the request is cleared even when the check is due by time
  // anyway.
  if (instance.nakWork.heartbeatCheckWanted.exchange(false) || instance.clock >= generator.nextHeartbeatCheck)
    generator.nextHeartbeatCheck = checkHeartbeats(instance, generator.streams);
  for (const StreamRef& stream : generator.streams)
    if (!instance.stop.requested())
      generator.nextCycle = std::min(generator.nextCycle, process_naks(instance, *stream));
  generator.streams.clear();
}

void runOnce(Generator& generator) {
  VyrRxInstance& instance = generator.instance;
  if (instance.suspended) return void(instance.stop.sleep(shortestPause));
  const Work work = awaitWork(generator);
  instance.counters.nakPasses.add();
  if (work.response) sendResponse(instance, *work.response);
  if (work.stream) generator.nextCycle = std::min(generator.nextCycle, process_naks(instance, *work.stream));
  if (work.cycle) runCycle(generator);
}

}  // namespace

void NAKGenerator(VyrRxInstance& instance) {
  Generator generator{instance, instance.clock + instance.advanced.NackGenerCycle / 2};
  while (!instance.stop.requested()) runPass("NAKGenerator", [&] { runOnce(generator); });
}

void requestNakCycle(VyrRxInstance& instance) {
  NakWork& work = instance.nakWork;
  if (work.cycleWanted.exchange(true)) return;
  // Under the lock, so that it cannot fall between the thread's look and its sleep.
  const std::lock_guard hold(work.lock);
  work.arrived.notify_one();
}

void requestHeartbeatCheck(VyrRxInstance& instance) {
  // Set before the cycle is requested, so that the cycle finds it.
  instance.nakWork.heartbeatCheckWanted = true;
  requestNakCycle(instance);
}

void schedule_stream_nak(VyrRxInstance& instance, vyrRxStream& stream) {
  std::unique_lock hold(instance.nakWork.lock);
  // A stream must be marked as removed before withdrawFromNakGenerator is called. As both take
  // this lock, a push either came earlier and is withdrawn, or sees the mark and does not happen.
  if (stream.removed || !instance.nakWork.streams.push(stream)) return;
  hold.unlock();
  instance.nakWork.arrived.notify_one();
}

void withdrawFromNakGenerator(VyrRxInstance& instance, vyrRxStream& stream) {
  const std::lock_guard hold(instance.nakWork.lock);
  instance.nakWork.streams.remove(stream);
}

void queueResponse(VyrRxInstance& instance, const Response& response) {
  const std::lock_guard hold(instance.nakWork.lock);
  instance.nakWork.responses.push_back(response);
  instance.nakWork.arrived.notify_one();
}

void awaitResponses(VyrRxInstance& instance, std::int64_t milliseconds) {
  NakWork& work = instance.nakWork;
  std::unique_lock hold(work.lock);
  work.responseTaken.wait_until(hold, deadlineIn(milliseconds), [&] { return work.responses.empty(); });
}

}  // namespace kx::twb::rx
