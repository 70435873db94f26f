// What the partner says about the socket or its conversations, and what the receive thread does then.
#include <string>

#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/control_segments.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/segment_routing.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

// ---- Conversations ----

// Only this end starts conversations.
std::int32_t refuseStart(Work* work, const CONV* primary, const ReceivedSegment& segment) {
  const MessageInserts inserts{.number = {31, static_cast<std::int32_t>(SocketActionCode::startConversation)},
                               .text = {channelNameOf(primary->pSess)}};
  xcsFFSTFn({"socket_actions", __LINE__}, componentCommunications, sharingSocketAction, 9, stateNotAllowed,
            inserts, {{"Transmission Segment Header", segment.data, segment.length}});
  return rrxError2(&work->Error, stateNotAllowed, inserts);
}

// Either the partner ends the conversation, or it has taken note that this end did.
std::int32_t endConversation(Work* work, CONV* primary, std::uint32_t id, bool byPartner) {
  const MutexHold hold(primary->MemberListMutex);
  CONV* member = ccxFindConversation(primary, id);
  if (member == nullptr) {
    xtr_parms("ConversationId not found : %u", id);
  } else if (byPartner) {
    ccxRemoveConversation(work, member);
  } else {
    const MutexHold slot(member->SlotMutex);
    setOption(member, convEndAcknowledged);
    xcsPostThreadEvent(member->EndEvent);
  }
  return 0;
}

std::int32_t notify(Work* work, CONV* primary, SocketEvent event) {
  ccxNotifyConversations(work, primary, event);
  return 0;
}

// The partner goes on serving what is there.
std::int32_t takeNoMore(Work* work, CONV* primary, std::uint32_t elsewhere) {
  if (elsewhere > 1) return 0;
  setOption(primary, convNoMoreConvs);
  return notify(work, primary,
                elsewhere == 0 ? SocketEvent::noReconnection : SocketEvent::reconnectElsewhere);
}

// ---- Renewal of the secret key ----

// From the partner's request until the key is renewed, this thread keeps every other sender out.
std::int32_t beginKeyReset(Work* work, CONV* primary) {
  {
    const MutexHold hold(primary->KeyResetMutex);
    if ((sharedWord(primary->SSLCF).load() & convKeyResetPending) != 0) return 0;  // this end has asked, too
  }
  sharedWord(primary->SSLCF).fetch_or(convInHandshake);
  if (const auto result = takeSendersMutex(work, primary, primary->SendMutex); result != 0) return result;
  return sendSocketAction(work, primary, {.Code = SocketActionCode::requestKeyReset});
}

std::int32_t letOthersSend(Work* work, const CONV* primary) {
  return xcsQueryThreadMutexSem(primary->SendMutex) ? releaseMutex(work, primary->SendMutex) : 0;
}

std::int32_t resetKey(Work* work, CONV* primary) {
  bool askedHere = false;
  {
    const MutexHold hold(primary->KeyResetMutex);
    if (const auto result = cccSslResetSecretKey(work, primary); result != 0) return result;
    askedHere = (sharedWord(primary->SSLCF).load() & convKeyResetPending) != 0;
  }
  if (const auto result = sendSocketAction(work, primary, {.Code = SocketActionCode::keyResetDone});
      result != 0)
    return result;
  if (!askedHere) return letOthersSend(work, primary);
  xcsPostThreadEvent(primary->ReadyEvent);
  return 0;
}

}  // namespace

std::int32_t actOnSocketAction(Work* work, CONV* primary, const ReceivedSegment& segment) {
  FunctionTrace trace(componentCommunications, sharingSocketAction);
  const auto action = readSocketAction(segment);
  const auto flags = readSegmentHeader(segment.data, segment.length).Flags1;
  switch (action.Code) {
    case SocketActionCode::startConversation: return trace.result(refuseStart(work, primary, segment));
    case SocketActionCode::endConversation:
      return endConversation(work, primary, action.ConversationId, (flags & flowAnswerExpected) != 0);
    case SocketActionCode::connectionQuiescing:
      return notify(work, primary, SocketEvent::connectionQuiescing);
    case SocketActionCode::requestKeyReset: return trace.result(beginKeyReset(work, primary));
    case SocketActionCode::resetKey: return trace.result(resetKey(work, primary));
    case SocketActionCode::keyResetDone:
      sharedWord(primary->pSess->ResetPending).store(0);
      return trace.result(letOthersSend(work, primary));
    case SocketActionCode::queueManagerQuiescing:
      return notify(work, primary, SocketEvent::queueManagerQuiescing);
    case SocketActionCode::noMoreConversations: return takeNoMore(work, primary, action.Parameter1);
    case SocketActionCode::conversationStarted: break;
  }
  const auto result =
      reportBadSegment(work, primary, 5, "Dump of Transmission Segment Header", segment.data, segment.length);
  rriCommsError(work, &primary->Memory, result);
  return trace.result(result);
}

}  // namespace kx
