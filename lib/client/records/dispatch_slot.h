// The callback that a thread runs at the moment.
#pragma once

namespace kx {

struct RKXC;

struct DispatchSlot {
  RKXC* Connection = nullptr;  // whose messages or events the callback gets
};

}  // namespace kx
