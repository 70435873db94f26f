// Whether the name in a partner's certificate passes a channel's peer-name filter.
//
// Both are lists of NAME=value, separated by commas or semicolons. A value may stand in double quotes, and a
// backslash takes the next character as it is. A value of the filter may begin and end with "*".
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "platform/common/result_codes.h"

namespace kx {

struct Work;

constexpr ResultCode peerNameDiffers = resultCode(0x20009636);
constexpr ResultCode peerFilterNotValid = resultCode(0x20009640);
constexpr ResultCode peerNameNotCheckable = resultCode(0x20009654);

constexpr std::size_t longestDistinguishedName = 1024;

enum NameAttribute : std::uint32_t {
  attributeNone = 0,
  attributeSerialNumber = 0x1,
  attributeUserId = 0x2,
  attributeMail = 0x4,
  attributeEmail = 0x8,
  attributeCommonName = 0x10,
  attributeTitle = 0x20,
  attributeUnit = 0x40,
  attributeDomain = 0x80,
  attributeOrganisation = 0x100,
  attributeStreet = 0x200,
  attributeLocality = 0x400,
  attributeState = 0x800,
  attributePostalCode = 0x1000,
  attributeCountry = 0x2000,
  attributeUnstructuredName = 0x4000,
  attributeUnstructuredAddress = 0x8000,
  attributeQualifier = 0x10000,
};

// Every attribute of the filter has to be in the name and match, without regard to case in the values.
// peerFilterNotValid for an attribute that is unknown or repeated, whose text `offending` then gets.
// peerNameNotCheckable for a name that is too long, or has twice what may be there once.
ResultCode rsiSslMatchPeerName(Work* work, std::string_view filter, std::string_view name,
                               std::string_view* offending = nullptr);

}  // namespace kx
