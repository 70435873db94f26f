// Another conversation on a socket that is open already.
#include "lib/client/conversation/conversation.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/control_segments.h"
#include "lib/client/sharing/conversation_copies.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/shared_connection_list.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Ids are odd. Once they have run out, the lowest one that is free serves again.
std::uint32_t nextConversationId(CONV* primary) {
  constexpr std::uint32_t lastId = 0xFFFFFFFF;
  if (primary->ConversationId != lastId) return primary->ConversationId += 2;
  std::uint32_t id = 1;
  while (ccxFindConversation(primary, id) != nullptr) id += 2;
  return id;
}

std::int32_t sendStart(Work* work, const CONV* member) {
  RSES* session = work->pSess;
  const auto sent = sendSocketAction(work, member->pPrimaryConv,
                                     {.ConversationId = member->ConversationId,
                                      .Code = SocketActionCode::startConversation,
                                      .Parameter1 = work->Thread->threadNumber,
                                      .Parameter2 = session->TraceId});
  if (sent == 0) session->ReceivedLast = 0;
  return sent;
}

// Gives the session a member on the first socket that has room; none when there is no such socket. The
// partner hears of it before anything that happens to the others there: it would close a socket whose last
// conversation ends.
std::int32_t enterSocket(Work* work, CONV* first) {
  traceWithEcho(work, consoleConversations, "ConvClass : %u  NumCurrentConvs : %u  MaxConvs : %u",
                sharedWord(first->ConvClass).load(), sharedWord(first->NumCurrentConvs).load(),
                sharedWord(first->MaxConvs).load());
  const JoinTurn turn(first);
  CONV* primary = turn.primary;
  if (primary == nullptr) return 0;
  CONV* made = nullptr;
  if (const auto result = ccxCloneConversation(work, primary, &made); result != 0) return result;
  RSES* session = made->pSess = work->pSess;
  made->ConversationId = nextConversationId(primary);
  session->Conversation = made;  // the receive thread may need it from here on
  if (!ccxAddMember(made)) {     // the socket has just ended
    session->Conversation = nullptr;
    ccxFreeConversation(made);
    return 0;
  }
  session->PartnerProcessId = primary->pSess->PartnerProcessId;
  std::ranges::copy(primary->pSess->PartnerProductId, session->PartnerProductId);
  return sendStart(work, made);
}

std::int32_t reportUnexpectedAnswer(Work* work, const ChannelDefinition* definition, int probe,
                                    const ReceivedSegment& answer) {
  const auto type = readSegmentHeader(answer.data, answer.length).Type;
  const MessageInserts inserts{.number = {10, type}, .text = {fieldText(definition->Cd.ChannelName)}};
  xcsFFSTFn({"joining", __LINE__}, componentCommunications, sharingJoin, probe, stateNotAllowed, inserts,
            {{"Data Received", answer.data, tracedLength(segmentReceived, answer.data, answer.length)}});
  return rrxError2(&work->Error, stateNotAllowed, inserts);
}

std::int32_t judgeAnswer(Work* work, const CONV* member, const ChannelDefinition* definition,
                         const ReceivedSegment& answer) {
  const auto header = readSegmentHeader(answer.data, answer.length);
  if (header.Type == segmentStatus) {
    if ((header.Flags1 & flowError) == 0) return 0;
    const auto members = sharedWord(member->pPrimaryConv->NumCurrentConvs).load();
    return rrxError2(&work->Error, conversationRefused,
                     {.number = {static_cast<std::int32_t>(members + 1), member->Socket},
                      .text = {fieldText(definition->Cd.ChannelName)}});
  }
  if (header.Type != segmentSocketAction) return reportUnexpectedAnswer(work, definition, 30, answer);
  const auto action = readSocketAction(answer);
  if (action.Code != SocketActionCode::conversationStarted)
    return reportUnexpectedAnswer(work, definition, 7, answer);
  work->pSess->PartnerThreadId = action.Parameter1;
  work->pSess->PartnerTraceId = action.Parameter2;
  return 0;
}

std::int32_t awaitStart(Work* work, CONV* member, const ChannelDefinition* definition) {
  cccLimitWaits(member);
  ReceivedSegment answer;
  auto result = cccReceive(work, member, &answer.length, &answer.data, &work->pSess->TransferState);
  if (result == 0)
    result = judgeAnswer(work, member, definition, answer);
  else
    rriCommsError(work, &member->Memory, result);
  ccxFreeMem(&member->Memory, answer.data);
  cccUnlimitWaits(member, member->HeartbeatInterval);
  return result;
}

// Takes a conversation back that has not come about. False when it is the only one left on its socket.
bool leaveSocket(CONV* member) {
  setOption(member, convEndSent);  // there is nothing that the partner would end
  {
    CONV* primary = member->pPrimaryConv;
    const MutexHold turn(primary->JoinMutex);
    if (sharedWord(primary->NumCurrentConvs).load() == 1) return false;
    ccxUnlinkConversation(member);
    breakMember(member);
    awaitEndOfUses(member);
  }
  ccxFreeConversation(member);
  return true;
}

}  // namespace

std::int32_t ccxJoinConversation(Work* work, const CONV* shared, const ChannelDefinition* definition) {
  FunctionTrace trace(componentCommunications, sharingJoin);
  RSES* session = work->pSess;
  auto result = enterSocket(work, shared->pPrimaryConv);
  CONV* member = session->Conversation;
  if (member == nullptr) return trace.result(result);
  if (result == 0) result = awaitStart(work, member, definition);
  if (result == receiveTimedOut) {
    setOption(member->pPrimaryConv, convSilent);  // before others have their turn
    ccxEndConversationNoWait(work, member);       // it may still be started
  }
  if (result != 0 && leaveSocket(member)) session->Conversation = nullptr;
  return trace.result(result);
}

}  // namespace kx
