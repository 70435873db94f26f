/*
 * Works out how late a time a position may carry. noteData lowers oldest_ when a stream without a
 * position shows data, notePosition lets it rise again once that stream has one, and limited
 * applies this bound and the replay's to each time asked for. The lock guards the stream table,
 * while oldest_ is atomic so that limited can read it without the lock.
 */
#include "lib/twb/src/cluster/latejoin/position_time.h"

#include <algorithm>
#include <bit>

#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::rx {

// With now = 100 and start times 80, 95 and 130, the 130 does not count and all three get 95. If
// none is left, all get whenSent(now).
void PositionTime::beginBehind(std::span<vyrStorePosition> told, std::int64_t now) {
  std::int64_t latest = std::numeric_limits<std::int64_t>::min();
  for (const vyrStorePosition& position : told) {
    if (position.starttime <= now) latest = std::max(latest, position.starttime);
    streams_.try_emplace(std::bit_cast<std::uint64_t>(position.stream_id));
  }
  beginning_ = latest != std::numeric_limits<std::int64_t>::min() ? latest : whenSent(now);
  for (vyrStorePosition& position : told) position.starttime = beginning_;
}

void PositionTime::noteQueued(std::uint64_t stream) {
  if (oldest_ == endOfTime) return;
  const std::lock_guard hold(lock_);
  if (const auto known = streams_.find(stream); known != streams_.end()) known->second.isQueued = true;
}

void PositionTime::notePosition(std::uint64_t stream) {
  if (oldest_ == endOfTime) return;
  const std::lock_guard hold(lock_);
  const auto known = streams_.find(stream);
  if (known == streams_.end() || known->second.hasPosition()) return;
  known->second.oldest = endOfTime;
  // Starts from oldestUnnoted_, which belongs to no entry and so is not lifted by any stream's
  // position.
  std::int64_t oldest = oldestUnnoted_;
  for (const auto& [id, other] : streams_) oldest = std::min(oldest, other.oldest);
  oldest_ = oldest;
}

bool PositionTime::mayPassOver(std::uint64_t stream) const {
  if (replay_ != endOfTime || oldest_ == endOfTime) return false;
  const std::lock_guard hold(lock_);
  const auto known = streams_.find(stream);
  return known != streams_.end() && !known->second.hasPosition() && !known->second.isQueued;
}

// A message takes less than a minute from its transmitter to our notice of it.
std::int64_t PositionTime::whenSent(std::int64_t now) {
  constexpr std::int64_t longestOnItsWay = 60'000'000'000;
  return std::max(now, longestOnItsWay) - longestOnItsWay;
}

std::int64_t PositionTime::limited(std::int64_t time) const {
  // Until the replay has noted a time, replay_ is the smallest value there is, and the outer max
  // yields beginning_.
  return std::max(std::min({time, oldest_.load(), replay_.load()}), beginning_);
}

void PositionTime::noteData(std::uint64_t stream, std::int64_t time) {
  const std::lock_guard hold(lock_);
  const bool isNoted = runPass("PositionTime::noteData", [&] {
    Stream& known = streams_.try_emplace(stream, Stream{time}).first->second;
    if (!known.hasPosition()) known.oldest = std::min(known.oldest, time);
    // For a stream that has a position this is endOfTime, so the min below changes nothing.
    time = known.oldest;
  });
  // A failure must not cost the stream its first message.
  if (!isNoted) oldestUnnoted_ = std::min(oldestUnnoted_, time);
  oldest_ = std::min(oldest_.load(), time);
}

}  // namespace kx::twb::rx
