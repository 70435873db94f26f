// The door through which transmitter and receiver reach the tier, the load balancer and the message store.
// None of these exists yet, so each function here refuses.
#pragma once

#include "lib/twb/src/foundation/operation.h"

namespace kx::twb {

inline int setTierStructureParameters(int /*type*/, void* /*structure*/, int /*version*/, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

inline int setLoadBalancerStructureParameters(int /*type*/, void* /*structure*/, int /*version*/,
                                              int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

}  // namespace kx::twb
