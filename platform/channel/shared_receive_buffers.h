// Buffers that received segments are handed out of in place.
#pragma once

#include <atomic>
#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

// The reader of the socket holds one use, and every segment in the buffer that somebody still reads one more.
// At a use count of 1 the reader may write the buffer again.
struct PoolBuffer {
  std::atomic<std::uint32_t> UseCount;
  std::uint32_t Size;
  char* Data;  // has 8 writable bytes in front
};

// A buffer with one use, of at least this size. channelNoStorage when there is none.
ResultCode ccxPoolAlloc(std::uint32_t size, PoolBuffer** buffer);
// Gives back one use. The last one ends the buffer.
void ccxPoolFree(PoolBuffer* buffer);

}  // namespace kx
