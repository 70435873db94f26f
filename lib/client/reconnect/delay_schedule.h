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

// The event handler hears of each new delay, and again when the connection was due at the last look and has
// had no turn since. It may change the delay or give up.
NextAttempt rrcNextAttemptTime(Work* work, std::int64_t now, RKXC* connection);

}  // namespace kx
