/*
 * Checks how a conversation lends out memory: a receive buffer that keeps its contents, segment
 * buffers that are used again, and shared pool buffers with a count of their uses. Blocks are
 * taken with ccxAllocMem or registered with ccxHoldSegment, and both go back through ccxFreeMem,
 * which gets no more than their address. The last test does this from several threads at once, one
 * receiver and four consumers.
 */
#include "platform/channel/conversation_buffers.h"

#include <gtest/gtest.h>

#include <array>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

namespace {

class ConversationBuffers : public testing::Test {
 protected:
  ~ConversationBuffers() override { kx::emptyConversationMemory(&memory_); }

  char* allocate(kx::MemoryKind kind, std::uint32_t size) {
    char* block = nullptr;
    EXPECT_EQ(kx::rcOk, kx::ccxAllocMem(&memory_, kind, size, &block));
    return block;
  }

  // A pool buffer that a receive thread holds, with one whole segment in it.
  static kx::PoolBuffer* bufferWithSegment() {
    kx::PoolBuffer* buffer = nullptr;
    EXPECT_EQ(kx::rcOk, kx::ccxPoolAlloc(1000, &buffer));
    // The allocation counts as one use, that of the receive thread; the segment adds the second.
    ++buffer->UseCount;
    return buffer;
  }

  kx::ConversationMemory memory_;
};

TEST_F(ConversationBuffers, TheReceiveBufferStaysWithItsContents) {
  char* buffer = allocate(kx::MemoryKind::receive, 1000);
  std::memcpy(buffer + 500, "next segment", 12);
  kx::ccxFreeMem(&memory_, buffer);        // the segment at its start
  kx::ccxFreeMem(&memory_, buffer + 100);  // and one further on
  EXPECT_EQ(buffer, allocate(kx::MemoryKind::receive, 1000));
  EXPECT_STREQ("next segment", std::string(buffer + 500, 12).c_str());

  // A much larger request may move the buffer, so the contents must come along at the same offset.
  const char* larger = allocate(kx::MemoryKind::receive, 5000000);
  EXPECT_EQ("next segment", std::string(larger + 500, 12));
}

TEST_F(ConversationBuffers, RequestsUseTheSameBuffersAgain) {
  const auto overlappingRequests = [this] {
    char* put = allocate(kx::MemoryKind::segment, 32000);
    char* heartbeat = allocate(kx::MemoryKind::segment, 28);
    // The 8 bytes in front of a block can be written too, so 8 + 28 = 36 bytes are filled for the
    // heartbeat. Filling the other block afterwards must leave its last byte alone.
    for (char* block : {put, heartbeat}) std::memset(block - 8, 0x55, 36);
    std::memset(put, 0x66, 32000);
    EXPECT_EQ(0x55, heartbeat[27]);
    kx::ccxFreeMem(&memory_, put);
    kx::ccxFreeMem(&memory_, heartbeat);
    return std::set<char*>{put, heartbeat};
  };
  const auto first = overlappingRequests();
  EXPECT_EQ(2U, first.size());
  for (int i = 0; i < 10; ++i) EXPECT_EQ(first, overlappingRequests());
}

TEST_F(ConversationBuffers, AHeldSegmentHasOneUseOfItsBuffer) {
  kx::PoolBuffer* buffer = bufferWithSegment();
  for (const int strippedHeader : {0, 8}) {
    const char* segment = buffer->Data + 100;
    ASSERT_EQ(kx::rcOk, kx::ccxHoldSegment(&memory_, segment, buffer));
    // No segment is held at this address, so the count stays at 2. A held one may be freed by its
    // start or from 8 bytes further on, and freeing it twice gives back one use.
    kx::ccxFreeMem(&memory_, segment + 200);
    EXPECT_EQ(2U, buffer->UseCount);
    kx::ccxFreeMem(&memory_, segment + strippedHeader);
    EXPECT_EQ(1U, buffer->UseCount);
    kx::ccxFreeMem(&memory_, segment + strippedHeader);
    EXPECT_EQ(1U, buffer->UseCount);
    ++buffer->UseCount;
  }
  ASSERT_EQ(kx::rcOk, kx::ccxHoldSegment(&memory_, buffer->Data, buffer));
  kx::emptyConversationMemory(&memory_);
  EXPECT_EQ(1U, buffer->UseCount);
  kx::ccxPoolFree(buffer);
}

TEST_F(ConversationBuffers, ACopiedBlockStartsWithoutBuffers) {
  memory_.CommsTraceBufferSize = 4096;
  allocate(kx::MemoryKind::receive, 1000);
  allocate(kx::MemoryKind::segment, 1000);
  kx::cciReportError2(&memory_, kx::conversationBroken);
  // The plain copy refers to the same buffers as the original. They must be forgotten before the
  // copy is emptied, or the original would lose them.
  kx::ConversationMemory copy = memory_;
  kx::forgetCopiedMemory(&copy);
  kx::emptyConversationMemory(&copy);
  EXPECT_EQ(4096, copy.CommsTraceBufferSize);
  EXPECT_EQ(0, kx::pendingError(&copy).Code);
  EXPECT_EQ(kx::conversationBroken, kx::pendingError(&memory_).Code);
}

// What a consumer got from the receive thread.
struct Delivery {
  // A null segment tells a consumer that nothing more will come.
  char* segment = nullptr;
  char content = 0;
};

class DeliveryQueue {
 public:
  void put(Delivery delivery) {
    const std::lock_guard lock(mutex_);
    waiting_.push_back(delivery);
    changed_.notify_one();
  }
  Delivery take() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !waiting_.empty(); });
    const Delivery first = waiting_.front();
    waiting_.pop_front();
    return first;
  }

 private:
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<Delivery> waiting_;
};

