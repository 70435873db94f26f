/*
 * Writes a text report on a receiver instance into the log, as two records: the state first, then
 * the diagnostic events. snapshot_report_R runs the printers in a fixed order, from threads,
 * ports, throughput and pools down to the single streams, and they share one record and one set of
 * socket totals. Instance figures are read without a common lock, so they may differ slightly in
 * age, while a stream's lines are printed under that stream's lock. Everything goes through print,
 * which turns counters and relaxed words into plain values.
 */
#include "lib/twb/src/receiver/snapshot_report.h"

#include <cmath>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/date_time.h"
#include "lib/twb/src/receiver/ports.h"
#include "lib/twb/src/receiver/statistics.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

constexpr std::uint32_t stateRecord = 15002, diagnosticsRecord = 15003;

// More specialised than the catch-all below, so a relaxed word is loaded once here and the log
// gets a plain value.
template <typename Value>
LogArgument argumentOf(const Relaxed<Value>& word) {
  return word.get();
}
// Takes the total, not the count since the last reset, so a reset never makes a printed figure
// drop.
LogArgument argumentOf(const Counter& counter) {
  return counter.total();
}
template <typename Other>
LogArgument argumentOf(const Other& other) {
  return other;
}

// The values fill the numbered places of the text by position, so their order must follow the
// numbers in the braces.
template <typename... Values>
void print(const VyrLogRecord& record, std::string_view text, const Values&... values) {
  vyr_log_text(record, text, argumentOf(values)...);
}

// ---- The instance ----

void printThreads(const VyrLogRecord& record, VyrRxInstance& instance) {
  std::string time = vyr_ctime(static_cast<std::time_t>(vyr_wallclock()));
  // A line break inside the time would split the title line, so each becomes a space.
  std::ranges::replace(time, '\n', ' ');
  print(record, "VYR Receiver Snapshot Report ({0}): \n", time);
  print(record,
        "Instance: {0} Topics: {1}, Streams: {2}, Rejected: {3}, PPthreads: {4}, MAthreads: {5}, ma_idle: "
        "{6}, pr_wfp: {7} \n",
        instance.name, instance.topicCount, instance.streams.count, rejectedCount(instance),
        instance.packetProcessorCount, instance.messageAnnouncerCount, instance.delivery.idleAnnouncers,
        instance.ready.receiving);
  const VyrTaskTimer& timer = instance.timer;
  print(record,
        "TaskTimer: nLoops: {0} , nTasks: {1} , NominalSleep: {2} , ActualSleep: {3} , nUpdated: {4} \n",
        timer.cycles.load(), timer.activeTasks.load(), timer.cycleMilli, timer.effectiveCycleMilli.load(),
        timer.adjustments.load());
}

// The lock is released on return, before the sum is printed. The same goes for scheduledStreams,
// so printPorts never holds these two locks together, nor either of them while it logs.
std::size_t packetsInBacklogs(VyrRxInstance& instance) {
  const std::lock_guard hold(instance.ready.lock);
  std::size_t count = 0;
  for (const PortRef& port : instance.ports) count += port->backlog.size();
  return count;
}

std::size_t scheduledStreams(VyrRxInstance& instance) {
  const std::lock_guard hold(instance.delivery.lock);
  return instance.delivery.streams.size();
}

void printPorts(const VyrLogRecord& record, VyrRxInstance& instance, const SocketTotals& sockets) {
  print(record, "Socket: nCall: {0} , nGood: {1} , nSelect: {2} , inQ: {3} {4} \n", sockets.receiveCalls,
        sockets.packetsReceived, sockets.waits, packetsInBacklogs(instance), scheduledStreams(instance));
  // An interval above zero marks a port that polls. When no port does, the whole polling line is
  // left out, its heading included.
  const auto polls = [](const PortRef& port) { return port->socket.poll.interval > 0; };
  if (std::ranges::none_of(instance.ports, polls)) return;
  print(record, "Port dynamic polling: ");
  // Each polling port gives its id, its interval times a million, and its spin count. An interval
  // of 0.00005 appears as 50; rounding keeps a product of 49.9999 from showing as 49.
  for (const PortRef& port : instance.ports)
    if (polls(port))
      print(record, "[{0},{1},{2}], ", port->entry.port.port_id,
            std::lround(port->socket.poll.interval * 1e6), port->socket.poll.spinCount);
  print(record, ".\n");
}

