// The two objects behind a segment, and one participant's view of them.
//
// "/kx.ring.N" is the header and the ring. Other processes write it and may die at any point, so every
// length, offset and index is read once and checked before it is used. "/kx.locks.N" holds the locks.
//
// Lock order: the gate, the writer lock, the reader locks in slot order.
#pragma once

#include <pthread.h>

#include <array>
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <string>

#include "lib/twb/src/foundation/descriptor.h"
#include "lib/twb/src/network/shared_memory/segment.h"

namespace kx::twb {

inline constexpr std::uint32_t ringSlots = 4;
inline constexpr std::uint32_t readerSlots = 8;

// A packet is this word and then its bytes. The word is never split: it may reach into the spare bytes behind
// the ring.
using LengthWord = std::uint32_t;

struct SegmentHeader {
  using Word = std::atomic<std::uint32_t>;
  using Count = std::atomic<std::uint64_t>;

  // A multicast writer takes packets back a slot at a time.
  struct Slot {
    Count sequenceAfter;
    Word offsetAfter;
    Word bytes;
  };

  Word configuration;
  Word size;
  Word nameHash;
  Word reserved1;
  Count oldestSequence;  // changed under the reader locks, as is the oldest offset
  Count nextSequence;    // raised after the packet's bytes are written
  Word oldestOffset;
  Word writeOffset;
  Word freeBytes;
  Word givenBack;  // by the unicast reader, and not yet among the free bytes
  Word reserved2[2];
  Word fillingSlot;
  Word oldestSlot;
  Word slotSize;
  Word reserved3;
  Slot slots[ringSlots];
  Word nextReaderSlot;
  Word readerSlotsInUse;
  Word unusable;
  Word faultPolicy;
  Word reserved4[64];
};

inline constexpr std::uint32_t ringStart = 408;
static_assert(sizeof(SegmentHeader) == ringStart && std::endian::native == std::endian::little);
static_assert(SegmentHeader::Count::is_always_lock_free);

// Robust and shared between processes. Each has a cache line to itself.
struct alignas(64) SharedLock {
  pthread_mutex_t mutex;
  // Of a reader's lock: odd while the oldest packet changes, and another number afterwards. The writer does
  // not wait for ever for this lock, so a reader can trust its copy only when the number has stayed.
  std::atomic<std::uint32_t> version;
};

struct SegmentLocks {
  SharedLock writer;
  std::array<SharedLock, readerSlots> readers;
  // A futex word. It is odd while a reader may be asleep, and the next wake-up makes it even.
  std::atomic<std::uint32_t> dataEvent;
};

// How long a participant still waits for a lock whose holder may be frozen.
struct Patience {
  bool isOver = false;  // since a wait that was in vain, until the lock is had again
  Deadline nextWait{};
};

// A shared-memory object that is open and perhaps mapped.
struct SharedObject {
  ~SharedObject();

  std::string path;
  Descriptor descriptor;
  void* base = nullptr;
  std::size_t size = 0;
};

struct VyrShmRegion {
  ~VyrShmRegion();  // the last participant removes both objects

  std::string name;
  bool unicast = false;
  FaultPolicy faultPolicy = FaultPolicy::ignore;
  SharedObject lockObject, ringObject;
  bool attached = false;

  std::atomic<bool> active{true};
  std::atomic<std::uint32_t> waits{0};

  // One thread reads or writes at a time.
  Patience writerPatience;
  std::array<Patience, readerSlots> readerPatience;

  // The reader's place.
  std::uint32_t readerSlot = 0;
  std::uint32_t readOffset = ringStart;
  std::uint64_t readSequence = 0;

  SegmentHeader& header() const { return *static_cast<SegmentHeader*>(ringObject.base); }
  SegmentLocks& locks() const { return *static_cast<SegmentLocks*>(lockObject.base); }
  std::uint8_t* at(std::uint32_t offset) const {
    return static_cast<std::uint8_t*>(ringObject.base) + offset;
  }
  std::uint32_t ringEnd() const { return static_cast<std::uint32_t>(ringObject.size - sizeof(LengthWord)); }
  std::uint32_t ringBytes() const { return ringEnd() - ringStart; }
};

// Gives a new participant its place in the ring. False when the segment is unusable, or when the writer's
// lock could not be had: for a second if it is frozen, and for ten if it is only busy.
bool enterRing(VyrShmRegion& region, bool reader);

}  // namespace kx::twb
