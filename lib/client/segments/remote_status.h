// Errors that one end of a conversation tells the other: numbers on the wire, messages at both ends.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

struct Work;

constexpr std::int32_t noStatusData = -1;

// How far rfpBuildStatusCode may lengthen a segment.
constexpr std::uint32_t longestStatusData = 12;

// Records the error that a received segment carries and returns its code; 0 when it carries none that is
// known. `statusCode`, where given, gets the partner's number, or noStatusData.
std::int32_t rfpReportRemoteStatus(Work* work, const char* segment, std::uint32_t length,
                                   std::int32_t* statusCode);

// Adds the number for the work area's pending error to a STATUS segment that is about to go out.
void rfpBuildStatusCode(Work* work, char* segment, std::uint32_t* length);

// For messages: the partner's name and address, as far as they can be found out.
struct PartnerText {
  char text[partnerNameLength + 1];
};
PartnerText describePartner(Work* work);

const char* configurationFileName(const Work* work);

}  // namespace kx
