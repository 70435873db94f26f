// The defaults of the tier's public structures.
#pragma once

#include "lib/twb/src/foundation/operation.h"

namespace kx::twb {

inline int paxtInitStructure(int /*type*/, void* /*structure*/, int /*version*/, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

}  // namespace kx::twb
