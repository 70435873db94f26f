// The load balancer's lines in the transmitter's snapshot report.
#include "lib/twb/src/cluster/balancer/records.h"

namespace kx::twb::tx {
namespace {

// Splits large counts for print: 3000000000 messages appear as 2GMsgs+852516352, a G being
// 1073741824 here and not a round thousand million.
constexpr std::uint64_t giga = 1 << 30;

// Takes the pending lock itself, so the caller must not hold it.
std::size_t pendingCount(VyrLBTopic& topic) {
  const std::lock_guard hold(topic.pending.lock);
  return topic.pending.queue.size();
}

// The values are read one after another without a common lock. While messages flow they can
// disagree slightly, for instance a sent count that is older than the lastMsn beside it.
void printCounts(const VyrLogRecord& record, VyrLBTopic& topic) {
  const VyrLoadBalancer& balancer = topic.balancer;
  const std::uint64_t sent = topic.sent.value(), direct = topic.sentDirectly.value();
  vyr_log_text(record, "Messages sent: ({0}GMsgs+{1}), direct msgs: ({2}GMsgs+{3}), pqSize: {4}\n",
               sent / giga, sent % giga, direct / giga, direct % giga, pendingCount(topic));
  vyr_log_text(record,
               "nextMsn: {0}, lastMsn: {1}, lastAck: {2}, partialMin: {3}({4}), lbpSize: {5}({6}), lmpSize: "
               "{7}({8})\n",
               topic.issued.value() + 1, topic.highestSent.load(), topic.lastAck.load(),
               topic.partialMin.load(), topic.chainUnordered.load(), topic.cached.load(),
               balancer.cacheSize.load(), balancer.putBackCount.load(), balancer.putBackSize);
}

void printDestination(const VyrLogRecord& record, const VyrLBDestination& destination) {
  // Taken inside the topic lock that printPartitions holds, the same order as in computeLastAck.
  // The reverse order could deadlock with it.
  const std::lock_guard hold(destination.partition.topic.ackLock);
  const Ring<WindowEntry>& window = destination.window;
  const WindowEntry oldest = window.empty() ? WindowEntry{} : window[0];
  // Tail and head are running numbers reduced to positions in the ring: with a limit of 64, a
  // first number of 130 and a next number of 135 print as 2 and 7. An empty window prints a blank
  // entry as its oldest.
  vyr_log_text(
      record, "(id: {0}, status: {1}, lastPacket: {2}|{3}, rc: {4}, p2m: [tail: {5}|{6}|{7}, head: {8}])",
      destination.index, destination.state.load(), destination.lastPacket, destination.lastAcknowledged,
      destination.references, window.firstNumber().value % window.limit(), oldest.packet, oldest.number,
      window.nextNumber().value % window.limit());
}

void printPartition(const VyrLogRecord& record, const VyrLBPartitionState& partition) {
  const std::string_view name = textOf(partition.given.topic_name);
  const std::int32_t destinations = partition.destinationCount;
  // A partition that is not balanced has no windows to show, so its line ends after the
  // destination count.
  if (!partition.isBalanced())
    return vyr_log_text(record, "(id: {0}, name: {1}, nDests: {2})", partition.index, name, destinations);
  // The figures after nDests are, in order: the total, the active ones, whether newcomers are
  // waiting, the inactive ones and the closed ones.
  vyr_log_text(record, "(id: {0}, name: {1}, lastAck: {2}, nDests: {3}|{4}|{5}|{6}|{7}, dests: [",
               partition.index, name, partition.lastAck, destinations, partition.activeCount,
               !partition.newcomers.empty(), partition.inactiveCount, partition.closedCount);
  for (const BalancedDestinationPtr& destination : partition.slots)
    if (destination != nullptr) printDestination(record, *destination);
  vyr_log_text(record, "])");
}

void printPartitions(const VyrLogRecord& record, VyrLBTopic& topic) {
  // One hold for the whole list, so that slots and counts do not change between partitions. The
  // acknowledgement lock is taken anew for each destination, so windows may move on between two of
  // them.
  const std::lock_guard hold(topic.lock);
  vyr_log_text(record, "partitions: [");
  for (const VyrLBPartitionState& partition : topic.partitions) printPartition(record, partition);
  vyr_log_text(record, "]\n");
}

void printHistory(const VyrLogRecord& record, MessageHistory& history) {
  const std::lock_guard hold(history.lock);
  // In "size: 40(90), capacity: 128(1000)", 40 messages are held now and 90 was the peak; the ring
  // has 128 places now, and 1000 is the largest capacity set for it.
  vyr_log_text(record, "history: [size: {0}({1}), capacity: {2}({3}), tail: {4}]\n", history.messages.size(),
               history.messages.peak(), history.messages.limit(), history.largestCapacity, history.tail);
  vyr_log_text(record, "appAcks: [size: {0}({1}), capacity: {2}, last: {3}]\n",
               history.applicationAcks.size(), history.applicationAcks.peak(),
               history.applicationAcks.limit(), history.lastApplicationAck);
}

}  // namespace

void vyrLBPrintCounters(VyrLoadBalancer& balancer, const VyrLogRecord& record) {
  vyr_log_text(record, ", LoadBalancer: ({0} {1})", balancer.passes.value(), balancer.maintenances.value());
}

void vyrLBOnSnapshot(VyrLBTopic& topic, const VyrLogRecord& record) {
  const vyrTxTopic& stream = topic.stream;
  vyr_log_text(record, "\nStream information for stream {0}({1}) at time {2}: \n", stream.streamIdText,
               stream.name, format_timestamp());
  vyr_log_text(record, "id: {0}, reliability: {1}, MBU_LB:({2} {3})\n", stream.slot,
               stream.reliability.load(), topic.partitions.size(), Hex(topic.withDestinations.load()));
  // Has let go of the pending lock before printPartitions takes the topic lock, so the two are not
  // held together.
  printCounts(record, topic);
  printPartitions(record, topic);
  if (topic.hasHistory()) printHistory(record, topic.history);
}

}  // namespace kx::twb::tx