void printThroughput(const VyrLogRecord& record, const VyrRxInstance& instance) {
  const InstanceCounters& counters = instance.counters;
  // The sums start from what instance.removed holds and then add every listed stream. With 500
  // stored there and two streams at 200 and 300, the report shows 1000.
  std::uint64_t stored = instance.removed.stored, delivered = instance.removed.delivered;
  for (const StreamRef& stream : instance.streams.inOrder) {
    stored += stream->counters.stored.total();
    delivered += stream->counters.delivered.total();
  }
  // Read once, so that the packet count and the average size on the same line rest on one value.
  // The average is a whole number, 3000 bytes in 2 packets giving 1500, and is 0 before the first
  // packet, which also avoids a division by zero. The last argument, for NoRetPath, is a constant
  // 0.
  const std::uint64_t packets = counters.packets.count.total();
  print(record,
        "Throuput: TotPacksIn: {0} {1} , TotPackOut: {2} , PackSize: {3} , ngLoops: {4} , NoRetPath: {5}\n",
        packets, stored, delivered, packets > 0 ? counters.bytes.count.total() / packets : 0,
        counters.nakPasses, 0);
  print(record, "Throuput: Rate: {0} pps {1} kbps , Nacks: {2} pps {3} kbps {4} rps \n",
        counters.packets.rate, counters.bytes.rate, counters.feedbackPackets.rate,
        counters.feedbackBytes.rate, counters.repairsRequested.rate);
}

// Shared by three pools whose texts differ but number their places alike. A pool without a limit
// shows 0 as its maximum. `more` fills place {5}, which only the text for the packet buffers has.
void printPool(const VyrLogRecord& record, std::string_view text, VyrBufferPool& pool, std::size_t more = 0) {
  const PoolCounts counts = bpool_counts(pool);
  print(record, text, counts.inExistence, counts.idle, counts.inUse, pool.settings.bufferSize,
        counts.limit == noBufferLimit ? 0 : counts.limit, more);
}

void printPacketCounts(const VyrLogRecord& record, const InstanceCounters& counters,
                       const SocketTotals& sockets) {
  const auto of = [&](PacketType type) { return sockets.byType[static_cast<std::size_t>(type)]; };
  // The acknowledgements are read once, since they are both printed and subtracted. The feedback
  // total covers them too: 50 feedback packets with 12 acknowledgements show as NACK 38, ACK 12.
  const std::uint64_t spm = of(PacketType::spm), odata = of(PacketType::odata), rdata = of(PacketType::rdata),
                      nak = of(PacketType::nak), ncf = of(PacketType::ncf), acksSent = counters.ackPackets;
  // Tot adds up just the five types named before it. The two figures that follow it are the lost
  // packets and the last slot of byType.
  print(record,
        "PackCount: SPM: {0} , ODATA: {1} , RDATA: {2} , NAK: {3} , NCF: {4} , Tot: {5} {6} {7} ; NACK: {8} "
        ", ACK: {9}\n",
        spm, odata, rdata, nak, ncf, spm + odata + rdata + nak + ncf, counters.packetsLost,
        sockets.byType.back(), counters.feedbackPackets.count.total() - acksSent, acksSent);
}

void printTopicQueues(const VyrLogRecord& record, const VyrRxInstance& instance) {
  const InstanceCounters& counters = instance.counters;
  // Nothing is printed, not even the record pool, until a queue has been full or empty at least
  // once.
  if (counters.queueWasFull == 0 && counters.queueWasEmpty == 0) return;
  print(record, "RecvPacks: AppPackQ: [Full: {0} , Empty: {1} , InQ: {2} \n", counters.queueWasFull,
        counters.queueWasEmpty, queuedPackets(instance));
  printPool(record,
            "PackStrucs : Allocated : {0} , Idle: {1} , InUse: {2} , BuffSize: {3} , MaxBuffs: {4} \n",
            *instance.recordPool);
}

// ---- A stream, under its lock ----

