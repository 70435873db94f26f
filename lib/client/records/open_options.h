// The open options on their way from the entry to the verb; they never leave the process.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

constexpr std::uint32_t openReturnsNames = 0x20;  // bit of LPOO::Flags: the reply carries the resolved names

struct LPOO {
  char StrucId[4]{'L', 'P', 'O', 'O'};
  std::int32_t Version = 4;
  std::int32_t Options = 0;
  std::uint32_t Flags = 0;
  KXCHARV ReturnedString{nullptr, 0, 0, 0, -3};
  char ReturnedName[48]{};
};

}  // namespace kx
