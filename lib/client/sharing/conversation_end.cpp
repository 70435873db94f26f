// The end of a conversation on a shared socket, and of the socket with its last one.
#include "lib/client/sharing/conversation_end.h"

#include <optional>

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/sharing/control_segments.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/receive_thread.h"
#include "lib/client/sharing/shared_connection_list.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/wire/protocol.h"

namespace kx {
namespace {

std::int32_t longestWait(const CONV* primary) {
  return sharedWord(primary->LongestWait).load() * 1000;
}

// False when the end was noted before. A connect that joins the socket has told the partner by then, or finds
// the note. The receive thread takes no join mutex: whoever holds it may be waiting for this thread.
bool noteEnd(CONV* member) {
  std::optional<MutexHold> turn;
  if (!isReceiveThread(member->pPrimaryConv)) turn.emplace(member->pPrimaryConv->JoinMutex);
  return (sharedWord(member->Options).fetch_or(convEndSent) & convEndSent) == 0;
}

// The partner hears of the end once, whoever comes first.
std::int32_t sendEnd(Work* work, CONV* member, std::uint8_t flags) {
  if (!noteEnd(member)) return 0;
  return sendSocketAction(
      work, member->pPrimaryConv,
      {.ConversationId = member->ConversationId, .Code = SocketActionCode::endConversation}, flags);
}

void awaitAcknowledgement(Work* work, CONV* member) {
  {
    const MutexHold hold(member->SlotMutex);
    if (hasOption(member, convEndAcknowledged) || ccxCheckBroken(member) != 0) return;
    xcsResetThreadEvent(member->EndEvent);
  }
  waitForEvent(work, member->EndEvent, longestWait(member->pPrimaryConv));
}

}  // namespace

// ---- Conversations ----

std::int32_t ccxEndConversationNoWait(Work* work, CONV* member) {
  return sendEnd(work, member, 0);
}

std::int32_t ccxEndConversationWait(Work* work, CONV* member) {
  FunctionTrace trace(componentCommunications, sharingEndConversationWait);
  if (hasOption(member, convEndSent)) return 0;
  const auto result = sendEnd(work, member, flowAnswerExpected);
  // The receive thread would wait for itself.
  if (result == 0 && !isReceiveThread(member->pPrimaryConv)) awaitAcknowledgement(work, member);
  return trace.result(result);
}

std::int32_t ccxEndConversation(Work* work, CONV* member, bool* last) {
  FunctionTrace trace(componentCommunications, sharingEndConversation);
  CONV* primary = member->pPrimaryConv;
  xtr_parms("Conv=%p PrimaryConv=%p", static_cast<void*>(member), static_cast<void*>(primary));
  setOption(member, convEnding);
  std::int32_t result = 0;
  {
    const MutexHold turn(primary->JoinMutex);
    *last = ccxUnlinkConversation(member);
    // Before the partner can close it in answer to the end.
    if (*last) sharedWord(primary->SocketClosed).store(1);
    result = ccxEndConversationNoWait(work, member);
    breakMember(member);
    awaitEndOfUses(member);
  }
  // Without the last one, the primary conversation may be gone from here on.
  if (*last && result == 0 && !isReceiveThread(primary)) awaitReceiveThread(primary, longestWait(primary));
  return trace.result(result);
}

// ---- The socket ----

std::int32_t ccxFreeMember(Work* work, CONV* last) {
  FunctionTrace trace(componentCommunications, sharingFreeMember);
  CONV* primary = last->pPrimaryConv;
  if (isReceiveThread(primary)) {
    primary->LastMember = last;
    return 0;
  }
  awaitReceiveThread(primary, 0);
  return trace.result(closeSharedSocket(work, last));
}

std::int32_t closeSharedSocket(Work* work, CONV* last) {
  CONV* primary = last->pPrimaryConv;
  xtr_parms("cccFreeMem pPrimaryConv<%p>", static_cast<void*>(primary));
  const auto closed = closeTransport(work, primary, sessionEndFreeOptions);
  endPrimaryUse(primary);
  const auto ended = countOut(work, last);
  ccxFreeConversation(last);
  return closed != 0 ? closed : ended;
}

}  // namespace kx
