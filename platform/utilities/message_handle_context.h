// Where message handles live: with a connection, or with the process.
#pragma once

#include <mutex>

namespace kx {

struct MessageHandle;

// A thread takes the lock of its connection before that of the process.
struct HandleContext {
  std::recursive_mutex Lock;
  MessageHandle* First = nullptr;
};

}  // namespace kx
