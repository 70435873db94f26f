// Where message handles live: with a connection, or with the process.
#pragma once

#include "platform/common/synchronisation.h"

namespace kx {

struct MessageHandle;

struct HandleContext {
  MutexHandle Lock = nullptr;
  MessageHandle* First = nullptr;
};

}  // namespace kx
