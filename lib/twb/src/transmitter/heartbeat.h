// When a topic sends an SPM. After its data stops they come quickly, so that a lost last packet is noticed,
// and then ever more rarely.
#pragma once

#include <atomic>
#include <cstdint>

namespace kx::twb::tx {

// Times are milliseconds of the instance clock.
constexpr bool hasPassed(std::uint64_t since, std::int64_t span, std::uint64_t now) {
  return since + static_cast<std::uint64_t>(span) < now;
}

struct Heartbeat {
  explicit Heartbeat(std::uint64_t now) : lastSent(now), lastSpm(now), lastAmbient(now) {}

  std::atomic<std::int32_t> interval{0};  // the longest step; below 1: no heartbeats
  std::atomic<std::int32_t> firstStep{0};

  // Any thread may set these; the sender clears them.
  std::atomic<bool> spmDue{false};      // behind the data of the next pass
  std::atomic<bool> spmRebuild{false};  // it has news, and goes ahead of the data

  // Written by the sender.
  std::atomic<std::uint64_t> lastSent;  // a packet of any type
  std::atomic<std::uint64_t> lastSpm;
  std::atomic<bool> dataSinceSpm{true};

  // The SPM thread's.
  std::int64_t step = 0;
  std::uint64_t lastAmbient;
};

void setHeartbeatInterval(Heartbeat& heartbeat, std::int32_t interval, std::int32_t interHeartbeatMin);

// For the sender.
void notePacketSent(Heartbeat& heartbeat, bool isSpm, std::uint64_t now);

struct HeartbeatSituation {
  bool backup = false;  // its data is not sent
  bool tcpBlocked = false;
  bool unacknowledgedData = false;
};

// What the SPM thread finds out about a topic.
struct SpmNeed {
  bool now = false;
  std::int64_t lookAgainWithin = INT32_MAX;

  void lookAgainIn(std::int64_t milliseconds) {
    if (milliseconds < lookAgainWithin) lookAgainWithin = milliseconds;
  }
};

void heartbeatStep(Heartbeat& heartbeat, const HeartbeatSituation& situation, std::uint64_t now,
                   SpmNeed& need);
// PGM wants an SPM now and then also while data flows.
void ambientStep(Heartbeat& heartbeat, std::int32_t ambientInterval, std::uint64_t now, SpmNeed& need);

}  // namespace kx::twb::tx
