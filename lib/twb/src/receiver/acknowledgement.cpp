/*
 * Tracks how far a stream is acknowledged and decides when an ACK is due. The application raises
 * the position through acknowledgeThrough, which takes no stream lock; under that lock,
 * packetMayMakeAckDue tells whether an early look is worth it and ack_due decides. Progress is
 * measured from ack.lastSent, and a withheld ACK is never due.
 */
#include "lib/twb/src/receiver/acknowledgement.h"

#include <cmath>

#include "lib/twb/src/receiver/nak_generator.h"

namespace kx::twb::rx {
namespace {

// So that the receivers of a group do not all answer at once.
constexpr double leastJitter = 0.85, jitterSpan = 0.3;

bool awaitsFastAck(const Acknowledgement& ack) {
  return ack.fast && ack.lastSent.get().before(ack.fastTarget);
}

// With lastSent at 100 and a window of 10, position 111 is the first to pass.
bool fillsAckWindow(const Acknowledgement& ack, SequenceNumber position) {
  return position - ack.lastSent.get() > ack.window;
}

}  // namespace

bool raiseAckPosition(vyrRxStream& stream, SequenceNumber position) {
  return stream.ack.position.improve(position, [](SequenceNumber a, SequenceNumber b) { return a.after(b); });
}

void acknowledgeThrough(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber last) {
  const Acknowledgement& ack = stream.ack;
  if (ack.level != AckLevel::byApplication || stream.removed) return;
  // The position is the first number not yet acknowledged, hence one past `last`.
  raiseAckPosition(stream, last + 1);
  if (!ack.withheld && (awaitsFastAck(ack) || fillsAckWindow(ack, ack.position)))
    schedule_stream_nak(instance, stream);
}

SequenceNumber numberToAcknowledge(const vyrRxStream& stream) {
  // An unordered topic hands out packets from behind a hole, and the transmitter must keep what the hole
  // lacks.
  const bool mayHaveHoles = stream.ack.level == AckLevel::byApplication && !stream.topic->isOrdered();
  return mayHaveHoles && stream.repair.window ? earlierOf(stream.ack.position, stream.repair.window->first())
                                              : stream.ack.position.get();
}

bool packetMayMakeAckDue(const vyrRxStream& stream) {
  const Acknowledgement& ack = stream.ack;
  if (ack.withheld || (!stream.acknowledges() && stream.mbu == MbuState::none)) return false;
  return ack.requested || (ack.level == AckLevel::onReceipt && fillsAckWindow(ack, stream.lead.get() + 1));
}

bool ack_due(vyrRxStream& stream, bool spoken, std::uint64_t now) {
  Acknowledgement& ack = stream.ack;
  if (ack.withheld) return false;
  const std::int32_t unreported = numberToAcknowledge(stream) - ack.lastSent.get();
  if (ack.requested || awaitsFastAck(ack) || (ack.fast && unreported > 0)) return true;
  if ((!stream.acknowledges() && !stream.unicast) || spoken) return false;

  const double jitter = stream.unicast ? 1 : leastJitter + jitterSpan * vyr_random(stream.repair.random);
  const auto interval = static_cast<std::uint64_t>(ack.intervalMilli * jitter);
  // The answer stays in ack.requested, so while that is set a later call gives true even when
  // `spoken` is. For a window of 100 and a factor of 0.85, 86 unreported packets are enough; an
  // interval of 0 turns the time test off.
  ack.requested = unreported > std::lround(ack.window * jitter) ||
                  (ack.intervalMilli > 0 && now >= ack.lastTime + interval);
  return ack.requested;
}

}  // namespace kx::twb::rx
