/*
 * Decides whether a label, a bitmap or a flow name is wanted by a topic. Labels are looked up in a
 * list with a sorted front and an unsorted tail, which sort_label_list merges. Flow names are
 * matched against wildcard patterns, and each decision is remembered in a table of accepted or
 * rejected names, so that a recurring name skips the patterns. The tables get their buckets with
 * the first pattern, drop expired entries as their chains are searched, and double in size when
 * crowded.
 */
#include "lib/twb/src/receiver/brisklane.h"

#include <arpa/inet.h>

#include <algorithm>
#include <limits>
#include <new>
#include <optional>

#include "lib/twb/src/foundation/text.h"

namespace kx::twb::rx {
namespace {

constexpr std::size_t testsThatAcceptAll = 256;
constexpr std::size_t firstBucketCount = 256;
constexpr double crowded = 1.6;

using Entry = VyrFlowTable::Entry;
using Chain = std::forward_list<Entry>;

// The mask replaces a modulo and so needs a power of two: with 256 buckets, hash 0x1234 goes to
// bucket 0x34. There must be at least one bucket, as size() - 1 would wrap around otherwise.
Chain& chainOf(std::vector<Chain>& buckets, std::uint32_t hash) {
  return buckets[hash & (buckets.size() - 1)];
}

template <typename Condition>
std::int32_t removeFrom(VyrFlowTable& table, Chain& chain, Condition goes) {
  // Something was removed if the count is not 0, so a chain that is empty now was in use before,
  // and bucketsInUse drops by exactly one.
  const auto removed = static_cast<std::int32_t>(chain.remove_if(goes));
  if (removed == 0) return 0;
  table.entries.add(-removed);
  if (chain.empty()) table.bucketsInUse.add(-1);
  return removed;
}

void resize(VyrFlowTable& table, std::size_t bucketCount) {
  // This is the only allocation, made before the table is touched. The entries are then spliced
  // over without copying, so a failure leaves the table as it was.
  std::vector<Chain> buckets(bucketCount);
  for (Chain& old : table.buckets) {
    while (!old.empty()) {
      Chain& chain = chainOf(buckets, old.front().hash);
      chain.splice_after(chain.before_begin(), old, old.before_begin());
    }
  }
  table.buckets.swap(buckets);
  table.bucketCount = static_cast<std::int32_t>(bucketCount);
  table.bucketsInUse = static_cast<std::int32_t>(
      std::ranges::count_if(table.buckets, [](const Chain& c) { return !c.empty(); }));
}

// Renews the entry that it finds, and drops the expired ones beside it.
bool flow_table_find(VyrFlowTable& table, std::string_view name, std::uint32_t hash, std::uint64_t now,
                     std::uint64_t expiry) {
  Chain& chain = chainOf(table.buckets, hash);
  const auto found = std::ranges::find(chain, name, &Entry::name);
  const bool known = found != chain.end();
  // Renewal comes before the removal below, so a name found after its expiry is revived and not
  // dropped. The maximum keeps an expiry from moving backwards.
  if (known) found->expiry = std::max(found->expiry, expiry);
  removeFrom(table, chain, [now](const Entry& entry) { return entry.expiry < now; });
  return known;
}

void flow_table_insert(VyrFlowTable& table, std::string_view name, std::uint32_t hash,
                       std::uint64_t expiry) try {
  // There is no check for duplicates: the caller must have looked the name up in vain first.
  Chain& chain = chainOf(table.buckets, hash);
  const bool wasEmpty = chain.empty();
  chain.push_front({expiry, hash, std::string(name)});
  table.entries.add();
  if (wasEmpty) table.bucketsInUse.add();
  // With 256 buckets, growth needs at least 161 in use (161 * 1.6 = 257.6) and more than 257
  // entries. The second condition avoids growth while the chains are still short.
  if (table.bucketsInUse * crowded > table.bucketCount && table.entries > table.bucketsInUse * crowded)
    resize(table, 2 * table.buckets.size());
} catch (const std::bad_alloc&) {
  // The decision stands, and is only made again next time.
}

constexpr std::string_view wildcards = "%_";

std::string_view withoutLeadingWildcards(std::string_view pattern) {
  // If nothing but wildcards is left, the search gives npos, which the minimum turns into the
  // size, so the result is empty and substr does not throw.
  return pattern.substr(std::min(pattern.find_first_not_of(wildcards), pattern.size()));
}

// Takes the pattern's next character, or escaped pair, if it fits this one of the name.
bool takeIfItFits(std::string_view& pattern, char character) {
  if (pattern.empty()) return false;
  const bool escaped =
      pattern.starts_with("\\%") || pattern.starts_with("\\_") || pattern.starts_with("\\\\");
  // A bare "_" fits any character. In an escaped pair the second character is compared, so "\%"
  // fits only a percent sign.
  if (pattern.front() != '_' && pattern[escaped ? 1 : 0] != character) return false;
  pattern.remove_prefix(escaped ? 2 : 1);
  return true;
}

}  // namespace

int flow_label_lookup(const LabelList& list, std::uint32_t label) {
  const std::vector<std::uint32_t>& labels = list.labels;
  // The last hit is tried first. Its index may be stale after a sort, hence the tests of both
  // range and value.
  if (list.lastFound >= 0 && list.lastFound < std::ssize(labels) && labels[list.lastFound] == label)
    return list.lastFound;
  const auto unsorted = labels.begin() + static_cast<std::ptrdiff_t>(list.sorted);
  auto found = std::lower_bound(labels.begin(), unsorted, label);
  if (found == unsorted || *found != label) found = std::find(unsorted, labels.end(), label);
  return found != labels.end() ? static_cast<int>(found - labels.begin()) : -1;
}

void sort_label_list(LabelList& list) {
  std::sort(list.labels.begin(), list.labels.end());
  // Dropping duplicates needs the sort before it. Both shift positions, so indexes obtained
  // earlier no longer hold.
  list.labels.erase(std::unique(list.labels.begin(), list.labels.end()), list.labels.end());
  list.sorted = list.labels.size();
  list.count = static_cast<std::int32_t>(list.sorted);
}

void addLabel(LabelList& list, std::uint32_t label) {
  // Searching first keeps duplicates out. A new label goes behind the sorted part, where the
  // lookup finds it by linear search.
  if (flow_label_lookup(list, htonl(label)) >= 0) return;
  list.labels.push_back(htonl(label));
  list.count.add();
}

bool acceptsLabel(LabelList& list, std::uint32_t label) {
  const int index = flow_label_lookup(list, htonl(label));
  if (index >= 0) list.lastFound = index;
  return index >= 0;
}

bool acceptsBitmap(const std::vector<BitmapTest>& tests, Bytes bitmap) {
  // From 256 tests on, everything passes without a look at the bitmap; with no tests, nothing
  // does. A byte beyond the bitmap's end counts as unset.
  return tests.size() >= testsThatAcceptAll || std::ranges::any_of(tests, [bitmap](const BitmapTest& test) {
           return test.byteIndex < bitmap.size() && (bitmap[test.byteIndex] & test.mask) != 0;
         });
}

void addFlowPattern(VyrFlowFilter& filter, std::string_view pattern) {
  // Lookups need buckets, so they are made here before the first pattern exists. Accepted names
  // can stay, since one more pattern never turns an acceptance into a rejection.
  for (VyrFlowTable* table : {&filter.accepted, &filter.rejected})
    if (table->buckets.empty()) resize(*table, firstBucketCount);
  filter.patterns.emplace_back(pattern);
  filter.flowCount.add();
  // A rejected name that keeps coming would never expire.
  flow_table_purge(filter.rejected, std::numeric_limits<std::uint64_t>::max());
}

bool flow_filter_lookup(VyrFlowFilter& filter, std::string_view name, std::uint64_t now) {
  // This also keeps the lookup away from tables that have no buckets yet.
  if (filter.patterns.empty()) return false;
  const std::uint64_t expiry = now + filter.lifetimeMilli;
  const std::uint32_t hash =
      filter.hash != nullptr ? filter.hash(name.data(), static_cast<std::int32_t>(name.size()), filter.seed)
                             : fnv1a_hash(name.data(), name.size());
  if (flow_table_find(filter.accepted, name, hash, now, expiry)) return true;
  if (flow_table_find(filter.rejected, name, hash, now, expiry)) return false;

  const bool accepted = std::ranges::any_of(
      filter.patterns, [name](const std::string& pattern) { return flow_like_match(name, pattern); });
  flow_table_insert(accepted ? filter.accepted : filter.rejected, name, hash, expiry);
  return accepted;
}

std::int32_t flow_table_purge(VyrFlowTable& table, std::uint64_t time) {
  std::int32_t removed = 0;
  for (Chain& chain : table.buckets)
    removed += removeFrom(table, chain, [time](const Entry& entry) { return entry.expiry < time; });
  return removed;
}

bool flow_like_match(std::string_view name, std::string_view pattern) {
  struct Restart {
    std::string_view name, pattern;
  };
  // Only the latest "%" is remembered for a retry, as it can absorb whatever an earlier one could.
  // For "abcbd" and "a%bd", the "b" after "a" fits but "c" does not, so the retry moves on to
  // "cbd" and then to "bd", which matches.
  std::optional<Restart> behindPercent;
  while (!name.empty()) {
    if (pattern.starts_with('%')) {
      // Any "_" behind the "%" is dropped too. If no pattern remains, the rest of the name is
      // accepted whatever it holds.
      pattern = withoutLeadingWildcards(pattern);
      if (pattern.empty()) return true;
      behindPercent = {name, pattern};
    }
    if (takeIfItFits(pattern, name.front())) {
      name.remove_prefix(1);
    } else if (behindPercent) {
      // The "%" swallows one more character, and matching starts over behind it.
      behindPercent->name.remove_prefix(1);
      name = behindPercent->name;
      pattern = behindPercent->pattern;
    } else {
      return false;
    }
  }
  // The name is used up, so only wildcards may be left: "ab" matches "ab%_" but not "abc".
  return withoutLeadingWildcards(pattern).empty();
}

}  // namespace kx::twb::rx
