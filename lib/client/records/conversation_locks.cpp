/*
 * Wraps the platform's mutex and event calls so that 0 means success and a failure is written to
 * the work area's error block. SenderTurn builds on the wrappers: its constructor takes the one or
 * two mutexes that a sender needs, and end(), which the destructor also calls, gives them back in
 * reverse order. Callers have to look at result() before they send, because a constructor that got
 * no mutex still leaves an object behind.
 */
#include "lib/client/records/conversation_locks.h"

#include <utility>

#include "lib/client/records/conversation_results.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr ResultCode eventWaitEnded = resultCode(0x20806009);  // a time-out, too

std::int32_t checked(Work* work, ResultCode result, ResultCode failure, std::string_view call) {
  return result == rcOk ? 0 : rrxError2(&work->Error, failure, {.number = {result}, .text = {call}});
}

}  // namespace

std::int32_t takeMutex(Work* work, MutexHandle mutex) {
  return checked(work, xcsRequestThreadMutexSem(mutex, waitWithoutLimit), mutexFailed,
                 "xcsRequestThreadMutexSem");
}

std::int32_t releaseMutex(Work* work, MutexHandle mutex) {
  return checked(work, xcsReleaseThreadMutexSem(mutex), mutexFailed, "xcsReleaseThreadMutexSem");
}

std::int32_t resetEvent(Work* work, EventHandle event) {
  return checked(work, xcsResetThreadEvent(event), eventFailed, "xcsResetThreadEvent");
}

std::int32_t waitForEvent(Work* work, EventHandle event, std::int32_t milliseconds) {
  const auto result = xcsWaitThreadEvent(event, milliseconds);
  // Sorted out before checked, which would report an ended wait as eventFailed.
  if (result == rcEventTimedOut || result == eventWaitEnded) return 0;
  return checked(work, result, eventFailed, "xcsWaitThreadEvent");
}

bool isReceiveThread(const CONV* primary) {
  // A thread without an entry counts as some other thread, so SenderTurn makes it take the
  // SendMutex.
  const auto* thread = xihQueryThreadEntry2();
  return thread != nullptr && thread->threadNumber == primary->ReceiveThread;
}

std::int32_t takeSendersMutex(Work* work, const CONV* sender, MutexHandle mutex) {
  constexpr std::string_view call = "xcsRequestThreadMutexSem";
  const auto seconds = longestSendWait(sender);
  const auto request = hasOption(sender, convPrimary) ? requestMutexUrgently : xcsRequestThreadMutexSem;
  // The limit is in milliseconds: 30 seconds become 30000, while 0 or less waits without limit.
  const auto result = request(mutex, seconds > 0 ? seconds * 1000 : waitWithoutLimit);
  if (result != rcEventTimedOut) return checked(work, result, mutexFailed, call);
  return rrxError2(&work->Error, receiveTimedOut,
                   {.number = {result}, .text = {fieldText(sender->ChannelName), sender->PeerName, call}});
}

SenderTurn::SenderTurn(Work* work, const CONV* sender, bool resetsKeys) : work_(work), result_(0) {
  const CONV* primary = sender->pPrimaryConv;
  // Without a reset only the SendMutex is taken. A reset takes both, SendMutex first, except on
  // the receive thread, which takes the KeyResetMutex alone.
  if (!resetsKeys || !isReceiveThread(primary)) {
    result_ = takeSendersMutex(work, sender, primary->SendMutex);
    if (result_ != 0) return;
    held_[0] = primary->SendMutex;
  }
  if (!resetsKeys) return;
  result_ = takeSendersMutex(work, sender, primary->KeyResetMutex);
  // If this second request fails, held_[0] stays held until end() or the destructor.
  if (result_ == 0) held_[1] = primary->KeyResetMutex;
}

std::int32_t SenderTurn::end() {
  std::int32_t result = 0;
  for (auto* mutex : {&held_[1], &held_[0]}) {
    if (*mutex == nullptr) continue;
    // Emptying the slot first keeps the destructor from releasing a mutex again after an explicit
    // end(). A failed release does not stop the loop, and the first failure is the one returned.
    const auto released = releaseMutex(work_, std::exchange(*mutex, nullptr));
    if (result == 0) result = released;
  }
  return result;
}

}  // namespace kx
