/*
 * Sends a request and waits for its answer. On a shared socket the calling thread takes a waiter
 * with a fresh request id, sends the segment under that id and sleeps on the waiter's event. The
 * receive thread finds the waiter by the id, leaves the reply there and posts the event. The
 * waiter list mutex guards this hand-over. Waiters are used again for later requests and stay on
 * the list until freeWaiters. On a socket of its own, a conversation simply receives the next
 * segment.
 */
#include "lib/client/sharing/reply_waiters.h"

#include <algorithm>
#include <new>
#include <utility>

#include "lib/client/conversation/conversation.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

// Changes the list, so the caller must hold the waiter list mutex.
std::int32_t newWaiter(Work* work, CONV* member, ReplyWaiter** waiter) {
  auto* made = new (std::nothrow) ReplyWaiter;
  if (made == nullptr) return rrxError2(&work->Error, channelNoStorage);
  if (const auto result = xcsCreateThreadEvent(&made->Event, 0); result != rcOk) {
    delete made;
    return rrxError2(&work->Error, eventFailed, {.number = {result}, .text = {"xcsCreateThreadEvent"}});
  }
  // Put on the list only now that it has an event, so wakeWaiters cannot meet one without.
  made->Next = std::exchange(member->Waiters, made);
  *waiter = made;
  return 0;
}

// A reply that comes from now on finds nobody.
void giveBack(CONV* member, ReplyWaiter* waiter) {
  const MutexHold hold(member->WaiterListMutex);
  // There is still a reply when it came after the wait had failed.
  ccxFreeMem(&member->Memory, std::exchange(waiter->Reply, nullptr));
  // No request that is waited for has id 0, so a late reply cannot match this waiter.
  waiter->RequestId = 0;
  waiter->InUse = false;
}

std::int32_t awaitReply(Work* work, CONV* member, ReplyWaiter* waiter, std::uint32_t* length, char** reply) {
  constexpr std::int32_t slice = 20000;  // milliseconds
  for (int waits = 0;; ++waits) {
    {
      const MutexHold hold(member->WaiterListMutex);
      // Looked at before the reply, so on a broken member a reply that did come is not handed out.
      // giveBack frees it.
      if (const auto broken = ccxCheckBroken(member); broken != 0) return broken;
      *reply = std::exchange(waiter->Reply, nullptr);
      *length = waiter->ReplyLength;
      if (*reply != nullptr) return 0;
      // Reset under the mutex that also guards the reply. A reply stored later is posted after
      // this reset, so its wake-up cannot be lost.
      xcsResetThreadEvent(waiter->Event);
    }
    if (waits > 0)
      xtr_parms("ccxExchange waiting %p 0x%8.8X", static_cast<void*>(member),
                sharedWord(member->Options).load());
    // Waits without the mutex, which ccxWakeWaiter needs to store the reply.
    if (const auto result = waitForEvent(work, waiter->Event, slice); result != 0) return result;
  }
}

std::int32_t exchangeWithWaiter(Work* work, CONV* member, std::uint32_t length, char* segment,
                                std::uint32_t* replyLength, char** reply) {
  // Keeps the member, and with it the waiter, until giveBack is done.
  const MemberUse use(member);
  ReplyWaiter* waiter = nullptr;
  // The waiter must be on the list before the request goes out, as the answer may arrive before
  // cccSend returns.
  if (const auto result = ccxAddWaiter(work, member, &waiter); result != 0) return result;
  std::uint32_t transferState = 0;  // the session's own is that of the thread that holds its connection
  auto result = cccSend(work, member, length, segment, waiter->RequestId, &transferState);
  if (result == 0) {
    countSegment(work->pSess->StatusEntry->Sent, length);
    result = awaitReply(work, member, waiter, replyLength, reply);
  }
  giveBack(member, waiter);
  return result;
}

