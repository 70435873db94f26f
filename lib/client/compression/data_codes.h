// The codes that shorten header and message data.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

constexpr ResultCode outputTooLong = resultCode(0x20809802);

// All of them take the room for the output in `outputLength` and leave its length there. Without enough room
// they fail, and what they leave behind has no meaning.

// Shortens runs of equal bytes.
std::int32_t rcmRLEEncode(const char* input, char* output, std::size_t inputLength,
                          std::size_t* outputLength);
std::int32_t rcmRLEDecode(const char* input, char* output, std::size_t inputLength,
                          std::size_t* outputLength);

// Both give the result of zlib.
int rcmZlibCompress(const char* input, char* output, std::size_t inputLength, std::size_t* outputLength,
                    int level);
int rcmZlibUncompress(const char* input, char* output, std::size_t inputLength, std::size_t* outputLength);

// Turns a structure into its difference to a saved one, and the difference back into the structure.
void rcmXorDelta(char* region, const char* saved, std::size_t length, std::size_t start);

}  // namespace kx
