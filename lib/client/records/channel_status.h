// The status entry of a channel instance, from its session's start to its end.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/records/channel_status_entry.h"

namespace kx {

struct RSES;

std::int32_t rscAllocStatusEntry(const ChannelDefinition* definition, RSTE** entry, Work* work);
void rscFreeStatusEntry(RSTE* entry);
void setChannelState(RSTE* entry, std::uint8_t state);

void countSegment(SegmentCounters& counters, std::uint32_t bytes);
void restartCounters(RSTE* entry);
// What the definition says, as far as the partner has agreed to it.
void showAgreedValues(const RSES* session);

// Shows who signed the partner's certificate, if there is one.
void rssSavePeerField(Work* work);

// For messages; "????" before the session has a status entry.
std::string_view channelNameOf(const RSES* session);

// Refuses a segment whose byte order or CCSID is not the client's: records and returns 0x20009541.
std::int32_t rscReportBadCCSID(Work* work, const char* segment, std::uint32_t length,
                               std::uint16_t expectedCcsid);

}  // namespace kx
