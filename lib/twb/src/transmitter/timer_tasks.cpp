#include "lib/twb/src/transmitter/timer_tasks.h"

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/rate_control.h"
#include "lib/twb/src/transmitter/statistics.h"
#include "lib/twb/src/transmitter/topic_closing.h"

namespace kx::twb::tx {
namespace {

constexpr int traceSetTimerTasks = 508;
constexpr int cycleMilli = 10;
constexpr std::uint64_t everyCycle = 1;

// Each is told how late it runs, and gives the milliseconds until its next run.

// The timer's own clock stands still while a task blocks, so this one reads the real one.
std::uint64_t tx_clock_tick_task(VyrTxInstance& instance, std::uint64_t) {
  instance.clock = calibratedMilliseconds();
  return everyCycle;
}

std::uint64_t tx_closed_topics_task(VyrTxInstance& instance, std::uint64_t) {
  remove_closed_topics(instance, vyr_tx_clock_ms(instance));
  return 250;
}

std::uint64_t tx_stream_monitor_task(VyrTxInstance& instance, std::uint64_t) {
  monitor_all_streams(instance);
  return monitorPeriodMilli;
}

std::uint64_t tx_snapshot_task(VyrTxInstance& instance, std::uint64_t) {
  const std::int32_t cycle = instance.settings.SnapshotCycleMilli;
  if (cycle < 1) return 10000;
  snapshot_report_T(instance);
  return static_cast<std::uint64_t>(cycle);
}

std::uint64_t tx_batch_adapt_task(VyrTxInstance& instance, std::uint64_t) {
  refresh_tx_destinations(instance);
  return 2000;
}

std::uint64_t tx_dynamic_rate_task(VyrTxInstance& instance, std::uint64_t) {
  update_dynamic_rate(instance);
  return 40;
}

std::uint64_t token_bucket_refill_task(VyrTxInstance& instance, std::uint64_t) {
  token_bucket_refill(*instance.bucket, vyr_time_now());
  return everyCycle;
}

std::uint64_t tx_fireout_kick_task(VyrTxInstance& instance, std::uint64_t) {
  kickFireOut(instance);
  if (VyrLoadBalancer* balancer = instance.loadBalancer) vyrLBWakeThread(*balancer);
  return 50;
}

std::uint64_t tx_repair_second_task(VyrTxInstance& instance, std::uint64_t lateness) {
  const std::uint64_t repairs = instanceCounts(instance).total.repairPackets;
  check_repair_alert(instance, repairs - std::exchange(instance.counters.repairsAtLastSecond, repairs),
                     1000 + lateness);
  return 1000;
}

template <std::uint64_t (*task)(VyrTxInstance&, std::uint64_t)>
std::uint64_t run(std::uint64_t due, std::uint64_t now, void* instance, TaskData&) {
  std::uint64_t pause = everyCycle;
  runPass("MonitorThread", [&] { pause = task(*static_cast<VyrTxInstance*>(instance), now - due); });
  return now + pause;
}

}  // namespace

bool set_timer_tasks(VyrTxInstance& instance) {
  const OperationTrace trace(traceSetTimerTasks, "set_timer_tasks");
  const struct {
    TaskCallback callback;
    std::int32_t firstAfter;
    bool wanted = true;
  } tasks[] = {
      {run<tx_clock_tick_task>, 0},
      {run<tx_closed_topics_task>, 100},
      {run<tx_stream_monitor_task>, 100},
      {run<tx_snapshot_task>, instance.settings.SnapshotCycleMilli},
      {run<tx_batch_adapt_task>, 1000},
      {run<tx_dynamic_rate_task>, 100, instance.config.LimitTransRate == VYR_RATE_DYNAMIC},
      {run<token_bucket_refill_task>, cycleMilli, instance.bucket != nullptr},
      {run<tx_fireout_kick_task>, 100},
      {run<tx_repair_second_task>, 1000},
  };
  instance.timer.cycleMilli = cycleMilli;
  const std::uint64_t now = vyr_tx_clock_ms(instance);
  for (const auto& task : tasks) {
    if (!task.wanted || task_timer_add(instance.timer, {now + static_cast<std::uint64_t>(task.firstAfter),
                                                        task.callback, &instance}))
      continue;
    task_timer_clear(instance.timer);
    vyr_log(instance.logger(), says::timerTaskNotAdded);
    return false;
  }
  return true;
}

}  // namespace kx::twb::tx
