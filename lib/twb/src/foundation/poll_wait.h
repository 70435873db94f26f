// Looking for work again and again before going to sleep.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <limits>
#include <mutex>
#include <optional>

namespace kx::twb {

inline constexpr std::int32_t spinWithoutEnd = std::numeric_limits<std::int32_t>::max();

// How long to spin: for a time, or else for a number of looks.
struct VyrPollTimer {
  double interval = 0;         // seconds; 0: the count decides
  std::int32_t spinCount = 0;  // with an interval: that, in microseconds
  bool yields = true;          // gives the processor up between two looks
};

// An interval of 0 does not spin, spinWithoutEnd never stops, and a negative one takes the default count.
void poll_spin_calibrate(VyrPollTimer& timer, std::int32_t intervalMicro, std::int32_t defaultSpinCount);

// One spell of spinning:  for (PollSpin spin(timer); !found() && spin.again();) {}
class PollSpin {
 public:
  explicit PollSpin(const VyrPollTimer& timer) : timer_(timer) {}

  // Counts a look that found nothing. False when the spell is over.
  bool again();
  std::int64_t emptyLooks() const { return emptyLooks_; }

 private:
  const VyrPollTimer& timer_;
  std::int64_t emptyLooks_ = 0;
  double end_ = 0;
};

// A signal that finds nobody asleep is kept for the next wait.
struct VyrPollWait {
  VyrPollTimer timer;

  std::mutex lock;  // guards what follows; the atomic words are also read without it
  std::condition_variable signalled;
  std::atomic<bool> pending{false};
  std::atomic<bool> closed{false};
  int blocked = 0;
  int woken = 0;  // of the blocked: signalled, but not yet running
};

void poll_wait_init(VyrPollWait& wait, std::int32_t intervalMicro);
// Spins, and then sleeps until a signal, the close or the limit. A caller who finds `mostBlocked` asleep
// already wakes one of them instead.
void poll_wait(VyrPollWait& wait, int mostBlocked = std::numeric_limits<int>::max(),
               std::optional<std::chrono::microseconds> limit = {});
// Ends one wait.
void poll_wait_signal(VyrPollWait& wait);
// Ends all waits, for good.
void poll_wait_close(VyrPollWait& wait);

}  // namespace kx::twb