// With a socket of its own, the next segment is the answer.
std::int32_t exchangeInTurn(Work* work, CONV* conversation, std::uint32_t length, char* segment,
                            std::uint32_t* replyLength, char** reply) {
  RSES* session = work->pSess;
  const auto sent = cccSend(work, conversation, length, segment, 0, &session->TransferState);
  if (sent != 0) return sent;
  countSegment(session->StatusEntry->Sent, length);
  return cccReceive(work, conversation, replyLength, reply, &session->TransferState);
}

}  // namespace

std::int32_t ccxAddWaiter(Work* work, CONV* member, ReplyWaiter** waiter) {
  const MutexHold hold(member->WaiterListMutex);
  *waiter = member->Waiters;
  while (*waiter != nullptr && (*waiter)->InUse) *waiter = (*waiter)->Next;
  if (*waiter == nullptr)
    if (const auto result = newWaiter(work, member, waiter); result != 0) return result;

  // Starts at 3 and goes on with 5 and 7, so the ids stay odd. After 4294967295 the sum wraps to
  // 1, and the maximum begins again at 3.
  member->LastRequestId = std::max(member->LastRequestId + 2, firstRequestId);
  (*waiter)->InUse = true;
  (*waiter)->RequestId = member->LastRequestId;
  return 0;
}

// Takes over the reply's use whatever happens: it is held for the waiter or dropped.
std::int32_t ccxWakeWaiter(CONV* member, std::uint32_t requestId, const ReceivedSegment& reply) {
  ReplyWaiter* waiter = nullptr;
  {
    const MutexHold hold(member->WaiterListMutex);
    waiter = member->Waiters;
    while (waiter != nullptr && waiter->RequestId != requestId) waiter = waiter->Next;
    // Also true for a second reply to the same request. The result is 0, so the receive thread
    // goes on with the other members.
    if (waiter == nullptr || waiter->Reply != nullptr) {
      xcsFFSTSFn({"reply_waiters", __LINE__}, componentCommunications, sharingExchange, 1,
                 resultCode(0x20809901), {.number = {static_cast<std::int32_t>(requestId)}});
      dropSegment(reply);
      return 0;
    }
    // The waiter gets only the data pointer, so the buffer behind it has to be noted in the
    // member's memory first. giveBack frees a reply through that memory.
    if (const auto result = ccxHoldSegment(&member->Memory, reply.data, reply.buffer); result != rcOk) {
      dropSegment(reply);
      return result;
    }
    waiter->Reply = reply.data;
    waiter->ReplyLength = reply.length;
  }
  // Without the mutex, which the woken thread takes at once. Should the waiter be somebody else's by now,
  // then that thread looks again: waiters stay as long as their member.
  xcsPostThreadEvent(waiter->Event);
  return 0;
}

// A woken thread that finds neither a reply nor a broken member goes back to sleep, so the member
// has to be marked broken before this call.
void wakeWaiters(CONV* member) {
  const MutexHold hold(member->WaiterListMutex);
  for (ReplyWaiter* waiter = member->Waiters; waiter != nullptr; waiter = waiter->Next)
    if (waiter->InUse) xcsPostThreadEvent(waiter->Event);
}

// Takes no mutex and does not look at InUse, so no thread may wait on this member any more.
void freeWaiters(CONV* member) {
  for (auto* waiter = std::exchange(member->Waiters, nullptr); waiter != nullptr;) {
    xcsCloseThreadEvent(&waiter->Event);
    delete std::exchange(waiter, waiter->Next);
  }
}

std::int32_t ccxExchange(Work* work, CONV* conversation, std::uint32_t length, char* segment,
                         std::uint32_t* replyLength, char** reply) {
  FunctionTrace trace(componentCommunications, sharingExchange);
  const auto exchange = hasOption(conversation, convShared) ? exchangeWithWaiter : exchangeInTurn;
  return trace.result(exchange(work, conversation, length, segment, replyLength, reply));
}

}  // namespace kx
