// Reports to the queue manager on the handles whose definition has a statistics interval. One thread of the
// process sends them.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

namespace kx {

struct RKXC;
struct RMOH;

// Guards who is reported and what the reports keep. The thread holds it while it reads a handle's counters,
// and not while it sends.
inline constinit std::mutex statisticsMutex;

// The thread ends when it has had no handle for so long.
inline constinit std::atomic<std::int32_t> statisticsIdleMilli{300000};

// For a publisher or a subscription that has its kind and its record of the adapter. After a failure the
// handle is not reported.
std::int32_t rmcRegisterStats(RKXC* connection, RMOH* object);
// For any handle, before the adapter's record goes. A report on it that is under way is sent first.
void rmcDeregisterStats(RMOH* object);

}  // namespace kx
