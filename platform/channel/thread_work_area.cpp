/*
 * Makes and frees work areas, entering them in and removing them from the control block of the
 * calling thread, and parks a thread while its work area is marked for killing.
 */
#include "platform/channel/thread_work_area.h"

#include <atomic>
#include <new>

#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/synchronisation.h"
#include "platform/common/trace.h"

namespace kx {

void waitWhileKilled(Work* work) {
  constexpr unsigned secondsBetweenLooks = 10;
  while (std::atomic_ref(work->KillPending).load(std::memory_order_relaxed) != 0) {
    work->Flags |= workInTransportCall;
    xtr_parms("Waiting to be killed");
    sleepSeconds(secondsBetweenLooks);
    work->Flags &= ~workInTransportCall;
  }
}

ResultCode cccAllocWork(std::string_view identity, Work** work) {
  *work = new (std::nothrow) Work;
  if (*work == nullptr) return channelNoStorage;
  identity.copy((*work)->Identity, sizeof(*work)->Identity);
  if (auto* thread = xihQueryThreadEntry2()) {
    (*work)->Thread = thread;
    thread->workArea = *work;
  }
  return rcOk;
}

void cccFreeWork(Work** work) {
  if (*work == nullptr) return;
  // Only the calling thread's entry is cleared, and only if it still names this work area; a later
  // cccAllocWork may have replaced it.
  if (auto* thread = xihQueryThreadEntry2(); thread != nullptr && thread->workArea == *work)
    thread->workArea = nullptr;
  freeCommsTrace(*work);
  delete *work;
  *work = nullptr;
}

}  // namespace kx
