// The pending error of a thread or of a conversation, with what its message needs.
#pragma once

#include <cstdint>

namespace kx {

struct Work;
struct ConversationMemory;

constexpr std::uint32_t errorReported = 0x1;            // written to the error log already
constexpr std::uint32_t errorReceiveInterrupted = 0x2;  // a TCP read was interrupted and tried again

struct RERR {
  char EyeCatcher[4]{'R', 'E', 'R', 'R'};
  std::int32_t Code = 0;  // 0 when nothing is pending
  std::uint32_t Numbers[2]{};
  char Texts[3][264]{};  // each ends with a NUL
  char Source[236]{};
  std::int32_t Line = 0;
  std::uint32_t Flags = 0;
};

}  // namespace kx
