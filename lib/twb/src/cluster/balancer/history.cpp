/*
 * Holds sent messages in a ring, in ascending order of their numbers, and puts those of a failed
 * destination back into the chain. New messages enter at the young end, and a full ring first
 * grows and, at its largest capacity, is cleaned instead. Cleaning runs in two phases, first over
 * the numbers the application has listed and then over the oldest messages; each marks removable
 * messages as holes and then compacts the ring. Where the history lock and the acknowledgement
 * lock are both needed, the history lock is taken first.
 */
#include "lib/twb/src/cluster/balancer/history.h"

#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/cluster/balancer/message_memory.h"
#include "lib/twb/src/cluster/balancer/messages.h"

namespace kx::twb::tx {
namespace {

using Messages = Ring<VyrLBMessage*>;

// Keeps the work small when one message enters a full history: at most 20 listed acknowledgements
// and the 20 oldest messages are looked at.
constexpr std::size_t cleanedWhenFull = 20;

bool isInChain(const VyrLBMessage& message) {
  return MessageQueue::isQueued(message);
}

// ---- Under the history lock and the acknowledgement lock ----

struct Phase {
  std::size_t reach = 0;  // no message from this position on is a hole
  // `marked` counts messages that the application has acknowledged but that have to stay for now.
  std::size_t removed = 0, marked = 0;
  std::size_t holes = 0;  // of the removed: those behind a message that stays
};

// A binary search, which relies on vyrlb_add2history letting only rising numbers in. It ends at
// the first number not below the one sought: for 8 among 5, 7, 9 that is 9, so nothing is found.
std::optional<std::size_t> vyrlb_history_find(const Messages& messages, std::uint64_t number) {
  std::size_t low = 0;
  for (std::size_t high = messages.size(); low < high;) {
    const std::size_t middle = (low + high) / 2;
    if (messages[middle]->number < number)
      low = middle + 1;
    else
      high = middle;
  }
  return low < messages.size() && messages[low]->number == number ? std::optional(low) : std::nullopt;
}

// A message in the chain may still have to go to a partition that has no bit.
void judge(VyrLBTopic& topic, std::size_t position, bool acknowledgedByApplication, Phase& phase) {
  VyrLBMessage& message = *topic.history.messages[position];
  // With automatic cleaning the bits of the partitions decide, and the application's word is only
  // noted, for markForResending to use. Without it the application's word is enough, even if bits
  // are left.
  const bool mayGo = topic.cleansAutomatically() ? message.unacknowledged == 0 && !isInChain(message)
                                                 : acknowledgedByApplication;
  if (mayGo) {
    // The exchange counts a message once, also when its number was listed twice.
    phase.removed += !std::exchange(message.hole, true);
    phase.reach = std::max(phase.reach, position + 1);
  } else if (acknowledgedByApplication) {
    phase.marked += !std::exchange(message.acknowledgedByApplication, true);
  }
}

// The sender releases a message that is in the chain.
void leaveHistory(VyrLBTopic& topic, VyrLBMessage& message) {
  message.inHistory = false;
  if (!isInChain(message)) vyrlb_release_msg(topic, message, Release::inBatch);
}

// The messages that stay move towards the young end, so that those beyond the phase's reach are not touched.
void vyrlb_history_compact(VyrLBTopic& topic, Phase& phase) {
  Messages& messages = topic.history.messages;
  phase.holes = phase.removed;
  // Holes at the old end are simply popped. Only this moves the tail, which historyMayHaveShrunk
  // compares with the last acknowledgement of the application.
  for (; phase.reach > 0 && messages.front()->hole; --phase.reach, --phase.holes) {
    topic.history.tail = messages.front()->number;
    leaveHistory(topic, *messages.pop());
  }
  // Say 2, 3, 4, 5 are left, 3 is a hole and the reach is 2. Going down, 3 leaves the history and
  // 2 is copied into its place, giving 2, 2, 4, 5. One pop then leaves 2, 4, 5.
  for (std::size_t from = phase.reach, to = phase.reach; from-- > 0;) {
    if (messages[from]->hole)
      leaveHistory(topic, *messages[from]);
    else
      messages[--to] = messages[from];
  }
  // These front places hold only stale copies or messages that have already left, so they are
  // popped without a release.
  for (std::size_t left = phase.holes; left > 0; --left) messages.pop();
}

Phase takeListedAcknowledgements(VyrLBTopic& topic, std::size_t limit) {
  MessageHistory& history = topic.history;
  Phase phase;
  for (std::size_t left = std::min({history.messages.size(), history.applicationAcks.size(), limit});
       left > 0; --left) {
    const std::uint64_t number = history.applicationAcks.pop();
    // Messages up to that number are left to cleanOldest, which treats them as acknowledged
    // without a search.
    if (number <= history.lastApplicationAck) continue;
    if (const auto position = vyrlb_history_find(history.messages, number))
      judge(topic, *position, true, phase);
  }
  // Must be done before cleanOldest looks, since that counts its positions from the front of a
  // ring without holes. Once the ring is empty, the numbers still listed have nothing to refer to
  // and are dropped.
  vyrlb_history_compact(topic, phase);
  while (history.messages.empty() && !history.applicationAcks.empty()) history.applicationAcks.pop();
  return phase;
}

Phase cleanOldest(VyrLBTopic& topic, std::size_t limit) {
  const MessageHistory& history = topic.history;
  Phase phase;
  for (std::size_t position = 0; position < std::min(history.messages.size(), limit); ++position)
    judge(topic, position, history.messages[position]->number <= history.lastApplicationAck, phase);
  vyrlb_history_compact(topic, phase);
  return phase;
}

// False for a message that need not go again.
bool markForResending(VyrLBDestination& failed, VyrLBMessage& message) {
  const VyrLBPartitionState& partition = failed.partition;
  Placement& placement = message.placements()[partition.index];
  // The message went to another destination of the partition, or to none yet, so this failure does
  // not concern it.
  if (placement != failed.index) return false;
  // What the application has acknowledged counts as done for this partition, so with automatic
  // cleaning the next line keeps it from going again.
  if (message.acknowledgedByApplication) message.unacknowledged &= ~partition.bit();
  if (partition.topic.cleansAutomatically() && (message.unacknowledged & partition.bit()) == 0) return false;
  placement = toBeResent;
  return true;
}

// ---- Under the history lock ----

void grow(VyrLBTopic& topic) {
  MessageHistory& history = topic.history;
  // A limit of 100 becomes 150, then 225, up to the largest capacity. If the new ring cannot take
  // every message, the old one stays, and the push in vyrlb_add2history reports that there is no
  // room.
  Messages larger(std::min(history.messages.limit() * 3 / 2, history.largestCapacity));
  for (std::size_t position = 0; position < history.messages.size(); ++position)
    if (!larger.push(history.messages[position])) return;
  vyr_log(topic.logger(), says::balancer::historyGrown, __LINE__, topic.stream.name,
          topic.stream.streamIdText, larger.size(), larger.limit(), history.largestCapacity);
  history.messages = std::move(larger);
}

std::size_t clean(VyrLBTopic& topic, std::size_t limit) {
  MessageHistory& history = topic.history;
  std::unique_lock hold(topic.ackLock);
  const Phase listed = takeListedAcknowledgements(topic, limit);
  const Phase oldest = cleanOldest(topic, limit);
  hold.unlock();

  // Even if no message was removed, listed acknowledgements may have been taken off, which makes
  // room for new ones.
  history.roomForApplicationAcks.notify_all();
  const std::size_t removed = listed.removed + oldest.removed;
  vyr_log(topic.logger(), says::balancer::historyCleaned, __LINE__, topic.stream.name, topic.lastAck.load(),
          history.lastApplicationAck, history.tail, history.messages.size(), history.messages.limit(),
          removed, listed.marked + oldest.marked, listed.holes, oldest.holes);
  return removed;
}

// ---- Under the topic lock ----

// A first message that has begun its round of the partitions finishes that first. One that has not entered
// the history goes behind the lost ones: they may be what fills the history, and leave it only when sent.
void putIntoChain(VyrLBTopic& topic, MessageQueue& lost, std::uint64_t lastEntered) {
  const std::lock_guard hold(topic.pending.lock);
  // The front is the lowest, because vyrlb_hist2pq collects the lost messages in the order of the
  // ring.
  const std::uint64_t lowest = lost.front()->number;
  MessageQueue others;
  topic.chain.moveTo(others);
  // With 8, 9, 10 in the chain, 8 as the last entered, and 3 and 5 lost, the chain becomes 8, 3,
  // 5, 9, 10.
  if (!others.empty() && others.front()->number <= lastEntered) others.moveTo(topic.chain, 1);
  lost.moveTo(topic.chain);
  others.moveTo(topic.chain);
  topic.pending.threadSends = true;
  topic.chainUnordered = true;
  if (topic.partialMin == 0 || lowest < topic.partialMin) topic.partialMin = lowest;
}

}  // namespace

bool vyrlb_add2history(VyrLBTopic& topic, VyrLBMessage& message) {
  MessageHistory& history = topic.history;
  const std::lock_guard hold(history.lock);
  // A message that is sent again still has its place in the ring; a second entry would break the
  // order of the numbers.
  if (message.number <= history.lastEntered) return true;
  if (history.messages.size() == history.largestCapacity)
    clean(topic, cleanedWhenFull);
  else if (history.messages.full())
    grow(topic);
  if (!history.messages.push(&message)) return false;
  history.lastEntered = message.number;
  const std::lock_guard flags(topic.ackLock);
  message.inHistory = true;
  return true;
}

bool historyMayHaveShrunk(VyrLBTopic& topic) {
  if (!topic.hasHistory()) return false;
  MessageHistory& history = topic.history;
  const std::lock_guard hold(history.lock);
  // Only a hint that cleaning is worth a try: with automatic cleaning a ring that is not empty is
  // enough, whatever its messages still wait for.
  return !history.applicationAcks.empty() ||
         (!history.messages.empty() &&
          (topic.cleansAutomatically() || history.lastApplicationAck > history.tail));
}

std::size_t vyrlb_clear_history(VyrLBTopic& topic, std::size_t limit) {
  const std::lock_guard hold(topic.history.lock);
  return clean(topic, limit);
}

void vyrlb_hist2pq(VyrLBDestination& destination) {
  VyrLBTopic& topic = destination.partition.topic;
  MessageQueue lost;
  std::size_t marked = 0;
  std::uint64_t lastEntered = 0;
  {
    const std::lock_guard hold(topic.history.lock);
    const std::lock_guard flags(topic.ackLock);
    // Copied while the history lock is held, because putIntoChain runs after its release.
    lastEntered = topic.history.lastEntered;
    for (std::size_t position = 0; position < topic.history.messages.size(); ++position) {
      VyrLBMessage& message = *topic.history.messages[position];
      if (!markForResending(destination, message)) continue;
      ++marked;
      // A message still in the chain needs only the new mark, since the sender will come to it
      // anyway. Pushing it too would queue it twice.
      if (!isInChain(message)) lost.push(message);
    }
  }
  if (!lost.empty()) putIntoChain(topic, lost, lastEntered);
  const ShownDestination shown(destination);
  vyr_log(topic.logger(), says::balancer::resubmitted, __LINE__, marked, shown.address, shown.port,
          shown.partitionId, shown.index, topic.stream.streamIdText);
  vyrLBWakeThread(topic.balancer);
}

void dropHistory(VyrLBTopic& topic) {
  Messages& messages = topic.history.messages;
  // No look at the chain is needed here, unlike in leaveHistory, because it is already empty.
  const std::lock_guard hold(topic.history.lock);
  while (!messages.empty()) vyrlb_release_msg(topic, *messages.pop(), Release::inBatch);
}

}  // namespace kx::twb::tx
