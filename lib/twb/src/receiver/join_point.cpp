#include "lib/twb/src/receiver/join_point.h"

#include <utility>

#include "lib/twb/include/vyr_common.h"

namespace kx::twb::rx {
namespace {

// A history this short is taken as all there is, and no failure.
constexpr std::int32_t shortHistory = 64;
// Below this many packets or messages, a guess of where a message lies is not worth making.
constexpr std::uint64_t worthGuessing = 100;
constexpr std::int32_t marginOfGuess = 64;

enum Rule {
  topicIsAhead = 1,
  guessedFromNumbers,
  wholeHistory,
  transmittersMark,
  acknowledging,
  backtracked,
  atLead,
  behindLead,
  atUnrepairablePacket,
};

// The topic has had messages from another stream, and wants those that follow.
JoinPoint joinRunningFailover(const ReceivedPacket& packet, MessageNumbers numbers, std::uint64_t wanted) {
  if (wanted > numbers.first) return {laterOf(packet.lead, packet.trail), topicIsAhead};
  const std::int32_t history = packet.lead - packet.trail;
  if (wanted <= numbers.oldest || wanted - numbers.oldest <= worthGuessing ||
      std::cmp_less_equal(history, worthGuessing))
    return {packet.trail, wholeHistory};
  const std::uint64_t packets = history * (wanted - numbers.oldest) / (numbers.first - numbers.oldest);
  return {laterOf(packet.trail, packet.trail + static_cast<std::uint32_t>(packets) - marginOfGuess),
          guessedFromNumbers};
}

JoinPoint withinShortHistory(const ReceivedPacket& packet, JoinPoint point) {
  if (packet.lead - packet.trail < shortHistory) point.sequence = laterOf(point.sequence, packet.trail);
  return point;
}

JoinPoint wishedJoinPoint(const ReceivedPacket& packet, int feedbackMode, JoinWishes wishes) {
  const PacketOptions& options = packet.options;
  if (wishes.failover && wishes.nextMessage != 1 && options.numbers)
    return joinRunningFailover(packet, *options.numbers, wishes.nextMessage);

  const SequenceNumber backtrackedTo = packet.lead - wishes.backtrack;
  if (options.join) {
    const bool mayGoFurther = feedbackMode == VYR_FEEDBACK_WAIT1_ACK && wishes.backtrack != 0;
    return withinShortHistory(
        packet, {mayGoFurther ? earlierOf(*options.join, backtrackedTo) : *options.join, transmittersMark});
  }
  if (feedbackMode != VYR_FEEDBACK_NAK) return {packet.trail, acknowledging};
  if (wishes.backtrack > 0) return withinShortHistory(packet, {backtrackedTo, backtracked});
  if (wishes.failover && packet.isSpm()) return {laterOf(packet.lead + 1, packet.trail), behindLead};
  return {laterOf(packet.lead, packet.trail), atLead};
}

}  // namespace

JoinPoint chooseJoinPoint(const ReceivedPacket& packet, int feedbackMode, JoinWishes wishes) {
  // The trail of an unreliable stream has passed even the packet that carries it.
  if (packet.isOdata() && packet.trail.after(packet.sequence)) return {packet.sequence, atUnrepairablePacket};
  JoinPoint point = wishedJoinPoint(packet, feedbackMode, wishes);
  if (point.sequence.before(packet.trail)) point.missed = std::exchange(point.sequence, packet.trail);
  return point;
}

}  // namespace kx::twb::rx
