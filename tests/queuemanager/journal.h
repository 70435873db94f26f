/*
 * Collects counters, requests, statistics and problems from several threads. Readers get copies,
 * which later events don't change.
 */
#pragma once

#include <array>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <span>
#include <string>

#include "tests/queuemanager/queue_manager.h"

namespace standin {

// What happened, for tests to read.
class Journal {
 public:
  // A negative change lowers the counter.
  void count(int Counters::*counter, int change);
  void request(std::uint8_t type, std::span<const std::uint8_t> firstSegment);
  void statistics(StatisticsRun run);
  void problem(const std::string& text);

  Counters counters() const;
  int requests(std::uint8_t type) const;
  Bytes lastRequest(std::uint8_t type) const;
  std::vector<StatisticsRun> statistics() const;
  std::string problems() const;
  bool waitUntil(const std::function<bool(const Counters&)>& reached) const;

 private:
  struct Requests {
    // Counts whole requests, though last keeps only the first segment.
    int count = 0;
    Bytes last;
  };

  // Mutable because the const readers lock and wait, too.
  mutable std::mutex mutex_;
  mutable std::condition_variable changed_;
  Counters counters_;
  // One entry for every value of the one-byte type, so no index needs a check.
  std::array<Requests, 256> requests_;
  std::vector<StatisticsRun> statistics_;
  std::string problems_;
};

}  // namespace standin
