// Message properties on their way with a put or a get.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

struct RKXC;
struct Work;

// 2, 2460 for put or get options that carry a message handle.
void checkMessageHandles(const KXPMO* pmo, std::int32_t* compCode, std::int32_t* reason);
void checkMessageHandles(const KXGMO* gmo, std::int32_t* compCode, std::int32_t* reason);

// The descriptor that is kept with the handle, for a get without one of its own.
void rmpReleaseGetHandles(RKXC* connection, KXHMSG handle, KXMD* descriptor, std::int32_t* compCode,
                          std::int32_t* reason);

}  // namespace kx
