// What of a segment is header data, what is message data, and which of the structures in its header data are
// coded by their difference to the last one of their kind.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

struct RSES;

// "CSH": follows the prefix in the first segment of a flow that is compressed. A big-endian number of two
// bytes says where the message data begin; the fourth byte is the sender's code for messages.
constexpr std::size_t compressionHeaderLength = 4;

// The structures that were last coded this way, in whichever direction they went.
struct SavedStructures {
  char PutDescriptor[368]{};
  char PutOptions[176]{};
  char GetDescriptor[368]{};
  char GetOptions[112]{};
};
static_assert(sizeof(SavedStructures) == 1024);

// A structure in a segment. Its first bytes, with its version, are left out of the difference.
struct DeltaRegion {
  std::size_t start = 0;
  std::size_t length = 0;  // 0: none
  std::size_t saved = 0;   // offset in SavedStructures
  std::size_t unchanged = 0;
};

using DeltaRegions = DeltaRegion[2];

// Turns the structures of a segment into their differences to the saved ones, and back.
void exchangeDifferences(const SavedStructures& saved, const DeltaRegions& regions, char* segment);
void saveStructures(SavedStructures* saved, const DeltaRegions& regions, const char* segment);

struct HeaderData {
  std::size_t length = 0;
  DeltaRegions regions;
  bool mayBeCoded = true;  // the partner can tell how to decode it
};

// Of a put or a put one, request or reply.
bool isPut(std::uint8_t type);

// The part in front of the header data, or of the message data of a later segment. It is never coded.
std::size_t prefixLength(std::uint8_t type, std::uint8_t flags);

// Both look at the first segment of a flow. They fail with badDataReceived for a structure of an unknown
// version, and with stateNotAllowed when the segment is too short for what its structures announce.

ResultCode findDeltaRegions(const RSES& session, const char* segment, std::size_t length,
                            DeltaRegions& regions);
ResultCode findHeaderData(const RSES& session, const char* segment, std::size_t length, HeaderData* header);

}  // namespace kx
