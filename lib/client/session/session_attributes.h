#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

struct RSES;
struct Work;

// What a socket agreed goes from the session that negotiated it to every other one on it. What pointers lead
// to is then shared.
void rmsCopySessionAttrs(RSES* to, const RSES* from);

// Keeps a copy of the TLS options that the process's TLS environment is being set up with, in place of any
// older one; null keeps none.
std::int32_t rmsCopySslOptions(Work* work, const KXSCO* options);

}  // namespace kx
