#pragma once

#include <cstddef>
#include <cstdint>

namespace kx::twb {

// The member by which an item stands in a LinkedQueue. It belongs to that queue's lock.
template <typename Item>
struct QueueLink {
  Item* next = nullptr;
  bool queued = false;
};

// A first-in first-out queue that allocates nothing and owns nothing. The owner locks.
//
//   struct Packet { QueueLink<Packet> pending; };
//   LinkedQueue<Packet, &Packet::pending> queue;
template <typename Item, QueueLink<Item> Item::*link>
class LinkedQueue {
 public:
  LinkedQueue() = default;
  LinkedQueue(const LinkedQueue&) = delete;
  LinkedQueue& operator=(const LinkedQueue&) = delete;

  std::size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  // Items taken from the front so far.
  std::uint64_t popped() const { return popped_; }

  // Null for an empty queue, and behind the last item.
  Item* front() const { return head_; }
  Item* back() const { return tail_; }
  static Item* next(const Item& item) { return (item.*link).next; }
  static bool isQueued(const Item& item) { return (item.*link).queued; }

  // False for an item that stands in this queue already, or in another by the same link.
  bool push(Item& item) {
    if (isQueued(item)) return false;
    item.*link = {.next = nullptr, .queued = true};
    endLink() = &item;
    tail_ = &item;
    ++size_;
    return true;
  }

  // Null when the queue is empty.
  Item* pop() {
    Item* item = head_;
    if (item == nullptr) return nullptr;
    unlink(nullptr, *item);
    ++popped_;
    return item;
  }

  // Searches from the front. False when the item is not in this queue.
  bool remove(Item& item) {
    if (!isQueued(item)) return false;
    for (Item *before = nullptr, *here = head_; here != nullptr; before = here, here = next(*here)) {
      if (here != &item) continue;
      unlink(before, item);
      return true;
    }
    return false;
  }

  // Moves up to `most` of the oldest items to the end of another queue. Gives how many.
  std::size_t moveTo(LinkedQueue& other, std::size_t most = SIZE_MAX) {
    std::size_t moved = 0;
    for (; moved < most && !empty(); ++moved) other.push(*pop());
    return moved;
  }

 private:
  Item*& endLink() { return tail_ != nullptr ? (tail_->*link).next : head_; }

  void unlink(Item* before, Item& item) {
    (before != nullptr ? (before->*link).next : head_) = next(item);
    if (tail_ == &item) tail_ = before;
    item.*link = {};
    --size_;
  }

  Item* head_ = nullptr;
  Item* tail_ = nullptr;
  std::size_t size_ = 0;
  std::uint64_t popped_ = 0;
};

}  // namespace kx::twb
