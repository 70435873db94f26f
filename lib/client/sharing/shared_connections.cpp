#include "lib/client/sharing/shared_connections.h"

#include "lib/client/conversation/conversation_results.h"

namespace kx {

// Every conversation has a socket of its own: the client proposes no sharing, so no partner grants it, and
// the operations on shared sockets are never reached.
bool ccxCheckSharingTransport(const CONV*) {
  return false;
}

std::int32_t ccxStartSharing(Work*, CONV*, std::int32_t, ConnectionEventCallback) {
  return operationNotSupported;
}

void ccxSetSession(CONV* conversation, RSES* session) {
  conversation->pSess = session;
}

void ccxSetDataCallback(CONV* conversation, DataCallback callback) {
  conversation->DataArrived = callback;
}

void ccxSetTshmMode(CONV* conversation, bool fromNextSegment) {
  setOption(conversation, fromNextSegment ? convTshmHeaders : convTshmAfterNext);
}

void ccxSetMaxConvs(CONV* conversation, std::uint32_t count) {
  conversation->pPrimaryConv->MaxConvs = count;
}

std::int32_t ccxConnectionEvent(Work*, CONV*, std::int32_t, std::int32_t) {
  return operationNotSupported;
}

std::int32_t ccxReceiveForMember(Work*, CONV*, std::uint32_t*, char**) {
  return operationNotSupported;
}

std::int32_t ccxFreeMember(Work*, CONV*, std::uint32_t) {
  return operationNotSupported;
}

}  // namespace kx
