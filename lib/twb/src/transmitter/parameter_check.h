// What the checks of configuration and topic parameters share: they print as they go, log every fault, and
// fail at the end.
#pragma once

#include <atomic>

#include "lib/twb/src/foundation/log.h"

namespace kx::twb::tx {

class ParameterCheck {
 public:
  ParameterCheck(Logger logger, const VyrLogRecord& record) : logger_(logger), record_(record) {}

  template <typename... Values>
  void print(std::string_view text, const Values&... values) const {
    vyr_log_text(record_, text, plain(values)...);
  }

  // Gives the condition back.
  template <typename... Arguments>
  bool require(bool condition, const LogMessage& refusal, const Arguments&... arguments) {
    if (!condition) vyr_log(logger_, refusal, arguments...);
    return include(condition);
  }
  // The result of a check that logs for itself.
  bool include(bool passed) {
    passed_ = passed_ && passed;
    return passed;
  }

  bool passed() const { return passed_; }
  Logger logger() const { return logger_; }
  const VyrLogRecord& record() const { return record_; }

 private:
  template <typename Value>
  static const Value& plain(const Value& value) {
    return value;
  }
  template <typename Value>
  static Value plain(const std::atomic<Value>& value) {
    return value;
  }

  Logger logger_;
  VyrLogRecord record_;
  bool passed_ = true;
};

constexpr bool within(std::int64_t value, std::int64_t low, std::int64_t high) {
  return value >= low && value <= high;
}

// A callback as the print-outs show it.
template <typename Function>
Hex addressOf(Function* function) {
  return Hex(reinterpret_cast<std::uintptr_t>(function));
}

}  // namespace kx::twb::tx
