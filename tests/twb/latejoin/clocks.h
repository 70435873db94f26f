// This host's clocks, as a test puts them forward. One file of the test program includes this.
#pragma once

#include <dlfcn.h>

#include <atomic>
#include <cstdint>
#include <ctime>

// Seconds. Only the library's own readings of the steady clock show them, and no time-out does.
inline std::atomic<std::int64_t> systemClockAhead = 0, steadyClockAhead = 0;

// Stands in for the C library's.
extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* time) noexcept {
  static const auto read = reinterpret_cast<decltype(&clock_gettime)>(dlsym(RTLD_NEXT, "clock_gettime"));
  const int result = read(clock, time);
  if (clock == CLOCK_REALTIME) time->tv_sec += systemClockAhead;
  return result;
}

// Stands in for vyr_hires_ticks, by an option of the linker.
extern "C" std::int64_t __real__ZN2kx3twb15vyr_hires_ticksEv();
extern "C" std::int64_t __wrap__ZN2kx3twb15vyr_hires_ticksEv() {
  return __real__ZN2kx3twb15vyr_hires_ticksEv() + steadyClockAhead * 1'000'000;
}
