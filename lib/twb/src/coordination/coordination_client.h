// The door through which transmitter and receiver reach the client of the coordination manager. It does not
// exist yet, so each function here refuses.
#pragma once

#include "lib/twb/src/foundation/operation.h"

namespace kx::twb {

inline int setCoordinationStructureParameters(int /*type*/, void* /*structure*/, int /*version*/,
                                              int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

}  // namespace kx::twb
