#pragma once

#include <cstdint>

namespace kx {

struct RSES;
struct Work;

// In place, by the session's choices. Marks the segment with what was done.
std::int32_t rcmCompressSegment(Work* work, char* segment, std::uint32_t* length);
// May lead to another buffer, which belongs to the session: free the pointer that was received.
std::int32_t rcmDecompressSegment(Work* work, char** segment, std::uint32_t* length);
void freeCompression(RSES* session);

}  // namespace kx
