/*
 * Moves a topic's pending messages onto its chain, and from there to the inner topics of its
 * partitions. The thread does so in vyrlb_send_messages: it becomes the sender under the pending
 * lock, works the chain from the front, publishes the progress under the topic lock, gives the
 * role back, and then raises the events it noted on the way. A submitter can take the short way
 * through sendDirectly instead, and leaves on the chain what would have to wait.
 * pending.threadSends keeps the two apart: while it is set, the chain belongs to the thread.
 */
#include "lib/twb/src/cluster/balancer/sending.h"

#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/cluster/balancer/history.h"
#include "lib/twb/src/cluster/balancer/message_memory.h"
#include "lib/twb/src/cluster/balancer/messages.h"
#include "lib/twb/src/cluster/balancer/windows.h"
#include "lib/twb/src/transmitter/submit.h"

namespace kx::twb::tx {
namespace {

// The most that one refill of an empty chain takes. A backlog of 100 messages needs four turns, of
// 32, 32, 32 and 4, if nothing blocks.
constexpr std::size_t messagesTakenAtOnce = 32;
constexpr std::uint64_t warningIntervalMilli = 10000;

enum class Path { direct, thread };

// ---- One submit ----

struct InnerSubmit {
  VyrLBTopic& topic;
  const StreamPtr& stream;
  VyrLBMessage& message;
  bool sendNow;
  SequenceNumber packet{};  // out
};

// These three give 0 or an error code.

int submitOnce(InnerSubmit& submit, bool mayWait) {
  vyrTxMessage parameters{};
  parameters.header = {VYR_API_VERSION, VYR_STRUCT_MARKER};
  parameters.fast_ack = submit.sendNow;
  parameters.non_blocking = !mayWait;
  DueEvents events;
  // Remains the result if the pass ends before submitNotingEvents has returned.
  int error = VYR_ERR_MEMORY;
  runPass("vyrlb_send_messages", [&] {
    error =
        submitNotingEvents(*submit.stream, MessageData(contentOf(submit.message)), {}, &parameters, events);
    // Noted, not raised: on the direct path the submitter still holds the pending lock here. The
    // thread raises them once its turn has ended.
    if (!events.empty()) submit.topic.dueEvents.push_back({submit.stream, std::move(events)});
  });
  submit.packet = {parameters.packet_sqn};
  return error;
}

void noteBlockedOn(VyrLoadBalancer& balancer, const StreamPtr& stream) {
  const std::lock_guard hold(balancer.listLock);
  balancer.blockedOn = stream;
}

// The stream is noted before isEnding is asked, while vyrLBCloseTopic sets closing before it looks
// at blockedOn. In the other order a close could fall between the two steps, find nobody to wake,
// and leave the thread waiting.
int submitAndWait(InnerSubmit& submit) {
  noteBlockedOn(submit.topic.balancer, submit.stream);
  const int error = isEnding(submit.topic) ? VYR_ERR_INTERRUPTED : submitOnce(submit, true);
  noteBlockedOn(submit.topic.balancer, nullptr);
  return error;
}

// A message may be too large for a submit that does not wait. Only an acknowledgement or an event ends that
// wait, and they need the locks that the direct path holds.
int submitToInnerTopic(InnerSubmit& submit, Path path) {
  const int error = submitOnce(submit, false);
  if (error == 0 || error == VYR_ERR_WOULD_BLOCK) return error;
  // The direct path reports any other error as "would block", so the message stays on the chain
  // and the thread tries it again, with leave to wait.
  return path == Path::direct ? VYR_ERR_WOULD_BLOCK : submitAndWait(submit);
}

// ---- One message. SendResult::more means that the step is done ----

SendResult sendToOne(VyrLBPartitionState& partition, VyrLBMessage& message, Path path) {
  VyrLBTopic& topic = partition.topic;
  VyrLBDestination* destination = currentDestination(partition);
  // An acknowledgement that frees a window entry wakes the thread, so there is no need to try
  // again before that.
  if (destination == nullptr) return SendResult::idle;

  // A batch that stayed open would never be acknowledged, and the window would stay full.
  const bool closesBatch = destination->stream->limits.applicationBatches && isAlmostFull(*destination);
  InnerSubmit submit{topic, destination->stream, message, message.sendNow || closesBatch};
  const int error = submitToInnerTopic(submit, path);
  if (error == VYR_ERR_WOULD_BLOCK) return SendResult::congested;
  if (error != 0) {
    const ShownDestination shown(*destination);
    vyr_log(topic.logger(), says::balancer::notSent, shown.address, shown.port, shown.partitionId,
            shown.index, topic.stream.streamIdText, error);
    // The next attempt has to choose anew. The placement is untouched, so the message is still
    // owed to this partition.
    partition.current = -1;
    return SendResult::idle;
  }
  message.placements()[partition.index] = static_cast<Placement>(destination->index);
  enterWindow(*destination, message, submit.packet);
  return SendResult::more;
}

SendResult sendToAll(VyrLBPartitionState& partition, VyrLBMessage& message, Path path) {
  if (!partition.hasBroadcast) return SendResult::idle;
  VyrLBTopic& topic = partition.topic;
  InnerSubmit submit{topic, partition.broadcast, message, message.sendNow};
  const int error = submitToInnerTopic(submit, path);
  if (error == VYR_ERR_WOULD_BLOCK) return SendResult::congested;
  // Unlike in sendToOne, a failed broadcast is logged and then counts as passed: it is not
  // repeated and does not hold up the partitions behind it.
  if (error != 0)
    vyr_log(topic.logger(), says::balancer::notBroadcast, partition.broadcast->name,
            partition.given.partition_id, topic.stream.streamIdText, error);
  message.placements()[partition.index] = passed;
  return SendResult::more;
}

SendResult passOver(VyrLBPartitionState& partition, VyrLBMessage& message) {
  message.placements()[partition.index] = passed;
  const std::lock_guard hold(partition.topic.ackLock);
  // Nobody here will acknowledge the message, so the partition's bit must not keep it waiting.
  message.unacknowledged &= ~partition.bit();
  return SendResult::more;
}

SendResult waitForHistory(VyrLBTopic& topic) {
  MessageHistory& history = topic.history;
  // Limits the log to one line per interval: a warning at 50000 ms sets nextWarning to 60000, and
  // a history that is still full at 59999 stays silent.
  if (const std::uint64_t now = vyr_tx_clock_ms(topic.stream.instance); now >= history.nextWarning) {
    history.nextWarning = now + warningIntervalMilli;
    vyr_log(topic.logger(), says::balancer::historyFull, topic.stream.streamIdText, history.messages.size(),
            history.largestCapacity);
  }
  return SendResult::idle;
}

// Its placements say where it is still owed, so a message that had to wait goes on where it stopped.
SendResult sendMessage(VyrLBTopic& topic, VyrLBMessage& message, Path path) {
  // This runs at each attempt, also for a message that went into the history earlier and then
  // stopped at a full window, so vyrlb_add2history has to bear the repeated call.
  if (topic.hasHistory() && !vyrlb_add2history(topic, message)) return waitForHistory(topic);
  for (VyrLBPartitionState& partition : topic.partitions) {
    const Placement placement = message.placements()[partition.index];
    if (placement != notSent && placement != toBeResent) continue;
    const SendResult result = partition.destinationCount <= 0 ? passOver(partition, message)
                              : partition.isBalanced()        ? sendToOne(partition, message, path)
                                                              : sendToAll(partition, message, path);
    // The first partition that cannot take the message ends the step. With partitions 0, 1 and 2
    // and no room in 1, the next attempt skips 0, whose placement is set, and starts at 1. Later
    // messages wait too, which keeps the order.
    if (result != SendResult::more) return result;
  }
  return SendResult::more;
}

bool isInHistory(VyrLBTopic& topic, const VyrLBMessage& message) {
  if (!topic.hasHistory()) return false;
  const std::lock_guard hold(topic.ackLock);
  return message.inHistory;
}

// ---- The chain ----

SendResult sendChain(VyrLBTopic& topic, Path path) {
  while (VyrLBMessage* message = topic.chain.front()) {
    if (const SendResult result = sendMessage(topic, *message, path); result != SendResult::more)
      return result;
    ++topic.sent;
    // Resent messages have lower numbers and must not pull the mark back: after 20, sending 12
    // again leaves it at 20.
    if (message->number > topic.highestSent)
      topic.highestSent.store(message->number, std::memory_order_release);
    topic.chain.pop();
    // A message that the history holds must outlive the chain, as it may have to be sent again.
    if (!isInHistory(topic, *message))
      vyrlb_release_msg(topic, *message, path == Path::direct ? Release::directly : Release::inBatch);
  }
  return SendResult::more;
}

// False when there is nothing to do.
bool becomeSender(VyrLBTopic& topic) {
  PendingMessages& pending = topic.pending;
  const std::lock_guard hold(pending.lock);
  // The chain is refilled only when it is empty, so what an earlier turn left goes first.
  // threadSends can be set with nothing to move: sendDirectly sets it for due events alone, and
  // the turn is then needed to raise them.
  if (topic.chain.empty() && pending.queue.moveTo(topic.chain, messagesTakenAtOnce) > 0) {
    pending.threadSends = true;
    pending.room.notify_one();
  }
  return pending.threadSends;
}

std::uint64_t lowestInChain(VyrLBTopic& topic) {
  const VyrLBMessage* message = topic.chain.front();
  std::uint64_t lowest = message != nullptr ? message->number : 0;
  // In an ordered chain the front is the lowest. Otherwise the walk finds it, and marks the chain
  // again if it is still out of order: 7, 5, 9 gives 5 and keeps the mark, since 5 follows 7. An
  // empty chain gives 0, which computeTopicAck takes as "nothing in the chain".
  if (!topic.chainUnordered.exchange(false)) return lowest;
  for (std::uint64_t previous = 0; message != nullptr; message = MessageQueue::next(*message)) {
    if (std::exchange(previous, message->number) > message->number) topic.chainUnordered = true;
    lowest = std::min(lowest, message->number);
  }
  return lowest;
}

// In one hold of the topic lock: a partition's lastAck does not cover the messages that went from the chain
// into its windows until it has been computed again.
void publishProgress(VyrLBTopic& topic) {
  const std::lock_guard hold(topic.lock);
  // Must come before computeLastAck, which reads it to keep lastAck below what is still in the
  // chain.
  topic.partialMin = lowestInChain(topic);
  computeLastAck(topic);
}

// True when messages are pending.
bool endTurn(VyrLBTopic& topic) {
  const std::lock_guard hold(topic.pending.lock);
  // While the chain holds a rest the role stays with the thread, and new messages are queued
  // instead of being sent past it.
  topic.pending.threadSends = !topic.chain.empty();
  return !topic.pending.queue.empty();
}

}  // namespace

SendResult vyrlb_send_messages(VyrLBTopic& topic) {
  if (!becomeSender(topic)) return SendResult::idle;
  const std::uint64_t sentBefore = topic.sent.value();
  const SendResult result = sendChain(topic, Path::thread);
  const bool progressed = topic.sent.value() > sentBefore;
  publishProgress(topic);
  // Taken before endTurn: once threadSends is false, a submitter may add to dueEvents on the
  // direct path.
  const std::vector<InnerEvents> due = std::exchange(topic.dueEvents, {});
  const bool pending = endTurn(topic);
  for (const auto& [stream, events] : due) raiseEvents(*stream, events);

  if (result == SendResult::more) return pending ? SendResult::more : SendResult::idle;
  // A full inner topic that took something is tried again at once; one that took nothing is
  // reported as congested.
  return result == SendResult::congested && progressed ? SendResult::more : result;
}

void sendDirectly(VyrLBTopic& topic, VyrLBMessage& message) {
  topic.chain.push(message);
  // The chain was empty before the push, so this message is the lowest in it. On success
  // partialMin remains 0, as the last turn published it.
  if (sendChain(topic, Path::direct) != SendResult::more) topic.partialMin = message.number;
  topic.pending.threadSends = !topic.chain.empty() || !topic.dueEvents.empty();
  if (topic.pending.threadSends) vyrLBWakeThread(topic.balancer);
}

void releaseBlockedThread(VyrLoadBalancer& balancer, const vyrTxTopic& outer) {
  const std::lock_guard hold(balancer.listLock);
  // The thread may be waiting for another stream's topic, and that wait must go on. The lock keeps
  // blockedOn from changing between the test and the wake-up.
  if (balancer.blockedOn != nullptr && balancer.blockedOn->parent.get() == &outer)
    wakeup_tx_topic(*balancer.blockedOn);
}

}  // namespace kx::twb::tx
