/*
 * Turns the configured delay text into a table and works out from it when a connection is tried
 * next, or that its reconnection ends. rrcNextAttemptTime plans a time after an attempt and keeps
 * it in the connection's NextAttempt, where 0 means that nothing is planned yet. The event handler
 * is asked on the way and answers through ReconnectDelay. Points in time are in microseconds,
 * delays in milliseconds.
 */
#include "lib/client/reconnect/delay_schedule.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "lib/client/config/configuration.h"
#include "lib/client/reconnect/reconnect_attempt.h"
#include "lib/client/records/connection_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int64_t microsecondsPerMillisecond = 1000;
constexpr std::int64_t longestDelay = std::numeric_limits<std::int32_t>::max();

constexpr ReconnectDelays standardDelays{
    {{{0, 257}, {1000, 431}, {2000, 541}, {4000, 1009}, {8000, 2011}, {16000, 3943}, {25000, 9391}}}, 6};

constexpr bool isPrime(std::int32_t number) {
  for (std::int32_t divisor = 2; divisor * divisor <= number; ++divisor)
    if (number % divisor == 0) return false;
  return true;
}

// The random part is a remainder of the clock, which a prime spreads evenly. Each lies more than a tenth
// above the one before.
constexpr auto primeBounds = [] {
  std::array<std::int32_t, 95> primes{2};
  for (std::size_t i = 1; i < primes.size(); ++i) {
    // The division truncates, so the added 1 lifts the candidate above eleven tenths of the last
    // prime: 3 leads to 4, and the search goes on to 5.
    primes[i] = primes[i - 1] * 11 / 10 + 1;
    while (!isPrime(primes[i])) ++primes[i];
  }
  return primes;
}();
static_assert(primeBounds.back() == 199873);

std::int32_t roundedBound(std::int32_t bound) {
  // The smallest prime in the table that is not below the bound: 500 becomes 541. The last entry
  // is left out of the search, so that a larger bound yields it and not the end of the array.
  return bound == 0 ? 0 : *std::lower_bound(primeBounds.begin(), primeBounds.end() - 1, bound);
}

std::int32_t numberAt(const char* text) {
  // Text without digits gives 0. A negative number gives -1, which becomes 0 as a delay and 2 as a
  // bound.
  return static_cast<std::int32_t>(
      std::clamp<std::int64_t>(std::strtol(text, nullptr, 10), -1, longestDelay));
}

// Read once in a process.
const ReconnectDelays& rrcInitDelays() {
  static const ReconnectDelays delays = [] {
    const ReconnectDelays read = rrcParseReconDelay(cprReconnectDelays());
    for (std::int32_t i = 0; i <= read.LastDelayIndex; ++i)
      xtr_parms("Reconnect Delay : %d  RandTime : %d\n", read.Pairs[i].Fixed, read.Pairs[i].RandomBound);
    return read;
  }();
  return delays;
}

std::int64_t millisecondsUntil(std::int64_t time, std::int64_t now) {
  return (time - now) / microsecondsPerMillisecond;
}

// The delay that the event handler wants; a negative one gives up.
std::int32_t askEventHandler(Work* work, RKXC* connection, std::int32_t planned) {
  // The record carries the plan to the handler and the answer back, so a handler that leaves it
  // alone agrees.
  connection->ReconnectDelay = planned;
  tellEventHandler(work, connection, KXCC_WARNING, KXRC_RECONNECTING);
  return connection->ReconnectDelay;
}

// False when the event handler gives up.
bool schedule(Work* work, std::int64_t now, RKXC* connection) {
  ReconnectionRecord& record = connection->Reconnection;
  const ReconnectDelays& delays = rrcInitDelays();
  // After one attempt the standard table gives 1000 and 431: the next comes 1000 to 1430 ms after
  // the last.
  const auto [fixed, bound] = delays.Pairs[std::min(record.ReconnectAttempts, delays.LastDelayIndex)];
  const std::int64_t next =
      record.LastAttempt + (fixed + (bound != 0 ? now % bound : 0)) * microsecondsPerMillisecond;
  const auto planned =
      static_cast<std::int32_t>(std::clamp<std::int64_t>(millisecondsUntil(next, now), 0, longestDelay));
  const std::int32_t wanted = askEventHandler(work, connection, planned);
  // An unchanged plan keeps its exact time, but not one in the past; a changed delay counts from
  // now.
  record.NextAttempt = wanted == planned ? std::max(next, now) : now + wanted * microsecondsPerMillisecond;
  return wanted >= 0;
}

// The event handler hears again when the last delay has passed since the connection became due or it last
// heard. False when it gives up.
bool remindAfterLastDelay(Work* work, std::int64_t now, RKXC* connection) {
  const ReconnectDelays& delays = rrcInitDelays();
  const std::int64_t silence = millisecondsUntil(now, connection->Reconnection.NextAttempt);
  return silence < delays.Pairs[delays.LastDelayIndex].Fixed || remindEventHandler(work, now, connection);
}

}  // namespace

ReconnectDelays rrcParseReconDelay(const char* text) {
  if (text == nullptr) return standardDelays;
  ReconnectDelays delays;
  std::size_t count = 0;
  while (count < delays.Pairs.size() && (text = std::strchr(text, '(')) != nullptr) {
    const std::int32_t fixed = std::max(numberAt(text + 1), 0);
    // Stops at the end of the text if the pair is not closed. "(1000)(2000,500)" gives 1000 with
    // 347, from a third of the delay, and 2000 with 541.
    text += std::strcspn(text, ",)");
    delays.Pairs[count] = {fixed, roundedBound(*text == ',' ? numberAt(text + 1) : fixed / 3)};
    delays.LastDelayIndex = static_cast<std::int32_t>(count++);
  }
  return delays;
}

NextAttempt rrcNextAttemptTime(Work* work, std::int64_t now, RKXC* connection, bool isHeldUp) {
  const ReconnectionRecord& record = connection->Reconnection;
  const bool isNew = record.NextAttempt == 0;
  // A planned time stands until an attempt clears it; only a connection that is due and held up
  // goes further.
  if (!isNew && (!isHeldUp || record.NextAttempt > now))
    return {.Milliseconds = millisecondsUntil(record.NextAttempt, now)};
  const bool goesOn = isNew ? schedule(work, now, connection) : remindAfterLastDelay(work, now, connection);
  if (!goesOn) return {.IsCancelled = true};

  const std::int64_t wait = std::max<std::int64_t>(millisecondsUntil(record.NextAttempt, now), 0);
  const std::int64_t left = std::int64_t{work->Configuration.KXReconnectTimeout} * 1000 -
                            millisecondsUntil(now, record.ReconnectStart);
  const bool hasBeenTried = isHeldUp || record.ReconnectAttempts > 0;  // itself, or others in its place
  // With 10000 ms left, a wait of 25000 is refused before it begins. One that is due and has had
  // no chance yet gets its attempt however late it is.
  return {.Milliseconds = wait, .IsTimedOut = left < wait && (wait > 0 || hasBeenTried)};
}

bool remindEventHandler(Work* work, std::int64_t now, RKXC* connection) {
  // Restarts the silence that remindAfterLastDelay measures. Of the handler's answer only the sign
  // counts.
  connection->Reconnection.NextAttempt = now;
  return askEventHandler(work, connection, 0) >= 0;
}

}  // namespace kx
