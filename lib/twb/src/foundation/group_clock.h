// The synchronised group clock: a time service in a library of its own, with the default clock behind it.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/log.h"

namespace kx::twb {

enum class InstanceKind { receiver = 1, transmitter = 2, unicast = 3 };

// One instance's use of the service. The last one to go unloads the library.
struct GroupClock {
  ~GroupClock();

  InstanceKind owner;
  Logger logger;
  void* handle = nullptr;  // the service's
  std::atomic<int> lastResult{0};

  // Set by the owner before the first reading.
  TimeSource* ownersTime = nullptr;  // goes back to the default when the service fails
  std::function<void(const std::string& text)> raiseFallback{};  // raises VYR_DWT_CLOCK_FALLBACK
};

// Null, with the reason logged, when the service cannot be loaded or opened.
std::unique_ptr<GroupClock> twb_dwt_init(InstanceKind kind, Logger logger, std::string_view cluster);

// A get-time callback and a log time source. The argument of both is the GroupClock.
double twb_dwt_get_time(void* clock);
std::uint64_t twb_dwt_get_time_ms(void* clock);

}  // namespace kx::twb
