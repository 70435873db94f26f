// The callback that a thread runs at the moment.
#pragma once

#include "platform/channel/thread_work_area.h"

namespace kx {

struct RKXC;

struct DispatchSlot {
  RKXC* Connection = nullptr;     // whose messages or events the callback gets
  DispatchSlot* Outer = nullptr;  // the callback whose verb has led to this one
};

inline bool isInCallbackOf(const Work* work, const RKXC* connection) {
  for (const DispatchSlot* slot = work->Dispatch; slot != nullptr; slot = slot->Outer)
    if (slot->Connection == connection) return true;
  return false;
}

}  // namespace kx
