// Codes that functions of the platform floors return. 0 is done; the severity stands in the top bits.
#pragma once

#include <cstdint>

namespace kx {

using ResultCode = std::int32_t;

constexpr ResultCode resultCode(std::uint32_t bits) {
  return static_cast<ResultCode>(bits);
}

constexpr bool isFailure(ResultCode code) {
  const auto severity = static_cast<std::uint32_t>(code) & 0xFE000000U;
  return severity == 0x20000000U || severity == 0x40000000U;
}

constexpr bool isWarning(ResultCode code) {
  return (static_cast<std::uint32_t>(code) & 0xFE000000U) == 0x10000000U;
}

constexpr ResultCode rcOk = 0;

// Codes that callers tell apart.
constexpr ResultCode rcNoStorage = resultCode(0x20006037);
constexpr ResultCode rcEventTimedOut = resultCode(0x10806020);
constexpr ResultCode rcEventInUse = resultCode(0x20806288);
constexpr ResultCode rcThreadEnded = resultCode(0x40406109);
constexpr ResultCode rcLibraryNotFound = 0x6174;
constexpr ResultCode rcNoSuchStanza = resultCode(0x10006164);
constexpr ResultCode rcNoSuchFile = resultCode(0x20006166);
constexpr ResultCode rcFileUnreadable = resultCode(0x10006165);
constexpr ResultCode rcAddressWithoutName = resultCode(0x20806304);
constexpr ResultCode rcUnknownCcsid = resultCode(0x40006107);
constexpr ResultCode rcNotConvertible = resultCode(0x20006047);
constexpr ResultCode rcMessageCut = resultCode(0x10806133);

// Failures that callers treat alike; each says what went wrong to whoever reads a trace.
constexpr ResultCode rcBadHandle = resultCode(0x2080A001);
constexpr ResultCode rcNotOwner = resultCode(0x2080A002);
constexpr ResultCode rcOutputTooSmall = resultCode(0x2080A003);
constexpr ResultCode rcBadLength = resultCode(0x2080A004);
constexpr ResultCode rcNoSuchValue = resultCode(0x2080A005);
constexpr ResultCode rcOwnThread = resultCode(0x2080A006);
constexpr ResultCode rcKeyUnusable = resultCode(0x2080A007);
constexpr ResultCode rcSystemFailure = resultCode(0x2080A008);
constexpr ResultCode rcNotOffered = resultCode(0x2080A0FF);

}  // namespace kx
