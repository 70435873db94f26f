#include "lib/client/sharing/members.h"

#include <utility>

#include "lib/client/conversation/conversation_results.h"
#include "lib/client/sharing/reply_waiters.h"
#include "lib/client/sharing/shared_connection_list.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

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

// A use ends with the slot mutex held: whoever sees there that none is left may free the member.
MemberUse::~MemberUse() {
  const MutexHold hold(member_->SlotMutex);
  if (sharedWord(member_->Uses).fetch_sub(1) == 1 && hasOption(member_, convWaitingForUses))
    xcsPostThreadEvent(member_->EndEvent);
}

void awaitEndOfUses(CONV* member) {
  constexpr std::int32_t patience = longestAnswerTime * 1000;
  setOption(member, convWaitingForUses);
  for (;;) {
    {
      const MutexHold hold(member->SlotMutex);
      if (sharedWord(member->Uses).load() == 0) return;
      xcsResetThreadEvent(member->EndEvent);
    }
    const auto waited = xcsWaitThreadEvent(member->EndEvent, patience);
    if (waited == rcEventTimedOut) cciTcpShutDown(member);
    if (waited == rcSystemFailure) return;
  }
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
