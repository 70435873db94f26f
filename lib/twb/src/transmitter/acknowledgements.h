// What receivers have acknowledged, when to ask them again, and when to tell the application that they are
// silent.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <optional>

#include "lib/twb/src/packets/feedback.h"
#include "lib/twb/src/transmitter/acker_table.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

// Counts who acknowledges a VYR_FEEDBACK_WAIT1_ACK topic, to thin the ACKs out when too many do.
struct ReportCensus {
  std::array<std::uint64_t, 64> receivers{};
  std::int64_t reports = 0;
  std::uint64_t nextCheck = 0;
  SequenceNumber leadAtLastCheck{};
};

struct Acknowledgements {
  Acknowledgements(SequenceNumber first, std::uint64_t now)
      : next(first),
        advancedAt(now),
        receivedAt(now),
        alertAt(now),
        alertMark(first - 1),
        retryMark(first - 1),
        census{.leadAtLastCheck = first - 1} {}

  std::mutex lock;                   // guards what follows; the atomic words are also read without it
  std::atomic<SequenceNumber> next;  // the first packet that is not acknowledged
  std::uint64_t advancedAt, receivedAt;

  std::atomic<bool> alert{false};
  std::uint64_t alertAt;
  SequenceNumber alertMark;

  std::atomic<bool> requested{false};  // the next SPM asks everybody
  std::int64_t retries = 0;            // such requests since `next` last passed the mark
  SequenceNumber retryMark;

  // VYR_FEEDBACK_WAIT1_ACK only.
  AckerTable ackers, mandatoryAckers;
  std::atomic<bool> ackersOff{false};  // nobody is waited for
  ReportCensus census;
  std::atomic<std::int32_t> dropProbability{0};  // in 127ths
  std::atomic<bool> probabilityChanged{false};
};

// As trimming sees it: the lead when nobody is waited for.
SequenceNumber firstUnacknowledged(const vyrTxTopic& topic);

// ---- For the Repair threads ----

// True when more is acknowledged than before. A number that was never given out acknowledges nothing.
bool takeAcknowledgement(vyrTxTopic& topic, const Feedback& ack, std::uint64_t now);
void tx_note_receiver_report(vyrTxTopic& topic, std::uint64_t receiver, std::uint64_t now);

// ---- For the SPM thread ----

void checkAckAlert(vyrTxTopic& topic, std::uint64_t now, DueEvents& events);
// True when an SPM must ask for acknowledgements.
bool decideAckRequest(vyrTxTopic& topic, std::uint64_t now);

// ---- For the sender ----

void requestAcknowledgement(Acknowledgements& acks);
// The ACK-request byte of the SPM that is being built.
std::uint8_t takeAckRequest(vyrTxTopic& topic);
// After more than max_ack_retries unanswered requests: how far the history may be trimmed by force.
std::optional<SequenceNumber> takeExhaustedRetryMark(vyrTxTopic& topic);

// ---- Changes ----

// Either count may be VYR_VALUE_UNCHANGED. False for counts that do not fit each other.
bool tx_apply_acker_change(vyrTxTopic& topic, std::int32_t ackers, std::int32_t mandatoryAckers);

}  // namespace kx::twb::tx
