// The timer's clock stands still while a task waits, so no task waits for the stream table: it comes back in
// a millisecond instead.
#include "lib/twb/src/receiver/timer_tasks.h"

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/hand_over.h"
#include "lib/twb/src/receiver/heartbeat.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/packet_parser.h"
#include "lib/twb/src/receiver/snapshot_report.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// In milliseconds, as are the other periods here and the timer's times.
constexpr std::uint64_t soon = 1, second = 1000, minute = 60000;
constexpr std::uint64_t alertPeriod = 100, topicPeriod = 250, rejectionPeriod = 500;

// Each task gives the time at which it is due next.
struct Tick {
  // When the pass was meant to run and when it does run. A task counts its next time from one or
  // the other: from now it never catches up, from due it keeps its rhythm.
  std::uint64_t due, now;
};

// Copies of the two lists, so that no callback runs under the table's hold. False when that cannot be had.
class Census {
 public:
  // The table is held only while the lists are copied. The copies go into vectors that the
  // instance keeps for its timer, so their room is reused from pass to pass and two of these must
  // never live at once. A suspended instance yields nothing, and its lock is not even tried.
  explicit Census(VyrRxInstance& instance)
      : topics(instance.timerMemory.topics), streams(instance.timerMemory.streams) {
    RwHold table(instance.streams.lock, RwHold::none);
    taken_ = !instance.suspended && table.tryShared();
    if (!taken_) return;
    topics = instance.topics;
    streams = instance.streams.inOrder;
  }
  // Gives up the references but keeps the vectors' room. A record closed during the pass may lose
  // its last reference here.
  ~Census() {
    topics.clear();
    streams.clear();
  }

  explicit operator bool() const { return taken_; }

  // Holds null where a slot of the instance's table is free, so a loop must test each entry.
  std::vector<TopicRef>& topics;
  std::vector<StreamRef>& streams;

 private:
  bool taken_ = false;
};

// ---- Alerts ----

// What a taker would be told now. The buffer that raises an alert counts in what the alert tells.
PoolCounts probe(VyrBufferPool& pool) {
  // The state comes from the attempt to get a buffer, and the counts are read before that buffer
  // goes back. With no buffer to be had, the counts are still good.
  PoolState state = PoolState::normal;
  void* buffer = bpool_get(pool, 1, &state);
  PoolCounts counts = bpool_counts(pool);
  counts.state = state;
  if (buffer != nullptr) bpool_put(pool, buffer);
  return counts;
}

// Tells only of a change between normal and not normal: a move from one abnormal state to another
// is stored but stays silent. A MemoryAlertPctHi of 0 turns this off before the state is stored.
void watchMemory(VyrRxInstance& instance, const PoolCounts& pool) {
  const bool alert = pool.state != PoolState::normal;
  if (instance.advanced.MemoryAlertPctHi == 0 ||
      (instance.alerts.memory.exchange(pool.state) != PoolState::normal) == alert)
    return;
  // Widened first, since 30,000,000 * 100 would not fit in 32 bits. 450 in use of 500 gives 90.
  const auto percent = static_cast<std::int32_t>(std::int64_t{pool.inUse} * 100 / pool.limit);
  vyr_log(instance.logger, alert ? message::memoryAlertOn : message::memoryAlertOff, pool.inUse, pool.limit);
  put_rx_instance_event(instance, alert ? VYR_MEMORY_ALERT_ON : VYR_MEMORY_ALERT_OFF,
                        {alert ? "Memory Alert On." : "Memory Alert Off.", percent});
}

// An end of 0 means that there is no crisis. While one runs the pool's state is not looked at.
// With a cycle of 5000, one that starts at 10000 ends at 15000: the pass at 15000 leaves it, the
// one at 15100 clears it, and a new one can start at the pass after that.
void watchForCrisis(VyrRxInstance& instance, PoolState state, std::uint64_t now) {
  Relaxed<std::uint64_t>& end = instance.alerts.memoryCrisisEnd;
  if (end != 0) {
    if (now > end) end = 0;
  } else if (state == PoolState::limitReached || state == PoolState::beyondLimit) {
    end = now + instance.advanced.MemoryCrisisCycle;
    // The system has less to give than the limit allows.
    if (state == PoolState::beyondLimit) bpool_set_limit(*instance.packetPool, 0);
  }
}

// Two thresholds keep the alert from flickering. With 500 as the high and 100 as the low one, it
// goes on at 501, stays on at 100 and goes off at 99. The rate is the one that throughputTask last
// worked out, so it changes about once a second.
void watchNakRate(VyrRxInstance& instance) {
  const RxAdvanced& advanced = instance.advanced;
  const std::int32_t rate = instance.counters.repairsRequested.rate;
  bool& alert = instance.alerts.nakRate;
  if (advanced.NackAlertRateHi == 0 ||
      (alert ? rate >= advanced.NackAlertRateLo : rate <= advanced.NackAlertRateHi))
    return;
  alert = !alert;
  vyr_log(instance.logger, alert ? message::nakAlertOn : message::nakAlertOff, rate);
  put_rx_instance_event(instance, alert ? VYR_NACK_ALERT_ON : VYR_NACK_ALERT_OFF,
                        {alert ? "Nack Alert On." : "Nack Alert Off.", rate});
}

