#include "platform/common/fair_lock.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>

namespace kx {

using namespace std::chrono;

// The plain call in place of std::timed_mutex, whose clock the thread sanitizer does not know.
bool lockWithin(std::mutex& lock, std::int32_t limit) {
  if (limit < 0) {
    lock.lock();
    return true;
  }
  const nanoseconds end = system_clock::now().time_since_epoch() + milliseconds(limit);
  const timespec deadline{duration_cast<seconds>(end).count(), (end % seconds(1)).count()};
  return pthread_mutex_timedlock(lock.native_handle(), &deadline) == 0;
}

void FairLock::enterLine(Waiter* waiter) {
  Waiter** link = &first_;
  while (*link != nullptr && ((*link)->urgent || !waiter->urgent)) link = &(*link)->next;
  waiter->next = *link;
  *link = waiter;
  ++waiters_;
}

void FairLock::leaveLine(const Waiter* waiter) {
  Waiter** link = &first_;
  while (*link != waiter) link = &(*link)->next;
  *link = waiter->next;
  --waiters_;
  if (first_ != nullptr) first_->isFirst.notify_one();
}

// Only the first one of the line asks for the lock.
bool FairLock::waitInLine(Waiter* waiter, std::unique_lock<std::mutex>& line, std::int32_t limit) {
  const auto end = limit < 0 ? steady_clock::time_point::max() : steady_clock::now() + milliseconds(limit);
  while (waiter->isFirst.wait_until(line, end, [&] { return first_ == waiter; })) {
    const auto left = std::max<std::int64_t>(ceil<milliseconds>(end - steady_clock::now()).count(), 0);
    line.unlock();
    const bool locked = kx::lockWithin(lock_, limit < 0 ? limit : static_cast<std::int32_t>(left));
    line.lock();
    if (!locked || first_ == waiter) return locked;
    lock_.unlock();  // for an urgent one that has come meanwhile
  }
  return false;
}

bool FairLock::lockWithin(std::int32_t limit, bool urgent) {
  if (limit == 0) return tryLock();
  if (!urgent && !hasLine()) {
    const std::int32_t contending = limit < 0 ? patience : std::min(limit, patience);
    if (kx::lockWithin(lock_, contending)) return true;
    if (limit > 0) limit -= contending;
  }
  std::unique_lock line(lineMutex_);
  Waiter waiter{urgent};
  enterLine(&waiter);
  const bool locked = waitInLine(&waiter, line, limit);
  leaveLine(&waiter);
  return locked;
}

}  // namespace kx
