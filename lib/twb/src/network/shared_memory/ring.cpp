// Writing packets into a segment and reading them out.
#include <linux/futex.h>
#include <sys/syscall.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <optional>
#include <thread>
#include <utility>

#include "lib/twb/src/network/shared_memory/region.h"

namespace kx::twb {
namespace {

// For words that the locks order.
constexpr auto relaxed = std::memory_order_relaxed;

// Gives false.
bool markUnusable(VyrShmRegion& region) {
  region.header().unusable = 1;
  return false;
}

// ---- The data event ----

void wakeReaders(VyrShmRegion& region) {
  auto& event = region.locks().dataEvent;
  std::uint32_t seen = event;
  if (seen % 2 == 1 && event.compare_exchange_strong(seen, seen + 1))
    syscall(SYS_futex, &event, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

bool hasNews(const VyrShmRegion& region) {
  return region.header().nextSequence > region.readSequence || SHM_is_unusable(region);
}

// The reader says that it sleeps and then looks once more; the writer publishes and then looks for sleepers.
void sleepOneSlice(VyrShmRegion& region) {
  auto& event = region.locks().dataEvent;
  const std::uint32_t announced = event.fetch_or(1) | 1;
  const timespec slice{0, std::chrono::nanoseconds(longestWaitSlice).count()};
  if (!hasNews(region) && region.active)
    syscall(SYS_futex, &event, FUTEX_WAIT, announced, &slice, nullptr, 0);
}

// False when the reader must stop.
bool waitForNews(VyrShmRegion& region, const SegmentWait& wait) {
  PollSpin spin(wait.poll);
  for (bool spinning = true; !hasNews(region);) {
    if (!region.active || mustStop(wait.stop)) return false;
    spinning = spinning && spin.again();
    if (!spinning || spin.emptyLooks() == 1) region.waits.fetch_add(1, relaxed);
    if (!spinning) sleepOneSlice(region);
  }
  return true;
}

// ---- Locks ----

constexpr Deadline untilStopped = Deadline::max(), atOnce{};

// A lock is held for the time of one copy, so one that is kept for longer belongs to a participant that is
// frozen. The first wait for it may be long; then a short one now and again is enough.
Deadline endOfWait(const Patience& patience) {
  const Deadline now = std::chrono::steady_clock::now();
  if (!patience.isOver) return now + std::chrono::milliseconds(100);
  return now < patience.nextWait ? now : now + std::chrono::milliseconds(1);
}

// Gives back what it has taken at the end of its scope.
class Holds {
 public:
  // Without a deadline each wait lasts as long as the region's patience.
  Holds(VyrShmRegion& region, const StopCheck& stop, std::optional<Deadline> deadline = {})
      : region_(region), stop_(stop), deadline_(deadline) {}
  ~Holds() {
    while (count_ > 0) pthread_mutex_unlock(&held_[--count_]->mutex);
  }
  Holds(const Holds&) = delete;
  Holds& operator=(const Holds&) = delete;

  // Each is false when the lock could not be had in time, the caller must stop or the segment is unusable.
  bool take(SharedLock& lock, Patience& patience);
  bool takeWriterLock() { return take(region_.locks().writer, region_.writerPatience); }
  bool takeReaderLock(std::uint32_t slot) {
    return take(region_.locks().readers[slot], region_.readerPatience[slot]);
  }
  // Those that frozen readers keep are left out, unless there is only one reader.
  bool takeReaderLocks();

  // A lock was taken over from a participant that died with it.
  bool foundAbandoned() const { return abandoned_; }

 private:
  VyrShmRegion& region_;
  const StopCheck& stop_;
  const std::optional<Deadline> deadline_;
  std::array<SharedLock*, 1 + readerSlots> held_;
  std::size_t count_ = 0;
  bool hasReaderLocks_ = false;
  bool abandoned_ = false;
};

bool Holds::take(SharedLock& lock, Patience& patience) {
  constexpr int quickTries = 200;
  Deadline end{};
  int result;
  for (int tries = 0; (result = pthread_mutex_trylock(&lock.mutex)) == EBUSY;
       tries = std::min(tries + 1, 1000)) {
    if (tries < quickTries) continue;
    if (tries == quickTries) end = deadline_.value_or(endOfWait(patience));
    // A repair that is broken off would end the segment for all.
    if (!abandoned_ && (!region_.active || mustStop(stop_))) return false;
    if (const Deadline now = std::chrono::steady_clock::now(); now >= end) {
      if (!patience.isOver || now >= patience.nextWait)
        patience = {true, now + std::chrono::milliseconds(20)};
      return false;
    }
    std::this_thread::sleep_for(std::chrono::microseconds(tries - quickTries + 1));
  }
  if (result != 0 && result != EOWNERDEAD) return markUnusable(region_);
  patience.isOver = false;

  held_[count_++] = &lock;
  if (result == EOWNERDEAD) {
    abandoned_ = true;
    if (region_.faultPolicy == FaultPolicy::makeUnusable) markUnusable(region_);
    pthread_mutex_consistent(&lock.mutex);
  }
  return !SHM_is_unusable(region_);
}

bool Holds::takeReaderLocks() {
  if (std::exchange(hasReaderLocks_, true)) return true;
  const std::uint32_t inUse = region_.unicast ? 1 : region_.header().readerSlotsInUse.load(relaxed);
  if (inUse > readerSlots) return markUnusable(region_);
  for (std::uint32_t slot = 0; slot < inUse; ++slot)
    if (!takeReaderLock(slot) && (region_.unicast || !region_.readerPatience[slot].isOver)) return false;
  return !SHM_is_unusable(region_);
}

// While it lives the oldest packet may change, also under readers whose lock could not be had.
class OldestChanges {
 public:
  explicit OldestChanges(VyrShmRegion& region) : readers_(region.locks().readers) {
    // One who died may have left them odd.
    for (SharedLock& reader : readers_) reader.version.fetch_or(1);
  }
  ~OldestChanges() {
    for (SharedLock& reader : readers_) reader.version.fetch_add(1);
  }
  OldestChanges(const OldestChanges&) = delete;
  OldestChanges& operator=(const OldestChanges&) = delete;

 private:
  std::array<SharedLock, readerSlots>& readers_;
};

// ---- Packets in the ring ----

// Where the bytes of a packet lie: a first part behind its length word, the rest at the ring's start.
struct Place {
  std::uint32_t length;
  std::uint32_t firstOffset;
  std::uint32_t firstLength;

  std::uint32_t room() const { return length + sizeof(LengthWord); }
  std::uint32_t offsetAfter() const {
    return firstLength == length ? firstOffset + length : ringStart + (length - firstLength);
  }
};

bool isInRing(const VyrShmRegion& region, std::uint32_t offset) {
  return offset >= ringStart && offset <= region.ringEnd();
}

bool fitsRing(const VyrShmRegion& region, std::size_t length) {
  return length >= 1 && length <= region.ringBytes() - sizeof(LengthWord);
}

Place placeAt(const VyrShmRegion& region, std::uint32_t offset, std::uint32_t length) {
  const std::uint32_t first = std::min<std::uint32_t>(offset + sizeof(LengthWord), region.ringEnd());
  return {length, first, std::min(length, region.ringEnd() - first)};
}

// Nothing when there cannot be a packet.
std::optional<Place> packetAt(const VyrShmRegion& region, std::uint32_t offset) {
  if (!isInRing(region, offset)) return std::nullopt;
  LengthWord length;
  std::memcpy(&length, region.at(offset), sizeof length);
  return fitsRing(region, length) ? std::optional(placeAt(region, offset, length)) : std::nullopt;
}

// ---- Making room. All under the writer lock and the reader locks; false when the header makes no sense ----

// One who died while he changed the header has left figures that do not fit together. The ring is emptied,
// and a sequence number left out, so that every reader jumps to the new start.
void startOver(VyrShmRegion& region) {
  const OldestChanges changes(region);
  SegmentHeader& header = region.header();
  for (auto& slot : header.slots) slot.bytes = 0;
  header.fillingSlot = header.oldestSlot = header.givenBack = 0;
  header.freeBytes = region.ringBytes();
  header.oldestOffset = header.writeOffset.load();
  header.oldestSequence = header.nextSequence + 1;
  header.nextSequence = header.oldestSequence.load();
}

bool takeWriterLock(VyrShmRegion& region, Holds& holds) {
  if (!holds.takeWriterLock()) return false;
  if (!holds.foundAbandoned()) return true;
  // Nobody else will learn of the death, so a repair that cannot be made now never is.
  if (!holds.takeReaderLocks()) return markUnusable(region);
  startOver(region);
  return true;
}

// Of the readers only a unicast one writes into the header.
bool shutReadersOut(VyrShmRegion& region, Holds& holds) {
  const bool repaired = holds.foundAbandoned();
  if (!holds.takeReaderLocks()) return false;
  if (region.unicast && holds.foundAbandoned() && !repaired) startOver(region);
  return true;
}

// When that is the slot being filled the ring is empty, and the slot stays both.
bool takeBackOldestSlot(VyrShmRegion& region) {
  SegmentHeader& header = region.header();
  const std::uint32_t oldest = header.oldestSlot;
  if (oldest >= ringSlots) return false;
  SegmentHeader::Slot& slot = header.slots[oldest];
  const std::uint32_t bytes = slot.bytes.exchange(0);
  if (bytes == 0) return false;
  header.oldestSequence = slot.sequenceAfter.load();
  header.oldestOffset = slot.offsetAfter.load();
  header.freeBytes += bytes;
  if (oldest != header.fillingSlot) header.oldestSlot = (oldest + 1) % ringSlots;
  return true;
}

bool dropOldestPacket(VyrShmRegion& region) {
  SegmentHeader& header = region.header();
  const auto oldest = packetAt(region, header.oldestOffset);
  if (!oldest || header.oldestSequence >= header.nextSequence) return false;
  header.oldestOffset = oldest->offsetAfter();
  header.freeBytes += oldest->room();
  ++header.oldestSequence;
  return true;
}

// Frees at least a slot's worth, so that the readers are shut out seldom.
bool makeRoom(VyrShmRegion& region, std::uint32_t room) {
  const OldestChanges changes(region);
  SegmentHeader& header = region.header();
  header.freeBytes += header.givenBack.exchange(0);
  const std::uint32_t needed = std::max(room, region.ringBytes() / ringSlots);
  for (std::uint32_t steps = 0; header.freeBytes < needed; ++steps)
    if (steps > needed || !(region.unicast ? dropOldestPacket(region) : takeBackOldestSlot(region)))
      return false;
  return header.freeBytes <= region.ringBytes();
}

// ---- Writing, under the writer lock ----

// Filling moves on when a slot is full, and first takes back the next one if that still holds packets.
bool moveToFreeSlot(VyrShmRegion& region, Holds& holds) {
  SegmentHeader& header = region.header();
  const std::uint32_t filling = header.fillingSlot.load(relaxed);
  if (filling >= ringSlots) return markUnusable(region);
  if (header.slots[filling].bytes.load(relaxed) < region.ringBytes() / ringSlots) return true;

  const std::uint32_t next = (filling + 1) % ringSlots;
  if (header.slots[next].bytes != 0) {
    if (!shutReadersOut(region, holds)) return false;
    const OldestChanges changes(region);
    if (header.oldestSlot != next || !takeBackOldestSlot(region)) return markUnusable(region);
  }
  header.fillingSlot = next;
  return true;
}

void recordInSlot(SegmentHeader& header, const Place& place) {
  SegmentHeader::Slot& slot = header.slots[header.fillingSlot.load(relaxed) % ringSlots];
  slot.sequenceAfter.store(header.nextSequence.load(relaxed), relaxed);
  slot.offsetAfter.store(place.offsetAfter(), relaxed);
  slot.bytes.store(slot.bytes.load(relaxed) + place.room(), relaxed);
}

bool writePacket(VyrShmRegion& region, const std::uint8_t* packet, LengthWord length, const StopCheck& stop) {
  SegmentHeader& header = region.header();
  Holds holds(region, stop);
  if (!takeWriterLock(region, holds)) return false;

  const std::uint32_t offset = header.writeOffset.load(relaxed);
  if (!isInRing(region, offset) || header.freeBytes.load(relaxed) > region.ringBytes())
    return markUnusable(region);
  const Place place = placeAt(region, offset, length);
  if (header.freeBytes.load(relaxed) < place.room()) {
    if (!shutReadersOut(region, holds)) return false;
    if (!makeRoom(region, place.room())) return markUnusable(region);
  }

  std::memcpy(region.at(offset), &length, sizeof length);
  std::memcpy(region.at(place.firstOffset), packet, place.firstLength);
  std::memcpy(region.at(ringStart), packet + place.firstLength, length - place.firstLength);
  header.writeOffset.store(place.offsetAfter(), relaxed);
  header.freeBytes.store(header.freeBytes.load(relaxed) - place.room(), relaxed);
  ++header.nextSequence;

  if (region.unicast) return true;
  recordInSlot(header, place);
  // A writer that is stopped here goes on filling the same slot, which does no harm.
  return moveToFreeSlot(region, holds) || !SHM_is_unusable(region);
}

// ---- Reading ----

enum class Look { packet, nothing, nonsense };

struct Copy {
  Look look;
  std::uint64_t sequence = 0;
  Place place{};
};

Copy copyNextPacket(const VyrShmRegion& region, std::uint8_t* buffer, std::size_t size) {
  const SegmentHeader& header = region.header();
  const std::uint64_t oldest = header.oldestSequence.load(relaxed);
  const bool overtaken = region.readSequence < oldest;
  const std::uint64_t sequence = overtaken ? oldest : region.readSequence;
  if (header.nextSequence.load(std::memory_order_acquire) <= sequence) return {Look::nothing};
  const auto place = packetAt(region, overtaken ? header.oldestOffset.load(relaxed) : region.readOffset);
  if (!place) return {Look::nonsense};

  const std::size_t copied = std::min<std::size_t>(place->length, size);
  const std::size_t first = std::min<std::size_t>(place->firstLength, copied);
  std::memcpy(buffer, region.at(place->firstOffset), first);
  std::memcpy(buffer + first, region.at(ringStart), copied - first);
  return {Look::packet, sequence, *place};
}

void moveBehind(VyrShmRegion& region, const Copy& copy) {
  region.readOffset = copy.place.offsetAfter();
  region.readSequence = copy.sequence + 1;
  if (!region.unicast) return;
  SegmentHeader& header = region.header();
  header.oldestOffset.store(region.readOffset, relaxed);
  header.oldestSequence.store(region.readSequence, relaxed);
  header.givenBack.store(header.givenBack.load(relaxed) + copy.place.room(), relaxed);
}

bool isOdd(std::uint32_t version) {
  return version % 2 == 1;
}

// Nothing when the oldest packet changes or has changed meanwhile: the copy may be of another packet.
std::optional<Copy> copyUndisturbed(VyrShmRegion& region, std::uint8_t* buffer, std::size_t size) {
  std::atomic<std::uint32_t>& version = region.locks().readers[region.readerSlot].version;
  const std::uint32_t before = version.load(std::memory_order_acquire);
  if (isOdd(before)) return std::nullopt;
  const Copy copy = copyNextPacket(region, buffer, size);
  // Written, and not just read, so that no byte can have been copied after it.
  return version.fetch_add(0, std::memory_order_acq_rel) == before ? std::optional(copy) : std::nullopt;
}

// Among several readers, one whose lock is kept by a frozen participant reads without it.
bool mayRead(const VyrShmRegion& region, bool hasLock) {
  return hasLock ||
         (!region.unicast && region.readerPatience[region.readerSlot].isOver && !SHM_is_unusable(region));
}

// A writer makes room in a moment, unless it is frozen or has died meanwhile. Only the dead one's lock can be
// had, and with it the ring is repaired. False when the reader must stop.
bool waitWhileRoomIsMade(VyrShmRegion& region, const StopCheck& stop) {
  Holds repair(region, stop, atOnce);
  if (takeWriterLock(region, repair)) return true;
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return !SHM_is_unusable(region) && region.active && !mustStop(stop);
}

// The packet's length. 0 when there is none or the reader must stop; an unusable segment is for the caller to
// see.
int readPacket(VyrShmRegion& region, std::uint8_t* buffer, std::size_t size, const StopCheck& stop) {
  // The one reader cannot do without its lock, so only a stop ends its wait for a frozen writer.
  const std::optional<Deadline> deadline = region.unicast ? std::optional(untilStopped) : std::nullopt;
  const std::atomic<std::uint32_t>& version = region.locks().readers[region.readerSlot].version;
  for (;;) {
    bool abandoned;
    {
      Holds holds(region, stop, deadline);
      if (!mayRead(region, holds.takeReaderLock(region.readerSlot))) return 0;
      abandoned = holds.foundAbandoned();
      if (const auto copy = abandoned ? std::nullopt : copyUndisturbed(region, buffer, size)) {
        if (copy->look == Look::nonsense) markUnusable(region);
        if (copy->look != Look::packet) return 0;
        moveBehind(region, *copy);
        return static_cast<int>(std::min<std::uint32_t>(copy->place.length, INT_MAX));
      }
    }
    // An abandoned lock may be that of a writer who died while it made room.
    if ((abandoned || isOdd(version)) && !waitWhileRoomIsMade(region, stop)) return 0;
  }
}

// ---- Entering ----

bool enterBefore(VyrShmRegion& region, bool reader, Deadline deadline) {
  SegmentHeader& header = region.header();
  const StopCheck never;
  Holds holds(region, never, deadline);
  if (!takeWriterLock(region, holds)) return false;
  if (!reader) return true;
  // Of what follows, readers look only at the oldest packet.
  if (region.unicast && !shutReadersOut(region, holds)) return false;

  region.readOffset = header.writeOffset;
  region.readSequence = header.nextSequence;
  if (region.unicast) {
    header.oldestOffset = region.readOffset;
    header.oldestSequence = region.readSequence;
    header.givenBack = region.ringBytes() - header.freeBytes;
    return true;
  }
  region.readerSlot = header.nextReaderSlot % readerSlots;
  header.nextReaderSlot = (region.readerSlot + 1) % readerSlots;
  header.readerSlotsInUse = std::max(header.readerSlotsInUse.load(), region.readerSlot + 1);
  return true;
}

}  // namespace

bool enterRing(VyrShmRegion& region, bool reader) {
  constexpr int mostSeconds = 10;
  const SegmentHeader& header = region.header();
  for (int second = 0; second < mostSeconds; ++second) {
    const std::uint64_t written = header.nextSequence;
    if (enterBefore(region, reader, deadlineIn(1000))) return true;
    if (SHM_is_unusable(region) || header.nextSequence == written) return false;
  }
  return false;
}

int SHM_write(VyrShmRegion& region, const void* packet, std::size_t length, const StopCheck& stop) {
  if (packet == nullptr) return -1;
  if (length == 0) return 0;
  if (!fitsRing(region, length) || length > INT_MAX) return -1;
  const bool written =
      writePacket(region, static_cast<const std::uint8_t*>(packet), static_cast<LengthWord>(length), stop);
  wakeReaders(region);
  return written ? static_cast<int>(length) : -1;
}

int SHM_read(VyrShmRegion& region, void* buffer, std::size_t size, const SegmentWait* wait) {
  if (buffer == nullptr) return -1;
  if (size == 0) return 0;
  const StopCheck never;
  const StopCheck& stop = wait != nullptr ? wait->stop : never;
  for (;;) {
    if (wait != nullptr && !waitForNews(region, *wait)) return 0;
    if (const int length = readPacket(region, static_cast<std::uint8_t*>(buffer), size, stop); length != 0)
      return length;
    if (SHM_is_unusable(region)) return -1;
    if (wait == nullptr || !region.active || mustStop(stop)) return 0;
  }
}

void SHM_close(VyrShmRegion& region) {
  region.active = false;
  wakeReaders(region);
}

bool SHM_fits(const VyrShmRegion& region, std::size_t length) {
  return fitsRing(region, length);
}

bool SHM_is_unusable(const VyrShmRegion& region) {
  return region.header().unusable.load(relaxed) != 0;
}

std::uint32_t SHM_waits(const VyrShmRegion& region) {
  return region.waits.load(relaxed);
}

}  // namespace kx::twb
