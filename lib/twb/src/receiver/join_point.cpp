/*
 * Picks the sequence number at which a receiver enters a stream, from the stream's first packet
 * and the topic's wishes. The wish is worked out first, from failover, the join option, the
 * feedback mode or the backtrack, in that order of precedence. A wish that lies behind the trail
 * is then raised to it.
 */
#include "lib/twb/src/receiver/join_point.h"

#include <utility>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/receiver/failover.h"

namespace kx::twb::rx {
namespace {

// A history this short is taken as all there is, and no failure.
constexpr std::int32_t shortHistory = 64;

JoinPoint withinShortHistory(const ReceivedPacket& packet, JoinPoint point) {
  // Raising the point here keeps chooseJoinPoint from reporting a miss: with lead 50, trail 20 and
  // a backtrack of 40 the wish is 10, it becomes 20, and missed stays empty.
  if (packet.lead - packet.trail < shortHistory) point.sequence = laterOf(point.sequence, packet.trail);
  return point;
}

JoinPoint wishedJoinPoint(const ReceivedPacket& packet, int feedbackMode, JoinWishes wishes) {
  if (wishes.failover)
    if (const std::optional<JoinPoint> point = joinFailover(packet, feedbackMode, wishes)) return *point;

  const PacketOptions& options = packet.options;
  const SequenceNumber backtrackedTo = packet.lead - wishes.backtrack;
  if (options.join) {
    const bool mayGoFurther = feedbackMode == VYR_FEEDBACK_WAIT1_ACK && wishes.backtrack != 0;
    return withinShortHistory(packet, {mayGoFurther ? earlierOf(*options.join, backtrackedTo) : *options.join,
                                       JoinRule::transmittersMark});
  }
  if (feedbackMode != VYR_FEEDBACK_NAK) return {packet.trail, JoinRule::acknowledging};
  if (wishes.backtrack > 0) return withinShortHistory(packet, {backtrackedTo, JoinRule::backtracked});
  return {laterOf(packet.lead, packet.trail), JoinRule::atLead};
}

}  // namespace

JoinPoint chooseJoinPoint(const ReceivedPacket& packet, int feedbackMode, JoinWishes wishes) {
  // The trail of an unreliable stream has passed even the packet that carries it.
  if (packet.isOdata() && packet.trail.after(packet.sequence))
    return {packet.sequence, JoinRule::atUnrepairablePacket};
  JoinPoint point = wishedJoinPoint(packet, feedbackMode, wishes);
  // With lead 200, trail 100 and a backtrack of 150 the wish is 50: the point becomes 100 and
  // missed 50.
  if (point.sequence.before(packet.trail)) point.missed = std::exchange(point.sequence, packet.trail);
  return point;
}

}  // namespace kx::twb::rx
