#include "platform/common/fair_lock.h"

namespace kx {

void FairLock::enter(Waiter* waiter) {
  Waiter** link = &first_;
  while (*link != nullptr && ((*link)->urgent || !waiter->urgent)) link = &(*link)->next;
  waiter->next = *link;
  *link = waiter;
}

void FairLock::leave(const Waiter* waiter) {
  Waiter** link = &first_;
  while (*link != waiter) link = &(*link)->next;
  *link = waiter->next;
}

bool FairLock::lockWithin(std::int32_t milliseconds, bool urgent) {
  std::unique_lock hold(guard_);
  Waiter waiter{urgent, Clock::now()};
  enter(&waiter);
  const auto getsLock = [&] { return waiter.hasLock = waiter.hasLock || (first_ == &waiter && tryLock()); };
  if (milliseconds < 0)
    waiter.woken.wait(hold, getsLock);
  else
    waiter.woken.wait_until(hold, waiter.since + std::chrono::milliseconds(milliseconds), getsLock);
  leave(&waiter);
  return waiter.hasLock;
}

void FairLock::unlock() {
  constexpr std::chrono::milliseconds patience{1};
  const std::lock_guard hold(guard_);
  if (first_ != nullptr && (first_->urgent || Clock::now() - first_->since >= patience))
    first_->hasLock = true;
  else
    taken_.store(false, std::memory_order_release);
  if (first_ != nullptr) first_->woken.notify_one();
}

}  // namespace kx
