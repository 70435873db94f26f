/*
 * Asks the host services for the data directory, passing the buffer's size as the length.
 */
#include "platform/utilities/installation_prefix.h"

#include "platform/common/host_services.h"

namespace kx {

std::int32_t lpiObtainQMDetails(char prefix[installationPrefixSize]) {
  std::int32_t length = installationPrefixSize;
  return xcsQueryValue(valueDataDirectory, prefix, &length);
}

}  // namespace kx
