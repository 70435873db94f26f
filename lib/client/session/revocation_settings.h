// Where the TLS environment asks whether a certificate has been revoked.
#pragma once

#include <cstdint>

namespace kx {

struct CONV;
struct Work;

// The sources are those of the connect's TLS options, else those of the channel table.
std::int32_t rssSetRevocation(Work* work, CONV* conversation);

}  // namespace kx
