// When the next attempt of a connection is due, and when its reconnection is given up.
#pragma once

#include <array>
#include <cstdint>

namespace kx {

struct RKXC;
struct Work;

// Milliseconds: an attempt comes so long after the one before, and by chance up to the bound later.
struct DelayPair {
  std::int32_t Fixed = 0;
  std::int32_t RandomBound = 0;

  bool operator==(const DelayPair&) const = default;
};

// The last pair holds for all further attempts.
struct ReconnectDelays {
  std::array<DelayPair, 21> Pairs{};
  std::int32_t LastDelayIndex = 0;
};

// From the text of ReconDelay, such as "(1000)(2000,500)". The standard schedule where there is no text.
ReconnectDelays rrcParseReconDelay(const char* text);

struct NextAttempt {
  std::int64_t Milliseconds = 0;  // 0 or less: it is due
  bool IsTimedOut = false;
  bool IsCancelled = false;
};

// The event handler hears of each new delay, which it may change. A connection that is due has its turn soon.
// Only when long attempts of others fail and so hold it up, its time-out is looked at, and its handler hears
// again, at most as often as the last delay. It may give up each time.
NextAttempt rrcNextAttemptTime(Work* work, std::int64_t now, RKXC* connection, bool isHeldUp);

// The event handler of a connection that is due hears again. The connection stays due, unless the handler
// gives up: then this is false.
bool remindEventHandler(Work* work, std::int64_t now, RKXC* connection);

}  // namespace kx
