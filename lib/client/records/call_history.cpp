#include "lib/client/records/call_history.h"

#include <algorithm>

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

void appendCallHistory(CallHistory& history, std::initializer_list<std::uint32_t> entry) {
  const auto words = std::min(entry.size(), longestHistoryEntry);
  std::copy_n(entry.begin(), words, &history.Words[history.Position]);
  history.Position += static_cast<std::uint32_t>(words);
  if (history.Position >= history.Size) history.Position = 0;
}

}  // namespace kx
