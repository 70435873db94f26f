// What a channel's status shows while an operation runs.
#pragma once

#include <cstdint>

#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// Puts the previous substate back at the end of the scope. Does nothing for a thread without a session.
class ChannelSubstate {
 public:
  ChannelSubstate(const Work* work, std::uint32_t substate) noexcept {
    if (work->pSess == nullptr || work->pSess->StatusEntry == nullptr) return;
    substate_ = &work->pSess->StatusEntry->Substate;
    previous_ = substate_->load(std::memory_order_relaxed);
    substate_->store(substate, std::memory_order_relaxed);
  }
  ~ChannelSubstate() {
    if (substate_ != nullptr) substate_->store(previous_, std::memory_order_relaxed);
  }
  ChannelSubstate(const ChannelSubstate&) = delete;
  ChannelSubstate& operator=(const ChannelSubstate&) = delete;

 private:
  std::atomic<std::uint32_t>* substate_ = nullptr;
  std::uint32_t previous_ = 0;
};

}  // namespace kx
