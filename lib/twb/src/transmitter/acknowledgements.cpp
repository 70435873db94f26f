#include "lib/twb/src/transmitter/acknowledgements.h"

#include <algorithm>
#include <utility>

#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr std::int32_t highestDropProbability = 125;
constexpr std::int32_t probabilityAlwaysTold = 120;
constexpr std::int64_t probabilityStep = 10;
constexpr std::int64_t mostReportsBetweenChecks = 1000;

bool hasUnacknowledgedData(const vyrTxTopic& topic) {
  return topic.acks.next.load().atOrBefore(topic.history.lead);
}

// What enough receivers have, the mandatory ones among them.
SequenceNumber process_wait1_ack(vyrTxTopic& topic, const Feedback& ack) {
  Acknowledgements& acks = topic.acks;
  if (!ack.report || ack.report->receiver == 0) {
    vyr_log(topic.logger(), says::receiverIdMissing, ack.report ? 0 : -1, topic.streamIdText);
    return acks.next;
  }
  const SequenceNumber ofAny = update_acker_table(acks.ackers, ack.report->receiver, ack.sequence);
  if (acks.mandatoryAckers.entries.empty()) return ofAny;
  return earlierOf(ofAny, ack.report->mandatory
                              ? update_acker_table(acks.mandatoryAckers, ack.report->receiver, ack.sequence)
                              : acks.mandatoryAckers.earliest());
}

// Falls while too few receivers are heard, and rises with the reports beyond those that are needed.
void adaptDropProbability(vyrTxTopic& topic, std::int64_t heard) {
  Acknowledgements& acks = topic.acks;
  const std::int64_t wanted = std::ssize(acks.ackers.entries);
  const SequenceNumber lead = topic.history.lead;
  const std::int64_t windows =
      (lead - std::exchange(acks.census.leadAtLastCheck, lead)) / topic.ackWindow + 1;
  const std::int64_t excess = acks.census.reports - windows * wanted;

  std::int64_t change = 0;
  if (heard < wanted)
    change = -probabilityStep;
  else if (excess < -1)
    change = std::max(excess / 5 - 2, -probabilityStep);
  else if (excess >= 5)
    change = std::min(excess / 10 + 2 * (heard - wanted), probabilityStep);

  const std::int32_t before = acks.dropProbability;
  const std::int32_t after =
      std::clamp(before + static_cast<std::int32_t>(change), 0, highestDropProbability);
  acks.dropProbability = after;
  if (after != before || after > probabilityAlwaysTold) acks.probabilityChanged = true;
}

bool alertIsDue(vyrTxTopic& topic, std::uint64_t now) {
  Acknowledgements& acks = topic.acks;
  const std::int32_t timeout = topic.given().ack_timeout_milli;
  if (timeout <= 0) return false;
  const bool waiting = acks.next.load().after(acks.alertMark) && hasUnacknowledgedData(topic);
  if (!waiting) acks.advancedAt = now;
  return hasPassed(acks.advancedAt, timeout, now) ||
         (topic.given().ack_probe_milli > 0 && hasPassed(acks.receivedAt, timeout, now));
}

bool alertIsOver(const vyrTxTopic& topic) {
  const Acknowledgements& acks = topic.acks;
  return acks.next.load().after(acks.alertMark) ||
         (!hasUnacknowledgedData(topic) && acks.receivedAt > acks.alertAt);
}

}  // namespace

SequenceNumber firstUnacknowledged(const vyrTxTopic& topic) {
  return topic.acks.ackersOff ? topic.history.lead : topic.acks.next;
}

bool takeAcknowledgement(vyrTxTopic& topic, const Feedback& ack, std::uint64_t now) {
  Acknowledgements& acks = topic.acks;
  const std::lock_guard hold(acks.lock);
  // A backup's receivers follow the primary, which may be far ahead: that they answer is enough.
  if (topic.isBackup()) acks.receivedAt = acks.advancedAt = now;
  if (!ack.sequence.atOrBefore(topic.packer.lastSequence.load() + 1)) return false;

  const SequenceNumber number =
      topic.feedback == VYR_FEEDBACK_WAIT1_ACK ? process_wait1_ack(topic, ack) : ack.sequence;
  if (number.before(acks.next)) return false;
  acks.receivedAt = now;
  if (number == acks.next.load()) return false;
  acks.advancedAt = now;
  acks.next = number;
  return true;
}

void tx_note_receiver_report(vyrTxTopic& topic, std::uint64_t receiver, std::uint64_t now) {
  Acknowledgements& acks = topic.acks;
  ReportCensus& census = acks.census;
  const std::lock_guard hold(acks.lock);
  const std::size_t wanted = acks.ackers.entries.size();
  const auto places =
      std::span(census.receivers).first(wanted < 2 ? 4 : std::min(2 * wanted + 4, census.receivers.size()));
  const auto place =
      std::ranges::find_if(places, [&](std::uint64_t held) { return held == receiver || held == 0; });
  if (place != places.end()) *place = receiver;

  if (census.nextCheck < now || census.reports > mostReportsBetweenChecks) {
    if (places.size() == census.receivers.size())
      adaptDropProbability(topic, std::ssize(places) - std::ranges::count(places, 0u));
    const std::int32_t interval = topic.given().ack_interval_milli;
    census.receivers.fill(0);
    census.reports = 0;
    census.nextCheck = now + (interval < 1 ? 1000 : 2 * static_cast<std::uint64_t>(interval));
  }
  if (topic.history.state != SendState::sending) acks.dropProbability = 0;
  ++census.reports;
}

