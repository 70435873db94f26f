// The one place that knows every family of parameter structures.
#include <cstring>
#include <iterator>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/cluster/tier/tier_structures.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/structure_defaults.h"
#include "lib/twb/src/transmitter/structure_defaults.h"

namespace kx::twb {
namespace {

using Initialiser = int (*)(int type, void* structure, int version, int* error);

// By type code, from 1.
constexpr Initialiser tx = vyrTxSetStructureParameters, rx = rx_init_structure, tier = paxtInitStructure,
                      balancer = tx::vyrLBInitStructure, manager = setCoordinationStructureParameters;
constexpr Initialiser initialisers[] = {
    tx,   rx,       tx,       rx,       tx,      tx,   tx,      tier,    tx, rx,  // 1 to 10
    tier, tier,     tier,     tx,       tier,    tier, manager, manager, rx, rx,  // 11 to 20
    tx,   balancer, balancer, balancer, manager, rx,                              // 21 to 26
};

// The others have it further in, where their own initialiser puts it.
bool beginsWithHeader(int type) {
  return type != VYR_STRUCT_PORT && type != VYR_STRUCT_SHM_INFO;
}

}  // namespace
}  // namespace kx::twb

int vyrInitStructure(int type, void* structure, int api_version, int* error) {
  using namespace kx::twb;
  if (api_version < VYR_OLDEST_API_VERSION) return fail(error, VYR_ERR_API_VERSION);
  if (structure == nullptr || type < 1 || type > std::ssize(initialisers))
    return fail(error, VYR_ERR_BAD_PARAMETER);
  if (initialisers[type - 1](type, structure, api_version, error) != VYR_SUCCESS) return VYR_FAILURE;

  const vyrStructHeader header{api_version, VYR_STRUCT_MARKER};
  if (beginsWithHeader(type)) std::memcpy(structure, &header, sizeof header);
  return VYR_SUCCESS;
}
