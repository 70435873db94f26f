#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>

#include "lib/twb/src/foundation/buffer_pool.h"
#include "lib/twb/src/foundation/linked_queue.h"
#include "lib/twb/src/foundation/sequence_number.h"
#include "lib/twb/src/network/addresses.h"
#include "lib/twb/src/packets/packet_format.h"

namespace kx::twb::rx {

// The head of a buffer. Behind it lies a datagram, or a message that is put together from pieces.
struct vyrRxPacket {
  QueueLink<vyrRxPacket> link;  // in its port's backlog, later in its stream's unordered queue

  // As it arrived.
  std::uint32_t length = 0;
  std::uint32_t ticket = 0;      // its turn among the packets of its port
  std::uint64_t connection = 0;  // of a TCP port
  SocketAddress source;

  // Seconds; 0 unless latency monitoring sampled it.
  double submitTime = 0;
  double receiveTime = 0;
  double processingTime = 0;

  // Once it is stored in a stream.
  SequenceNumber sequence;
  bool numbered = false;
  std::uint64_t firstMessage = 0;
  Bytes payload;

  std::uint8_t* area() { return reinterpret_cast<std::uint8_t*>(this + 1); }
};

using PacketQueue = LinkedQueue<vyrRxPacket, &vyrRxPacket::link>;

struct ReleaseBuffer {
  VyrBufferPool* pool = nullptr;  // null: a block of the heap

  void operator()(vyrRxPacket* buffer) const {
    if (pool != nullptr)
      bpool_put(*pool, buffer);
    else
      std::free(buffer);
  }
};

using BufferHold = std::unique_ptr<vyrRxPacket, ReleaseBuffer>;

// Null when memory runs out. The area is not cleared, so what is never written takes no memory.
inline BufferHold allocateHeapBuffer(std::size_t areaSize) {
  void* block = std::malloc(sizeof(vyrRxPacket) + areaSize);
  return BufferHold(block != nullptr ? new (block) vyrRxPacket : nullptr);
}

}  // namespace kx::twb::rx
