#include "lib/twb/src/receiver/structure_defaults.h"

#include <cstring>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/port_entries.h"

namespace kx::twb {
namespace {

constexpr std::int32_t firstVersionWithDurableTopics = 2500;

// A type that no operation takes. Callers may still have it filled.
constexpr int unnamedStructure = 10;
constexpr std::size_t unnamedStructureSize = 96;

// Gives the structure back with nothing in it but its header.
template <typename Structure>
Structure& emptied(void* memory, std::int32_t apiVersion, std::size_t size = sizeof(Structure)) {
  auto* structure = static_cast<Structure*>(std::memset(memory, 0, size));
  structure->header = {apiVersion, VYR_STRUCT_MARKER};
  return *structure;
}

void setDefaults(vyrRConfig& config) {
  config.Protocol = VYR_PGM_UDP;
  config.IPVersion = VYR_IPver_IPv4;
  config.DataPort = 34343;
  config.LogLevel = 5;
  config.SocketBufferSizeKBytes = 4096;
  config.MaxMemoryAllowedKBytes = 262144;
  copyText(config.MulticastInterface, "NONE");
  copyText(config.AdvanceConfigFile, "NONE");
}

// The caller's structure may be shorter than ours, so it is never touched as a whole one.
void setTopicDefaults(void* structure, std::int32_t apiVersion) {
  vyrRxTopicParameters parameters;
  emptied<vyrRxTopicParameters>(&parameters, apiVersion).reliability_level = VYR_RELIABLE_ORDERED;
  std::memcpy(structure, &parameters, rxTopicParametersSize(apiVersion));
}

}  // namespace

std::size_t rxTopicParametersSize(std::int32_t apiVersion) {
  return apiVersion < firstVersionWithDurableTopics ? offsetof(vyrRxTopicParameters, ms_latejoin_position)
                                                    : sizeof(vyrRxTopicParameters);
}

int rx_init_structure(int type, void* structure, int apiVersion, int* error) {
  struct Unnamed {
    vyrStructHeader header;
  };
  switch (type) {
    case VYR_STRUCT_RX_CONFIG: setDefaults(emptied<vyrRConfig>(structure, apiVersion)); break;
    case VYR_STRUCT_RX_TOPIC_PARAMETERS: setTopicDefaults(structure, apiVersion); break;
    case unnamedStructure: emptied<Unnamed>(structure, apiVersion, unnamedStructureSize); break;
    case VYR_STRUCT_PORT: *static_cast<vyrPort*>(structure) = rx::defaultPort(apiVersion); break;
    case VYR_STRUCT_NETWORK_IF: emptied<vyrNetworkIf>(structure, apiVersion).protocol = VYR_PGM_UDP; break;
    // The version stands in the first word too, as it does in other structures.
    case VYR_STRUCT_SHM_INFO: emptied<vyrShmInfo>(structure, apiVersion).is_unicast = apiVersion; break;
    default: return fail(error, VYR_ERR_BAD_PARAMETER);
  }
  return VYR_SUCCESS;
}

}  // namespace kx::twb
