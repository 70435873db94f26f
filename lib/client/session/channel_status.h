#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/client/session/channel_status_entry.h"

namespace kx {

std::int32_t rscAllocStatusEntry(const ChannelDefinition* definition, RSTE** entry, Work* work);
void rscFreeStatusEntry(RSTE* entry, Work* work);
void setChannelState(RSTE* entry, std::uint8_t state);
void countSegment(SegmentCounters& counters, std::size_t bytes);
void rssSavePeerField(Work* work);

// Refuses a segment whose byte order or CCSID is not the client's: records and returns 0x20009541.
std::int32_t rscReportBadCCSID(Work* work, const char* segment, std::size_t length,
                               std::uint16_t expectedCcsid);

}  // namespace kx
