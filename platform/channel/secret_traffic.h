// Messages that may hold a password, and that no trace shows.
#pragma once

#include <atomic>

#include "platform/common/thread_context.h"

namespace kx {

// While one lasts, its thread traces no message data. Nor does any thread trace more of a segment than its
// header: a shared socket is read by another thread, which traces the bytes before it knows whose they are.
class SecretTraffic {
 public:
  SecretTraffic() : thread_(xihQueryThreadEntry2()), wasSecret_(thread_->sendsSecret) {
    thread_->sendsSecret = true;
    ++count_;
  }
  ~SecretTraffic() {
    --count_;
    thread_->sendsSecret = wasSecret_;
  }
  SecretTraffic(const SecretTraffic&) = delete;
  SecretTraffic& operator=(const SecretTraffic&) = delete;

  static bool isUnderWay() { return count_ != 0; }

 private:
  static inline constinit std::atomic<int> count_ = 0;

  ThreadControlBlock* thread_;
  bool wasSecret_;
};

}  // namespace kx
