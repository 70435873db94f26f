/*
 * Derives its times from the steady clock and ties them to the system's time by one calibration,
 * made on first use and kept for the life of the process. The wall clock and the calibrated
 * milliseconds are the steady time since that calibration's whole second, so a change of the
 * system's time does not move them. The sleeps and the random generator stand apart from this and
 * share no state with it.
 */
#include "lib/twb/src/foundation/clocks.h"

#include <unistd.h>

#include <chrono>
#include <cmath>
#include <thread>

#include "lib/twb/src/foundation/text.h"

namespace kx::twb {
namespace {

using Monotonic = std::chrono::steady_clock;

struct Calibration {
  double offset;       // the monotonic clock at the beginning of that second
  double wallSeconds;  // a whole second since 1970
};

// A thread that loses its processor between the two clocks would set the wall clock wrong for good.
Calibration measureCalibration() {
  constexpr double closeEnough = 100e-6;
  // The system's time is accepted when the readings around it lie less than 100 microseconds
  // apart. The tenth try is taken as it is, so the loop ends.
  for (int tries = 10;; --tries) {
    const double before = vyr_time_now();
    const TimeOfDay time = vyr_gettimeofday();
    const double after = vyr_time_now();
    // With a reading of 5.3 s and 300000 microseconds, the second began at 5.0. The offset is
    // negative when that second began before the first reading.
    if (after - before < closeEnough || tries == 1)
      return {after - time.microseconds * 1e-6, static_cast<double>(time.seconds)};
  }
}

// The language runs the initialisation once, and threads that come meanwhile wait for it.
const Calibration& calibration() {
  static const Calibration once = measureCalibration();
  return once;
}

double secondsSinceCalibration() {
  // Fetched before the clock is read: on first use the calibration would otherwise run after the
  // reading and make it too old.
  const double offset = calibration().offset;
  return vyr_time_now() - offset;
}

constexpr std::uint32_t randomModulus = 2147483647;

// By the clock, states that are seeded one after the other would go nearly the same way.
double randomSeed() {
  std::uint32_t seed = 0;
  if (getentropy(&seed, sizeof seed) != 0) return gettid() + vyr_wallclock();
  // The seed lies between 1 and the modulus less 1. With 0 or the modulus itself the next
  // remainder would be 0.
  return 1 + seed % (randomModulus - 1);
}

}  // namespace

double vyr_time_now() noexcept {
  // Set before the second reading is taken, so the first call gives about 0 and never less.
  static const Monotonic::time_point firstReading = Monotonic::now();
  return std::chrono::duration<double>(Monotonic::now() - firstReading).count();
}

std::int64_t vyr_hires_ticks() noexcept {
  return std::chrono::duration_cast<std::chrono::microseconds>(Monotonic::now().time_since_epoch()).count();
}

void vyr_clock_calibrate() noexcept {
  calibration();
}

double vyr_wallclock() noexcept {
  return secondsSinceCalibration() + calibration().wallSeconds;
}

std::uint64_t calibratedMilliseconds() noexcept {
  return static_cast<std::uint64_t>(secondsSinceCalibration() * 1000);
}

TimeOfDay vyr_gettimeofday() noexcept {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return {now.tv_sec, static_cast<std::int32_t>(now.tv_nsec / 1000)};
}

std::uint64_t vyr_time_ms_epoch() noexcept {
  const TimeOfDay now = vyr_gettimeofday();
  return static_cast<std::uint64_t>(now.seconds * 1000 + now.microseconds / 1000);
}

std::string vyr_ctime(std::time_t time) {
  // ctime_r needs 26 characters: 24 of text, the line feed and the closing NUL.
  char text[26];
  return ctime_r(&time, text) != nullptr ? text : "";
}

std::string format_timestamp() {
  const auto milliseconds = static_cast<std::int64_t>(vyr_wallclock() * 1000);
  // The first 19 characters end with the seconds, so the year and the line feed fall away.
  return formatted("%.19s.%3.3d", vyr_ctime(milliseconds / 1000).c_str(),
                   static_cast<int>(milliseconds % 1000));
}

void vyr_sleep(std::int64_t seconds, std::int64_t nanoseconds) noexcept {
  // 1 s and 2,500,000 ns sleep for 1002 ms; 0 s and 500,000 ns would give 0 and are raised to 1
  // ms.
  const std::int64_t milliseconds = seconds * 1000 + nanoseconds / 1'000'000;
  std::this_thread::sleep_for(
      std::chrono::milliseconds(milliseconds == 0 && nanoseconds > 0 ? 1 : milliseconds));
}

void vyr_sleep_micro(std::int64_t microseconds) noexcept {
  std::this_thread::sleep_for(std::chrono::milliseconds((microseconds + 500) / 1000));
}

double vyr_random(double& state) noexcept {
  constexpr double multiplier = 742938285;
  if (state <= 0) state = randomSeed();
  // The remainder is below the modulus, which keeps the result below 1. The state keeps the
  // undivided remainder for the next call.
  state = std::fmod(multiplier * state, randomModulus);
  return state / randomModulus;
}

double defaultGetTime(void*) noexcept {
  return vyr_wallclock();
}

}  // namespace kx::twb
