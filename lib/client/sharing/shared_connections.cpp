#include "lib/client/sharing/shared_connections.h"

namespace kx {

// Every conversation has a socket of its own: the client proposes no sharing, so no partner grants it, and
// the operations on shared sockets are never reached.
bool ccxCheckSharingTransport(const CONV*) {
  return false;
}

}  // namespace kx
