/*
 * Records events under one mutex and lets tests read them or wait for them. Changes of the
 * counters wake waitUntil; requests and problems don't, since its condition sees only the
 * counters.
 */
#include "tests/queuemanager/journal.h"

#include <chrono>

namespace standin {

namespace {

constexpr std::chrono::minutes Patience{1};
// Checked before a text is added, so the last one may go past it; later ones are dropped.
constexpr std::size_t LongestProblems = 64 * 1024;

}  // namespace

void Journal::count(int Counters::*counter, int change) {
  std::lock_guard lock(mutex_);
  counters_.*counter += change;
  changed_.notify_all();
}

void Journal::request(std::uint8_t type, std::span<const std::uint8_t> firstSegment) {
  std::lock_guard lock(mutex_);
  Requests& requests = requests_[type];
  ++requests.count;
  // Replaces the previous request of the type; only the count remembers earlier ones.
  requests.last.assign(firstSegment.begin(), firstSegment.end());
}

void Journal::statistics(StatisticsRun run) {
  std::lock_guard lock(mutex_);
  statistics_.push_back(std::move(run));
  ++counters_.statisticsRuns;
  changed_.notify_all();
}

void Journal::problem(const std::string& text) {
  std::lock_guard lock(mutex_);
  if (problems_.size() < LongestProblems) problems_ += text + "\n";
}

Counters Journal::counters() const {
  std::lock_guard lock(mutex_);
  return counters_;
}

int Journal::requests(std::uint8_t type) const {
  std::lock_guard lock(mutex_);
  return requests_[type].count;
}

Bytes Journal::lastRequest(std::uint8_t type) const {
  std::lock_guard lock(mutex_);
  return requests_[type].last;
}

std::vector<StatisticsRun> Journal::statistics() const {
  std::lock_guard lock(mutex_);
  return statistics_;
}

std::string Journal::problems() const {
  std::lock_guard lock(mutex_);
  return problems_;
}

// False when a minute passes first. The condition runs with the mutex held, so it must not call
// the journal.
bool Journal::waitUntil(const std::function<bool(const Counters&)>& reached) const {
  std::unique_lock lock(mutex_);
  return changed_.wait_for(lock, Patience, [&] { return reached(counters_); });
}

}  // namespace standin
