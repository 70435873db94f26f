#include "lib/twb/src/receiver/acknowledgement.h"

#include <algorithm>
#include <cmath>

#include "lib/twb/src/receiver/nak_generator.h"

namespace kx::twb::rx {
namespace {

constexpr std::size_t mostAckPoints = 256;

// So that the receivers of a group do not all answer at once.
constexpr double leastJitter = 0.85, jitterSpan = 0.3;

bool awaitsFastAck(const Acknowledgement& ack) {
  return ack.fast && ack.lastSent.get().before(ack.fastTarget);
}

bool fillsAckWindow(const Acknowledgement& ack, SequenceNumber position) {
  return position - ack.lastSent.get() > ack.window;
}

std::uint64_t deliveredPosition(const vyrRxTopic& topic) {
  return topic.goesBack() ? topic.goBack.position : topic.nextMessage;
}

// False when the point has to wait.
bool ack_position_update(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point) {
  if (point.message > deliveredPosition(*stream.topic)) return false;
  AckPoint& newest = stream.ack.newestDelivered;
  if (point.message < newest.message ||
      (point.message == newest.message && !point.packet.after(newest.packet)))
    return true;
  newest = point;
  if (stream.acknowledges() && raiseAckPosition(stream, point.packet + 1) && stream.ack.fast)
    schedule_stream_nak(instance, stream);
  return true;
}

// Leaves points whose message numbers are evenly spread.
void thinOut(std::vector<AckPoint>& points) {
  const std::uint64_t lowest = points.front().message;
  const double step = static_cast<double>(points.back().message - lowest) / mostAckPoints;
  std::size_t kept = 1;
  for (std::size_t index = 1; index < points.size(); ++index)
    if (static_cast<double>(points[index].message - lowest) > static_cast<double>(kept) * step)
      points[kept++] = points[index];
  points.resize(kept);
}

// A point that goes is covered when a later packet is acknowledged.
void reduce(std::vector<AckPoint>& points) {
  std::sort(points.begin(), points.end(), [](AckPoint a, AckPoint b) { return a.message < b.message; });
  const auto doubles = std::ranges::unique(points, {}, &AckPoint::packet);
  points.erase(doubles.begin(), doubles.end());
  if (points.size() > mostAckPoints) thinOut(points);
  points.pop_back();
}

}  // namespace

bool raiseAckPosition(vyrRxStream& stream, SequenceNumber position) {
  return stream.ack.position.improve(position, [](SequenceNumber a, SequenceNumber b) { return a.after(b); });
}

void acknowledgeThrough(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber last) {
  const Acknowledgement& ack = stream.ack;
  if (ack.level != AckLevel::byApplication || stream.removed) return;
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
  ack.requested = unreported > std::lround(ack.window * jitter) ||
                  (ack.intervalMilli > 0 && now >= ack.lastTime + interval);
  return ack.requested;
}

void note_failover_ack_point(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point) {
  if (ack_position_update(instance, stream, point)) return;
  std::vector<AckPoint>& points = stream.ack.points;
  if (points.size() == mostAckPoints) release_failover_ack_points(instance, stream);
  points.push_back(point);
  if (points.size() > mostAckPoints) reduce(points);
}

void release_failover_ack_points(VyrRxInstance& instance, vyrRxStream& stream) {
  std::erase_if(stream.ack.points,
                [&](AckPoint point) { return ack_position_update(instance, stream, point); });
}

}  // namespace kx::twb::rx
