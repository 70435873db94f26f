// Parameters whose value is shown in no trace and no detail line.
#pragma once

#include <string_view>

#include "lib/kxsc/pcf/identifiers.h"

namespace kx {

constexpr std::string_view secretMask = "********";

// The settings of cryptographic hardware hold a token's password.
constexpr bool isSecretParameter(std::int32_t id) {
  return id == idPassword || id == idLdapPassword || id == idCryptoHardware;
}

}  // namespace kx
