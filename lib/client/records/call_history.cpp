#include "lib/client/records/call_history.h"

#include <algorithm>
#include <atomic>
#include <span>

#include "platform/common/host_services.h"

namespace kx {
namespace {

std::uint32_t configuredSize() {
  constexpr std::int32_t standard = 128;
  constexpr std::int32_t smallest = 32;
  constexpr std::int32_t largest = 4096;
  std::int32_t size = standard;
  xcsGetEnvironmentInteger("ZVT_KXI_CALLHIST_SIZE", &size);
  return static_cast<std::uint32_t>(std::clamp(size, smallest, largest));
}

}  // namespace

CallHistory makeCallHistory() {
  static const std::uint32_t size = configuredSize();
  return {size, 0, std::make_unique<std::uint32_t[]>(size + longestHistoryEntry - 1)};
}

// The reconnect thread issues its verbs without a hold, while a multicast verb may have one. Then one entry
// may overwrite another, but none begins outside the ring.
void appendCallHistory(CallHistory& history, std::initializer_list<std::uint32_t> entry) {
  const std::atomic_ref position(history.Position);
  std::uint32_t next = position.load(std::memory_order_relaxed);
  for (const std::uint32_t word : std::span(entry).first(std::min(entry.size(), longestHistoryEntry)))
    std::atomic_ref(history.Words[next++]).store(word, std::memory_order_relaxed);
  position.store(next < history.Size ? next : 0, std::memory_order_relaxed);
}

}  // namespace kx
