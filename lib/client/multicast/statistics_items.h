// What a report says about one handle: a run of numbered items, each with its length.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/client/records/multicast_record.h"
#include "lib/wire/segment_writer.h"

namespace kx {

struct RMOH;

constexpr std::size_t longestStatisticsRun = 276;  // a subscription's

struct Reading {
  std::int32_t ServerHandle;
  std::int64_t Now;     // milliseconds
  std::uint32_t Flags;  // statisticsNewGeneration
};

HandleStatistics freshStatistics(std::int64_t now);
// Moves both averages towards the health of the last interval.
void noteHealth(std::int32_t percent, HandleStatistics* kept);

// With the statistics mutex. After a failure nothing is written.
std::int32_t rmcAddTxStats(RMOH* publisher, const Reading& reading, SegmentWriter& out);
std::int32_t rmcAddRxStats(RMOH* subscription, const Reading& reading, SegmentWriter& out);

}  // namespace kx
