#include <set>
#include <thread>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/foundation/monitor.h"
#include "lib/twb/src/receiver/feedback.h"
#include "lib/twb/src/receiver/groups.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/receiver/instance_threads.h"
#include "lib/twb/src/receiver/interfaces.h"
#include "lib/twb/src/receiver/life_cycle.h"
#include "lib/twb/src/receiver/message_store.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_generator.h"
#include "lib/twb/src/receiver/ports.h"
#include "lib/twb/src/receiver/print_outs.h"
#include "lib/twb/src/receiver/streams.h"
#include "lib/twb/src/receiver/topics.h"

namespace kx::twb::rx {
namespace {

constexpr std::int64_t stepsForGoodbyes = 10, stepsForThreads = 1000;

// A callback that does not return may hold the lock, and must not hold up the stop before its time runs.
template <typename TryToLock>
bool lockBy(Deadline deadline, TryToLock tryToLock) {
  while (!tryToLock()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::yield();
  }
  return true;
}

// Unicast transmitters hear that nobody listens any more.
void sayGoodbye(VyrRxInstance& instance) {
  const std::int64_t patience = stepsForGoodbyes * instance.baseWaitMilli();
  const Deadline deadline = deadlineIn(patience);
  RwHold table(instance.streams.lock, RwHold::none);
  if (!lockBy(deadline, [&] { return table.tryShared(); })) return;
  for (const StreamRef& stream : instance.streams.inOrder) {
    StreamHold hold(stream->lock, std::defer_lock);
    if (stream->unicast && lockBy(deadline, [&] { return hold.try_lock(); }))
      answerHandshake(instance, *stream, handshakeRejected);
  }
  table.release();
  awaitResponses(instance, patience);
}

Deadline deadlineForThreads(const RxAdvanced& advanced) {
  const std::int64_t timeout = advanced.ThreadTerminationTimeoutMilli;
  return timeout == largestValue ? Deadline::max()
                                 : deadlineIn(std::max(stepsForThreads * advanced.BaseWaitMili, timeout));
}

bool stopRetrievals(VyrRxInstance& instance) {
  bool stopped = true;
  for (const TopicRef& topic : instance.topics)
    if (topic) stopped &= stopRetrieval(*topic, instance.advanced.ThreadTerminationTimeoutMilli);
  return stopped;
}

// The API mutex is given up meanwhile: a callback that is waited for may be waiting for that. Nothing else
// can change the instance, since only a stop finds one that no longer runs, and a second stop is turned away.
class StopUnderWay {
 public:
  StopUnderWay(ApiHold& api, const VyrRxInstance& instance) : api_(api), slot_(instance.slot) {
    slots().insert(slot_);
    api_.unlock();
  }
  ~StopUnderWay() {
    api_.lock();
    slots().erase(slot_);
  }

  static bool of(const VyrRxInstance& instance) { return slots().contains(instance.slot); }

 private:
  // Under the API mutex. Never destroyed: a stop may be called while the process ends.
  static std::set<std::int32_t>& slots() {
    static auto& all = *new std::set<std::int32_t>;
    return all;
  }

  ApiHold& api_;
  const std::int32_t slot_;
};

bool awaitCallbacks(ApiHold& api, VyrRxInstance& instance) {
  instance.stop.request();  // still under the mutex: from here on no port is removed
  const StopUnderWay underWay(api, instance);
  return stop_receiver_threads(instance, deadlineForThreads(instance.advanced)) && stopRetrievals(instance);
}

// False only while its threads run.
bool stopCoordination(VyrRxInstance& instance) {
  if (!instance.coordination) return true;
  int error = 0;
  const int result =
      stopCoordinationClient(*instance.coordination, instance.advanced.ThreadTerminationTimeoutMilli, &error);
  if (result == VYR_BUSY && error == 0) error = VYR_ERR_THREADS_ACTIVE;
  if (result == VYR_SUCCESS)
    vyr_log(instance.logger, message::clientStopped, instance.name);
  else
    vyr_log(instance.logger, message::clientNotStopped, instance.name, errorText(error), error);
  return result != VYR_BUSY;
}

}  // namespace

VyrRxInstance::~VyrRxInstance() {
  groupClock.reset();
  vyr_logger_release(logger);
}

int vyrRStop(ApiHold& api, VyrRxInstance& instance, std::int32_t& handle) {
  if (StopUnderWay::of(instance)) return VYR_ERR_THREADS_ACTIVE;
  instance.logLevel = 0;
  if (instance.state.exchange(InstanceState::stopping) == InstanceState::running) sayGoodbye(instance);
  if (!awaitCallbacks(api, instance) || !stopCoordination(instance)) return VYR_ERR_THREADS_ACTIVE;
  vyr_log(instance.logger, message::instanceThreadsStopped, instance.name);

  const int code = free_recv_data(instance);
  removeInstance(instance.slot);
  handle = -1;
  if (instance.monitored) {
    monitorRxStop(api, instance.slot, instance.monitorWord);
    release_monitor_library(api);
  }
  return code;
}

int free_recv_data(VyrRxInstance& instance) {
  for (std::size_t slot = 0; slot < instance.topics.size(); ++slot)
    if (const TopicRef topic = instance.topics[slot]) close_rx_topic(instance, *topic);
  leaveAllGroups(instance);
  instance.nakWork.responses.clear();
  const int ofPorts = closePorts(instance), ofNakSockets = close_nack_sockets(instance);
  flush_rejected_streams(instance, "free_recv_data");

  instance.coordination.reset();
  for (const LogConfiguration configuration : {advancedLog, applicationLog, monitorLog})
    vyr_log_config_remove(instance.name, configuration);
  instance.logFile.reset();
  return ofPorts != VYR_SUCCESS ? ofPorts : ofNakSockets;
}

}  // namespace kx::twb::rx
