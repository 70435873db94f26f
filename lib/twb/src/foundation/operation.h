// What stands round every public operation and round every pass of a library thread.
#pragma once

#include <cstddef>
#include <new>
#include <source_location>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/foundation/messages.h"
#include "platform/common/cancellation.h"
#include "platform/common/trace.h"

namespace kx::twb {

// The caller's error word may be left out.
inline void setError(int* error, int code) noexcept {
  if (error != nullptr) *error = code;
}

// return fail(error, VYR_ERR_TOPIC_CLOSED);
inline int fail(int* error, int code) noexcept {
  setError(error, code);
  return VYR_FAILURE;
}

// False, with the message and the error set, for a structure that did not go through vyrInitStructure.
bool checkInitialised(const vyrStructHeader& header, const char* structure, const char* operation,
                      Logger logger, int* error) noexcept;

// The size is 0 where it is not known.
inline void logAllocationFailure(Logger logger, const char* operation, std::size_t size = 0,
                                 std::source_location place = std::source_location::current()) noexcept {
  vyr_log(logger, allocationFailed, operation, place.line(), size);
}

// Logs the entry into a function and the exit from it. The exit point is the line of leave(), else that of
// the guard.
class EntryAndExit {
 public:
  // Without a name nothing is logged.
  explicit EntryAndExit(const char* name,
                        std::source_location place = std::source_location::current()) noexcept
      : name_(name), line_(place.line()) {
    if (name_ != nullptr) vyr_log(nullptr, operationEntered, name_);
  }
  ~EntryAndExit() {
    if (name_ != nullptr) vyr_log(nullptr, operationLeft, name_, line_);
  }
  EntryAndExit(const EntryAndExit&) = delete;
  EntryAndExit& operator=(const EntryAndExit&) = delete;

  void leave(std::source_location place = std::source_location::current()) noexcept { line_ = place.line(); }

 private:
  const char* name_;
  std::uint_least32_t line_;
};

// Stands at the top of an operation that has a function identifier. With a name it also logs entry and exit.
class OperationTrace {
 public:
  explicit OperationTrace(int identifier, const char* name = nullptr,
                          std::source_location place = std::source_location::current()) noexcept
      : function_(componentCommunications, identifier), messages_(name, place) {}

  // return trace.result(code);
  int result(int code, std::source_location place = std::source_location::current()) noexcept {
    messages_.leave(place);
    function_.result(static_cast<ResultCode>(code));
    return code;
  }

 private:
  FunctionTrace function_;
  EntryAndExit messages_;
};

// Runs the body of a public operation and gives its result, or -1 with VYR_ERR_MEMORY when memory ran out.
template <typename Body>
int runOperation(const char* name, int* error, Body&& body,
                 std::source_location place = std::source_location::current()) {
  const CancellationOff uncancellable;
  xtrEstablishTraceStatus();
  try {
    return body();
  } catch (const std::bad_alloc&) {
    logAllocationFailure(nullptr, name, 0, place);
    return fail(error, VYR_ERR_MEMORY);
  }
}

// Runs one pass of a library thread. False when memory ran out in it.
template <typename Pass>
bool runPass(const char* threadName, Pass&& pass,
             std::source_location place = std::source_location::current()) {
  xtrEstablishTraceStatus();
  try {
    pass();
    return true;
  } catch (const std::bad_alloc&) {
    logAllocationFailure(nullptr, threadName, 0, place);
    return false;
  }
}

// Whether a notification of this class is sent at the configured notification level.
constexpr bool level_permits(std::uint32_t value, int level) {
  return (level == 1 && value <= 3) || (level == 2 && value <= 10) || level == 3;
}

}  // namespace kx::twb
