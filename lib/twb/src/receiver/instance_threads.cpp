#include "lib/twb/src/receiver/instance_threads.h"

#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_generator.h"
#include "lib/twb/src/receiver/packet_processor.h"
#include "lib/twb/src/receiver/timer_tasks.h"

namespace kx::twb::rx {
namespace {

bool start(VyrRxInstance& instance, VyrThread& thread, const char* name, std::function<void()> body) {
  const int result =
      cumCreateThread(thread, instance.threadAttributes, name, [logger = instance.logger, name, body] {
        vyr_log(logger, message::threadRunning, name, currentThreadId(), currentSystemThreadId());
        vyr_log(logger, message::threadPriority, name, print_thread_priority());
        body();
        vyr_log(logger, message::threadStopped, name, currentThreadId());
      });
  if (result == 0)
    vyr_log(instance.logger, message::threadCreated, name, thread.id());
  else
    vyr_log(instance.logger, message::threadNotCreated, name, result);
  return result == 0;
}

bool startTimer(VyrRxInstance& instance) {
  if (!addTimerTasks(instance)) {
    task_timer_clear(instance.timer);
    vyr_log(instance.logger, message::tasksNotCreated);
    return false;
  }
  instance.timer.cycleMilli = instance.advanced.TaskTimerCycle;
  return start(instance, instance.timerThread, "TaskTimer", [&instance] { TaskTimer(instance.timer); });
}

bool startAnnouncer(VyrRxInstance& instance) {
  VyrEventAnnouncer& announcer = *instance.announcer;
  if (!start(instance, instance.announcerThread, "EventAnnouncer",
             [&announcer] { EventAnnouncer(announcer); }))
    return false;
  ea_set_running(announcer);
  return true;
}

// One for each port, and with the defaults two that store and deliver meanwhile.
bool startPacketProcessors(VyrRxInstance& instance) {
  const RxAdvanced& advanced = instance.advanced;
  const std::int32_t extra =
      std::max(advanced.NumExthreads + 1 + (advanced.UseNoMA != 0 ? advanced.NumMAthreads.get() : 0), 0);
  instance.sizes.backlogLimit = extra > 0 ? instance.sizes.maxPackets / instance.portCount / 4 : 0;
  for (const PortRef& port : instance.ports)
    if (!startPacketProcessor(instance, port->isDedicated() ? port : nullptr)) return false;
  for (std::int32_t count = 0; count < extra; ++count)
    if (!startPacketProcessor(instance, nullptr)) return false;
  return true;
}

bool startMessageAnnouncers(VyrRxInstance& instance) {
  while (instance.advanced.UseNoMA == 0 && instance.messageAnnouncerCount < instance.advanced.NumMAthreads) {
    if (!start(instance, instance.messageAnnouncers.emplace_back(), "MessageAnnouncer",
               [&instance] { message_announcer_loop(instance); }))
      return false;
    instance.messageAnnouncerCount.add();
  }
  return true;
}

// Under the lock, so that it cannot fall between a thread's look at the stop flag and its sleep.
void wakeAll(std::mutex& lock, std::condition_variable& condition) {
  const std::lock_guard hold(lock);
  condition.notify_all();
}

void askThreadsToStop(VyrRxInstance& instance) {
  instance.stop.request();
  instance.timer.stop.request();
  if (instance.announcer) ea_request_stop(*instance.announcer);
  for (VyrRateLimiter* limiter : {instance.repairLimiter.get(), instance.multicastNakLimiter.get()})
    if (limiter != nullptr) rate_limiter_disable(*limiter);

  instance.unicastNaks.closing = true;
  for (RxInterface& interface : instance.config.interfaces)
    if (interface.multicastNaks) interface.multicastNaks->closing = true;
  for (const PortRef& port : instance.ports)
    if (port->isSharedMemory()) SHM_close(*port->socket.region);

  wakeAll(instance.ready.lock, instance.ready.changed);
  wakeAll(instance.delivery.lock, instance.delivery.scheduled);
  wakeAll(instance.nakWork.lock, instance.nakWork.arrived);
}

}  // namespace

bool start_receiver_threads(VyrRxInstance& instance) {
  const RxAdvanced& advanced = instance.advanced;
  vyr_set_thread_attributes(advanced.ThreadPriority, advanced.ThreadAffinity, advanced.ThreadStackSize,
                            instance.threadAttributes, "Rx Thread", instance.logger);
  return startTimer(instance) && startAnnouncer(instance) && startPacketProcessors(instance) &&
         start(instance, instance.nakThread, "NAKGenerator", [&instance] { NAKGenerator(instance); }) &&
         startMessageAnnouncers(instance);
}

bool startPacketProcessor(VyrRxInstance& instance, const PortRef& ownPort) {
  // The body is kept until the thread is joined, and must not keep a removed port that long.
  const auto body = [&instance, port = std::weak_ptr(ownPort)] { PacketProcessor(instance, port.lock()); };
  if (!start(instance, instance.packetProcessors.emplace_back(), "PacketProcessor", body)) return false;
  instance.packetProcessorCount.add();
  return true;
}

bool stop_receiver_threads(VyrRxInstance& instance, Deadline deadline) {
  askThreadsToStop(instance);
  vyr_log(instance.logger, message::waitingForThreads);
  bool stopped = true;
  const auto await = [&](VyrThread& thread) {
    stopped &= vyr_detach_thread(instance.logger, thread, deadline);
  };
  await(instance.nakThread);
  await(instance.timerThread);
  std::ranges::for_each(instance.messageAnnouncers, await);
  std::ranges::for_each(instance.packetProcessors, await);
  await(instance.announcerThread);
  vyr_log(instance.logger, stopped ? message::threadsStopped : message::threadsStillRunning);
  return stopped;
}

}  // namespace kx::twb::rx