// Needs neither list, so it does without a Census and tests for suspension itself. One probe
// serves both memory checks, which therefore judge the same state.
std::uint64_t alertTask(VyrRxInstance& instance, Tick tick) {
  if (instance.suspended) return tick.now + soon;
  const PoolCounts pool = probe(*instance.packetPool);
  watchMemory(instance, pool);
  watchForCrisis(instance, pool.state, tick.now);
  watchNakRate(instance);
  return tick.now + alertPeriod;
}

// ---- Topics ----

std::uint64_t takeGoBackSnapshot(vyrRxTopic& topic, std::uint64_t now) {
  GoBack& goBack = topic.goBack;
  if (now < goBack.due) return goBack.due;
  // Without new messages the readings stay as they are, so an idle topic keeps its position,
  // though its due time still moves on.
  if (const std::uint64_t next = topic.nextMessage; goBack.newest < next) {
    // Shifts the readings by one, working from the inside out: newest takes next, middle the old
    // newest, oldest the old middle.
    goBack.oldest = std::exchange(goBack.middle, std::exchange(goBack.newest, next));
    // The oldest reading plus what came in the latest interval. Readings of 1, 100 and 250 with a
    // next of 500 become 100, 250 and 500, which gives 100 + 500 - 250 = 350. As oldest is at most
    // middle, the position never passes newest.
    goBack.position = goBack.oldest + goBack.newest - goBack.middle;
  }
  return goBack.due = now + topic.parameters.goback_time_milli;
}

// Comes back at the earliest due time of its topics, but within a second in any case, so that a
// topic created meanwhile is soon seen.
std::uint64_t goBackTask(VyrRxInstance& instance, Tick tick) {
  const Census census(instance);
  if (!census) return tick.now + soon;
  std::uint64_t next = tick.now + second;
  for (const TopicRef& topic : census.topics)
    if (topic && topic->goesBack()) next = std::min(next, takeGoBackSnapshot(*topic, tick.now));
  return next;
}

// Most of the work is avoided by looking before locking. A topic whose operation lock is not had
// is left for a later pass; if a purge was due, its next chance comes a minute on, as topicTask
// has already moved that time. The operation lock comes first, then the filter lock.
void tidyFilters(VyrRxInstance& instance, vyrRxTopic& topic, bool purgeDue) {
  const bool purges = purgeDue && topic.flowFilter.flowCount > 0;
  if (topic.labels.count == 0 && !purges) return;
  const OperationHold operation(instance, topic, 0, TopicOwner::housekeeping);
  if (!operation) return;
  const auto filters = topic.holdFilters();
  if (topic.labels.hasUnsorted()) sort_label_list(topic.labels);
  if (!purges) return;
  flow_table_purge(topic.flowFilter.accepted, instance.clock);
  flow_table_purge(topic.flowFilter.rejected, instance.clock);
}

std::uint64_t topicTask(VyrRxInstance& instance, Tick tick) {
  const Census census(instance);
  if (!census) return tick.now + soon;
  const bool purgeDue = tick.now >= instance.timerMemory.nextFlowPurge;
  if (purgeDue) instance.timerMemory.nextFlowPurge = tick.now + minute;
  for (const TopicRef& topic : census.topics)
    if (topic) tidyFilters(instance, *topic, purgeDue);
  // Acknowledgement points are released only for failover streams that are not backups. A stream
  // whose lock is taken is passed over until the next pass, because waiting would hold up the
  // clock.
  for (const StreamRef& stream : census.streams) {
    if (!stream->topic->isFailover() || stream->isBackup()) continue;
    if (const StreamHold hold(stream->lock, std::try_to_lock); hold)
      release_failover_ack_points(instance, *stream);
  }
  return tick.now + topicPeriod;
}

// ---- Streams ----

void noticeSingleDestination(const VyrRxInstance& instance, vyrRxStream& stream) {
  const StreamHold hold(stream.lock, std::try_to_lock);
  const std::uint64_t now = instance.clock;
  if (!hold || stream.mbu != MbuState::severalDestinations) return;
  if (now <= stream.lastStalePacket + minute || now >= stream.lastActivity + minute / 2) return;
  stream.mbu = MbuState::oneDestination;
  vyr_log(instance.logger, message::oneDestinationAgain, stream.idText);
}

void trimQueue(VyrRxInstance& instance, vyrRxTopic& topic) {
  trim_topic_queue(instance, topic);
  // Reads and clears the count in one step, so that packets trimmed meanwhile go into the next
  // report and none is told twice.
  const std::uint64_t trimmed = topic.queue.trimmed.untold.exchange(0);
  if (trimmed == 0) return;
  vyr_log(instance.logger, message::queueTrimmed, trimmed, topic.name, topic.parameters.max_pending_packets,
          topic.parameters.max_queueing_time_milli, trimmed);
  putTopicEvent(instance, topic, eventAbout(0, 0, "", topic.name), VYR_RECEIVE_QUEUE_TRIMMED,
                {"Packets were trimmed from receive queue.", eventCount(trimmed)});
}

