#pragma once

#include <algorithm>
#include <cstddef>
#include <memory>
#include <new>
#include <utility>

#include "lib/twb/src/foundation/sequence_number.h"

namespace kx::twb {

// A first-in first-out queue that grows up to a limit and never shrinks. Its items have running numbers.
// The owner locks.
template <typename Item>
class Ring {
 public:
  explicit Ring(std::size_t limit = 0, SequenceNumber first = {}) : limit_(limit), first_(first) {}

  std::size_t size() const { return size_; }
  std::size_t limit() const { return limit_; }
  std::size_t peak() const { return peak_; }
  std::size_t room() const { return room_; }
  void resetPeak() { peak_ = 0; }
  bool empty() const { return size_ == 0; }
  bool full() const { return size_ >= limit_; }

  // The running number of the oldest item, and the one that the next item will get.
  SequenceNumber firstNumber() const { return first_; }
  SequenceNumber nextNumber() const { return first_ + static_cast<std::int64_t>(size_); }

  // Position 0 is the oldest.
  Item& operator[](std::size_t position) { return slots_[slotOf(position)]; }
  const Item& operator[](std::size_t position) const { return slots_[slotOf(position)]; }
  Item& front() { return (*this)[0]; }
  Item& back() { return (*this)[size_ - 1]; }

  // Null when no item has that running number.
  Item* find(SequenceNumber number) {
    const std::size_t position = number.value - first_.value;
    return position < size_ ? &(*this)[position] : nullptr;
  }

  // True when the next push cannot fail. False when the ring is full or memory runs out.
  [[nodiscard]] bool makeRoom() { return !full() && (size_ < room_ || grow()); }

  // A refused item stays with the caller.
  template <typename Given>
  [[nodiscard]] bool push(Given&& item) {
    if (!makeRoom()) return false;
    slots_[slotOf(size_)] = std::forward<Given>(item);
    peak_ = std::max(peak_, ++size_);
    return true;
  }

  // Takes the oldest item of a ring that is not empty.
  Item pop() {
    Item item = std::exchange(front(), Item{});
    head_ = slotOf(1);
    --size_;
    ++first_;
    return item;
  }

  // Every later item moves up, and takes the running number of the one before it.
  Item removeAt(std::size_t position) {
    Item item = std::move((*this)[position]);
    for (; position + 1 < size_; ++position) (*this)[position] = std::move((*this)[position + 1]);
    back() = Item{};
    --size_;
    return item;
  }

  // For items with a member "sequence": drops the oldest ones up to and with that number, but none from an
  // item numbered 0 on. Gives how many.
  std::size_t trim(SequenceNumber last) {
    const std::size_t before = size_;
    while (!empty() && front().sequence.value != 0 && last.atOrAfter(front().sequence)) pop();
    return before - size_;
  }

 private:
  static constexpr std::size_t leastRoom = 64;

  std::size_t slotOf(std::size_t position) const {
    const std::size_t slot = head_ + position;
    return slot < room_ ? slot : slot - room_;
  }

  bool grow() {
    const std::size_t room = std::min(std::max(2 * room_, leastRoom), limit_);
    std::unique_ptr<Item[]> slots(new (std::nothrow) Item[room]());
    if (!slots) return false;
    for (std::size_t position = 0; position < size_; ++position)
      slots[position] = std::move((*this)[position]);
    slots_ = std::move(slots);
    room_ = room;
    head_ = 0;
    return true;
  }

  std::unique_ptr<Item[]> slots_;
  std::size_t room_ = 0;
  std::size_t head_ = 0;
  std::size_t size_ = 0;
  std::size_t peak_ = 0;
  std::size_t limit_;
  SequenceNumber first_;
};

}  // namespace kx::twb
