/*
 * Orders the candidates of a connect. The weighted ones are shuffled within the list itself, by a
 * generator that is seeded from the host name. Selecting works on a copy of the pointers, which
 * leaves the list untouched, and may then rotate the weighted part. Both steps draw with the same
 * pick by weight.
 */
#include "lib/client/connection/channel_choice.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <random>
#include <span>

#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

std::uint32_t weightOf(const rcafCHANNELENTRY& candidate) {
  constexpr std::int32_t largest = 99;
  // A negative weight counts as 1, so the total of a span that is not empty is never 0.
  return static_cast<std::uint32_t>(std::clamp(candidate.Definition.Cd.ClientChannelWeight, 1, largest));
}

// The one that the random number hits when each takes as much room as its weight.
auto pickByWeight(std::span<rcafCHANNELENTRY*> candidates, std::uint32_t random) {
  std::uint32_t total = 0;
  for (const rcafCHANNELENTRY* candidate : candidates) total += weightOf(*candidate);
  // The span must not be empty, or this divides by 0. With weights 2, 3 and 5 a random 14 leaves
  // 4; the first takes 2 of it, and the remaining 2 fall within the second.
  std::uint32_t left = random % total;
  auto picked = candidates.begin();
  for (; left >= weightOf(**picked); ++picked) left -= weightOf(**picked);
  return picked;
}

std::uint32_t rcafHostSeed() {
  char name[256];
  if (xcsGetHostInfo(name, sizeof name) != rcOk) return static_cast<std::uint32_t>(xcsQueryTime());
  // The sum of the characters: "ab" gives 97 + 98 = 195, and so does "ba".
  return std::accumulate(name, std::find(name, std::end(name), '\0'), 0U);
}

bool rcafRecentlyFailed(const Work* work, std::int64_t now, const rcafCHANNELENTRY& candidate) {
  const std::int64_t failure = candidate.FailureTime;
  // With an interval of 5, a failure counts as recent for less than 5000 units of xcsQueryTime.
  return failure != 0 && now - failure < std::int64_t{1000} * work->Configuration.QueueManagerBypassInterval;
}

void rcafWeightedOrder(const Work* work, std::span<rcafCHANNELENTRY*> candidates) {
  const std::int64_t now = xcsQueryTime();
  const auto late = std::ranges::stable_partition(candidates, [&](const rcafCHANNELENTRY* candidate) {
    return !rcafRecentlyFailed(work, now, *candidate);
  });
  const std::span eligible(candidates.begin(), late.begin());
  // When all have failed lately, they keep the order they came in, and pickByWeight is spared an
  // empty span.
  if (eligible.empty()) return;
  std::uint32_t random = 0;
  xcsGetRandomBytes(&random, sizeof random);
  std::ranges::rotate(eligible, pickByWeight(eligible, random));
}

}  // namespace

void rcafShuffleWeighted(rcafCHANNELLIST* list) {
  std::mt19937 random(rcafHostSeed());
  for (std::span left(list->Weighted); !left.empty(); left = left.subspan(1)) {
    const auto picked = pickByWeight(left, static_cast<std::uint32_t>(random()));
    // Moves only the picked one: A B C D with C picked becomes C A B D, and the next draw is among
    // A B D.
    std::rotate(left.begin(), picked, picked + 1);
  }
}

std::vector<rcafCHANNELENTRY*> rcafSelectChannels(const Work* work, const rcafCHANNELLIST& list) {
  std::vector<rcafCHANNELENTRY*> order = list.Alphabetical;
  order.insert(order.end(), list.Weighted.begin(), list.Weighted.end());
  const std::span weighted = std::span(order).subspan(list.Alphabetical.size());
  if (!weighted.empty() && weighted.front()->Definition.Cd.ConnectionAffinity != KXAFFINITY_PREFERRED)
    rcafWeightedOrder(work, weighted);
  return order;
}

rcafCHANNELENTRY* rcafFindSpecificChannel(const rcafCHANNELLIST& list, const char name[20]) {
  const auto wanted = fieldText(name, sizeof KXCD::ChannelName);
  xtr_parms("ChannelName: '%-.*s'", static_cast<int>(wanted.size()), wanted.data());
  for (const auto* candidates : {&list.Alphabetical, &list.Weighted}) {
    for (rcafCHANNELENTRY* candidate : *candidates) {
      // The addresses of one definition are entries with the same name; the first of them is
      // taken.
      if (fieldText(candidate->Definition.Cd.ChannelName) != wanted) continue;
      xtr_parms("Specific channel found in %s list",
                candidates == &list.Weighted ? "weighted" : "alphabetical");
      xtr_parms("pChannelEntry: %p", static_cast<void*>(candidate));
      return candidate;
    }
  }
  xtr_parms("pChannelEntry: %p", static_cast<void*>(nullptr));
  return nullptr;
}

}  // namespace kx
