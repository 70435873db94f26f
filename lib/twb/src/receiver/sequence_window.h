#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <memory>
#include <new>

#include "lib/twb/src/foundation/sequence_number.h"
#include "lib/twb/src/receiver/relaxed.h"

namespace kx::twb::rx {

enum class WindowPlace { left, inside, right };

// One slot for each of `size` consecutive sequence numbers. A slot that converts to false is empty.
//
// Memory follows the furthest slot that was ever written, not the size, and no operation takes longer than a
// walk over that memory. The owner locks; first() and last() may be read without.
template <typename Slot>
class VyrSqnWindow {
 public:
  VyrSqnWindow(std::uint32_t size, SequenceNumber first) : size_(size), first_(first) {}

  SequenceNumber first() const { return first_; }
  SequenceNumber last() const { return first() + (size_ - 1); }

  WindowPlace place(SequenceNumber number) const {
    if (number.before(first())) return WindowPlace::left;
    return offsetOf(number) < size_ ? WindowPlace::inside : WindowPlace::right;
  }

  // Empty outside the window.
  Slot get(SequenceNumber number) const { return offsetOf(number) < capacity_ ? at(number) : Slot{}; }

  // Null outside the window, and when memory runs out.
  Slot* slot(SequenceNumber number) {
    if (place(number) != WindowPlace::inside) return nullptr;
    return offsetOf(number) < capacity_ || grow(offsetOf(number) + 1) ? &at(number) : nullptr;
  }

  // How many slots are empty from the first on, looking no further than before `end`.
  std::uint32_t emptyBefore(SequenceNumber end) const {
    if (!end.after(first())) return 0;
    const std::uint32_t most = offsetOf(end);
    for (std::uint32_t offset = 0; offset < std::min(most, capacity_); ++offset)
      if (at(first() + offset)) return offset;
    return most;
  }

  // Moves on by any number of slots, and shows `leave` each filled one that goes.
  template <typename Leave>
  void advance(std::uint32_t count, Leave leave) {
    for (std::uint32_t offset = 0; offset < std::min(count, capacity_); ++offset) {
      Slot& going = at(first() + offset);
      if (going) leave(going);
      going = {};
    }
    first_ = first() + count;
  }
  void advance(std::uint32_t count = 1) {
    advance(count, [](const Slot&) {});
  }

  // Moves back by any number of slots, and shows `leave` each filled one that then lies beyond the end, or
  // for which there is no memory.
  template <typename Leave>
  void retreat(std::uint32_t count, Leave leave) {
    if (count == 0) return;
    if (const std::uint64_t wanted = std::min<std::uint64_t>(std::uint64_t{capacity_} + count, size_);
        capacity_ > 0 && wanted > capacity_)
      grow(static_cast<std::uint32_t>(wanted));
    const std::uint32_t usable = std::min(size_, capacity_);
    for (std::uint32_t offset = usable - std::min(count, usable); offset < usable; ++offset) {
      Slot& going = at(first() + offset);
      if (going) leave(going);
      going = {};
    }
    first_ = first() - count;
  }

  // Empties every slot, where the window stands.
  template <typename Leave>
  void clear(Leave leave) {
    for (std::uint32_t index = 0; index < capacity_; ++index)
      if (slots_[index]) leave(slots_[index]);
    slots_.reset();
    capacity_ = 0;
  }

 private:
  static constexpr std::uint32_t leastCapacity = 256;

  std::uint32_t offsetOf(SequenceNumber number) const { return number.value - first().value; }
  Slot& at(SequenceNumber number) const { return slots_[number.value & (capacity_ - 1)]; }

  bool grow(std::uint32_t wanted) {
    const std::uint32_t capacity = std::bit_ceil(std::max(wanted, leastCapacity));
    std::unique_ptr<Slot[]> slots(new (std::nothrow) Slot[capacity]());
    if (!slots) return false;
    for (std::uint32_t offset = 0; offset < capacity_; ++offset)
      slots[(first() + offset).value & (capacity - 1)] = at(first() + offset);
    slots_ = std::move(slots);
    capacity_ = capacity;
    return true;
  }

  const std::uint32_t size_;
  Relaxed<SequenceNumber> first_;
  std::unique_ptr<Slot[]> slots_;
  std::uint32_t capacity_ = 0;  // a power of two, so that the wrap of the numbers needs no thought
};

}  // namespace kx::twb::rx
