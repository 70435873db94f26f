#pragma once

#include <cstddef>
#include <cstdint>

namespace kx {

struct Work;

constexpr std::int32_t noStatusData = -1;

// Records the error that a received segment carries and returns its code; 0 when it carries none that is
// known. `statusCode`, where given, gets the partner's number, or noStatusData.
std::int32_t rfpReportRemoteStatus(Work* work, const char* segment, std::size_t length,
                                   std::int32_t* statusCode);

// Adds the number for the work area's pending error to a STATUS segment that is about to go out.
void rfpBuildStatusCode(Work* work, char* segment, std::size_t* length);

}  // namespace kx
