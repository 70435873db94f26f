// Keeping a loop to a rate. Both records belong to one thread.
#pragma once

#include "lib/twb/src/foundation/threads.h"

namespace kx::twb {

struct VyrPacer {
  double interval = 0;  // seconds from one operation to the next; 0: pacing is off
  double due = 0;       // of the last operation, on the monotonic clock
};

// 0 or less turns pacing off. Lateness from before the call is forgotten.
void pacer_set_rate(VyrPacer& pacer, double microsecondsPerOperation);
// Waits until the next operation is due, or the stop check answers. Makes up for at most 10 ms of lateness.
void pacer_spin(VyrPacer& pacer, const StopCheck& stop = {});

// Tells a busy loop when a millisecond has passed, and reads the clock only about once a second.
struct VyrRateTicker {
  double lastCorrection = 0;
  double window = 0;  // ticks between two corrections
  double progress = 0;
  double threshold = 0;
  double increment = 0;  // of the progress in each call
};

void rate_ticker_init(VyrRateTicker& ticker, int periodMilli, int callsInPeriod);
bool rate_ticker_due(VyrRateTicker& ticker, bool force);

}  // namespace kx::twb
