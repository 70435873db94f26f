// vyrTxStop.
#include <algorithm>
#include <thread>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/instance_threads.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"
#include "lib/twb/src/transmitter/topic_closing.h"

namespace kx::twb::tx {
namespace {

using namespace std::chrono_literals;

constexpr int traceFreeMemory = 506;
constexpr int traceStop = 490;
constexpr std::int32_t shortestDrain = 500;
constexpr auto drainStep = 20ms;

// No topic comes meanwhile, and a second stop is turned away. Made and ended under the API mutex.
class StopUnderWay {
 public:
  explicit StopUnderWay(VyrTxInstance& instance) : instance_(instance) { instance_.beingStopped = true; }
  ~StopUnderWay() { instance_.beingStopped = false; }
  StopUnderWay(const StopUnderWay&) = delete;
  StopUnderWay& operator=(const StopUnderWay&) = delete;

 private:
  VyrTxInstance& instance_;
};

// A load-balanced topic's messages still go to the topics of its destinations, so these end after it.
void endStreams(VyrTxInstance& instance) {
  forEachTopic(instance, [](vyrTxTopic& topic) {
    if (topic.accepting && (topic.parent == nullptr || vyrLBHasPassedAllOn(*topic.parent->balanced)))
      stopAccepting(topic);
  });
}

void drain(ApiHold& hold, VyrTxInstance& instance, std::int32_t drainMilli) {
  vyr_log(instance.logger(), says::instanceStopping, instance.number);
  endStreams(instance);
  {
    const WithoutApiMutex others(hold);
    const Deadline end = deadlineIn(std::max(drainMilli, shortestDrain));
    for (; instance.loadBalancer != nullptr && std::chrono::steady_clock::now() < end; endStreams(instance))
      std::this_thread::sleep_for(drainStep);
    std::this_thread::sleep_until(end);
  }

  vyr_log(instance.logger(), says::threadsStopping, instance.number);
  instance.state = InstanceState::stopping;
  // Before the threads are waited for: a callback on one of them may wait in a submit.
  forEachTopic(instance, markClosed);
}

// Each of these three is false while threads still run.

bool stopThreads(VyrTxInstance& instance) {
  if (stop_transmitter_threads(instance, instance.settings.ThreadTerminationTimeoutMilli)) return true;
  vyr_log(instance.logger(), says::threadsNotStopped, instance.number);
  return false;
}

bool stopBalancer(VyrTxInstance& instance) {
  VyrLoadBalancer* balancer = instance.loadBalancer;
  if (balancer == nullptr) return true;
  const int result = vyrLBStop(*balancer, instance.settings.ThreadTerminationTimeoutMilli);
  vyr_log(instance.logger(), result == VYR_SUCCESS ? says::balancerStopped : says::balancerNotStopped,
          instance.number, result);
  return result != VYR_BUSY;
}

bool stopCoordination(VyrTxInstance& instance, int& error) {
  twbCMClient* client = instance.coordination;
  if (client == nullptr) return true;
  const int result = stopCoordinationClient(*client, instance.settings.ThreadTerminationTimeoutMilli, &error);
  vyr_log(instance.logger(), result == VYR_SUCCESS ? says::coordinationStopped : says::coordinationNotStopped,
          instance.number, error);
  return result != VYR_BUSY;
}

bool stopAllThreads(ApiHold& hold, VyrTxInstance& instance, int& coordinationError) {
  const WithoutApiMutex callbacks(hold);
  return stopThreads(instance) && stopBalancer(instance) && stopCoordination(instance, coordinationError);
}

void closeStreamIdFile(VyrTxInstance& instance) {
  const std::unique_ptr<VyrUidTable> table = std::move(instance.topics.streamIds);
  if (table == nullptr) return;
  forEachTopic(instance,
               [&](vyrTxTopic& topic) { vyr_uid_free(*table, topic.sourcePort, 0, false, vyr_wallclock()); });
  vyr_uid_close(*table, vyr_wallclock());
}

// The record itself goes with its last holder, who may be a submitter on its way out.
void free_transmitter_memory(VyrTxInstance& instance) {
  const OperationTrace trace(traceFreeMemory, "free_transmitter_memory");
  if (VyrLoadBalancer* balancer = instance.loadBalancer.exchange(nullptr)) vyrLBDestroy(*balancer);
  if (instance.bucket != nullptr) vyr_log(instance.logger(), says::bucketDestroyed, instance.number);
  instance.log.removeConfigurations();
  setInstance(instance.number, nullptr);
}

int vyr_Tx_Stop(const std::int32_t* number, std::int32_t drainMilli, int* error) {
  if (number == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  ApiHold hold = vyr_tx_api_lock();
  const std::shared_ptr<VyrTxInstance> instance = findInstance(*number);
  if (instance == nullptr) return fail(error, VYR_ERR_INSTANCE_INVALID);
  if (instance->beingStopped) return fail(error, VYR_ERR_THREADS_ACTIVE);

  const StopUnderWay underWay(*instance);
  drain(hold, *instance, drainMilli);
  int coordinationError = 0;
  if (!stopAllThreads(hold, *instance, coordinationError)) return fail(error, VYR_ERR_THREADS_ACTIVE);

  instance->state = InstanceState::notRunning;
  closeStreamIdFile(*instance);
  vyr_log(instance->logger(), says::instanceStopped, instance->number);
  free_transmitter_memory(*instance);
  if (instance->usesMonitor) {
    monitorTxStop(hold, instance->number, instance->monitorWord);
    release_monitor_library(hold);
  }
  setError(error, coordinationError);
  return VYR_SUCCESS;
}

}  // namespace
}  // namespace kx::twb::tx

int vyrTxStop(const int32_t* instance, int32_t drain_milli, int* error) {
  using namespace kx::twb;
  return runOperation(__func__, error, [&] {
    OperationTrace trace(tx::traceStop, "vyrTxStop");
    return trace.result(tx::vyr_Tx_Stop(instance, drain_milli, error));
  });
}
