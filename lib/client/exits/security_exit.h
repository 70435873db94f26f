// The security exit in its talk with the partner's.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

namespace kx {

struct Work;

struct SecurityTalk {
  std::vector<char> buffer;  // begins with what the partner said; the exit may answer in the same place
  std::uint32_t heard = 0;   // bytes of it
  bool speaks = false;       // whether the exit had an answer
  std::string_view answer;   // valid until the exit is asked again
};

// Puts what the partner said into a buffer of at least this room.
void hear(SecurityTalk* talk, std::string_view message, std::uint32_t room);

// Lets the exit, which must be loaded, answer what was heard.
std::int32_t askSecurityExit(Work* work, std::int32_t reason, SecurityTalk* talk);

}  // namespace kx
