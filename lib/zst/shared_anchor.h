// The place in libkxzsd.so where all copies of the client in one process find their anchor.
#pragma once

#include <pthread.h>

#include "lib/zst/installation_anchor.h"

namespace kx {

struct SharedAnchor {
  ZswAnchor* anchor = nullptr;  // none: this copy has to do with its own
  pthread_mutex_t* lock = nullptr;
};

// Leaves the copy's own anchor there, unless there is one already.
SharedAnchor shareAnchor(ZswAnchor* own);

}  // namespace kx
