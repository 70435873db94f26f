// What the reason of a call makes of its consumer.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

std::int32_t consumerStateOf(std::int32_t reason);

// Until the application resumes it.
constexpr bool suspendsConsumer(std::int32_t state) {
  return state >= KXCS_SUSPENDED_UNTIL_ACTION;
}

}  // namespace kx