// One thread hands out segments in place, the others read them while they build requests. Nobody may find a
// buffer changed under its hands.
TEST_F(ConversationBuffers, ThreadsShareAConversation) {
  constexpr int consumerCount = 4;
  constexpr int rounds = 3000;
  constexpr std::uint32_t segmentLength = 64;
  constexpr std::uint32_t segmentsInBuffer = 3;
  DeliveryQueue queue;

  std::thread receiver([&] {
    kx::PoolBuffer* buffer = nullptr;
    ASSERT_EQ(kx::rcOk, kx::ccxPoolAlloc(segmentLength * segmentsInBuffer, &buffer));
    char content = 0;
    for (int round = 0; round < rounds; ++round) {
      // A count above 1 means that a consumer still has a segment in here, so the receiver gives
      // up its own use and writes into another buffer.
      if (buffer->UseCount != 1) {
        kx::ccxPoolFree(buffer);
        ASSERT_EQ(kx::rcOk, kx::ccxPoolAlloc(segmentLength * segmentsInBuffer, &buffer));
      }
      // The uses are added before the first segment is handed out; quick consumers could otherwise
      // bring the count to zero while the receiver still writes.
      buffer->UseCount += segmentsInBuffer;
      for (std::uint32_t i = 0; i < segmentsInBuffer; ++i) {
        char* segment = buffer->Data + i * segmentLength;
        std::memset(segment, ++content, segmentLength);
        ASSERT_EQ(kx::rcOk, kx::ccxHoldSegment(&memory_, segment, buffer));
        queue.put({segment, content});
      }
    }
    kx::ccxPoolFree(buffer);
    // One end mark for each consumer, queued behind the last segment so that the deliveries are
    // taken first.
    for (int i = 0; i < consumerCount; ++i) queue.put({});
  });

  const auto isFilledWith = [](const char* block, char content) {
    return std::string(segmentLength, content) == std::string_view(block, segmentLength);
  };
  std::vector<std::thread> consumers;
  for (int i = 0; i < consumerCount; ++i) {
    consumers.emplace_back([&, own = static_cast<char>('A' + i)] {
      while (true) {
        const Delivery delivery = queue.take();
        if (delivery.segment == nullptr) return;
        char* request = allocate(kx::MemoryKind::segment, segmentLength);
        std::memset(request, own, segmentLength);
        // The request was filled while the segment was held, and neither may show the other's
        // bytes, even after the segment is freed.
        EXPECT_TRUE(isFilledWith(delivery.segment, delivery.content));
        kx::ccxFreeMem(&memory_, delivery.segment);
        EXPECT_TRUE(isFilledWith(request, own));
        kx::ccxFreeMem(&memory_, request);
      }
    });
  }
  receiver.join();
  for (std::thread& consumer : consumers) consumer.join();
}

}  // namespace
