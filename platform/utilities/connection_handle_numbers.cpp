/*
 * Gives out connection handles and holds the process-wide table in which they are looked up.
 * zutGetHConnNumber counts on from the last number tried, builds a handle and asks the table
 * whether it is taken; it does not enter the handle itself. A separate lock, made on request,
 * serves searches among the connections.
 */
#include "platform/utilities/connection_handle_numbers.h"

#include <kxclient/kxi_constants.h>
#include <kxclient/kxi_reasons.h>

#include <atomic>
#include <memory>
#include <new>

#include "platform/common/synchronisation.h"
#include "platform/common/thread_context.h"

namespace kx {
namespace {

// A handle is the installation's identifier, a counter and the parity bit, from the top.
constexpr int installationShift = 24;
constexpr std::uint32_t counterMask = 0x7FFFFF;
constexpr std::uint32_t shareableBit = 0x1;

std::atomic<std::uint32_t> lastCounter{0};
MutexHandle localThreadsLock = nullptr;

CommonAnchor* makeCommonAnchor() {
  auto anchor = std::make_unique<CommonAnchor>();
  if (zutLookupCreateEx(&anchor->Connections) != rcOk) throw std::bad_alloc();
  return anchor.release();
}

bool isFree(std::int32_t handle) {
  return zutLookupGet(zutCommonAnchor().Connections, LookupBy::assignedHandle, handle, nullptr, nullptr,
                      nullptr) != rcOk;
}

}  // namespace

CommonAnchor& zutCommonAnchor() {
  // If the making throws, the static stays unset and the next call tries again.
  static CommonAnchor* const anchor = makeCommonAnchor();
  return *anchor;
}

void zutGetHConnNumber(bool shareNone, std::int32_t* number, std::int32_t* compCode, std::int32_t* reason) {
  const std::uint32_t installation = static_cast<std::uint32_t>(xihProcess.installationId)
                                     << installationShift;
  for (std::uint32_t tried = 0; tried < counterMask; ++tried) {
    // The atomic increment gives threads that ask at the same time different counters. After
    // 0x7FFFFF the masked counter is 0, which is skipped, and goes on with 1.
    const std::uint32_t counter = ++lastCounter & counterMask;
    if (counter == 0) continue;
    // Installation 1 and counter 5 give 0x0100000A with shareNone, else 0x0100000B.
    const auto handle =
        static_cast<std::int32_t>(installation | counter << 1 | (shareNone ? 0 : shareableBit));
    if (isFree(handle)) {
      *number = handle;
      return;
    }
  }
  *number = KXHCONN_NONE;
  *compCode = KXCC_FAILED;
  *reason = KXRC_STORAGE_SHORTAGE;
}

ResultCode zutLockLocalThreads() {
  // When the mutex cannot be made nothing is requested, so the unlock may only follow a lock that
  // gave rcOk.
  if (const ResultCode code = xcsCreateThreadMutexSemX(&localThreadsLock, 0, 0)) return code;
  return xcsRequestThreadMutexSem(localThreadsLock, waitWithoutLimit);
}

ResultCode zutUnlockLocalThreads() {
  return xcsReleaseThreadMutexSem(localThreadsLock);
}

}  // namespace kx