void printMessageCounts(const VyrLogRecord& record, const vyrRxStream& stream) {
  // This is 2 to the 30th, not a thousand million. A count of 3000000000 prints as 2G + 852516352,
  // and the count is the first number times 1073741824 plus the second.
  constexpr std::uint64_t giga = 1 << 30;
  const StreamCounters& counters = stream.counters;
  const std::uint64_t delivered = counters.messagesDelivered.total(),
                      received = counters.messagesReceived.total();
  // The min keeps the unsigned subtraction from wrapping to a huge number when more messages were
  // delivered than received; the filtered count is then 0.
  const std::uint64_t filtered = received - std::min(delivered, received),
                      bytes = counters.bytesReceived.total();
  const std::uint64_t packets = counters.delivered.total();
  const double perPacket = packets > 0 ? static_cast<double>(received) / static_cast<double>(packets) : 0;
  // Picks the direction that gives a figure of at least 1. 500 messages in 100 packets print as 5
  // msgs/pack, 25 messages in 100 packets as 4 packs/msg. A ratio of practically zero stays with
  // msgs/pack, because its inverse would divide by zero.
  const bool batched = perPacket >= 1 || perPacket < 1e-10;
  print(record,
        "Throuput: TotMsgsRecvd: {0}G + {1}, TotMsgsFiltered: {2}G + {3}, TotBytesRecvd: {4}GB + {5}, {6}: "
        "{7}, LastTime: {8}\n",
        delivered / giga, delivered % giga, filtered / giga, filtered % giga, bytes / giga, bytes % giga,
        batched ? "msgs/pack" : "packs/msg", formatted("%e", batched ? perPacket : 1 / perPacket),
        stream.repair.lastPass);
}

void printTraffic(const VyrLogRecord& record, const vyrRxStream& stream) {
  const StreamCounters& counters = stream.counters;
  // TotPacksLost shows two figures: the unrecoverable and the expired losses together, then the
  // expired ones alone.
  print(record,
        "Throuput: TotPacksIn/Out: {0}/{1} , TotMaVisits/Signals: {2}/{3} , TotPacksLost: {4} {5} , "
        "LastTime: {6} \n",
        counters.stored, counters.delivered, counters.passes, counters.timesScheduled,
        counters.unrecoverable.lost.total() + counters.expired.lost.total(), counters.expired.lost,
        stream.lastDelivery);
  printMessageCounts(record, stream);
  print(record,
        "Throuput: {0}: {1}, Rdata Req/Get: {2} {3}, Dups: {4}, ReTrans: {5}, TO ncf/data: {6} {7}, lastAck: "
        "{8}({9}) \n",
        stream.acknowledges() ? "ACKs" : "NAKs", counters.feedbackPackets, counters.repairsRequested,
        counters.repairsReceived, counters.duplicates, counters.retries, stream.repair.ncfTimeout.milli,
        stream.repair.dataTimeout.milli, stream.ack.position, stream.ack.fastTarget);
}

void printWindows(const VyrLogRecord& record, const vyrRxStream& stream) {
  const vyrRxTopic& topic = *stream.topic;
  const SequenceNumber first = stream.window.first(), last = stream.window.last();
  // The size is the distance from trail to lead, so 100 to 163 shows 63 although both ends count
  // as packets. Without an SPM so far, a default sequence number stands in its place.
  print(record, "tWindow: Trail: {0} , Lead: {1} , Size: {2}, SPM: {3} ({4})\n", stream.trail, stream.lead,
        stream.lead.get() - stream.trail.get(), stream.lastSpm.value_or(SequenceNumber{}),
        stream.counters.duplicateSpms);
  // This size, too, is a distance, one less than the number of slots: a window of 1024 shows 1023.
  // The repair window may not exist, and then nackTail is a default sequence number.
  print(record, "rWindow: Tail: {0} , Head: {1} , Size: {2}, nackTail: {3}, msnNext: {4} {5}\n", first, last,
        last - first, stream.repair.window ? stream.repair.window->first() : SequenceNumber{},
        topic.nextMessage, topic.goBack.oldest);
  if (!stream.isBackup()) return;
  const std::vector<AckPoint>& points = stream.ack.points;
  // Prints the oldest and newest entries by position, front and back. Both calls are undefined on
  // an empty vector, hence the zeros.
  print(record, "GLBs: Psn : {0}, Msn: {1}, Next: {2}, nGlbs: {3} {4} {5} \n",
        stream.ack.newestDelivered.packet, stream.ack.newestDelivered.nextMessage, topic.nextMessage,
        points.size(), points.empty() ? 0 : points.front().nextMessage,
        points.empty() ? 0 : points.back().nextMessage);
}