// The stream passes and the queue trimming run without the table's hold, so the callbacks that
// their events cause may use the receiver's table.
std::uint64_t streamTask(VyrRxInstance& instance, Tick tick) {
  const Census census(instance);
  if (!census) return tick.now + soon;
  for (const StreamRef& stream : census.streams) {
    tellLosses(instance, *stream);
    noticeSingleDestination(instance, *stream);
    sweepUnfinishedMessages(instance, *stream);
  }
  for (const TopicRef& topic : census.topics)
    if (topic && topic->isQueued() && topic->limitsQueue()) trimQueue(instance, *topic);
  return tick.now + second;
}

// ---- The rest ----

std::uint64_t rx_clock_task(VyrRxInstance& instance, Tick tick) {
  instance.clock = tick.now;
  return tick.now + soon;
}

std::uint64_t rejectionTask(VyrRxInstance& instance, Tick tick) {
  expireRejections(instance, tick.now);
  return tick.now + rejectionPeriod;
}

// Units per second since the last reading. 3000 packets in 1500 ms give 3000 * 1000 / 1500 = 2000.
// For bytes the unit is 128, a kilobit: 256000 bytes in 1000 ms give 2000. Multiplying first keeps
// the fraction, and elapsed must not be 0.
void measure(Throughput& throughput, std::uint64_t elapsed, std::uint64_t unit = 1) {
  const std::uint64_t total = throughput.count.total();
  const std::int32_t rate =
      eventCount((total - std::exchange(throughput.lastReading, total)) * second / (elapsed * unit));
  throughput.rate = rate;
  throughput.peak.improve(rate, std::greater());
}

std::uint64_t throughputTask(VyrRxInstance& instance, Tick tick) {
  constexpr std::uint64_t bytesInKilobit = 128;
  InstanceCounters& counters = instance.counters;
  // The last pass set due to its own time plus a second, so this is the time since that pass.
  // After a pass at 5000, due is 6000; running at 6200 gives 1200.
  const std::uint64_t elapsed = tick.now - tick.due + second;
  for (Throughput* packets : {&counters.packets, &counters.feedbackPackets, &counters.repairsRequested})
    measure(*packets, elapsed);
  for (Throughput* bytes : {&counters.bytes, &counters.feedbackBytes})
    measure(*bytes, elapsed, bytesInKilobit);
  return tick.now + second;
}

// Counts from due, so lateness does not add up: due at 60000 and run at 60007, a cycle of 10000
// leads to 70000. A cycle of 0 means no reports, and the setting is read again a second later.
// Unlike the tasks with a Census, the report is made under the table's shared hold.
std::uint64_t rx_snapshot_task(VyrRxInstance& instance, Tick tick) {
  const std::uint64_t cycle = instance.advanced.SnapShotCycle;
  if (cycle == 0) return tick.now + second;
  RwHold table(instance.streams.lock, RwHold::none);
  if (!table.tryShared()) return tick.due + soon;
  snapshot_report_R(instance);
  return tick.due + cycle;
}

// Its user pointer is a limiter and not the instance, so it is added as it is and not through run.
std::uint64_t rx_rate_refill_task(std::uint64_t due, std::uint64_t now, void* limiter, TaskData&) {
  rate_limiter_refill(*static_cast<VyrRateLimiter*>(limiter), due, now);
  // From now: a refill pays for its lateness, which would else be paid for again by every later one.
  return now + rateLimiterRefillMilli;
}

// A task that runs out of memory is tried again in a while.
template <std::uint64_t (*task)(VyrRxInstance&, Tick)>
std::uint64_t run(std::uint64_t due, std::uint64_t now, void* instance, TaskData&) {
  // Stands if the pass is cut short before the task has given its own next time.
  std::uint64_t next = now + alertPeriod;
  runPass("TaskTimer", [&] { next = task(*static_cast<VyrRxInstance*>(instance), {due, now}); });
  return next;
}

}  // namespace

// The timer gets plain pointers to the instance and its limiters, which must therefore outlive the
// tasks. A failed addition does not take back the earlier ones.
bool addTimerTasks(VyrRxInstance& instance) {
  const std::uint64_t now = instance.clock;
  bool added = true;
  for (const TaskCallback task : {run<rx_clock_task>, run<alertTask>, run<rejectionTask>, run<goBackTask>,
                                  run<topicTask>, run<throughputTask>, run<streamTask>})
    added &= task_timer_add(instance.timer, {now, task, &instance});
  for (VyrRateLimiter* limiter : {instance.repairLimiter.get(), instance.multicastNakLimiter.get()})
    if (limiter != nullptr) added &= task_timer_add(instance.timer, {now, rx_rate_refill_task, limiter});
  // The first report comes half a cycle after the start. It is not added once another addition has
  // failed.
  return added && task_timer_add(instance.timer, {now + instance.advanced.SnapShotCycle / 2,
                                                  run<rx_snapshot_task>, &instance});
}

}  // namespace kx::twb::rx
