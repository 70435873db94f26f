/*
 * Keeps the planned faults in the order they were added; take hands out the first one that fits
 * the request type and uses it up.
 */
#include "tests/queuemanager/fault_list.h"

#include <utility>

namespace standin {

void FaultList::add(Step step, Fault fault) {
  std::lock_guard lock(mutex_);
  planned_.push_back({step, std::move(fault)});
  any_ = true;
}

Fault FaultList::take(std::uint8_t requestType) {
  if (!any_) return {};
  std::lock_guard lock(mutex_);
  for (auto planned = planned_.begin(); planned != planned_.end(); ++planned) {
    if (static_cast<std::uint8_t>(planned->step) != requestType) continue;
    if (planned->fault.skip > 0) {
      // A skipped request ends the search, so later plans for the step don't see it.
      --planned->fault.skip;
      return {};
    }
    Fault fault = planned->fault;
    // Times 2 hits twice and goes; times 0 drops to -1 and stays.
    if (--planned->fault.times == 0) planned_.erase(planned);
    any_ = !planned_.empty();
    return fault;
  }
  return {};
}

}  // namespace standin
