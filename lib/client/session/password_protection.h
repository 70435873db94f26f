// Passwords on their way to a queue manager. Both ends have the random bytes that they exchanged and the same
// table: the built-in one, or the 48 hexadecimal digits in the file that ZVT_PASSWORD_KEY_FILE names. This
// hides a password from who listens; it does not replace TLS.
#pragma once

#include <cstdint>

namespace kx {

struct RSES;
struct Work;

enum class PasswordDirection { restore, protect };

constexpr std::uint32_t longestPasswordPadding = 7;

// Works on the password of a connection-authentication segment in place, and pads it with zeros while it is
// protected: the buffer needs the room.
std::int32_t rppProtectPassword(const Work* work, const RSES* session, PasswordDirection direction,
                                char* segment, std::uint32_t* length);

}  // namespace kx
