// The load balancer of an instance, and its thread.
#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/cluster/balancer/history.h"
#include "lib/twb/src/cluster/balancer/message_memory.h"
#include "lib/twb/src/cluster/balancer/messages.h"
#include "lib/twb/src/cluster/balancer/sending.h"
#include "lib/twb/src/cluster/balancer/topic_life.h"

namespace kx::twb::tx {
namespace {

using namespace std::chrono_literals;

// Used in the log and by runPass once the thread exists. Failures to create or start it are logged
// under the next name.
constexpr const char* threadName = "LoadBalancer";
constexpr const char* nameAtCreation = "LBMessageTransmitter";
// The limit applies to each topic's history in one maintenance, not to all topics together.
constexpr std::size_t cleanedAtOnce = 32;
// Without this, a thread that always has more to send would never admit new topics or apply
// changed destinations.
constexpr std::uint64_t busyPassesBetweenMaintenances = 32;
constexpr auto pauseWhenCongested = 200us;
constexpr auto patienceAtStart = 2s;
constexpr std::int32_t defaultStopTimeout = 2000;

// ---- Maintenance ----

void destroyRemovedTopics(VyrLoadBalancer& balancer) {
  // The entry is popped only after its topic is destroyed, because the stream owns the topic and
  // this may be the last reference to it.
  for (auto& removed = balancer.removedTopics; !removed.empty(); removed.pop_back())
    vyrlb_destroy_topic(*removed.back()->balanced);
}

// True when there were any.
bool admitNewTopics(VyrLoadBalancer& balancer) {
  // Other threads may add to newTopics, so copying and emptying happen under one hold of the lock,
  // and no topic is lost between them.
  const std::lock_guard hold(balancer.listLock);
  balancer.activeTopics.insert(balancer.activeTopics.end(), balancer.newTopics.begin(),
                               balancer.newTopics.end());
  // The exchange empties the list and hands back the old one, whose size tells whether anything
  // was admitted.
  return !std::exchange(balancer.newTopics, {}).empty();
}

// Cleans up to `limit` messages out of each history. True when the thread must not sleep yet.
bool vyrlb_maintenance(VyrLoadBalancer& balancer, std::size_t limit) {
  ++balancer.maintenances;
  destroyRemovedTopics(balancer);
  bool goesOn = admitNewTopics(balancer);
  for (const StreamPtr& stream : balancer.activeTopics) {
    VyrLBTopic& topic = *stream->balanced;
    if (topic.changed) {
      // New or changed destinations may have made messages sendable, so the thread has to make
      // another pass before it sleeps.
      applyDestinationChanges(topic);
      goesOn = true;
    }
    // Any room in the history may be what the topic waits for.
    if (limit > 0 && !topic.closing && historyMayHaveShrunk(topic))
      goesOn |= vyrlb_clear_history(topic, limit) > 0;
  }
  disposeOfRetiredTopics(balancer);
  return goesOn;
}

// ---- The thread ----

void setAside(VyrLoadBalancer& balancer, std::vector<StreamPtr>::iterator closing) {
  // Copied before the erase, so that the stream stays alive. The topic is destroyed in the next
  // maintenance, outside the loop over the active topics.
  balancer.removedTopics.push_back(*closing);
  balancer.activeTopics.erase(closing);
  const std::lock_guard hold(balancer.listLock);
  --balancer.topicCount;
}

// Gives the most urgent of the topics' wishes.
SendResult serveTopics(VyrLoadBalancer& balancer) {
  std::vector<StreamPtr>& topics = balancer.activeTopics;
  SendResult next = SendResult::idle;
  // An index is used because setAside erases from the vector. After an erase the next topic has
  // moved to i, so i does not advance.
  for (std::ptrdiff_t i = 0; i < std::ssize(topics) && !balancer.stopping;) {
    const auto stream = topics.begin() + i;
    if ((*stream)->balanced->closing) {
      setAside(balancer, stream);
    } else {
      // This relies on the order of SendResult: a smaller value is more urgent and idle is the
      // largest. Every open topic is served even when an earlier one wants more.
      next = std::min(next, vyrlb_send_messages(*(*stream)->balanced));
      ++i;
    }
  }
  return next;
}

void pass(VyrLoadBalancer& balancer) {
  ++balancer.passes;
  const SendResult next = serveTopics(balancer);
  if (next == SendResult::more) {
    // Runs at passes 32, 64 and so on. The limit 0 leaves out the cleaning of histories but still
    // admits, changes and disposes of topics.
    if (balancer.passes.value() % busyPassesBetweenMaintenances == 0) vyrlb_maintenance(balancer, 0);
  } else if (!vyrlb_maintenance(balancer, cleanedAtOnce)) {
    // Reached only when maintenance found nothing to go on with. A congested thread looks again
    // after 200 microseconds, since no signal need come; an idle one waits for a signal.
    poll_wait(balancer.work, 1,
              next == SendResult::congested ? std::optional(pauseWhenCongested) : std::nullopt);
  }
}

void vyrlb_loadbalancer_thread(VyrLoadBalancer& balancer) {
  const Logger logger = balancer.instance.logger();
  // Releases startThread, which waits for this for at most two seconds.
  poll_wait_close(balancer.started);
  vyr_log(logger, says::threadRunning, threadName, currentThreadId(), currentSystemThreadId());
  if (const std::int32_t spins = balancer.work.timer.spinCount; spins > 0)
    vyr_log(logger, says::balancer::threadPolls, threadName, spins, spins);
  // A pass that fails is followed by a wait on work, so that a lasting failure does not keep the
  // thread spinning. Closing work on a stop ends that wait as well.
  while (!balancer.stopping)
    if (!runPass(threadName, [&] { pass(balancer); })) poll_wait(balancer.work);
  vyr_log(logger, says::threadStopped, threadName, currentThreadId());
}

bool startThread(VyrLoadBalancer& balancer) {
  const AdvancedSettings& settings = balancer.instance.settings;
  const Logger logger = balancer.instance.logger();
  const auto start = [&](const ThreadAttributes& attributes) {
    return cumCreateThread(balancer.thread, attributes, threadName,
                           [&balancer] { vyrlb_loadbalancer_thread(balancer); });
  };
  ThreadAttributes attributes;
  const bool hasAttributes = vyr_set_thread_attributes(settings.LBThreadPriority, settings.LBThreadAffinity,
                                                       0, attributes, nameAtCreation, logger);
  int result = start(attributes);
  // The configured priority or affinity may be what was refused, so a second attempt is made with
  // default attributes. Without attributes a repeat would be the same call.
  if (result != 0 && hasAttributes) result = start({});
  if (result != 0) {
    vyr_log(logger, says::balancer::threadNotCreated, nameAtCreation, settings.LBThreadPriority.load(),
            settings.LBThreadAffinity.load(), result);
    return false;
  }
  poll_wait(balancer.started, 1, patienceAtStart);
  if (!balancer.started.closed) vyr_log(logger, says::balancer::threadSilent, nameAtCreation);
  // False here can leave a thread that exists but is late. The caller must still stop and join it
  // before freeing the balancer.
  return balancer.started.closed;
}

void askThreadToStop(VyrLoadBalancer& balancer) {
  // The flag is set before the wait is closed, so a thread that wakes up finds it set and leaves
  // its loop.
  balancer.stopping = true;
  poll_wait_close(balancer.work);
}

// The thread is never killed.
int vyrlb_stop_thread(VyrLoadBalancer& balancer, std::int32_t timeoutMilli) {
  // One deadline covers both the wait and the detaching, so the two together share the caller's
  // timeout. Zero or less means 2000 milliseconds.
  const Deadline deadline = deadlineIn(timeoutMilli > 0 ? timeoutMilli : defaultStopTimeout);
  if (balancer.thread && balancer.thread.waitUntil(deadline))
    vyr_log(balancer.instance.logger(), says::threadStopped, threadName, balancer.thread.id());
  return vyr_detach_thread(balancer.instance.logger(), balancer.thread, deadline) ? VYR_SUCCESS : VYR_BUSY;
}

}  // namespace

VyrLoadBalancer* vyrLBInit(VyrTxInstance& instance, int* error) {
  if (instance.config.LBLayerMaxMemoryKBytes < 1 || instance.config.LBLayerBuffersSizeBytes < 1) {
    setError(error, VYR_ERR_BAD_PARAMETER);
    return nullptr;
  }
  // From here each early return runs vyrLBDestroy, which also stops and joins a thread that was
  // started.
  std::unique_ptr<VyrLoadBalancer, void (*)(VyrLoadBalancer*)> balancer(
      new VyrLoadBalancer(instance), [](VyrLoadBalancer* failed) { vyrLBDestroy(*failed); });
  if (!createPool(*balancer)) {
    logAllocationFailure(instance.logger(), "vyrLBInit", sizeof(VyrBufferPool));
    setError(error, VYR_ERR_MEMORY);
    return nullptr;
  }
  // Must precede startThread, because the thread reads the spin count of work and waits on it.
  poll_wait_init(balancer->work, instance.settings.LBThreadPollMicro);
  if (!startThread(*balancer)) {
    setError(error, VYR_ERR_GENERAL);
    return nullptr;
  }
  vyr_log(instance.logger(), says::balancer::created, instance.number);
  // The caller now owns the balancer and gives it back through vyrLBDestroy.
  return balancer.release();
}

int vyrLBStop(VyrLoadBalancer& balancer, std::int32_t timeoutMilli) {
  vyr_log(balancer.instance.logger(), says::balancer::stopping, __LINE__, balancer.instance.number);
  askThreadToStop(balancer);
  // An instance may also have streams without load balancing; their balanced is null.
  forEachTopic(balancer.instance, [](vyrTxTopic& stream) {
    if (stream.balanced != nullptr) vyrLBCloseTopic(*stream.balanced);
  });
  return vyrlb_stop_thread(balancer, timeoutMilli);
}

void vyrLBDestroy(VyrLoadBalancer& balancer) {
  vyr_log(balancer.instance.logger(), says::balancer::destroying, __LINE__, balancer.instance.number);
  askThreadToStop(balancer);
  // The lists below belong to the thread or are shared with it, so they may be walked without a
  // lock only after it has ended.
  balancer.thread.join();
  for (const auto* list : {&balancer.activeTopics, &balancer.newTopics, &balancer.removedTopics})
    for (const StreamPtr& stream : *list) vyrlb_destroy_topic(*stream->balanced);
  delete &balancer;
}

void vyrLBWakeThread(VyrLoadBalancer& balancer) {
  poll_wait_signal(balancer.work);
}

}  // namespace kx::twb::tx
