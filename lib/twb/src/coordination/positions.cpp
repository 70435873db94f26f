#include "lib/twb/src/coordination/positions.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <ranges>
#include <utility>

#include "lib/twb/src/foundation/clocks.h"

namespace kx::twb::cm {
namespace {

// By which a manager marks a position that it wants to hear of only once more.
constexpr std::int64_t sentOnlyOnce = -1;

std::uint64_t streamOf(const vyrStorePosition& position) {
  return std::bit_cast<std::uint64_t>(position.stream_id);
}

}  // namespace

void Positions::change(vyrStorePosition position) {
  position.endtime = std::max(static_cast<std::int64_t>(vyr_wallclock() * 1000), earliestEnd_);
  if (const auto known = byStream_.find(streamOf(position)); known != byStream_.end()) {
    newestFirst_.splice(newestFirst_.begin(), newestFirst_, known->second);
    newestFirst_.front() = {position, ++changes_};
  } else {
    add(newestFirst_.begin(), {position, changes_ + 1});
    ++changes_;
  }
}

void Positions::takeOver(List told) {
  std::ranges::stable_sort(told, std::ranges::greater(), &vyrStorePosition::endtime);
  for (const vyrStorePosition& position : told) {
    noteEndTime(position.endtime);
    if (!byStream_.contains(streamOf(position))) add(newestFirst_.end(), {position, takenOver});
  }
}

void Positions::noteUpdate() {
  if (!newestFirst_.empty()) noteEndTime(newestFirst_.front().position.endtime);
  const auto end = std::next(newestFirst_.begin(), static_cast<std::ptrdiff_t>(owed()));
  for (auto entry = newestFirst_.begin(); entry != end;) {
    const auto sent = entry++;
    if (sent->position.endtime != sentOnlyOnce) continue;
    byStream_.erase(streamOf(sent->position));
    newestFirst_.erase(sent);
  }
  toldBefore_ = std::exchange(told_, changes_);
}

Positions::Parting Positions::forRemoval(std::size_t room) const {
  const List all = newest(size());
  const auto fitting = all.begin() + static_cast<std::ptrdiff_t>(std::min(room, size()));
  const auto owedEnd = all.begin() + static_cast<std::ptrdiff_t>(owed());
  return {.before = {fitting, std::max(fitting, owedEnd)}, .within = {all.begin(), fitting}};
}

// A manager may tell any, also one that leaves no room for a later one.
void Positions::noteEndTime(std::int64_t endTime) {
  if (endTime < std::numeric_limits<std::int64_t>::max()) earliestEnd_ = std::max(earliestEnd_, endTime + 1);
}

// A failure changes nothing.
void Positions::add(Entries::iterator place, const Entry& entry) {
  Entries added{entry};
  byStream_.emplace(streamOf(entry.position), added.begin());
  newestFirst_.splice(place, added);
}

std::size_t Positions::owed() const {
  const auto old =
      std::ranges::find_if(newestFirst_, [this](const Entry& entry) { return entry.change <= toldBefore_; });
  return static_cast<std::size_t>(std::distance(newestFirst_.begin(), old));
}

Positions::List Positions::newest(std::size_t count) const {
  List positions;
  positions.reserve(count);
  for (const Entry& entry : newestFirst_ | std::views::take(count)) positions.push_back(entry.position);
  return positions;
}

}  // namespace kx::twb::cm
