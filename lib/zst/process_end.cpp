#include "platform/common/thread_context.h"

namespace {

// The library is never unloaded, so this runs when the process ends, after the application's own clean-up.
// Other threads may still be at work.
[[gnu::destructor]] void endProcess() {
  kx::xcsMarkProcessEnding();
}

}  // namespace
