#include "lib/client/sharing/shared_connections.h"

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/conversation_results.h"
#include "lib/client/session/channel_status.h"
#include "lib/client/session/session_record.h"
#include "platform/channel/thread_work_area.h"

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

void ccxSetConvClass(Work*, CONV* conversation, std::uint32_t convClass) {
  conversation->pPrimaryConv->ConvClass = convClass;
}

std::int32_t ccxJoinConversation(Work*, CONV*, CONV**, const ChannelDefinition*) {
  return operationNotSupported;
}

// With a socket of its own, the next segment is the answer.
std::int32_t ccxExchange(Work* work, CONV* conversation, std::uint32_t length, char* segment,
                         std::uint32_t* replyLength, char** reply) {
  RSES* session = work->pSess;
  const auto sent = cccSend(work, conversation, length, segment, 0, &session->TransferState);
  if (sent != 0) return sent;
  countSegment(session->StatusEntry->Sent, length);
  return cccReceive(work, conversation, replyLength, reply, &session->TransferState);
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

std::int32_t ccxEndConversationWait(Work*, CONV*) {
  return operationNotSupported;
}

std::int32_t ccxEndConversation(Work*, CONV*, bool*) {
  return operationNotSupported;
}

void ccxFreeConversation(Work*, CONV**) {}

}  // namespace kx
