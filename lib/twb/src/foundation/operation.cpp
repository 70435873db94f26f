#include "lib/twb/src/foundation/operation.h"

namespace kx::twb {

bool checkInitialised(const vyrStructHeader& header, const char* structure, const char* operation,
                      Logger logger, int* error) noexcept {
  if (header.marker == VYR_STRUCT_MARKER) return true;
  vyr_log(logger, structureNotInitialised, structure, operation);
  setError(error, VYR_ERR_STRUCTURE_INIT);
  return false;
}

}  // namespace kx::twb
