// How operations turn their handles into records. What fails has set the error word.
#pragma once

#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/instance.h"
#include "lib/twb/src/transmitter/messages.h"

namespace kx::twb::tx {

// Seconds for which a query that may answer "busy" waits for the API mutex.
inline constexpr double patienceOfQueries = 0.5;

inline int succeed(int* error) {
  setError(error, 0);
  return VYR_SUCCESS;
}

inline std::shared_ptr<VyrTxInstance> instanceOfOperation(const std::int32_t* number, int* error) {
  std::shared_ptr<VyrTxInstance> instance = number != nullptr ? findInstance(*number) : nullptr;
  if (instance != nullptr && instance->running()) return instance;
  setError(error, number != nullptr ? refusalOf(*number) : VYR_ERR_BAD_PARAMETER);
  return nullptr;
}

inline int refusalOf(const vyrTxTopicHandle& handle, const HeldTopic& held) {
  if (held.instance != nullptr) return VYR_ERR_TOPIC_INVALID;
  if (refusalOf(handle.instance) == VYR_ERR_INSTANCE_CLOSED) return VYR_ERR_INSTANCE_CLOSED;
  const bool couldBeInstance = handle.instance >= 0 && handle.instance <= mostInstances;
  return couldBeInstance ? VYR_ERR_TOPIC_INVALID : VYR_ERR_INSTANCE_INVALID;
}

// Also one that is closing.
inline HeldTopic topicOfOperation(const vyrTxTopicHandle* handle, int* error) {
  if (handle == nullptr) {
    setError(error, VYR_ERR_BAD_PARAMETER);
    return {};
  }
  HeldTopic held = holdTopic(*handle);
  if (held.topic == nullptr) setError(error, refusalOf(*handle, held));
  return held;
}

inline bool isGiven(const void* argument, const char* name, const char* operation,
                    const VyrTxInstance& instance, int* error) {
  if (argument != nullptr) return true;
  vyr_log(instance.logger(), says::parameterIsNull, name, operation);
  setError(error, VYR_ERR_BAD_PARAMETER);
  return false;
}

}  // namespace kx::twb::tx
