#include "lib/client/sharing/members.h"

#include <utility>

#include "lib/client/records/conversation_results.h"
#include "lib/client/sharing/reply_waiters.h"
#include "lib/client/sharing/shared_connection_list.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

constexpr std::uint32_t usesAreAwaited = 0x80000000;  // in CONV::Uses, beside the count

bool unlink(CONV* primary, CONV* member) {
  const MutexHold hold(primary->MemberListMutex);
  CONV** link = &primary->NextMember;
  while (*link != nullptr && *link != member) link = &(*link)->NextMember;
  if (*link == nullptr) {
    xcsFFSTSFn({"members", __LINE__}, componentCommunications, sharingUnlinkConversation, 2,
               resultCode(0x20809901), {.number = {static_cast<std::int32_t>(member->ConversationId)}});
    return false;
  }
  *link = std::exchange(member->NextMember, nullptr);
  return sharedWord(primary->NumCurrentConvs).fetch_sub(1) == 1;
}

}  // namespace

// ---- The chain ----

bool ccxAddMember(CONV* member) {
  CONV* primary = member->pPrimaryConv;
  const MutexHold hold(primary->MemberListMutex);
  if (hasOption(primary, convNoMoreConvs)) return false;
  member->NextMember = std::exchange(primary->NextMember, member);
  sharedWord(primary->NumCurrentConvs).fetch_add(1);
  return true;
}

bool ccxUnlinkConversation(CONV* member) {
  CONV* primary = member->pPrimaryConv;
  if (!unlink(primary, member)) return false;
  ccxRemoveSharedConnection(primary);
  return true;
}

CONV* ccxFindConversation(const CONV* primary, std::uint32_t id) {
  CONV* member = primary->NextMember;
  while (member != nullptr && member->ConversationId != id) member = member->NextMember;
  if (traceIsOn()) xtr_parms("Id<%u> pConv<%p>", id, static_cast<void*>(member));
  return member;
}

std::int32_t ccxCheckBroken(const CONV* conversation) {
  return hasOption(conversation, convBroken) || hasOption(conversation->pPrimaryConv, convBroken)
             ? conversationBroken
             : 0;
}

// ---- Uses ----

// Without a lock, which the thread that was woken last may want at this moment. The count tells in one step
// whether somebody waits for its end. If nobody does, the member may be gone at once; else it stays until the
// event is posted.
MemberUse::~MemberUse() {
  if (sharedWord(member_->Uses).fetch_sub(1) == (usesAreAwaited | 1))
    xcsPostThreadEvent(member_->UnusedEvent);
}

void awaitEndOfUses(CONV* member) {
  constexpr std::int32_t patience = longestAnswerTime * 1000;
  if (sharedWord(member->Uses).fetch_or(usesAreAwaited) == 0) return;
  while (xcsWaitThreadEvent(member->UnusedEvent, patience) == rcEventTimedOut) cciTcpShutDown(member);
}

// ---- News ----

void breakMember(CONV* member) {
  setOption(member, convBroken);
  {
    const MutexHold hold(member->SlotMutex);
    if (hasOption(member, convWaitingForData)) xcsPostThreadEvent(member->ReadyEvent);
    if (hasOption(member, convWaitingForSlot)) xcsPostThreadEvent(member->SlotFreeEvent);
    xcsPostThreadEvent(member->EndEvent);
  }
  wakeWaiters(member);
}

void ccxRemoveConversation(Work* work, CONV* member) {
  xtr_parms("Conv %p 0x%8.8X Primary %p", static_cast<void*>(member), sharedWord(member->Options).load(),
            static_cast<void*>(member->pPrimaryConv));
  setOption(member, convBroken);
  // A connection that is ending the conversation itself may hold what the news would wait for.
  if (work != nullptr && !hasOption(member, convEnding))
    member->ConnectionEvent(work, member, SocketEvent::conversationEnded);
  breakMember(member);
}

void ccxNotifyConversations(Work* work, CONV* primary, SocketEvent event) {
  const MutexHold hold(primary->MemberListMutex);
  for (CONV* member = primary->NextMember; member != nullptr;) {
    CONV* next = member->NextMember;  // a member may go when it hears of the event
    primary->ConnectionEvent(work, member, event);
    member = next;
  }
}

}  // namespace kx
