#pragma once

#include <mutex>
#include <string>
#include <string_view>

#include "lib/twb/src/foundation/log_config.h"

namespace kx::twb {

// Switches the trace on while it lives, and keeps the lines of the multicast library's log.
class CapturedLog {
 public:
  CapturedLog() {
    vyr_log_lib_init();
    setTraceSink([this](std::string_view line) {
      const std::lock_guard hold(lock_);
      if (const auto start = line.find("Vyr."); start != line.npos) text_.append(line.substr(start)) += '\n';
    });
  }
  ~CapturedLog() { setTraceSink(nullptr); }

  std::string text() {
    const std::lock_guard hold(lock_);
    return text_;
  }
  int count(std::string_view part) {
    const std::string all = text();
    int found = 0;
    for (auto at = all.find(part); at != all.npos; at = all.find(part, at + 1)) ++found;
    return found;
  }

 private:
  std::mutex lock_;
  std::string text_;
};

}  // namespace kx::twb
