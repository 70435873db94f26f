// The settings that the first read of the process found serve its later threads, too.
#pragma once

#include <mutex>

#include "platform/common/host_services.h"

namespace kx {

inline bool stanzaCacheEnabled() {
  static const bool enabled = !xcsIsEnvironment("KXNOSTANZACACHE");
  return enabled;
}

template <typename Settings>
class StanzaCache {
 public:
  constexpr StanzaCache() = default;

  // False while there is nothing to take over.
  bool take(Settings* settings) {
    if (!stanzaCacheEnabled()) return false;
    const std::lock_guard lock(mutex_);
    if (filled_) *settings = settings_;
    return filled_;
  }

  void fill(const Settings& settings) {
    const std::lock_guard lock(mutex_);
    if (!filled_) settings_ = settings;
    filled_ = true;
  }

 private:
  std::mutex mutex_;
  bool filled_ = false;
  Settings settings_;
};

}  // namespace kx
