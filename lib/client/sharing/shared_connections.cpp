#include "lib/client/sharing/shared_connections.h"

#include "lib/client/conversation/conversation_results.h"

namespace kx {

// Every conversation has a socket of its own: the client proposes no sharing, so no partner grants it, and
// the operations on shared sockets are never reached.
bool ccxCheckSharingTransport(const CONV*) {
  return false;
}

std::int32_t ccxReceiveForMember(Work*, CONV*, std::uint32_t*, char**) {
  return operationNotSupported;
}

std::int32_t ccxFreeMember(Work*, CONV*, std::uint32_t) {
  return operationNotSupported;
}

}  // namespace kx
