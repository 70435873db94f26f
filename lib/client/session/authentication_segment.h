#pragma once

#include <cstdint>

#include "lib/wire/protocol.h"

namespace kx {

// Follows the header of a connection-authentication segment. The user identifier and the password come next.
struct AuthenticationData {
  char EyeCatcher[4];
  std::int32_t AuthenticationType;
  std::int32_t AnnouncedUserIdLength;
  std::int32_t AnnouncedPasswordLength;
  std::int32_t UserIdLength;
  std::int32_t PasswordLength;
};
static_assert(sizeof(AuthenticationData) == 24);

constexpr std::uint32_t authenticationHeadLength = tshLength + sizeof(AuthenticationData);

}  // namespace kx
