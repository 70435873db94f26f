// What the files of the harness need of the operating system. A call that fails throws.
#pragma once

#include <chrono>
#include <functional>
#include <string>
#include <utility>

namespace harness {

using Clock = std::chrono::steady_clock;
using Duration = std::chrono::microseconds;

// How long a test waits for what is bound to happen. It is reached only when the test fails.
inline constexpr Duration Patience = std::chrono::seconds(60);

inline Duration until(Clock::time_point deadline) {
  return std::chrono::duration_cast<Duration>(deadline - Clock::now());
}

// Looks every millisecond; false when the limit was reached first.
bool eventually(const std::function<bool()>& condition, Duration limit = Patience);

// Passes the result of a system call on, unless it tells of a failure.
long checked(long result, const char* what);

class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(long number) : number_(static_cast<int>(number)) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor();

  int get() const { return number_; }

 private:
  int number_ = -1;
};

bool readableBefore(int descriptor, Clock::time_point deadline);

// As large as this user may have it.
void enlargeReceiveBuffer(int socket);

// For the files below /proc that take a setting.
void writeSetting(const std::string& path, const std::string& value);

int openDescriptors();
int runningThreads();

}  // namespace harness
