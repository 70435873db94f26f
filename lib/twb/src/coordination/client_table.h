// The client instances of the process, and through them its nodes.
#pragma once

#include "lib/twb/src/coordination/records.h"

namespace kx::twb::cm {

// An instance's `nodes` and its step to stopping are changed under both this mutex and the instance lock.
struct ClientTable {
  std::mutex mutex;  // the client's process-wide one; never held over a wait
  std::condition_variable instanceGone;
  std::array<std::unique_ptr<twbCMClientInstance>, mostInstances> instances;
  std::uint32_t last_generation = 0;
};

// How long a stop waits that was given no limit of its own.
inline constexpr std::int32_t defaultStopLimitMilli = 2000;

ClientTable& clientTable();

// With the table's mutex. Also a node that is stopping; null for a handle that names none.
twbCMNode* nodeOf(ClientTable& table, const twbCMClientHandle& handle);

}  // namespace kx::twb::cm
