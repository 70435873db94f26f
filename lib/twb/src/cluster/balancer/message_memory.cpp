/*
 * Provides and takes back the memory of messages, each a single block with the record first, then
 * one placement per partition, then the content. Blocks that fit come from the balancer's limited
 * pool by way of a small cache in each topic; larger ones come from pools of doubling sizes, and
 * the largest from malloc. The record remembers its pool, with null for malloc, and
 * vyrlb_release_msg goes by that. Buffers of the limited pool can be returned in batches.
 */
#include "lib/twb/src/cluster/balancer/message_memory.h"

#include <cstdlib>

namespace kx::twb::tx {
namespace {

constexpr std::int64_t bufferAllowance = 72;  // beyond LBLayerBuffersSizeBytes
constexpr std::int32_t mostIdleBuffers = 4096;
constexpr std::size_t smallestHeapBlock = 1024;
constexpr std::size_t idleBytesOfEachSize = 4 << 20;
constexpr int triesWithAWait = 2;

constexpr auto relaxed = std::memory_order_relaxed;

void* takeCached(VyrLBTopic& topic) {
  std::size_t count = topic.cached.load(relaxed);
  if (count == 0)
    count = bpool_get_n(*topic.balancer.pool, std::span(topic.cache).first(topic.balancer.cacheSize));
  if (count == 0) return nullptr;
  // Load and store are separate steps, which holds only because callers come one at a time, under
  // the lock of the transmitter's topic.
  topic.cached.store(count - 1, relaxed);
  return topic.cache[count - 1];
}

void* takeBuffer(VyrLBTopic& topic, bool mayWait) {
  VyrBufferPool& pool = *topic.balancer.pool;
  void* buffer = takeCached(topic);
  if (buffer == nullptr) buffer = bpool_get(pool);
  if (buffer != nullptr || !mayWait) return buffer;

  topic.stream.pending.submitterWaits = true;  // so that those who may not wait do not queue up behind it
  // The exchange uses the release up, so it ends one wait only. It is tried only while there is no
  // buffer, so a wait that succeeds does not consume it.
  while (buffer == nullptr && !topic.releasesSubmitter.exchange(false) && !isEnding(topic))
    buffer = bpool_get(pool, triesWithAWait);
  topic.stream.pending.submitterWaits = false;
  return buffer;
}

VyrBufferPool* poolFor(const VyrLoadBalancer& balancer, std::size_t size) {
  if (size <= balancer.pool->settings.bufferSize) return balancer.pool.get();
  // The sizes rise, so the first that fits is the smallest. A pool that could not be created is
  // passed over for the next larger one.
  for (const std::unique_ptr<VyrBufferPool>& blocks : balancer.heapBlocks)
    if (blocks != nullptr && size <= blocks->settings.bufferSize) return blocks.get();
  return nullptr;
}

}  // namespace

bool createPool(VyrLoadBalancer& balancer) {
  const vyrTConfig& config = balancer.instance.config;
  const std::int64_t size = config.LBLayerBuffersSizeBytes + bufferAllowance;
  // Multiplied in 64 bits, so that a large setting does not overflow. With 1000 KB and buffers of
  // 1096 bytes the count is 934.
  const auto count = static_cast<std::int32_t>(std::int64_t{config.LBLayerMaxMemoryKBytes} * 1024 / size);
  // A count of 934 gives batches of up to 116. Below 8 the size is 0, and vyrlb_release_msg then
  // returns each buffer at once.
  balancer.putBackSize = std::min(static_cast<std::size_t>(count / 8), mostPutBackBuffers);
  balancer.pool = bpool_create({.bufferSize = static_cast<std::size_t>(size),
                                .capacity = std::min(count, mostIdleBuffers),
                                .limit = count});
  for (std::size_t blockSize = smallestHeapBlock;
       std::unique_ptr<VyrBufferPool> & blocks : balancer.heapBlocks) {
    blocks = bpool_create(
        {.bufferSize = blockSize, .capacity = static_cast<std::int32_t>(idleBytesOfEachSize / blockSize)});
    blockSize *= 2;
  }
  // The pools for larger blocks are optional, since malloc can stand in for them.
  return balancer.pool != nullptr;
}

void fillCache(VyrLBTopic& topic) {
  while (topic.cached < topic.balancer.cacheSize) {
    void* buffer = bpool_get(*topic.balancer.pool);
    if (buffer == nullptr) return;
    topic.cache[topic.cached++] = buffer;
  }
}

void returnCache(VyrLBTopic& topic) {
  bpool_put_n(*topic.balancer.pool, std::span(topic.cache).first(topic.cached.exchange(0)));
}

VyrLBMessage* vyrLBAllocMessage(VyrLBTopic& topic, std::size_t length, bool mayWait) {
  const std::size_t partitions = topic.partitions.size();
  const std::size_t size = sizeof(VyrLBMessage) + partitions * sizeof(Placement) + length;
  VyrBufferPool* const pool = poolFor(topic.balancer, size);
  const bool limited = pool == topic.balancer.pool.get();
  void* memory = limited           ? takeBuffer(topic, mayWait)
                 : pool != nullptr ? bpool_get(*pool)
                                   : std::malloc(size);
  if (memory == nullptr) {
    // An exhausted limited pool is an expected state, not a failed allocation, so it is not
    // logged.
    if (!limited) logAllocationFailure(topic.logger(), "vyrLBAllocMessage", size);
    return nullptr;
  }
  auto* message = new (memory) VyrLBMessage{.pool = pool,
                                            .length = static_cast<std::uint32_t>(length),
                                            .partitionCount = static_cast<std::uint8_t>(partitions)};
  std::ranges::fill(message->placements(), notSent);
  return message;
}

std::span<std::uint8_t> contentOf(VyrLBMessage& message) {
  // The content starts right behind the last placement, so partitionCount must not change after
  // the allocation.
  return {reinterpret_cast<std::uint8_t*>(message.placements().data() + message.partitionCount),
          message.length};
}

void vyrlb_release_msg(VyrLBTopic& topic, VyrLBMessage& message, Release how) {
  VyrLoadBalancer& balancer = topic.balancer;
  if (message.pool == nullptr) {
    std::free(&message);
  } else if (how == Release::directly || message.pool != balancer.pool.get()) {
    bpool_put(*message.pool, &message);
  } else {
    // Not one atomic step, so only one thread at a time may release in batches.
    const std::size_t count = balancer.putBackCount.load(relaxed);
    balancer.putBack[count] = &message;
    balancer.putBackCount.store(count + 1, relaxed);
    if (count + 1 >= balancer.putBackSize) returnPutBackBatch(balancer);
  }
}

void returnPutBackBatch(VyrLoadBalancer& balancer) {
  bpool_put_n(*balancer.pool, std::span(balancer.putBack).first(balancer.putBackCount.exchange(0)));
}

}  // namespace kx::twb::tx
