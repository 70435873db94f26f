#include "platform/channel/thread_work_area.h"

#include <new>

#include "platform/channel/communications_trace_buffer.h"

namespace kx {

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
  if (auto* thread = xihQueryThreadEntry2(); thread != nullptr && thread->workArea == *work)
    thread->workArea = nullptr;
  freeCommsTrace(*work);
  delete *work;
  *work = nullptr;
}

}  // namespace kx
