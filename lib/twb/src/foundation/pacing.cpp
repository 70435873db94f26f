/*
 * Holds a loop to a chosen rate in two ways. The pacer keeps a due time that moves on by one
 * interval per operation and waits until the clock reaches it. The ticker adds a fraction per call
 * to a progress count and answers true as that passes the next threshold, so most calls need no
 * clock.
 */
#include "lib/twb/src/foundation/pacing.h"

#include <algorithm>
#include <thread>

#include "lib/twb/src/foundation/clocks.h"

namespace kx::twb {
namespace {

constexpr double mostLatenessMadeUp = 0.010;
// A shorter wait is spun out without yielding: beside a busy thread one yield takes milliseconds.
constexpr double shortestSleep = 100e-6;

}  // namespace

void pacer_set_rate(VyrPacer& pacer, double microsecondsPerOperation) {
  pacer.interval = microsecondsPerOperation > 0 ? microsecondsPerOperation * 1e-6 : 0;
  pacer.due = vyr_time_now();
}

void pacer_spin(VyrPacer& pacer, const StopCheck& stop) {
  using Seconds = std::chrono::duration<double>;
  if (pacer.interval <= 0) return;
  double now = vyr_time_now();
  // Advancing from the old due time, not from now, lets late operations catch up. With an interval
  // of 100 us and a delay of 50 ms, due becomes now minus 10 ms, so about 100 operations pass
  // unpaced.
  pacer.due = std::max(pacer.due + pacer.interval, now - mostLatenessMadeUp);
  for (; now < pacer.due; now = vyr_time_now()) {
    if (pacer.due - now <= shortestSleep) continue;
    if (mustStop(stop)) {
      pacer.due = now;
      return;
    }
    std::this_thread::sleep_for(std::min<Seconds>(Seconds(pacer.due - now), longestWaitSlice));
  }
}

void rate_ticker_init(VyrRateTicker& ticker, int periodMilli, int callsInPeriod) {
  const double window = periodMilli < 1 ? 1000 : periodMilli;
  ticker = {.lastCorrection = vyr_time_now(),
            .window = window,
            .increment = callsInPeriod >= 1 && callsInPeriod > periodMilli ? window / callsInPeriod : 1};
}

bool rate_ticker_due(VyrRateTicker& ticker, bool force) {
  if (ticker.threshold >= ticker.window) {
    const double now = vyr_time_now();
    const double elapsed = now - ticker.lastCorrection;
    // Corrects half of the error: 1.2 s gives a factor of 1.1.
    const double factor = elapsed < 0.75 ? 0.75 : elapsed > 1.25 ? 1.25 : (elapsed + 1) / 2;
    ticker.lastCorrection = now;
    ticker.increment = std::min(ticker.increment * factor, 1.0);
    // Both drop by the same amount, so their distance, and with it the next tick, stays put.
    ticker.threshold -= ticker.window;
    ticker.progress -= ticker.window;
  }
  ticker.progress += ticker.increment;
  if (!force && ticker.progress <= ticker.threshold) return false;
  ticker.threshold += 1;
  return true;
}

}  // namespace kx::twb
