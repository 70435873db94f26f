// What a topic has done. Counters only rise; a reset moves a baseline.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

namespace kx::twb::tx {

// Raised by one thread at a time, which saves the locked instruction. Any thread may read it.
class Counter {
 public:
  void operator+=(std::uint64_t amount) { value_.store(value() + amount, std::memory_order_relaxed); }
  void operator++() { *this += 1; }
  std::uint64_t value() const { return value_.load(std::memory_order_relaxed); }

 private:
  std::atomic<std::uint64_t> value_{0};
};

struct Totals {
  std::uint64_t messages = 0, bytes = 0, packets = 0, repairBytes = 0, repairPackets = 0, naks = 0, acks = 0;

  Totals operator+(const Totals& o) const {
    return {
        messages + o.messages,           bytes + o.bytes, packets + o.packets, repairBytes + o.repairBytes,
        repairPackets + o.repairPackets, naks + o.naks,   acks + o.acks};
  }
  Totals operator-(const Totals& o) const {
    return {
        messages - o.messages,           bytes - o.bytes, packets - o.packets, repairBytes - o.repairBytes,
        repairPackets - o.repairPackets, naks - o.naks,   acks - o.acks};
  }
};

struct Counts {
  Totals total, sinceReset;
};

struct TopicCounters {
  Counter messages;  // under the topic lock

  // Under the send lock.
  Counter bytes, packets, repairBytes, repairPackets;
  Counter batchesClosed, batchesNotDue, batchesLocked;

  // Under the repair lock. They count sequence numbers, not NAK packets.
  Counter naks, naksNotServed, naksOutsideWindow;
  Counter acks;

  mutable std::mutex resetLock;  // guards the baseline, which no count may be read behind
  Totals baseline;

  // Of the last quarter second; written by the Monitor thread, which owns the marks too.
  std::atomic<std::int32_t> packetRate{0}, rateKbps{0};
  std::uint64_t packetsMark = 0, bytesMark = 0, naksMark = 0;

  Totals totals() const {
    return {messages.value(),      bytes.value(), packets.value(), repairBytes.value(),
            repairPackets.value(), naks.value(),  acks.value()};
  }
  Counts counts() const {
    const std::lock_guard hold(resetLock);
    const Totals total = totals();
    return {total, total - baseline};
  }
  void reset() {
    const std::lock_guard hold(resetLock);
    baseline = totals();
  }
};

}  // namespace kx::twb::tx
