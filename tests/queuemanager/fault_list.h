#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "tests/queuemanager/fault.h"

namespace standin {

// The faults that tests have asked for and that have not come yet.
class FaultList {
 public:
  void add(Step step, Fault fault);

  // What goes wrong with the request that has just come; usually nothing.
  Fault take(std::uint8_t requestType);

 private:
  struct Planned {
    Step step;
    Fault fault;
  };

  std::atomic<bool> any_ = false;
  std::mutex mutex_;
  std::vector<Planned> planned_;
};

}  // namespace standin