void checkAckAlert(vyrTxTopic& topic, std::uint64_t now, DueEvents& events) {
  Acknowledgements& acks = topic.acks;
  const std::lock_guard hold(acks.lock);
  if (!acks.alert && alertIsDue(topic, now) && !acks.ackersOff) {
    vyr_log(topic.logger(), says::ackAlertOn, topic.streamIdText, topic.name);
    acks.alertMark = acks.next;
    acks.alertAt = now;
    acks.alert = true;
    events.push_back({VYR_ACK_TIMEOUT_ALERT_ON, "Ack timeout alert on."});
  } else if (acks.alert && alertIsOver(topic)) {
    vyr_log(topic.logger(), says::ackAlertOff, topic.streamIdText, topic.name, acks.next.load());
    acks.alert = false;
    events.push_back({VYR_ACK_TIMEOUT_ALERT_OFF, "Ack timeout alert off."});
  }
}

bool decideAckRequest(vyrTxTopic& topic, std::uint64_t now) {
  Acknowledgements& acks = topic.acks;
  const std::int32_t timeout = topic.given().ack_timeout_milli, probe = topic.given().ack_probe_milli;
  const std::lock_guard hold(acks.lock);
  if ((timeout > 0 && hasUnacknowledgedData(topic) && hasPassed(acks.advancedAt, timeout / 2, now)) ||
      (probe > 0 && hasPassed(acks.receivedAt, probe, now)))
    acks.requested = true;
  return acks.requested;
}

void requestAcknowledgement(Acknowledgements& acks) {
  const std::lock_guard hold(acks.lock);
  acks.requested = true;
}

std::uint8_t takeAckRequest(vyrTxTopic& topic) {
  if (!topic.acknowledged()) return 0;
  Acknowledgements& acks = topic.acks;
  const std::lock_guard hold(acks.lock);
  acks.probabilityChanged = false;
  if (!acks.requested.exchange(false)) return static_cast<std::uint8_t>(acks.dropProbability * 2);

  acks.dropProbability =
      static_cast<std::int32_t>(std::max<std::int64_t>(acks.dropProbability - probabilityStep, 0));
  if (topic.limits.maxAckRetries > 0) {
    const bool answered = acks.retryMark.before(acks.next);
    acks.retries = answered ? 0 : acks.retries + 1;
    if (answered) acks.retryMark = acks.next;
  }
  return ackRequestNow;
}

std::optional<SequenceNumber> takeExhaustedRetryMark(vyrTxTopic& topic) {
  Acknowledgements& acks = topic.acks;
  const std::int32_t most = topic.limits.maxAckRetries;
  const std::lock_guard hold(acks.lock);
  if (most == 0 || acks.retries <= most) return std::nullopt;
  acks.retries = 0;
  return std::exchange(acks.retryMark, topic.history.lead);
}

bool tx_apply_acker_change(vyrTxTopic& topic, std::int32_t ackers, std::int32_t mandatoryAckers) {
  if (topic.feedback != VYR_FEEDBACK_WAIT1_ACK) return true;
  if (ackers == VYR_VALUE_UNCHANGED && mandatoryAckers == VYR_VALUE_UNCHANGED) return true;
  Acknowledgements& acks = topic.acks;
  {
    const std::lock_guard hold(acks.lock);
    const std::int64_t any = ackers == VYR_VALUE_UNCHANGED ? std::ssize(acks.ackers.entries) : ackers;
    const std::int64_t mandatory =
        mandatoryAckers == VYR_VALUE_UNCHANGED ? std::ssize(acks.mandatoryAckers.entries) : mandatoryAckers;
    if (any < 1 || mandatory < 0 || mandatory > any) return false;

    AckerTable anyTable = resizedAckerTable(acks.ackers, static_cast<std::size_t>(any), acks.next);
    acks.mandatoryAckers =
        resizedAckerTable(acks.mandatoryAckers, static_cast<std::size_t>(mandatory), acks.next);
    acks.ackers = std::move(anyTable);
    acks.census.receivers.fill(0);

    SequenceNumber common = acks.ackers.earliest();
    if (mandatory > 0) common = earlierOf(common, acks.mandatoryAckers.earliest());
    if (acks.ackersOff) common = topic.history.lead;
    if (!common.after(acks.next)) return true;
    acks.next = common;
    acks.advancedAt = vyr_tx_clock_ms(topic.instance);
  }
  schedule_tx_topic_fireout(topic);
  return true;
}

}  // namespace kx::twb::tx