void printQueues(const VyrLogRecord& record, const vyrRxStream& stream) {
  const StreamCounters& counters = stream.counters;
  // What was stored but not yet delivered is still waiting: 120 stored and 100 delivered show as
  // Data: 20.
  print(record, "Queues: Data: {0}, NAKs: {1}, Frag: {2} \n",
        counters.stored.total() - counters.delivered.total(), stream.repair.elements,
        stream.unfinishedMessages);
  print(record,
        "Nacks: Created: {0}, OK data/trail: {1} {2}, Drop Glob/Ncf/Data/Space/Time: {3} {4} {5} {6} {7}\n",
        counters.naksCreated, counters.repaired, counters.passedByTrail, counters.endedByRetries,
        counters.endedByNcfRetries, counters.endedByDataRetries, counters.endedByGap, counters.endedByTime);
  const VyrFlowFilter& filter = stream.topic->flowFilter;
  if (filter.flowCount > 0)
    print(record, "BKLName=[Flows={0}, Accept={1}:{2}:{3}, Reject={4}:{5}:{6}]\n", filter.flowCount,
          filter.accepted.bucketCount, filter.accepted.bucketsInUse, filter.accepted.entries,
          filter.rejected.bucketCount, filter.rejected.bucketsInUse, filter.rejected.entries);
}

void printStream(const VyrLogRecord& record, vyrRxStream& stream) {
  // Held until the last line of the stream is out, so that its figures belong together. The three
  // printers called below take no lock themselves and rely on this one, which also means that
  // logging time is added to the time the stream stays locked.
  const StreamHold hold(stream.lock);
  print(record, "\nVYR Stream: SID: {0}, Rel {1}_{2}_{3}_{4},  Topic: {5}|{6} (maIN: {7}) \n", stream.idText,
        stream.mode, stream.isReliable(), stream.repair.responseMark, stream.receiverRecords,
        stream.topicName, stream.topic->slot, stream.topic->owner);
  printTraffic(record, stream);
  printWindows(record, stream);
  printQueues(record, stream);
}

void printDiagnostics(VyrRxInstance& instance) {
  // A record with its own number. When it is not wanted, the coordination client's part and the
  // closing line of the report are left out as well.
  const VyrLogRecord record(instance.logger, Level::information, diagnosticsRecord);
  if (!record) return;
  print(record, "Diagnostic Events for VYR Receiver instance ({0}):\n", instance.name);
  VyrDiagCounters& table = instance.diagnostics;
  // Guards the walk over names and values, which share one index; events that never occurred are
  // skipped. It is released by hand before the coordination client prints, so that foreign code
  // does not run under the table's lock.
  std::unique_lock hold(table.lock);
  for (std::size_t index = 0; index < table.names.size(); ++index)
    if (table.values[index] != 0) print(record, "[{0} : {1}]\n", table.values[index], table.names[index]);
  hold.unlock();
  print(record, "\n");
  if (instance.coordination) twbCMClientPrint(*instance.coordination, record);
  print(record, "\nVYR Receiver SnapShot Report End\n");
}

}  // namespace

void snapshot_report_R(VyrRxInstance& instance) {
  // If this record is not wanted the function returns at once, and the diagnostics are not written
  // either.
  const VyrLogRecord record(instance.logger, Level::information, stateRecord);
  if (!record) return;
  // Gathered once, so that the socket line and the packet counts by type further down agree.
  const SocketTotals sockets = socketTotals(instance);
  printThreads(record, instance);
  printPorts(record, instance, sockets);
  printThroughput(record, instance);
  printPool(
      record,
      "recvBuffs: Allocated : {0} , Idle: {1} , InUse: {2} , BuffSize: {3} , MaxBuffs: {4} , evntQ: {5} \n",
      *instance.packetPool, ea_queued_events(*instance.announcer));
  printPool(record,
            "nackElmnts: Allocated : {0} , Idle: {1} , InUse: {2} , BuffSize: {3} , MaxBuffs : {4} \n",
            *instance.nakElementPool);
  printPacketCounts(record, instance.counters, sockets);
  printTopicQueues(record, instance);
  // A stream appears only if the instance setting is on and its topic's logging_control is 0. The
  // setting is read again for each stream, so a change at run time can take effect in the middle
  // of a report.
  for (const StreamRef& stream : instance.streams.inOrder)
    if (instance.advanced.PrintStreamInfo_rx != 0 && stream->topic->parameters.logging_control == 0)
      printStream(record, *stream);
  printDiagnostics(instance);
}

}  // namespace kx::twb::rx
