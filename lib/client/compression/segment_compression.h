// Compression of segments, by what the initial data agreed.
#pragma once

#include <kxclient/kxi.h>
#include <cstdint>

namespace kx {

struct ChannelDefinition;
struct RSES;
struct Work;

// In place, by the session's choices. Marks the segment with what was done; it never gets longer.
std::int32_t rcmCompressSegment(Work* work, char* segment, std::uint32_t* length);
// Leads to another buffer, which belongs to the session and holds until the thread's next segment: free the
// pointer that was received. Besides the codes of this library, the result may be one of zlib, below 0.
std::int32_t rcmDecompressSegment(Work* work, char** segment, std::uint32_t* length);
void freeCompression(RSES* session);

// After every proposal: the first entry of each list of the definition is the session's choice.
void rcmSettleChoices(RSES* session);
// The same for the thread's direction alone, from a definition that exits may have changed.
void rcmTakeChoices(const Work* work, RSES* session, const KXCD& definition);
void clearCompressionLists(ChannelDefinition* definition);

}  // namespace kx
