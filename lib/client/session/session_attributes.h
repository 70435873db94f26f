#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

struct RSES;
struct Work;

// What a socket agreed goes from the session that negotiated it to every other one on it.
void rmsCopySessionAttrs(Work* work, RSES* to, const RSES* from);

// The TLS options that the process's TLS environment was set up with.
std::int32_t rmsCopySslOptions(Work* work, const KXSCO* options);

}  // namespace kx
