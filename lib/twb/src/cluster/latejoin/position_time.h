// The time that each position of a durable subscription carries.
//
// A store replays the streams without a position from the smallest time of all positions. So a time is a
// promise: nothing older is owed to such a stream.
//
//   the position of a   carries
//   live message        the present time, less what a message may have been on its way to us
//   stored message      the time at which the store has it
//
// But it is no later than what the replay has reached and than the oldest data of a stream that has no
// position yet, and no earlier than the run's beginning.
//
// All times are those of the store's clock, and come from the caller.
#pragma once

#include <atomic>
#include <cstdint>
#include <limits>
#include <mutex>
#include <span>
#include <unordered_map>

#include "lib/twb/include/vyr_receiver.h"

namespace kx::twb::rx {

class PositionTime {
 public:
  // ---- A run begins ----

  void beginAt(std::int64_t time) { beginning_ = time; }
  // Behind the positions that the manager tells. All of them get the latest of their times. One that is still
  // to come was taken from a wrong clock, and does not count.
  void beginBehind(std::span<vyrStorePosition> told, std::int64_t now);

  // ---- What happens in it ----

  // The first live data of a stream.
  void noteHeard(std::uint64_t stream, std::int64_t now) { noteData(stream, whenSent(now)); }
  // The first message that the store brings of a stream.
  void noteStored(std::uint64_t stream, std::int64_t storeTime) { noteData(stream, storeTime); }

  // Nothing that the store has from before this time is still to come.
  void noteReplay(std::int64_t storeTime) { replay_ = storeTime; }
  void noteEndOfReplay() { replay_ = endOfTime; }

  // A packet of the stream waits in the application's queue.
  void noteQueued(std::uint64_t stream);
  // The stream's position is recorded. Not before that, since until then the stream counts for the others.
  void notePosition(std::uint64_t stream);

  // ---- What follows ----

  std::int64_t ofLiveMessage(std::int64_t now) const { return limited(whenSent(now)); }
  std::int64_t ofStoredMessage(std::int64_t storeTime) const { return limited(storeTime); }

  // Whether a live message that nobody wants may give the stream its first position, since no older one is
  // still to be delivered.
  bool mayPassOver(std::uint64_t stream) const;

 private:
  static constexpr std::int64_t endOfTime = std::numeric_limits<std::int64_t>::max();

  struct Stream {
    std::int64_t oldest = endOfTime;  // of its data; endOfTime once it has a position
    bool isQueued = false;

    bool hasPosition() const { return oldest == endOfTime; }
  };

  static std::int64_t whenSent(std::int64_t now);
  std::int64_t limited(std::int64_t time) const;
  void noteData(std::uint64_t stream, std::int64_t time);

  std::int64_t beginning_ = 0;
  std::atomic<std::int64_t> replay_{std::numeric_limits<std::int64_t>::min()};
  std::atomic<std::int64_t> oldest_{endOfTime};  // of all streams; changed under the lock

  mutable std::mutex lock_;  // guards the next two
  std::unordered_map<std::uint64_t, Stream> streams_;
  std::int64_t oldestUnnoted_ = endOfTime;  // for want of memory
};

}  // namespace kx::twb::rx
