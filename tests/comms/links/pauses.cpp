/*
 * Records the seconds of each replaced pause without waiting, from any thread, until takePauses
 * hands the list over and leaves it empty.
 */
#include <mutex>
#include <utility>

#include "tests/comms/links/over_links.h"

namespace {

std::mutex pausesLock;
std::vector<unsigned> pauses;

}  // namespace

// In the place of kx::sleepSeconds.
extern "C" void __wrap__ZN2kx12sleepSecondsEj(unsigned seconds) {
  const std::lock_guard hold(pausesLock);
  pauses.push_back(seconds);
}

std::vector<unsigned> takePauses() {
  const std::lock_guard hold(pausesLock);
  return std::exchange(pauses, {});
}
