/*
 * Decides for one missing packet when to send a NAK, how long to wait for the NCF and the data,
 * and when to stop asking. makeNakElement starts the element, and check_nak_element moves it
 * between back-off and the two waits, with the returned NakStep telling the caller what to do.
 * Elements that needed no retry feed the stream's two shared timeouts with samples, which
 * adaptTimeouts later turns into new wait lengths.
 */
#include "lib/twb/src/receiver/nak_element.h"

#include <algorithm>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/messages.h"

namespace kx::twb::rx {
namespace {

constexpr std::uint32_t samplesBeforeAdapting = 500;

template <typename... Arguments>
void logDetail(const NakContext& context, const LogMessage& text, const Arguments&... arguments) {
  if (context.logsInDetail) vyr_log(context.logger, text, arguments...);
}

// A positive NackRetryInterval replaces both adaptive timeouts, so whatever they have learned has
// no effect on the waits.
std::uint64_t waitOf(const AdaptiveTimeout& timeout, const NakContext& context) {
  const std::int32_t fixed = context.settings.NackRetryInterval;
  return fixed > 0 ? fixed : timeout.milli.get();
}

// The limits that hold in every state.
bool isGivenUp(const vyrNakElement& element, vyrRxStream& stream, const NakContext& context) {
  const std::int32_t widestGap = context.settings.MaxNackGap;
  // Suspension ends the element without touching a counter, unlike the two limits below.
  if (stream.repair.suspendedUntil != 0) {
    logDetail(context, message::endedBySuspension, stream.idText, element.sequence);
  } else if (widestGap > 0 && stream.lead.get() - element.sequence > widestGap) {
    logDetail(context, message::endedByGap, stream.idText, element.sequence);
    stream.counters.endedByGap.add();
  } else if (context.now > element.deadline) {
    logDetail(context, message::endedByTime, stream.idText, element.sequence, element.deadline, context.now);
    stream.counters.endedByTime.add();
  } else {
    return false;
  }
  return true;
}

// An NCF, or the NAK of another receiver, holds ours back.
void takeOverheard(vyrNakElement& element, vyrRxStream& stream, const NakContext& context) {
  Repair& repair = stream.repair;
  // Clearing the flags makes each overheard event count once; otherwise every later check would
  // restart the wait.
  const bool confirmed = (std::exchange(element.seen, 0) & seenNcf) != 0;
  const bool waitsForData = confirmed || element.state == NakState::NAK_WAIT_DATA;
  // After a retry it is unclear which NAK the NCF answers, so only a first attempt is measured.
  // The min turns a seenTime earlier than nakTime into a sample of 0 instead of an unsigned wrap.
  if (confirmed && element.retries() == 0)
    repair.ncfTimeout.sample(element.seenTime - std::min(element.nakTime, element.seenTime));
  element.state = waitsForData ? NakState::NAK_WAIT_DATA : NakState::NAK_WAIT_NCF;
  // Counted from when the packet was overheard, not from now, so a late check may find this wait
  // already over and end it in the same call.
  element.timer = element.seenTime + waitOf(waitsForData ? repair.dataTimeout : repair.ncfTimeout, context);
  logDetail(context,
            confirmed      ? message::heldBackByNcf
            : waitsForData ? message::dataWaitProlonged
                           : message::heldBackByNak,
            stream.idText, element.sequence, element.seenTime, element.timer);
}

// Counts the retry, and gives true when there have been enough.
bool hasRetriedEnough(vyrNakElement& element, vyrRxStream& stream, const NakContext& context) {
  const RxAdvanced& settings = context.settings;
  // Tested before this expiry is counted: with MaxNackRetries at 3, the element ends when
  // retries() gives 2.
  if (const std::uint32_t most = settings.MaxNackRetries; most > 0 && element.retries() + 1 >= most) {
    logDetail(context, message::endedByRetries);
    stream.counters.endedByRetries.add();
    return true;
  }
  const bool forNcf = element.state == NakState::NAK_WAIT_NCF;
  const std::uint32_t allowed = forNcf ? settings.NackRetriesNCF : settings.NackRetriesData;
  if ((forNcf ? element.ncfRetries : element.dataRetries)++ <= allowed) return false;
  (forNcf ? stream.counters.endedByNcfRetries : stream.counters.endedByDataRetries).add();
  // The transmitter of an acknowledging stream keeps the packet for us, so we keep asking.
  if (stream.acknowledges()) return false;
  logDetail(context, forNcf ? message::endedByNcfRetries : message::endedByDataRetries);
  return true;
}

NakStep endWait(vyrNakElement& element, vyrRxStream& stream, const NakContext& context) {
  // While holes may stay open, the short circuit skips the retry count too, so these expiries use
  // up no retries.
  if (!leavesHolesOpen(context.settings, stream, context.now) && hasRetriedEnough(element, stream, context))
    return NakStep::retire;
  element.state = NakState::NAK_BACKOFF;
  element.timer = context.now + context.settings.NackTimeoutBOF;
  return NakStep::wait;
}

NakStep endBackOff(vyrNakElement& element, vyrRxStream& stream, const NakContext& context) {
  // A sequence below the window's start counts as not missing, and the window is not asked for it.
  const bool missing =
      !element.sequence.before(stream.window.first()) && stream.window.get(element.sequence) == nullptr;
  if (!missing || element.sequence.before(stream.trail)) {
    countOvertaken(element, stream, context.now);
    return NakStep::retire;
  }
  element.state = NakState::NAK_WAIT_NCF;
  element.timer = context.now + waitOf(stream.repair.ncfTimeout, context);
  // Restarts the clock that the NCF and data samples are measured from.
  element.nakTime = context.now;
  return NakStep::sendNak;
}

void adapt(AdaptiveTimeout& timeout, std::uint64_t configured, const LogMessage& changed,
           const NakContext& context) {
  // Needs at least 501 samples, so a few odd ones can't move the timeout.
  if (timeout.samples <= samplesBeforeAdapting) return;
  const std::uint64_t old = timeout.milli, average = timeout.sum / timeout.samples;
  // Moves 15% of the way towards three times the average: with old 100 and average 20, (900 +
  // 8500) / 100 gives 94.
  const std::uint64_t blended = (3 * average * 15 + old * 85) / 100;
  // Keeps the result between a quarter and four times the configured value, so 200 allows 50 to
  // 800.
  timeout.milli = static_cast<std::int32_t>(std::clamp(blended, configured / 4, configured * 4));
  timeout.sum = timeout.samples = 0;
  logDetail(context, changed, old, timeout.milli.get());
}

}  // namespace

vyrNakElement makeNakElement(SequenceNumber sequence, std::uint8_t seen, vyrRxStream& stream,
                             const NakContext& context) {
  const RxAdvanced& settings = context.settings;
  const std::uint64_t now = context.now;
  // The random factor spreads out receivers that lost the same packet, so that one NAK or NCF can
  // hold back the others.
  const auto backOff = static_cast<std::uint64_t>(vyr_random(stream.repair.random) * settings.NackTimeoutBOF);
  return {.sequence = sequence,
          .created = now,
          .timer = now + backOff,
          .nakTime = now,
          .deadline = settings.MaxNackTime > 0 ? now + settings.MaxNackTime : never,
          .delayEventTime = now + settings.NackTimeoutEvent,
          .seen = seen,
          .seenTime = now};
}

// The order matters: limits come first, so nothing overheard can prolong an element that is given
// up, and overheard packets come before the timer test because they move the timer.
NakStep check_nak_element(vyrNakElement& element, vyrRxStream& stream, const NakContext& context) {
  if (isGivenUp(element, stream, context)) return NakStep::retire;
  if (element.seen != 0) takeOverheard(element, stream, context);
  if (context.now < element.timer) return NakStep::wait;
  return element.state == NakState::NAK_BACKOFF ? endBackOff(element, stream, context)
                                                : endWait(element, stream, context);
}

void countOvertaken(const vyrNakElement& element, vyrRxStream& stream, std::uint64_t now) {
  const bool passed = element.sequence.before(stream.trail);
  (passed ? stream.counters.passedByTrail : stream.counters.repaired).add();
  // A packet passed by the trail never arrived, and after a retry the answer can't be matched to
  // one NAK, so neither gives a sample.
  if (passed || element.retries() != 0) return;
  const std::uint64_t taken = now - std::min(element.nakTime, now);
  stream.repair.dataTimeout.sample(taken);
  // Still waiting for an NCF means the data came first, so its time stands in for the NCF's as
  // well.
  if (element.state == NakState::NAK_WAIT_NCF) stream.repair.ncfTimeout.sample(taken);
}

void adaptTimeouts(vyrRxStream& stream, const NakContext& context) {
  adapt(stream.repair.ncfTimeout, context.settings.NackTimeoutNCF, message::ncfTimeoutChanged, context);
  adapt(stream.repair.dataTimeout, context.settings.NackTimeoutData, message::dataTimeoutChanged, context);
}

}  // namespace kx::twb::rx
