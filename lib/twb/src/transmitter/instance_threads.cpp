#include "lib/twb/src/transmitter/instance_threads.h"

#include <algorithm>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/local_interfaces.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/repair.h"
#include "lib/twb/src/transmitter/spm_thread.h"
#include "lib/twb/src/transmitter/timer_tasks.h"

namespace kx::twb::tx {
namespace {

constexpr int traceStartThreads = 507;

bool prepareFireOut(VyrTxInstance& instance) {
  const AdvancedSettings& settings = instance.settings;
  for (std::int32_t i = 0; i < settings.MaxFireOutQueues; ++i) instance.fireOutQueues.emplace_back();
  for (std::int32_t i = 0; i < settings.MaxFireOutThreads; ++i) {
    FireOutThread& thread = instance.fireOut.emplace_back();
    thread.index = static_cast<std::size_t>(i);
    poll_wait_init(thread.work, settings.FireoutPollMicro);
    if (fireout_init(instance, false, thread.dataSockets) &&
        fireout_init(instance, true, thread.repairSockets))
      continue;
    vyr_log(instance.logger(), says::fireOutWithoutSocket);
    return false;
  }
  return true;
}

// For the threads whose bodies are the foundation's.
template <typename Body>
auto announced(const VyrTxInstance& instance, const char* name, Body body) {
  return [&instance, name, body] {
    vyr_log(instance.logger(), says::threadRunning, name, currentThreadId(), currentSystemThreadId());
    body();
    vyr_log(instance.logger(), says::threadStopped, name, currentThreadId());
  };
}

void endWaitsFor(SocketSet& sockets) {
  for (VyrSocket& socket : sockets) socket.closing = true;
}

void askThreadsToStop(VyrTxInstance& instance) {
  instance.stop.request();
  instance.timer.stop.request();
  poll_wait_close(instance.spmWait);
  ea_request_stop(*instance.announcer);
  if (instance.bucket != nullptr) token_bucket_stop(*instance.bucket);
  endWaitsFor(instance.directSockets);
  for (FireOutThread& thread : instance.fireOut) {
    endWaitsFor(thread.dataSockets);
    endWaitsFor(thread.repairSockets);
    poll_wait_close(thread.work);
  }
}

std::int64_t patienceMilli(const AdvancedSettings& settings) {
  const std::int64_t steps =
      std::max(std::min<std::int32_t>(settings.InterHeartbeatMinMilli, 6000) / 100, 20);
  return (5 * steps + 5) * 20;
}

void closeSockets(VyrTxInstance& instance) {
  for (VyrSocket* socket : {&instance.udpRepairSocket, &instance.rawRepairSocket, &instance.tcpSocket})
    if (NetworkError error; !vyrCloseSocket(*socket, error))
      vyr_log(instance.logger(), says::repairSocketNotClosed, error.text);
  for (FireOutThread& thread : instance.fireOut) {
    thread.dataSockets.clear();
    thread.repairSockets.clear();
    vyr_log(instance.logger(), says::fireOutSocketsClosed, thread.index);
  }
}

}  // namespace

bool start_transmitter_threads(VyrTxInstance& instance) {
  const OperationTrace trace(traceStartThreads, "start_transmitter_threads");
  if (!prepareFireOut(instance)) return false;
  if (!set_timer_tasks(instance)) {
    vyr_log(instance.logger(), says::timerTasksNotSet);
    return false;
  }
  ThreadAttributes attributes;
  vyr_set_thread_attributes(instance.settings.ThreadPriority, instance.settings.ThreadAffinity, 0, attributes,
                            "Tx Thread", instance.logger());
  const auto start = [&](VyrThread& thread, const char* name, std::function<void()> body) {
    const int result = cumCreateThread(thread, attributes, name, std::move(body));
    if (result != 0) vyr_log(instance.logger(), says::threadNotCreated, name, result);
    return result == 0;
  };

  for (FireOutThread& thread : instance.fireOut)
    if (!start(thread.thread, "FireOut", [&] { runFireOutThread(instance, thread); })) return false;
  const bool started =
      start(instance.repair.thread, "Repair", [&] { runRepairThread(instance); }) &&
      (!instance.usesTcp() ||
       start(instance.tcpRepair.thread, "TcpRepair", [&] { runTcpRepairThread(instance); })) &&
      start(instance.spmThread, "Spm", [&] { runSpmThread(instance); }) &&
      start(instance.monitorThread, "Monitor",
            announced(instance, "MonitorThread", [&] { TaskTimer(instance.timer); })) &&
      start(instance.announcerThread, "EventAnnouncer",
            announced(instance, "EventAnnouncer", [&] { EventAnnouncer(*instance.announcer); }));
  if (started) ea_set_running(*instance.announcer);
  return started;
}

bool stop_transmitter_threads(VyrTxInstance& instance, std::int32_t timeoutMilli) {
  askThreadsToStop(instance);
  const Deadline deadline =
      deadlineIn(std::max<std::int64_t>(patienceMilli(instance.settings), timeoutMilli));
  bool stopped = true;
  for (FireOutThread& thread : instance.fireOut)
    stopped &= vyr_detach_thread(instance.logger(), thread.thread, deadline);
  for (VyrThread* thread : {&instance.repair.thread, &instance.tcpRepair.thread, &instance.spmThread,
                            &instance.monitorThread, &instance.announcerThread})
    stopped &= vyr_detach_thread(instance.logger(), *thread, deadline);
  if (stopped)
    closeSockets(instance);
  else
    vyr_log(instance.logger(), says::threadsStillRunning);
  return stopped;
}

}  // namespace kx::twb::tx
