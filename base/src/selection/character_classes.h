// Which characters may begin a property name, and which may follow in one.
#pragma once

#include <bitset>
#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

// By the byte of a single-byte code page, else by the code point.
struct IdentifierClasses {
  std::bitset<0x10000> first;
  std::bitset<0x10000> following;
};

// The classes of a CCSID that the lexer reads directly. They are made at their first use and stay. 2111 for
// any other CCSID. Throws std::bad_alloc.
ResultCode ksiCheckCCSID(std::int32_t ccsid, const IdentifierClasses** entry);

}  // namespace kx
