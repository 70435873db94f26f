/*
 * Lets threads wait for work by spinning first and sleeping on a condition variable after that.
 * The spin reads the atomic flags without the lock; the decision to sleep is made under it, so a
 * signal cannot slip in between. Signals are counted in woken, which never exceeds blocked, and
 * one that finds no unsignalled sleeper is kept in pending.
 */
#include "lib/twb/src/foundation/poll_wait.h"

#include <thread>

#include "lib/twb/src/foundation/clocks.h"

namespace kx::twb {

void poll_spin_calibrate(VyrPollTimer& timer, std::int32_t intervalMicro, std::int32_t defaultSpinCount) {
  const bool byTheClock = intervalMicro > 0 && intervalMicro != spinWithoutEnd;
  timer = {.interval = byTheClock ? intervalMicro * 1e-6 : 0,
           .spinCount = intervalMicro >= 0 ? intervalMicro : defaultSpinCount};
}

bool PollSpin::again() {
  ++emptyLooks_;
  if (timer_.interval > 0) {
    const double now = vyr_time_now();
    if (emptyLooks_ == 1) end_ = now + timer_.interval;
    if (now >= end_) return false;
  } else if (timer_.spinCount != spinWithoutEnd && emptyLooks_ >= timer_.spinCount) {
    return false;
  }
  if (timer_.yields) std::this_thread::yield();
  return true;
}

void poll_wait_init(VyrPollWait& wait, std::int32_t intervalMicro) {
  poll_spin_calibrate(wait.timer, intervalMicro, 0);
}

void poll_wait(VyrPollWait& wait, int mostBlocked, std::optional<std::chrono::microseconds> limit) {
  using Clock = std::chrono::steady_clock;
  const auto deadline = limit ? Clock::now() + *limit : Clock::time_point::max();
  const auto timeIsUp = [&] { return limit && Clock::now() >= deadline; };
  for (PollSpin spin(wait.timer); !wait.pending && !wait.closed && !timeIsUp() && spin.again();) {
  }

  std::unique_lock hold(wait.lock);
  // The exchange uses up the kept signal, so it ends just one wait.
  if (wait.pending.exchange(false) || wait.closed) return;
  if (wait.blocked - wait.woken >= mostBlocked) {
    // The signal takes the same mutex, which is not recursive.
    hold.unlock();
    poll_wait_signal(wait);
    return;
  }

  const auto mayGo = [&] { return wait.woken > 0 || wait.closed; };
  ++wait.blocked;
  if (limit)
    wait.signalled.wait_until(hold, deadline, mayGo);
  else
    wait.signalled.wait(hold, mayGo);
  --wait.blocked;
  // After a close or a time-out there may be no signal to use up.
  if (wait.woken > 0) --wait.woken;
}

void poll_wait_signal(VyrPollWait& wait) {
  {
    const std::lock_guard hold(wait.lock);
    // Several signals kept this way merge into one.
    if (wait.woken == wait.blocked) {
      wait.pending = true;
      return;
    }
    ++wait.woken;
  }
  wait.signalled.notify_one();
}

void poll_wait_close(VyrPollWait& wait) {
  const std::lock_guard hold(wait.lock);
  wait.closed = true;
  wait.signalled.notify_all();
}

}  // namespace kx::twb
