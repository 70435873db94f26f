#pragma once

#include <kxclient/kxi.h>

#include <algorithm>
#include <cstdint>

#include "lib/client/records/connection_record.h"
#include "platform/common/host_services.h"

namespace kx {

// How long the attempts of a get may still wait for a message.
class WaitInterval {
 public:
  WaitInterval(const RKXC& connection, const KXGMO& options) : whole_(options.WaitInterval), left_(whole_) {
    constexpr std::int32_t longEnoughToMatter = 30000;
    if ((connection.ReconnectStatus & reconnectPossible) != 0 && whole_ > longEnoughToMatter)
      start_ = xcsQueryTime();
  }
  std::int32_t whole() const { return whole_; }
  std::int32_t left() const { return left_; }
  void shorten() {
    constexpr std::int64_t shortest = 1000;
    if (start_ == 0) return;
    const std::int64_t elapsed = std::max<std::int64_t>(xcsQueryTime() - start_, 0);
    left_ = static_cast<std::int32_t>(std::max(whole_ - elapsed, shortest));
  }

 private:
  std::int32_t whole_;
  std::int32_t left_;
  std::int64_t start_ = 0;
};

}  // namespace kx
