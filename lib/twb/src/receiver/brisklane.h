// The three filters of Brisklane topics. They belong to the topic's operation lock, but for their Relaxed
// counts.
#pragma once

#include <cstdint>
#include <forward_list>
#include <string>
#include <string_view>
#include <vector>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/packets/packet_format.h"
#include "lib/twb/src/receiver/relaxed.h"

namespace kx::twb::rx {

// ---- Labels ----

struct LabelList {
  std::vector<std::uint32_t> labels;  // in wire order; new ones wait behind the sorted part
  std::size_t sorted = 0;
  int lastFound = -1;
  Relaxed<std::int32_t> count;

  bool hasUnsorted() const { return sorted < labels.size(); }
};

// The index of a label in wire order, or -1.
int flow_label_lookup(const LabelList& list, std::uint32_t label);
void sort_label_list(LabelList& list);

// These two take the label in host order.
void addLabel(LabelList& list, std::uint32_t label);
bool acceptsLabel(LabelList& list, std::uint32_t label);

// ---- Bitmaps ----

struct BitmapTest {
  std::size_t byteIndex;
  std::uint8_t mask;
};

bool acceptsBitmap(const std::vector<BitmapTest>& tests, Bytes bitmap);

// ---- Flow names ----

// Names that were decided on lately.
struct VyrFlowTable {
  struct Entry {
    std::uint64_t expiry;
    std::uint32_t hash;
    std::string name;
  };
  std::vector<std::forward_list<Entry>> buckets;  // a power of two

  Relaxed<std::int32_t> bucketCount, bucketsInUse, entries;
};

struct VyrFlowFilter {
  vyrFlowHash hash = nullptr;  // null: FNV-1a
  std::uint32_t seed = 0;
  std::uint32_t lifetimeMilli = 60000;
  std::vector<std::string> patterns;
  Relaxed<std::int32_t> flowCount;  // of patterns; without one there is no filter, and no name passes
  VyrFlowTable accepted, rejected;
};

void addFlowPattern(VyrFlowFilter& filter, std::string_view pattern);
bool flow_filter_lookup(VyrFlowFilter& filter, std::string_view name, std::uint64_t now);

// Removes the entries that expired before this time, and gives their number.
std::int32_t flow_table_purge(VyrFlowTable& table, std::uint64_t time);

// "%" is any run of characters and "_" is one. A "_" may match nothing behind a "%" and at the name's end.
bool flow_like_match(std::string_view name, std::string_view pattern);

}  // namespace kx::twb::rx
