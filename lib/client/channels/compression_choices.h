// What the compression lists of a channel definition may hold.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

constexpr bool isHeaderCompression(std::int32_t choice) {
  return choice == KXCOMPRESS_NOT_AVAILABLE || choice == KXCOMPRESS_NONE || choice == KXCOMPRESS_SYSTEM;
}

constexpr bool isMessageCompression(std::int32_t choice, std::int32_t channelType) {
  switch (choice) {
    case KXCOMPRESS_NOT_AVAILABLE:
    case KXCOMPRESS_NONE:
    case KXCOMPRESS_RLE:
    case KXCOMPRESS_ZLIB_FAST:
    case KXCOMPRESS_ZLIB_HIGH: return true;
    case KXCOMPRESS_ANY:
      return channelType == KXCHT_RECEIVER || channelType == KXCHT_REQUESTER ||
             channelType == KXCHT_SERVER_CONNECTION;
    default: return false;
  }
}

}  // namespace kx
