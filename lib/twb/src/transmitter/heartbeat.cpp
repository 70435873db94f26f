/*
 * Works out whether a topic needs an SPM now and how soon to look again. notePacketSent records
 * what has left; the step functions compare those times with the clock and merge their findings
 * into one SpmNeed, where the shortest look-again time wins.
 */
#include "lib/twb/src/transmitter/heartbeat.h"

#include <algorithm>

namespace kx::twb::tx {
namespace {

constexpr std::int32_t shortestStep = 5;
constexpr std::int64_t reminderInterval = 250;

// Without heartbeats, receivers still have to hear of data that they have not acknowledged.
void reminderStep(const Heartbeat& heartbeat, const HeartbeatSituation& situation, std::uint64_t now,
                  SpmNeed& need) {
  if (!situation.unacknowledgedData) return;
  const std::uint64_t since =
      situation.backup || situation.tcpBlocked ? heartbeat.lastSpm : heartbeat.lastSent;
  need.now |= hasPassed(since, reminderInterval, now);
  need.lookAgainIn(reminderInterval);
}

}  // namespace

void setHeartbeatInterval(Heartbeat& heartbeat, std::int32_t interval, std::int32_t interHeartbeatMin) {
  // An interval of 10000 with a minimum of 500 gives 500, since 10000 / 16 is 625. An interval of
  // 40 would give 2 and is raised to 5.
  heartbeat.firstStep = std::max(std::min(interHeartbeatMin, interval / 16), shortestStep);
  // Stored after the first step, because heartbeatStep reads the two in the opposite order: once
  // it sees heartbeats turned on, a first step is there too.
  heartbeat.interval = interval;
  heartbeat.dataSinceSpm = true;
}

void notePacketSent(Heartbeat& heartbeat, bool isSpm, std::uint64_t now) {
  heartbeat.lastSent.store(now, std::memory_order_relaxed);
  heartbeat.dataSinceSpm.store(!isSpm, std::memory_order_relaxed);
  if (isSpm) heartbeat.lastSpm.store(now, std::memory_order_relaxed);
}

void heartbeatStep(Heartbeat& heartbeat, const HeartbeatSituation& situation, std::uint64_t now,
                   SpmNeed& need) {
  const std::int64_t interval = heartbeat.interval, firstStep = heartbeat.firstStep;
  if (interval <= 0) return reminderStep(heartbeat, situation, now, need);
  if (situation.backup) {
    need.now |= hasPassed(heartbeat.lastSpm, interval, now);
    return need.lookAgainIn(interval);
  }
  need.lookAgainIn(firstStep);
  if (!situation.tcpBlocked && !hasPassed(heartbeat.lastSent, firstStep, now)) return;
  if (heartbeat.dataSinceSpm || heartbeat.step == 0) heartbeat.step = firstStep;
  if (!hasPassed(heartbeat.lastSpm, std::min(heartbeat.step, interval), now)) return;
  // With a first step of 500 and an interval of 10000, the gaps of a quiet topic are 500, 2000,
  // 8000 and then 10000. New data starts them afresh.
  heartbeat.step = std::min(4 * heartbeat.step, interval);
  need.now = true;
}

void ambientStep(Heartbeat& heartbeat, std::int32_t ambientInterval, std::uint64_t now, SpmNeed& need) {
  if (!hasPassed(heartbeat.lastAmbient, ambientInterval, now)) return;
  heartbeat.lastAmbient = now;
  need.now = true;
}

}  // namespace kx::twb::tx
