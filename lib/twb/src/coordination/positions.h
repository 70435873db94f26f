// How far a durable subscription has come, and what the manager is told of it.
#pragma once

#include <cstdint>
#include <list>
#include <unordered_map>
#include <vector>

#include "lib/twb/include/vyr_receiver.h"

namespace kx::twb::cm {

// One position for each stream. Every start of a transmitter is a new stream, so they grow without end, and
// the manager is told only what it needs:
//
//   an update      what has changed since the last one, and once more what that one carried as new: it may
//                  be lost, and is not repeated
//   the removal    all, the newest first, as far as they fit. What an update would carry and does not fit
//                  goes before it
//   a new manager  all, in updates
//
// None is forgotten when its stream closes: it keeps the stream's old messages from coming again.
//
// Of two positions for one stream a manager keeps that with the later end time. So a changed one ends later
// than all that the manager has told or been told, also on a host whose clock is behind that of the last run.
class Positions {
 public:
  using List = std::vector<vyrStorePosition>;

  Positions() = default;
  Positions(Positions&&) = default;
  Positions& operator=(Positions&&) = default;

  // Sets the end time.
  void change(vyrStorePosition position);
  // What the manager has told. It need not hear of it again.
  void takeOver(List told);
  // The next manager has heard of none.
  void tellAllAnew() { told_ = toldBefore_ = 0; }

  std::size_t size() const { return newestFirst_.size(); }
  bool haveChanged() const { return !newestFirst_.empty() && newestFirst_.front().change > told_; }

  List forUpdate() const { return newest(owed()); }
  void noteUpdate();

  struct Parting {
    List before, within;
  };
  Parting forRemoval(std::size_t room) const;

 private:
  struct Entry {
    vyrStorePosition position;
    std::uint64_t change;  // the number of its last
  };
  using Entries = std::list<Entry>;
  static constexpr std::uint64_t takenOver = 1;  // before all changes

  void add(Entries::iterator place, const Entry& entry);
  // That a manager may have.
  void noteEndTime(std::int64_t endTime);
  std::size_t owed() const;
  List newest(std::size_t count) const;

  std::int64_t earliestEnd_ = 0;  // of the next change; milliseconds since 1970
  Entries newestFirst_;
  std::unordered_map<std::uint64_t, Entries::iterator> byStream_;
  std::uint64_t changes_ = takenOver;
  std::uint64_t told_ = takenOver;        // the last change before the last update
  std::uint64_t toldBefore_ = takenOver;  // and before the one before it
};

}  // namespace kx::twb::cm
