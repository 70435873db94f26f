// An instance's creation and its stop. Both need the API mutex, and give it up while a plug-in's hook runs.
// The stop also gives it up while it waits for the threads that call the application.
#pragma once

#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// The log configurations of an instance.
enum LogConfiguration : std::uint32_t { applicationLog = 1, advancedLog = 2, monitorLog = 3 };

// Both give 0 or an error code.

int _vyrR_init_all(ApiHold& api, const vyrRConfig& config, vyrLogHandler onLog, void* logUser,
                   std::int32_t& handle);

// With VYR_ERR_THREADS_ACTIVE nothing is freed, and it may be repeated. With any other code the instance is
// gone.
int vyrRStop(ApiHold& api, VyrRxInstance& instance, std::int32_t& handle);

// Closes and frees all that the instance has, whole or half made, once its threads have ended.
int free_recv_data(VyrRxInstance& instance);

}  // namespace kx::twb::rx
