#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>

namespace kx {

struct RSES;
struct Work;

// Sends the application's user and password, protected as the initial data agreed. 0 when done or not needed.
std::int32_t rcafConnAuthFlow(Work* work, const KXCNO* options);

}  // namespace kx
