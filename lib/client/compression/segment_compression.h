#pragma once

#include <cstdint>

namespace kx {

struct ChannelDefinition;
struct RSES;
struct Work;

// In place, by the session's choices. Marks the segment with what was done.
std::int32_t rcmCompressSegment(Work* work, char* segment, std::uint32_t* length);
// May lead to another buffer, which belongs to the session: free the pointer that was received.
std::int32_t rcmDecompressSegment(Work* work, char** segment, std::uint32_t* length);
void freeCompression(RSES* session);

// Before a session's initial data go out: the first entry of each list of the definition becomes its choice.
void rcmSettleChoices(const Work* work, RSES* session);
void clearCompressionLists(ChannelDefinition* definition);

}  // namespace kx
