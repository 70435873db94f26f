// Segments of the thread's current session outside of verbs. Every failure is pending in the work area.
#pragma once

#include <cstdint>

namespace kx {

struct Work;

// A buffer to build a segment in. freeSessionSegment also takes back received ones; null is harmless.
std::int32_t newSessionSegment(Work* work, std::uint32_t size, char** segment);
void freeSessionSegment(const Work* work, const char* segment);

// Both count the segment in the session's status entry. A received one has the client's byte order and CCSID.
std::int32_t sendSessionSegment(Work* work, char* segment, std::uint32_t length);
std::int32_t receiveSessionSegment(Work* work, char** segment, std::uint32_t* length);

// 0x20009541 for a segment that is not in the client's byte order and CCSID.
std::int32_t checkCoding(Work* work, const char* segment, std::uint32_t length);
// 0, or what a partner that gives up says; it may have closed the channel, too.
std::int32_t checkRefusal(Work* work, const char* segment, std::uint32_t length);

// Before a segment goes to a partner that asked for converted data: 0x20009541.
std::int32_t checkConversion(Work* work, const char* segment, std::uint32_t length);

// Records that no segment of this type may come now, with a failure record, and returns the code.
std::int32_t reportUnexpectedSegment(Work* work, const char* segment, std::uint32_t length, int function,
                                     int probe);

// Makes the failure of a conversation the pending error and returns it; 0 stays 0.
std::int32_t recordCommsError(Work* work, std::int32_t result);

}  // namespace kx
