// Numbers a message, and sends it at once or queues it for the thread.
#include "lib/twb/src/cluster/balancer/message_memory.h"
#include "lib/twb/src/cluster/balancer/messages.h"
#include "lib/twb/src/cluster/balancer/sending.h"
#include "lib/twb/src/cluster/balancer/windows.h"

namespace kx::twb::tx {
namespace {

using Hold = std::unique_lock<std::mutex>;

// Each gives 0 or an error code.

int waitForRoom(VyrLBTopic& topic, Hold& hold, bool mayWait) {
  PendingMessages& pending = topic.pending;
  while (pending.queue.size() >= static_cast<std::size_t>(topic.given.pending_qsize)) {
    // Clearing the flag as it is read lets one submitter out for each time it is set; the next one
    // waits as usual.
    if (topic.releasesSubmitter.exchange(false)) return VYR_ERR_WOULD_BLOCK;
    if (isEnding(topic)) return VYR_ERR_TOPIC_CLOSED;
    if (!mayWait) {
      vyr_log(topic.logger(), says::balancer::queueFull, topic.stream.streamIdText);
      return VYR_ERR_WOULD_BLOCK;
    }
    topic.stream.pending.submitterWaits = true;  // so that those who may not wait do not queue up behind it
    // Lets go of the pending lock while it waits, so the size and both flags are tested again
    // afterwards.
    pending.room.wait(hold);
    topic.stream.pending.submitterWaits = false;
  }
  return 0;
}

int sendOrQueue(VyrLBTopic& topic, VyrLBMessage& message, bool mayWait) {
  PendingMessages& pending = topic.pending;
  const auto threadHasNothing = [&] { return pending.queue.empty() && !pending.threadSends; };
  Hold hold(pending.lock);
  // With messages queued or the thread sending, a direct submit would overtake them.
  if (!topic.hasHistory() && threadHasNothing()) {
    ++topic.issued;
    sendDirectly(topic, message);
    hold.unlock();
    ++topic.sentDirectly;
    // The pending lock is released first, so it is not held together with the topic lock.
    const std::lock_guard counting(topic.lock);
    computeLastAck(topic);
    return 0;
  }

  if (const int error = waitForRoom(topic, hold, mayWait)) return error;
  // Asked after the wait, which may have changed the answer, and before the push, which makes the
  // queue non-empty. If the thread has work already, endTurn shows it the new message.
  const bool isNews = threadHasNothing();
  ++topic.issued;
  pending.queue.push(message);
  hold.unlock();
  if (isNews) vyrLBWakeThread(topic.balancer);
  return 0;
}

}  // namespace

int vyrLBSubmitMessage(VyrLBTopic& topic, VyrLBMessage& message, vyrTxMessage* given, bool mayWait,
                       int* error) {
  // issued rises only on acceptance, so a refusal leaves no gap: after 41, a refused 42 gives 42
  // to the next message. Submitters must come one at a time, or two would read the same number.
  const std::uint64_t number = message.number = topic.issued.value() + 1;
  message.sendNow = given != nullptr && given->fast_ack != 0;
  if (const int code = sendOrQueue(topic, message, mayWait)) {
    vyrlb_release_msg(topic, message, Release::directly);
    return fail(error, code);
  }
  if (given != nullptr) given->packet_sqn = 0;
  // Uses the local copy, because the message may already have been sent and released.
  if (given != nullptr && given->msg_sqn != nullptr) *given->msg_sqn = number;
  return VYR_SUCCESS;
}

}  // namespace kx::twb::tx
