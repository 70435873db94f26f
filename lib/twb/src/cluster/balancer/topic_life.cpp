/*
 * Brings a balanced topic into being, wakes those who wait on it as it ends, and gives its
 * messages and buffers back. Creation fills the record before enlisting it with the balancer,
 * whose thread can find it from then on. Removal and closing first set a flag and then wake the
 * waiters, who test the flags again. Destruction comes last, for a stream that no longer accepts
 * messages.
 */
#include "lib/twb/src/cluster/balancer/topic_life.h"

#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/cluster/balancer/history.h"
#include "lib/twb/src/cluster/balancer/message_memory.h"
#include "lib/twb/src/cluster/balancer/sending.h"

namespace kx::twb::tx {
namespace {

constexpr std::int32_t poolSharesForEachCache = 8;

vyrLBPartition defaultPartition(const vyrTxTopic& stream) {
  vyrLBPartition partition;
  vyrLBInitStructure(VYR_STRUCT_LB_PARTITION, &partition, VYR_API_VERSION, nullptr);
  copyText(partition.topic_name, stream.name);
  return partition;
}

void copyParameters(VyrLBTopic& topic, const vyrLBParams& given) {
  topic.given = given;
  topic.givenPartitions.assign(given.partitions, given.partitions + given.partitions_length);
  // The copied structure still points to the caller's array, so it is turned to the topic's own.
  // givenPartitions must not grow after this while it has entries, as that could move them. The
  // default partition goes only into an empty list, and given.partitions stays null then.
  topic.given.partitions = given.partitions_length > 0 ? topic.givenPartitions.data() : nullptr;
  if (topic.givenPartitions.empty()) topic.givenPartitions.push_back(defaultPartition(topic.stream));
  for (const vyrLBPartition& partition : topic.givenPartitions)
    topic.partitions.emplace_back(topic, partition, topic.partitions.size());
}

void prepareHistory(MessageHistory& history, const vyrLBParams& given) {
  if (given.history_qsize < 1) return;
  history.policy = static_cast<HistoryPolicy>(given.histclean_policy);
  // The ring starts at firstHistoryCapacity, so a smaller history_qsize is raised to that.
  history.largestCapacity = std::max(static_cast<std::size_t>(given.history_qsize), firstHistoryCapacity);
  history.messages = Ring<VyrLBMessage*>(firstHistoryCapacity);
  history.applicationAcks = Ring<std::uint64_t>(firstHistoryCapacity);
}

void enlist(VyrLoadBalancer& balancer, vyrTxTopic& stream, const std::shared_ptr<VyrLBTopic>& topic) {
  const std::lock_guard hold(balancer.listLock);
  balancer.newTopics.push_back(stream.shared_from_this());
  stream.balanced = topic;
  // The caches together get about an eighth of the pool: with a limit of 4096 and this as the
  // second topic, the share is 4096 / (8 * 2) = 256 buffers, capped by mostCachedBuffers. Each new
  // topic lowers it for those already there.
  const std::int32_t share = balancer.pool->settings.limit / (poolSharesForEachCache * ++balancer.topicCount);
  balancer.cacheSize = std::min(static_cast<std::size_t>(share), mostCachedBuffers);
}

void dropUnsent(VyrLBTopic& topic) {
  const std::lock_guard hold(topic.pending.lock);
  // Covers inHistory, which is read below. The messages that the history holds are left to
  // dropHistory, or they would be released twice.
  const std::lock_guard flags(topic.ackLock);
  topic.pending.queue.moveTo(topic.chain);
  while (VyrLBMessage* message = topic.chain.pop())
    if (!message->inHistory) vyrlb_release_msg(topic, *message, Release::inBatch);
  topic.dueEvents.clear();
}

}  // namespace

int vyrLBCreateTopic(VyrLoadBalancer& balancer, const vyrTxTopicParameters& parameters, vyrTxTopic& stream,
                     int* error) {
  if (balancer.stopping || parameters.transport != VYR_TRANSPORT_MBU_LB)
    return fail(error, VYR_ERR_BAD_PARAMETER);
  const auto topic = std::make_shared<VyrLBTopic>(balancer, stream);
  copyParameters(*topic, *parameters.lb_params);
  prepareHistory(topic->history, topic->given);
  enlist(balancer, stream, topic);
  // The stream now refers to the topic's copy, not to the structure that the caller passed in.
  stream.parameters.value.lb_params = &topic->given;
  fillCache(*topic);
  vyrLBWakeThread(balancer);
  return VYR_SUCCESS;
}

void vyrlb_topic_wakeup(VyrLBTopic& topic) {
  {
    // A submitter tests its conditions and begins to wait under this lock, so the wake-up cannot
    // fall between the two.
    const std::lock_guard hold(topic.pending.lock);
    topic.pending.room.notify_all();
  }
  topic.history.roomForApplicationAcks.notify_all();
  poll_wait_signal(topic.lastAckRisen);
}

// A submitter that came before the end may still be at work: it has the lock.
bool vyrLBHasPassedAllOn(VyrLBTopic& topic) {
  // False may only mean "not yet", so the caller has to ask again. highestSent alone is not
  // enough: with 50 issued and 50 sent, message 44 may be back in the chain, and partialMin is
  // then 44.
  const std::unique_lock submitters(topic.stream.packer.lock, std::try_to_lock);
  return submitters && !topic.stream.accepting && topic.highestSent == topic.issued.value() &&
         topic.partialMin == 0;
}

void vyrLBOnTopicRemoved(VyrLBTopic& topic) {
  // Set before the wake-up: a submitter that wakes and finds the queue still full would otherwise
  // wait again.
  topic.releasesSubmitter = true;
  vyrlb_topic_wakeup(topic);
  vyrLBWakeThread(topic.balancer);
}

void vyrLBCloseTopic(VyrLBTopic& topic) {
  topic.closing = true;
  vyrlb_topic_wakeup(topic);
  releaseBlockedThread(topic.balancer, topic.stream);
  vyrLBWakeThread(topic.balancer);
}

void vyrlb_destroy_topic(VyrLBTopic& topic) {
  // A submitter may still be on its way out. No other comes in: the stream has stopped accepting.
  const std::lock_guard hold(topic.stream.packer.lock);
  // Window entries can point to messages, so the destinations go before the messages. The put-back
  // batch goes last, because dropUnsent releases into it.
  removeAllDestinations(topic);
  dropUnsent(topic);
  dropHistory(topic);
  returnCache(topic);
  returnPutBackBatch(topic.balancer);
}

}  // namespace kx::twb::tx
