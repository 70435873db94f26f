// A packet in a pool buffer: what the transmitter knows about it, and behind that its bytes.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "lib/twb/src/foundation/buffer_pool.h"
#include "lib/twb/src/foundation/linked_queue.h"
#include "lib/twb/src/foundation/sequence_number.h"
#include "lib/twb/src/packets/packet_format.h"

namespace kx::twb::tx {

// Where a packet has the fields that are filled in later; 0 for one that it lacks. A topic's options change
// while it runs, so each packet knows its own.
struct PacketLayout {
  std::uint16_t messageInfo = 0;
  std::uint16_t fastAck = 0;
  std::uint16_t join = 0;
  std::uint16_t timestamp = 0;
  // These differ for each destination of an MBU topic.
  std::uint16_t sourceAddress = 0;
  std::uint16_t groupAddress = 0;
  std::uint16_t ports = 0;
  std::uint16_t mbuFields = 0;

  bool endsStream = false;  // an SPM with PGM_OPT_FIN
};

// Names a destination of a topic. Never given twice, so a removed one is not taken for its successor.
using DestinationSerial = std::uint32_t;

// The MBU destinations that have asked for a packet.
struct Askers {
  std::array<DestinationSerial, 16> serials{};
  std::size_t count = 0;

  bool has(DestinationSerial serial) const;
  // False for one that is in the list already. A full list takes no more.
  bool add(DestinationSerial serial);
};

struct Packet {
  VyrBufferPool* pool = nullptr;
  std::uint32_t capacity = 0;
  std::uint32_t length = 0;
  PacketLayout layout{};
  SequenceNumber sequence{};
  std::uint64_t firstMessage = 0;
  std::uint64_t nextMessage = 0;  // the number that the following packet begins with
  double submitTime = 0;          // of a latency sample, else 0

  // Once the packet is in the history, these belong to the history lock.
  QueueLink<Packet> link{};
  std::uint64_t sendTime = 0;
  double noRepairBefore = 0;
  Askers askers{};

  // From its handing on, only the thread that sends a packet touches its bytes.
  WritableBytes room() { return {reinterpret_cast<std::uint8_t*>(this + 1), capacity}; }
  WritableBytes bytes() { return room().first(length); }
};

struct ReturnToPool {
  void operator()(Packet* packet) const { bpool_put(*packet->pool, packet); }
};
using PacketPtr = std::unique_ptr<Packet, ReturnToPool>;

// An empty packet, with nothing left of the buffer's last use; or null. The arguments are those of bpool_get.
PacketPtr takePacket(VyrBufferPool& pool, int tries = 1, PoolState* state = nullptr);

// A queue that owns its packets. Its owner locks.
class PacketQueue {
 public:
  ~PacketQueue() { clear(); }

  std::size_t size() const { return packets_.size(); }
  void push(PacketPtr packet) { packets_.push(*packet.release()); }
  PacketPtr pop() { return PacketPtr(packets_.pop()); }
  void clear() {
    while (!packets_.empty()) pop();
  }

 private:
  LinkedQueue<Packet, &Packet::link> packets_;
};

}  // namespace kx::twb::tx
