// The report that an instance writes into its log every SnapshotCycleMilli.
#include <algorithm>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/statistics.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr std::uint64_t giga = 1 << 30;

void printThreads(const VyrLogRecord& record, const VyrTxInstance& instance) {
  std::uint64_t fireOutLoops = 0;
  for (const FireOutThread& thread : instance.fireOut) fireOutLoops += thread.loops.value();
  vyr_log_text(
      record, "Instance: {0} \nThreads info: FireOut: {1} ({2}), Monitor: {3}, Repair: ({4} {5}), SPM: {6} ",
      instance.number, fireOutLoops, instance.fireOut.front().waits.value(), instance.timer.cycles.load(),
      instance.repair.loops.value() + instance.tcpRepair.loops.value(),
      instance.repair.served.value() + 8 * instance.tcpRepair.served.value(), instance.spmLoops.value());
  if (VyrLoadBalancer* balancer = instance.loadBalancer) vyrLBPrintCounters(*balancer, record);
  vyr_log_text(record, " \n");
}

void printPool(const VyrLogRecord& record, std::string_view text, VyrBufferPool& pool) {
  const PoolCounts counts = bpool_counts(pool);
  vyr_log_text(record, text, counts.limit == noBufferLimit ? 0 : counts.limit, counts.inUse, counts.idle);
}

void printInstance(const VyrLogRecord& record, VyrTxInstance& instance) {
  const PacketMemory& memory = instance.memory;
  vyr_log_text(record, "nStreams: {0}, max_stream_index: {1}, MemoryAlert: {2} \n",
               instance.topics.count.load(), topicSlotCount(instance), memory.alert.load());
  vyr_log_text(record, "MaxPacketsAllowed: {0}, MinHistoryPackets: {1}, HistorySizePackets: {2} \n",
               memory.MaxPacketsAllowed, memory.MinHistoryPackets, memory.reservedHistory.load());
  vyr_log_text(record, "MaxPendingPackets: {0}, MaxPendingStreamPackets: {1} \n", memory.MaxPendingPackets,
               memory.MaxPendingStreamPackets.load());
  vyr_log_text(record, "Packet Rate: {0}pkt/sec, Bucket Rate: {1}kbps \n",
               instance.counters.packetRate.load(), instance.counters.bucketRateKbps.load());
  printPool(record, "Datapool: max size: {0}, used: {1}, idle: {2} \n", *memory.packets);
  printPool(record, "Ctrlpool: max size: {0}, used: {1}, idle: {2} \n", *memory.control);

  const auto [totals, since] = instanceCounts(instance);
  vyr_log_text(record,
               "Messages sent: {0}, Bytes sent: {1}, Packets sent: {2}, Repair packets {3}, Acks {4} \n",
               totals.messages, totals.bytes, totals.packets, totals.repairPackets, since.acks);
}

void printModes(const VyrLogRecord& record, vyrTxTopic& topic) {
  vyr_log_text(record, "id: {0}, reliability: {1}", topic.slot, topic.reliability.load());
  if (topic.isMbu()) {
    const std::lock_guard hold(topic.destinations.lock);
    vyr_log_text(record, ", MBU:({0} {1})", topic.destinations.list.size(),
                 std::ranges::count_if(topic.destinations.list, &Destination::isActive));
  }
  if (topic.given().is_late_join != 0) vyr_log_text(record, ", Late-Join: {0}", topic.firstSequence);
  if (topic.parent != nullptr) vyr_log_text(record, ", LB");
  if (topic.destinations.congested()) vyr_log_text(record, ", tcp_blocked!");
  vyr_log_text(record, " \n");
}

void printWindow(const VyrLogRecord& record, vyrTxTopic& topic) {
  Acknowledgements& acks = topic.acks;
  vyr_log_text(record, "txw_trail: {0}, txw_lead: {1}, spm_sqn {2}, last_ack {3} \n",
               topic.history.trail.load(), topic.history.lead.load(), topic.sender.spmSequence.load(),
               topic.acknowledged() ? acks.next.load() : SequenceNumber{});
  if (topic.feedback != VYR_FEEDBACK_WAIT1_ACK) return;
  const std::lock_guard hold(acks.lock);
  vyr_log_text(record, "ack_interval: [{0} {1}], req_ack: {2}, ack_drop_prob: {3}, num_ackers: [{4} {5}] \n",
               topic.given().ack_interval_milli, topic.ackWindow, acks.requested.load(),
               acks.dropProbability.load(), acks.ackersOff ? 0 : acks.ackers.entries.size(),
               acks.mandatoryAckers.entries.size());
}

void printCounts(const VyrLogRecord& record, const vyrTxTopic& topic) {
  const TopicCounters& counters = topic.counters;
  const Totals totals = counters.totals();
  const std::int32_t pending = topic.pending.size;
  const double packets = static_cast<double>(totals.packets) + pending;
  vyr_log_text(record, "Naks: [Received: {0} Filtered: {1}], Rdata Sent: ({2} {3}GB+{4}) \n", totals.naks,
               counters.naksNotServed.value(), totals.repairPackets, totals.repairBytes / giga,
               totals.repairBytes % giga);
  vyr_log_text(record, "Messages sent: ({0}GMsgs+{1} {2}GB+{3}), mpp: {4} \n", totals.messages / giga,
               totals.messages % giga, totals.bytes / giga, totals.bytes % giga,
               packets > 0 ? static_cast<double>(totals.messages) / packets : 0.0);
  vyr_log_text(record, "Packet Rate: {0}   Adapt_rate: ({1} {2} {3} {4}) \n", counters.packetRate.load(),
               topic.packer.batchTime.load(), counters.batchesClosed.value(), counters.batchesNotDue.value(),
               counters.batchesLocked.value());
  const History& history = topic.history;
  vyr_log_text(record, "nNcf: {0}, nMsgs: {1}, nRdata: {2}, nOdata: {3}, nHistory: {4}, mem_alert: {5}\n",
               history.confirmationsQueued.load(), topic.packer.openMessages.load(),
               history.repairsQueued.load(), pending, history.size.load(), history.state.load());
}

void printTopic(const VyrLogRecord& record, vyrTxTopic& topic) {
  if (topic.closed) return;
  if (topic.balanced != nullptr) return vyrLBOnSnapshot(*topic.balanced, record);
  if (topic.limits.leftOutOfSnapshot) return;
  vyr_log_text(record, "\nStream information for stream {0}({1}) at time {2}: \n", topic.streamIdText,
               topic.name, format_timestamp());
  printModes(record, topic);
  printWindow(record, topic);
  printCounts(record, topic);
}

}  // namespace

void snapshot_report_T(VyrTxInstance& instance) {
  const VyrLogRecord record(instance.logger(), Level::information, says::snapshotRecord);
  if (!record || instance.state == InstanceState::notRunning) return;
  vyr_log_text(record, "VYR Transmitter Snapshot Report ({0}): \n", format_timestamp());
  printThreads(record, instance);
  printInstance(record, instance);
  if (twbCMClient* client = instance.coordination) twbCMClientPrint(*client, record);
  if (instance.settings.PrintStreamInfo_tx != 0)
    forEachTopic(instance, [&](vyrTxTopic& topic) { printTopic(record, topic); });
  vyr_log_text(record, "\nVYR Transmitter SnapShot Report End\n");
}

}  // namespace kx::twb::tx
