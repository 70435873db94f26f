/*
 * Makes and frees the conversations that share one socket. makeMemberPattern derives a stripped
 * copy from the first conversation, ccxCloneConversation copies this pattern for each new member
 * and gives the member locks of its own, and ccxFreeConversation takes down members and primaries
 * alike.
 */
#include "lib/client/sharing/conversation_copies.h"

#include <ctime>
#include <new>

#include "lib/client/conversation/conversation_binding.h"
#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/sharing/reply_waiters.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// Stops at the first failure and leaves the events already made in place; freeing them is left to
// the caller.
std::int32_t createEvents(Work* work, std::initializer_list<EventHandle*> events) {
  for (EventHandle* event : events)
    if (const auto result = xcsCreateThreadEvent(event, 0); result != rcOk)
      return rrxError2(&work->Error, eventFailed, {.number = {result}, .text = {"xcsCreateThreadEvent"}});
  return 0;
}

std::int32_t createMutexes(Work* work, std::initializer_list<MutexHandle*> mutexes, int option = 0) {
  for (MutexHandle* mutex : mutexes)
    if (const auto result = xcsCreateThreadMutexSemX(mutex, 0, option); result != rcOk)
      return rrxError2(&work->Error, mutexFailed, {.number = {result}, .text = {"xcsCreateThreadMutexSemX"}});
  return 0;
}

}  // namespace

// Copies every field, pointers and handles included, so the caller must replace or clear what two
// conversations may not share.
CONV* copyConversation(const CONV* pattern) {
  void* block = nullptr;
  if (xcsGetMemFn(0, componentCommunications, sharingStart, sizeof(CONV), 0, &block) != rcOk) return nullptr;
  auto* copy = new (block) CONV(*pattern);
  copy->LastSendTime = std::time(nullptr);
  return copy;
}

CONV* makeMemberPattern(const CONV* first) {
  CONV* pattern = copyConversation(first);
  if (pattern == nullptr) return nullptr;
  // From here on, what belongs to the first conversation is dropped from the pattern, or its
  // members would point to the same buffers and lists. MemberPattern and the lock handles aren't
  // cleared, so the first conversation must not have its own yet.
  forgetCopiedMemory(&pattern->Memory);
  pattern->pPeerHostNameList = nullptr;
  pattern->PeerHostNameCount = 0;
  pattern->CertificateMap = nullptr;
  pattern->pSess = nullptr;
  pattern->RecvBuffer = nullptr;
  pattern->RecvBufferSize = pattern->RecvBytesHeld = pattern->RecvOffset = 0;
  pattern->SSLRecvHeld = pattern->SSLRecvUsed = 0;
  setOption(pattern, convMulti);
  return pattern;
}

std::int32_t createMemberLocks(Work* work, CONV* member) {
  const auto result = createEvents(
      work, {&member->ReadyEvent, &member->SlotFreeEvent, &member->EndEvent, &member->UnusedEvent});
  return result != 0 ? result : createMutexes(work, {&member->SlotMutex, &member->WaiterListMutex});
}

// SendMutex and KeyResetMutex are created with mutexIsFair, the other two without an option.
std::int32_t createPrimaryLocks(Work* work, CONV* primary) {
  auto result = createEvents(work, {&primary->ReadyEvent, &primary->ReceiveThreadEnded});
  if (result == 0) result = createMutexes(work, {&primary->MemberListMutex, &primary->JoinMutex});
  return result != 0 ? result
                     : createMutexes(work, {&primary->SendMutex, &primary->KeyResetMutex}, mutexIsFair);
}

// One list serves both kinds of conversation, so it also passes handles that this kind never had
// created, such as a member's JoinMutex.
void freeLocks(CONV* conversation) {
  for (EventHandle* event : {&conversation->ReadyEvent, &conversation->SlotFreeEvent, &conversation->EndEvent,
                             &conversation->UnusedEvent, &conversation->ReceiveThreadEnded})
    xcsCloseThreadEvent(event);
  for (MutexHandle* mutex :
       {&conversation->SlotMutex, &conversation->WaiterListMutex, &conversation->MemberListMutex,
        &conversation->JoinMutex, &conversation->SendMutex, &conversation->KeyResetMutex})
    xcsDestroyThreadMutexSem(mutex);
}

// The primary must already have its MemberPattern. The member is entered only once its locks
// exist, and *member is written only on success; after a failure the half-made copy is freed here.
std::int32_t ccxCloneConversation(Work* work, CONV* primary, CONV** member) {
  CONV* made = copyConversation(primary->MemberPattern);
  if (made == nullptr) return rrxError2(&work->Error, channelNoStorage);
  made->pPrimaryConv = primary;
  setOption(made, convShared | convTshmHeaders);
  auto result = createMemberLocks(work, made);
  if (result == 0 && !enterConversation(made)) result = rrxError2(&work->Error, channelNoStorage);
  if (result == 0)
    *member = made;
  else
    ccxFreeConversation(made);
  return result;
}

void ccxFreeConversation(CONV* conversation) {
  leaveConversation(conversation);
  freeWaiters(conversation);
  freeLocks(conversation);
  // The pattern has no locks or waiters of its own, so its block is simply freed. It goes before
  // the conversation that holds the pointer to it.
  if (conversation->MemberPattern != nullptr) clbFreeBlock(conversation->MemberPattern);
  clbFreeBlock(conversation);
}

}  // namespace kx
