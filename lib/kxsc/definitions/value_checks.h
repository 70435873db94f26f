// The attributes whose values have a form of their own.
#pragma once

#include <cstddef>
#include <string_view>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

// Of revocation settings. These two send the error response themselves.
bool pcfCheckConnName(CommandServerContext* context, std::string_view value, bool required);
bool pcfCheckOCSPUrl(CommandServerContext* context, std::string_view value, bool required);

struct CipherPermissions {
  bool ssl30 = true;
  bool restricted = true;
  std::string_view weak{};  // "ALL", or names with commas between them
};

// None, a name, or three numbers.
bool pcfCheckCipherSpec(std::string_view value, const CipherPermissions& permissions);

// A distinguished name. *isEmpty: it has separators at most.
bool pcfCheckDN(std::string_view value, bool* isEmpty);

}  // namespace kx
