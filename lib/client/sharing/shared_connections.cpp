#include "lib/client/sharing/shared_connections.h"

#include "lib/client/records/session_record.h"
#include "lib/client/records/transport_config.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {

bool ccxCheckSharingTransport(const CONV* conversation) {
  return conversation->TransportType == transportTcp;
}

void ccxSetSession(CONV* conversation, RSES* session) {
  xtr_parms("hConv<%p> pSess<%p>", static_cast<void*>(conversation), static_cast<void*>(session));
  conversation->pSess = session;
}

void ccxSetDataCallback(CONV* conversation, DataCallback callback) {
  conversation->DataArrived = callback;
}

void ccxSetTshmMode(CONV* conversation, bool fromNextSegment) {
  setOption(conversation, fromNextSegment ? convTshmHeaders : convTshmAfterNext);
}

void ccxSetMaxConvs(CONV* conversation, std::uint32_t count) {
  xtr_parms("MaxConvs : %u", count);
  sharedWord(conversation->pPrimaryConv->MaxConvs).store(count);
}

void ccxSetConvClass(const Work* work, CONV* conversation, std::uint32_t convClass) {
  if (conversation->pPrimaryConv == nullptr) return;
  traceWithEcho(work, consoleConversations, "pPrimaryConv -> ConvClass : %u", convClass);
  sharedWord(conversation->pPrimaryConv->ConvClass).store(convClass);
}

}  // namespace kx
