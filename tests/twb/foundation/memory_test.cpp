// Containers, the buffer pool and the histogram.
#include <gtest/gtest.h>
#include <sanitizer/asan_interface.h>

#include <deque>
#include <thread>

#include "lib/twb/src/foundation/buffer_pool.h"
#include "lib/twb/src/foundation/histogram.h"
#include "lib/twb/src/foundation/linked_queue.h"
#include "lib/twb/src/foundation/ring.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/system.h"

namespace kx::twb {
namespace {

TEST(Ring, BehavesAsABoundedQueueWhileItGrowsAndItsNumbersWrap) {
  constexpr std::size_t limit = 200;
  // The numbers start 256 before the wrap, which 5000 steps leave far behind.
  Ring<int> ring(limit, SequenceNumber{0xFFFFFF00});
  std::deque<int> model;
  harness::Garbage random(3);
  for (int step = 0; step < 5000; ++step) {
    // Of ten choices six add, one removes from anywhere and three take the oldest. The ring so
    // gains about one item in five steps, reaches its limit of 200 after some 1000 and then stays
    // near it, where refused additions are tested too.
    const auto choice = random.below(10);
    if (choice < 6) {
      ASSERT_EQ(ring.push(step), model.size() < limit);
      if (model.size() < limit) model.push_back(step);
    } else if (!model.empty()) {
      // Taking the oldest is the case of position 0, so both ways of removing share the checks
      // against the model.
      const std::size_t position = choice == 6 ? random.below(model.size()) : 0;
      ASSERT_EQ(*ring.find(ring.firstNumber() + static_cast<int>(position)), model[position]);
      ASSERT_EQ(choice == 6 ? ring.removeAt(position) : ring.pop(), model[position]);
      model.erase(model.begin() + static_cast<int>(position));
    }
    // The numbers just outside the ring must find nothing, also when the ring is empty and both
    // ends meet.
    ASSERT_EQ(ring.find(ring.firstNumber() - 1), nullptr);
    ASSERT_EQ(ring.find(ring.nextNumber()), nullptr);
  }
  EXPECT_EQ(ring.peak(), limit);
  EXPECT_TRUE(ring.firstNumber().after(SequenceNumber{0}));
  EXPECT_FALSE(Ring<int>(0).push(1));
}

TEST(Ring, TrimsAcrossTheWrapAndStopsAtNumberZero) {
  struct Record {
    SequenceNumber sequence;
  };
  Ring<Record> ring(10);
  for (const std::uint32_t number : {0xFFFFFFFDU, 0xFFFFFFFEU, 1U, 3U, 0U, 4U})
    ASSERT_TRUE(ring.push(Record{{number}}));
  EXPECT_EQ(ring.trim({0xFFFFFFFC}), 0);
  // Takes 0xFFFFFFFD, 0xFFFFFFFE and 1, as the comparison goes across the wrap, and stops at 3.
  // The next call takes 3 and then stops at the record numbered 0, although 4 behind it would
  // qualify.
  EXPECT_EQ(ring.trim({2}), 3);
  EXPECT_EQ(ring.trim({9}), 1);
}

TEST(LinkedQueue, RefusesAnItemThatIsQueuedAnywhere) {
  struct Item {
    QueueLink<Item> link;
  } a, b, c;
  LinkedQueue<Item, &Item::link> queue, other;
  for (Item* item : {&a, &b, &c}) ASSERT_TRUE(queue.push(*item));
  // An item has one link, so it can be in one queue at a time. The refusal must also hold for c,
  // the last in the queue, which has no successor to give it away.
  EXPECT_FALSE(queue.push(c));
  EXPECT_FALSE(other.push(a));
  EXPECT_FALSE(other.remove(a));

  // The queue goes from a, b, c to a, b, then to b, and a is added again at the end. Moving up to
  // five items therefore moves the two that there are, in their order.
  EXPECT_TRUE(queue.remove(c));
  EXPECT_EQ(queue.pop(), &a);
  EXPECT_TRUE(queue.push(a));
  EXPECT_EQ(queue.moveTo(other, 5), 2);
  EXPECT_EQ(queue.pop(), nullptr);
  for (Item* expected : {&b, &a}) EXPECT_EQ(other.pop(), expected);
}

TEST(BufferPool, RoundsSizesAndClearsOnlyNewBuffers) {
  // Sizes do not simply go to the next power of two: 1025 becomes 1280, not 2048.
  const std::pair<std::size_t, std::size_t> sizes[] = {
      {1, 64}, {64, 64}, {65, 128}, {1000, 1024}, {1025, 1280}};
  for (const auto& [asked, given] : sizes)
    EXPECT_EQ(bpool_create({.bufferSize = asked})->settings.bufferSize, given);
  // Bytes 8 to 10 do not fit in the 10 bytes asked for. Rounding up to 64 does not rescue such a
  // request.
  EXPECT_EQ(bpool_create({.bufferSize = 10, .clearOffset = 8, .clearLength = 3}), nullptr);

  const auto pool = bpool_create({.bufferSize = 64, .capacity = 1, .clearOffset = 0, .clearLength = 8});
  auto* word = static_cast<std::uint64_t*>(bpool_get(*pool));
  // Finds the zero of a new buffer and leaves a 7, which must still be there when the same buffer
  // is handed out again below.
  EXPECT_EQ(std::exchange(*word, 7), 0);
  EXPECT_TRUE(bpool_put(*pool, word));
#ifdef __SANITIZE_ADDRESS__
  EXPECT_TRUE(__asan_address_is_poisoned(word));
#endif
  ASSERT_EQ(bpool_get(*pool), word);
  EXPECT_EQ(*word, 7);
  bpool_put(*pool, word);
}

TEST(BufferPool, KeepsToItsLimitUnlessToldOtherwise) {
  const auto pool = bpool_create({.bufferSize = 64, .capacity = 1, .limit = 2});
  void *first = bpool_get(*pool), *second = bpool_get(*pool);
  PoolState state;
  // Both allowed buffers are in use, so the wait runs out with nothing.
  EXPECT_EQ(bpool_get(*pool, 2, &state), nullptr);
  EXPECT_EQ(state, PoolState::limitReached);
  void* third = bpool_get(*pool, whateverTheLimit, &state);
  EXPECT_EQ(state, PoolState::beyondLimit);
  // The pool has no use for the buffer beyond the limit and does not keep it.
  EXPECT_FALSE(bpool_put(*pool, third));

  std::jthread waiter([&] { EXPECT_EQ(bpool_get(*pool, 10000), second); });
  // The buffer is returned only when the other thread is known to wait. Otherwise that thread
  // might simply find it idle, and waking a waiter would go untested.
  ASSERT_TRUE(harness::eventually([&] {
    const std::lock_guard hold(pool->lock);
    return pool->waiters == 1;
  }));
  bpool_put(*pool, second);
  waiter.join();

  bpool_put_n(*pool, std::array{first, second});
  EXPECT_EQ(bpool_counts(*pool).inExistence, 1) << "there is room for one idle buffer";
  EXPECT_EQ(bpool_counts(*pool).inUse, 0);
}

TEST(BufferPool, TheAlertBeginsAboveTheHighMarkAndEndsAtTheLowOne) {
  const auto pool = bpool_create({.bufferSize = 64, .capacity = 20, .highMark = 10, .lowMark = 5});
  std::vector<void*> held;
  // Gives buffers back until one fewer than wanted is held, then takes one, because the state is
  // reported only by taking. Going from 11 to 6 thus returns six and takes one.
  const auto stateWith = [&](std::size_t inUse) {
    for (; held.size() >= inUse; held.pop_back()) bpool_put(*pool, held.back());
    PoolState state{};
    while (held.size() < inUse) held.push_back(bpool_get(*pool, 1, &state));
    return state;
  };
  using enum PoolState;
  // Six in use means alert on the way down from 11, and ten means normal on the way up from 5:
  // between the marks the earlier state lasts.
  for (const auto& [inUse, expected] :
       {std::pair{10, normal}, {11, alert}, {6, alert}, {5, normal}, {10, normal}})
    EXPECT_EQ(stateWith(static_cast<std::size_t>(inUse)), expected) << inUse;
  bpool_put_n(*pool, held);

  std::array<void*, 20> taken;
  // Asked for 20, the pool stops at 11, the number with which the alert begins.
  EXPECT_EQ(bpool_get_n(*pool, taken), 11);
  bpool_put_n(*pool, std::span(taken).first(11));
  // A limit of 0 does not stay 0 but becomes the high mark.
  bpool_set_limit(*pool, 0);
  EXPECT_EQ(bpool_counts(*pool).limit, 10);
}

TEST(Histogram, ReportsPercentilesAndStartsAnewWhenAsked) {
  const auto histogram = lat_create(100, 0.001, 10);
  // Samples are rounded to whole units before they are counted: 0.0006 becomes 0.001 and shares
  // bucket 1 with the first. The minimum is therefore 0.001, and the mean is (1 + 1 + 2 + 10) / 4
  // = 3.5 units, where the raw samples would give 3.4.
  for (const double sample : {0.001, 0.0006, 0.002, 0.010}) lat_add_sample(histogram.get(), sample);
  std::uint32_t buckets[3];
  VyrLatencyReport report{};
  report.buckets = buckets;
  report.bucket_capacity = 3;
  report.reset = 1;

  // Messages are counted from the 10 given at creation, so 17 makes 7. The reset moves that base
  // to 17, and the next report with 18 shows 1.
  lat_report(histogram.get(), &report, 17);
  EXPECT_EQ(std::tuple(report.samples, report.messages, report.buckets_copied, buckets[1]),
            std::tuple(4U, 7U, 3, 2U));
  EXPECT_DOUBLE_EQ(report.percentile_50, 0.001);
  EXPECT_DOUBLE_EQ(report.percentile_90, 0.010);
  EXPECT_DOUBLE_EQ(report.mean, 0.0035);
  EXPECT_DOUBLE_EQ(report.minimum, 0.001);

  lat_report(histogram.get(), &report, 18);
  EXPECT_EQ(std::tuple(report.samples, report.messages, report.maximum, report.reset),
            std::tuple(0U, 1U, 0.0, 1));
}

TEST(Histogram, APercentileBeyondTheLastBucketIsTheMaximum) {
  const auto histogram = lat_create(100, 0.001, 0);
  for (int count = 0; count < 96; ++count) lat_add_sample(histogram.get(), 0.002);
  // 0.0996 rounds to unit 100, one past the last of the buckets 0 to 99, so all four are out of
  // range. With 96 samples at 0.002, the 95th lies there, while the 99th has no bucket and is
  // given as the maximum.
  for (const double sample : {0.0996, 0.5, 1e300, 2.0}) lat_add_sample(histogram.get(), sample);
  VyrLatencyReport report{};
  lat_report(histogram.get(), &report, 0);
  EXPECT_EQ(report.out_of_range, 4);
  EXPECT_DOUBLE_EQ(report.percentile_95, 0.002);
  EXPECT_DOUBLE_EQ(report.percentile_99, 1e300);
}

}  // namespace
}  // namespace kx::twb
