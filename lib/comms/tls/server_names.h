// A channel's name as the server name of a TLS handshake, by which the partner can choose its certificate.
// Capitals and digits stay, any other byte becomes two hexadecimal digits and "-": MY.CHL is
// "my2e-chl.kxchan.invalid".
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace kx {

struct Work;

std::string serverNameOf(std::string_view channel);

// Nothing for a name that is too short to be one of ours; empty for any other that is none.
std::optional<std::string> channelOfServerName(const Work* work, std::string_view name);

}  // namespace kx
