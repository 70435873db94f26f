// One monotonic clock for all measurements, a wall clock that is derived from it, and random numbers.
#pragma once

#include <atomic>
#include <cstdint>
#include <ctime>
#include <string>

#include "lib/twb/include/vyr_common.h"

namespace kx::twb {

// Seconds since the first reading in the process.
double vyr_time_now() noexcept;
// Microseconds; only differences mean something.
std::int64_t vyr_hires_ticks() noexcept;

// Ties the monotonic clock to the system's time, once in the process.
void vyr_clock_calibrate() noexcept;
// Seconds since 1970. It does not follow later changes of the system's time.
double vyr_wallclock() noexcept;
// Milliseconds since the whole second in which the clock was calibrated: where a task timer's clock starts.
std::uint64_t calibratedMilliseconds() noexcept;

// These two read the system's time.
struct TimeOfDay {
  std::int64_t seconds;
  std::int32_t microseconds;
};
TimeOfDay vyr_gettimeofday() noexcept;
std::uint64_t vyr_time_ms_epoch() noexcept;

// "Mon Feb  3 04:05:06 2020\n" in local time; empty for a time that has no such form.
std::string vyr_ctime(std::time_t time);
// "Mon Feb  3 04:05:06.789" of the wall clock.
std::string format_timestamp();

// Whole milliseconds: the first cuts, but not down to 0; the second rounds.
void vyr_sleep(std::int64_t seconds, std::int64_t nanoseconds) noexcept;
void vyr_sleep_micro(std::int64_t microseconds) noexcept;

// From 0 up to but without 1. The state belongs to one thread at a time; 0 is "not seeded yet".
double vyr_random(double& state) noexcept;

// The wall clock in the form of a get-time callback.
double defaultGetTime(void* unused) noexcept;

// Where an instance takes the time of its latency measurements from.
class TimeSource {
 public:
  double now() const {
    const vyrGetTime getTime = function();
    return getTime(argument());
  }
  vyrGetTime function() const { return function_.load(std::memory_order_acquire); }
  void* argument() const { return argument_.load(std::memory_order_relaxed); }
  bool isDefault() const { return function() == defaultGetTime; }

  // Only in place of the default, which ignores its argument: so no reader can see a pair that does not fit.
  void set(vyrGetTime getTime, void* user) {
    argument_.store(user, std::memory_order_relaxed);
    function_.store(getTime, std::memory_order_release);
  }
  // Goes back to the default. False when `failed` is not the function in use.
  bool fallBackFrom(vyrGetTime failed) { return function_.compare_exchange_strong(failed, defaultGetTime); }

 private:
  std::atomic<vyrGetTime> function_{defaultGetTime};
  std::atomic<void*> argument_{nullptr};
};

}  // namespace kx::twb
