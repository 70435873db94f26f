// No stream lock is taken here: a callback that runs under one must not hold up a reader of statistics.
#include "lib/twb/src/receiver/statistics.h"

#include <cstring>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/receiver/ports.h"
#include "lib/twb/src/receiver/print_outs.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// A field of 32 bits takes the low ones.
std::uint32_t narrow(const Counter& counter) {
  return static_cast<std::uint32_t>(counter.sinceReset());
}
// Counts above 2147483647 come out negative, as the low 32 bits are kept and read as signed.
std::int32_t narrowSigned(const Counter& counter) {
  return static_cast<std::int32_t>(counter.sinceReset());
}
// Adds as unsigned, since signed overflow is undefined in C++. The sum wraps instead: 2147483647
// plus 1 becomes -2147483648.
void addTo(std::int32_t& sum, std::uint32_t count) {
  sum = static_cast<std::int32_t>(static_cast<std::uint32_t>(sum) + count);
}

// Packets given up for either cause count as lost. The stream, topic and instance reports all use
// this sum, so they agree on what a loss is.
std::uint32_t lostBy(const StreamCounters& counters) {
  return narrow(counters.unrecoverable.lost) + narrow(counters.expired.lost);
}
std::uint32_t repairedBy(const StreamCounters& counters) {
  // The counters can move between the two reads, as no stream lock is held. Reading the wasted
  // repairs first means that one received and wasted in between cannot push the difference below
  // zero, where it would wrap to a huge number. With 10 received and 3 wasted the result is 7.
  const std::uint32_t wasted = narrow(counters.repairsWasted);
  return narrow(counters.repairsReceived) - wasted;
}

std::int32_t feedbackOf(bool withheld) {
  return withheld ? VYR_RX_FEEDBACK_OFF : VYR_RX_FEEDBACK_ON;
}
// A configured -1 is reported as feedback that is on. Other values go through unchanged.
std::int32_t defaultFeedbackOf(std::int32_t configured) {
  return configured == -1 ? VYR_RX_FEEDBACK_ON : configured;
}

// ---- Streams ----

void fillCounts(const StreamCounters& counters, vyrRStreamStats& stats) {
  stats.messages_delivered = counters.messagesDelivered.sinceReset();
  stats.messages_received = counters.messagesReceived.sinceReset();
  // The smaller of the two counts is subtracted, so the result cannot wrap if more deliveries than
  // receipts are seen. 10 received and 7 delivered give 3; 10 received and 12 delivered give 0.
  stats.bkl_msgs_filtered =
      stats.messages_received - std::min(stats.messages_delivered, stats.messages_received);
  stats.msgs_bytes_received = counters.bytesReceived.sinceReset();
  stats.packets_delivered = narrow(counters.delivered);
  stats.packets_processed = narrow(counters.stored);
  stats.packets_dropped = narrow(counters.dropped);
  stats.packets_lost = lostBy(counters);
  stats.packets_duplicate = narrow(counters.duplicates);
  stats.naks_created = narrow(counters.naksCreated);
  stats.nak_packets_sent = narrow(counters.feedbackPackets);
  stats.repair_packets_requested = narrow(counters.repairsRequested);
  stats.repair_packets_received = narrow(counters.repairsReceived);
  stats.packets_repaired = static_cast<std::int32_t>(repairedBy(counters));
  stats.ha_failovers_recorded = narrowSigned(counters.failovers);
  stats.ha_repair_requested = narrowSigned(counters.trailMovedByFailover);
  // From here on the fields take total() rather than the count since the last reset, and none of
  // them goes through narrow().
  stats.total_messages_delivered = counters.messagesDelivered.total();
  stats.total_messages_received = counters.messagesReceived.total();
  stats.total_msgs_bytes_received = counters.bytesReceived.total();
  stats.total_repair_packets_received = counters.repairsReceived.total();
  stats.total_repair_packets_requested = counters.repairsRequested.total();
}

// The values are read one after another while the stream may go on working, so a record can mix
// slightly different moments. Do not rely on exact sums between its fields.
void fill_rx_stream_stats(const VyrRxInstance& instance, const vyrRxStream& stream, vyrRStreamStats& stats) {
  // Clears the whole record first, so nothing from an earlier use of the caller's array shows
  // through.
  stats = {};
  stats.timestamp = instance.clock;
  // Copies the bytes of the number as they lie in memory, so their order is that of the machine.
  // The length is that of the target field, which must not be longer than the id.
  std::memcpy(stats.stream_id, &stream.id, sizeof stats.stream_id);
  stats.transport = stream.unicast ? VYR_TRANSPORT_UDP_UNICAST : VYR_TRANSPORT_MULTICAST;
  stats.feedback_mode = stream.acknowledges() ? VYR_FEEDBACK_ACK : VYR_FEEDBACK_NAK;
  stats.reliability = stream.mode;
  stats.brisk_lane_mode = stream.layout.brisklaneMode;
  stats.txw_trail = stream.trail.get().value;
  stats.txw_lead = stream.lead.get().value;
  stats.rxw_tail = stream.window.first().value;
  // The last number that the window can hold, not the newest packet received. A tail of 100 and
  // room for 1024 packets give 1123.
  stats.rxw_head = stats.rxw_tail + instance.sizes.maxPackets - 1;
  // The repair window exists only on a reliable topic. Without one the field is 0, which by itself
  // cannot be told from a window that begins at number 0.
  stats.rxw_nak_tail = stream.repair.window ? stream.repair.window->first().value : 0;
  // This is the first number not covered: if everything up to 41 is covered, it reads 42.
  stats.rxw_ack_sent = stream.ack.position.get().value;
  stats.src_nak_port = stream.address.sourcePort;
  copyText(stats.src_addr, stream.sourceText);
  copyText(stats.dest_addr, stream.groupText);
  copyText(stats.stream_id_str, stream.idText);
  copyText(stats.topic_name, stream.topicName);
  // The ACK side is decided for each stream, the NAK side by its topic. A topic mode other than
  // off is shown here as on.
  stats.ackFeedback = feedbackOf(stream.ack.withheld);
  stats.nackFeedback = feedbackOf(stream.topic->nakMode == VYR_RX_FEEDBACK_OFF);
  fillCounts(stream.counters, stats);
}

// For the report of the instance and that of a topic.
template <typename Statistics>
void appendStream(const VyrRxInstance& instance, const vyrRxStream& stream, Statistics& report) {
  // A missing or full array is no error: the stream just gets no record. The index moves on only
  // when a record is written, so streams_written is also the number of valid entries.
  if (report.streams != nullptr && report.streams_written < report.streams_capacity)
    fill_rx_stream_stats(instance, stream, report.streams[report.streams_written++]);
}

void reset_rx_stream_stats(StreamCounters& c) {
  // Holds pointers, so that the loop resets the stream's own counters and not copies. A new
  // counter that should restart with the others has to be added here; the relaxed words kept for
  // the snapshot report are not in the list.
  for (Counter* counter : {&c.stored, &c.delivered, &c.dropped, &c.duplicates, &c.outOfOrder,
                           &c.repairsReceived, &c.repairsWasted, &c.messagesReceived, &c.messagesDelivered,
                           &c.bytesReceived, &c.naksCreated, &c.feedbackPackets, &c.repairsRequested,
                           &c.failovers, &c.trailMovedByFailover, &c.unrecoverable.lost, &c.expired.lost})
    counter->reset();
}

// ---- The instance ----

void addStream(const StreamCounters& counters, vyrRxStatistics& report) {
  // Adds one live stream to sums that must already have their starting values. Call it after
  // fillTraffic, which assigns the two totals at the end of this function and would otherwise wipe
  // out what was added.
  report.msgs_received += counters.messagesReceived.sinceReset();
  report.bytes_received += counters.bytesReceived.sinceReset();
  addTo(report.packets_processed, narrow(counters.stored));
  addTo(report.packets_dropped, narrow(counters.dropped));
  addTo(report.packets_lost, lostBy(counters));
  addTo(report.packets_duplicate, narrow(counters.duplicates));
  addTo(report.nak_packets_sent, narrow(counters.feedbackPackets));
  addTo(report.repair_packets_received, narrow(counters.repairsReceived));
  addTo(report.repair_packets_requested, narrow(counters.repairsRequested));
  addTo(report.packets_repaired, repairedBy(counters));
  addTo(report.out_of_order_packets, narrow(counters.outOfOrder));
  report.total_msgs_received += counters.messagesReceived.total();
  report.total_packets_processed += counters.stored.total();
}

void fillTraffic(const VyrRxInstance& instance, vyrRxStatistics& report) {
  const InstanceCounters& counters = instance.counters;
  report.packets_received = narrowSigned(counters.packets.count);
  report.packet_rate = counters.packets.rate;
  report.rate_kbps = counters.bytes.rate;
  report.nack_rate = counters.feedbackPackets.rate;
  report.repair_req_rate = counters.repairsRequested.rate;
  report.maximal_packet_rate = counters.packets.peak;
  report.maximal_rate_kbps = counters.bytes.peak;
  // Streams that are gone from the table live on in these two starting values. If removed streams
  // had 500 messages and two live ones have 20 and 30, the report ends at 550.
  report.total_msgs_received = instance.removed.messages;
  report.total_packets_processed = instance.removed.stored;
  report.total_bytes_received = counters.bytes.count.total();
  report.total_packets_received = counters.packets.count.total();
  report.total_packets_lost = counters.packetsLost;
  report.total_repair_packets_requested = counters.repairsRequested.count.total();
  // Taken from the socket totals by packet type, not summed over the streams, so addStream must
  // not add to it.
  report.total_repair_packets_received =
      socketTotals(instance).byType[static_cast<std::size_t>(PacketType::rdata)];
}

void fillState(VyrRxInstance& instance, vyrRxStatistics& report) {
  // Read once, so that both buffer figures below come from the same reading.
  const PoolCounts pool = bpool_counts(*instance.packetPool);
  report.timestamp = instance.clock;
  std::ranges::copy(instance.id, report.global_id);
  report.instance_id = instance.slot;
  // Only a pointer to the instance's own text, so the report must not be used after the instance
  // is gone or its name has changed.
  report.instance_name = instance.name.c_str();
  copyText(report.local_address, instance.hostAddress);
  report.num_topics = instance.topicCount;
  report.num_streams = instance.streams.count;
  report.num_rejected = rejectedCount(instance);
  report.memory_alert = static_cast<std::int32_t>(instance.alerts.memory.get());
  report.num_buffers = pool.inExistence;
  report.buffers_in_use = pool.inUse;
  // Records in use that wait in no topic queue are with the application: 40 in use and 25 queued
  // give 15. The two figures are read at different moments, so a negative result is raised to 0.
  report.packets_in_app = std::max(bpool_counts(*instance.recordPool).inUse - queuedPackets(instance), 0);
  report.ackFeedback = defaultFeedbackOf(instance.config.basic.ackFeedback);
  report.nackFeedback = defaultFeedbackOf(instance.config.basic.nackFeedback);
  // Without a coordination client the status is -1.
  report.twbcm_client_status = instance.coordination ? twbCMClientStatus(*instance.coordination) : -1;
  report.is_suspended = instance.suspended;
  report.num_pp_threads = instance.packetProcessorCount;
  report.num_ma_threads = instance.messageAnnouncerCount;
}

// ---- The configuration ----

using Report = vyrRConfigStatistics;

// Pairs each report field with the setting that fills it, and fillConfigurationStatistics copies
// them in one loop. The names on the two sides often differ, as with NackTimeoutMilli and
// MaxNackTime, so check both when adding a line. Text settings and the thread affinity do not fit
// the pair type and are copied separately.
constexpr std::pair<std::int32_t Report::*, Setting RxAdvanced::*> reportedSettings[] = {
    {&Report::NumExthreads, &RxAdvanced::NumExthreads},
    {&Report::ThreadPriority, &RxAdvanced::ThreadPriority},
    {&Report::RecvPacketSize, &RxAdvanced::RecvPacketSize},
    {&Report::nackQsize, &RxAdvanced::nackQsize},
    {&Report::rsrvQsize, &RxAdvanced::rsrvQsize},
    {&Report::fragQsize, &RxAdvanced::fragQsize},
    {&Report::packQsize, &RxAdvanced::packQsize},
    {&Report::SocketBufferSize, &RxAdvanced::UdpSendSocketBufferSizeKbyte},
    {&Report::HeartbeatTimeoutMilli, &RxAdvanced::HeartbeatTimeout},
    {&Report::BaseWaitMili, &RxAdvanced::BaseWaitMili},
    {&Report::LongWaitMili, &RxAdvanced::LongWaitMili},
    {&Report::BaseWaitNano, &RxAdvanced::BaseWaitNano},
    {&Report::LongWaitNano, &RxAdvanced::LongWaitNano},
    {&Report::SnapshotCycleMilli_rx, &RxAdvanced::SnapShotCycle},
    {&Report::PrintStreamInfo_rx, &RxAdvanced::PrintStreamInfo_rx},
    {&Report::MemoryCrisisCycle, &RxAdvanced::MemoryCrisisCycle},
    {&Report::MemoryAlertPctLow, &RxAdvanced::MemoryAlertPctLo},
    {&Report::MemoryAlertPctHigh, &RxAdvanced::MemoryAlertPctHi},
    {&Report::NackAlertRateLow, &RxAdvanced::NackAlertRateLo},
    {&Report::NackAlertRateHigh, &RxAdvanced::NackAlertRateHi},
    {&Report::NackGenerCycle, &RxAdvanced::NackGenerCycle},
    {&Report::TaskTimerCycle, &RxAdvanced::TaskTimerCycle},
    {&Report::NackTimeoutBOF, &RxAdvanced::NackTimeoutBOF},
    {&Report::NackTimeoutNCF, &RxAdvanced::NackTimeoutNCF},
    {&Report::NackTimeoutData, &RxAdvanced::NackTimeoutData},
    {&Report::NackTimeoutEvent, &RxAdvanced::NackTimeoutEvent},
    {&Report::NackRetriesNCF, &RxAdvanced::NackRetriesNCF},
    {&Report::NackRetriesData, &RxAdvanced::NackRetriesData},
    {&Report::MaxNacksPerCycle, &RxAdvanced::MaxNacksPerCycle},
    {&Report::MaxSqnPerNack, &RxAdvanced::MaxSqnPerNack},
    {&Report::MaxRepairRequestRate, &RxAdvanced::MaxRepairRequestRate},
    {&Report::MaxNackRetries, &RxAdvanced::MaxNackRetries},
    {&Report::NackRetryIntervalMilli, &RxAdvanced::NackRetryInterval},
    {&Report::NackTimeoutMilli, &RxAdvanced::MaxNackTime},
    {&Report::MaxNackGap, &RxAdvanced::MaxNackGap},
    {&Report::LatencyMonSampleRate, &RxAdvanced::MonSampleRate},
    {&Report::RecvPacketNpoll, &RxAdvanced::RecvPacketNpoll},
    {&Report::evntStrucQsize, &RxAdvanced::evntStrucQsize},
    {&Report::evntQsize, &RxAdvanced::evntQsize},
    {&Report::ThreadStackSize, &RxAdvanced::ThreadStackSize},
    {&Report::MbuFilterMcastAddr, &RxAdvanced::MbuFilterMcastAddr},
    {&Report::SyncEventLevel, &RxAdvanced::SyncEventLevel},
    {&Report::DWTLevel, &RxAdvanced::DWTLevel},
    {&Report::RejectedStreamTimeout, &RxAdvanced::RejectedStreamTimeout},
    {&Report::IbSendSocketBufferSizeKbyte, &RxAdvanced::IbSendSocketBufferSizeKbyte},
    {&Report::TcpSendSocketBufferSizeKbyte, &RxAdvanced::TcpSendSocketBufferSizeKbyte},
    {&Report::UdpRecvSocketBufferSizeKbyte, &RxAdvanced::UdpRecvSocketBufferSizeKbyte},
    {&Report::IbRecvSocketBufferSizeKbyte, &RxAdvanced::IbRecvSocketBufferSizeKbyte},
    {&Report::TcpRecvSocketBufferSizeKbyte, &RxAdvanced::TcpRecvSocketBufferSizeKbyte},
    {&Report::TcpReuseAddress, &RxAdvanced::TcpReuseAddress},
    {&Report::TcpBindRetryTime, &RxAdvanced::TcpBindRetryTime},
    {&Report::RecvPacketPollMicro, &RxAdvanced::RecvPacketPollMicro},
    {&Report::UseNoMA, &RxAdvanced::UseNoMA},
    {&Report::NumMAthreads, &RxAdvanced::NumMAthreads},
    {&Report::ThreadTerminationTimeoutMilli, &RxAdvanced::ThreadTerminationTimeoutMilli},
};

}  // namespace

void vyr_RxGetStatistics(VyrRxInstance& instance, vyrRxStatistics& report, bool withStreams) {
  // The record is built aside and copied over the caller's at the end, so that fields not set here
  // become zero. The array pointer and its capacity are carried over first, or that copy would
  // lose them.
  vyrRxStatistics filled{};
  filled.streams = report.streams;
  filled.streams_capacity = report.streams_capacity;
  // Held from here to the end, so no stream can enter or leave the table between the starting
  // totals and the loop. It also serves queuedPackets, which fillState calls.
  const RwHold table(instance.streams.lock, RwHold::shared);
  fillState(instance, filled);
  fillTraffic(instance, filled);
  for (const StreamRef& stream : instance.streams.inOrder) {
    // Each stream is summed, also when its own record is not wanted or finds no room.
    addStream(stream->counters, filled);
    if (withStreams) appendStream(instance, *stream, filled);
  }
  // The stream records are already in the caller's array by now; this copies only the main record
  // with the pointer to them.
  report = filled;
}

void vyr_RxGetTopicStatistics(VyrRxInstance& instance, const vyrRxTopic& topic,
                              vyrRxTopicStatistics& report) {
  // Unlike the instance report, this one is written in place. The array pointer and capacity are
  // the caller's and are not touched.
  report.timestamp = instance.clock;
  report.msg_sqn = topic.nextMessage;
  report.instance_id = instance.slot;
  report.reliability = topic.parameters.reliability_level;
  report.brisk_lane_mode = bkl_mode_from_flags(topic.brisklaneFlags);
  report.bkl_labels_accepted = topic.labels.count;
  report.ha_messages_lost = narrowSigned(topic.messageLoss.lost);
  report.ready_packets = topic.queue.length;
  report.trimmed_packets = narrowSigned(topic.queue.trimmed.lost);
  copyText(report.topic_name, topic.name);
  report.ackFeedback = topic.ackMode;
  report.nackFeedback = topic.nakMode;
  report.messages_delivered = topic.messagesDelivered.sinceReset();
  report.messages_received = topic.messagesReceived.sinceReset();
  // Points into the topic itself, so it is valid only as long as the topic is.
  report.topic_params = &topic.parameters;

  // The report was not cleared, and the loop below only adds to these three. Without this line a
  // second call with the same record would count on from the first.
  report.num_streams = report.packets_lost = report.streams_written = 0;
  const RwHold table(instance.streams.lock, RwHold::shared);
  for (const StreamRef& stream : instance.streams.inOrder) {
    // Compares addresses, so a different topic object of the same name does not match.
    if (stream->topic.get() != &topic) continue;
    // Counts streams beyond the capacity too. Five streams and room for two give num_streams 5 and
    // streams_written 2, which tells the caller that the array was too small.
    ++report.num_streams;
    addTo(report.packets_lost, lostBy(stream->counters));
    appendStream(instance, *stream, report);
  }
}

void fillConfigurationStatistics(const VyrRxInstance& instance, vyrRConfigStatistics& report) {
  const vyrRConfig& basic = instance.config.basic;
  const RxAdvanced& advanced = instance.advanced;
  // Also sets UdpPortsLength to 0, which the port loop needs as its starting index.
  report = {};
  report.instance_id = instance.slot;
  report.Protocol = basic.Protocol;
  report.IPVersion = basic.IPVersion;
  report.DataPort = basic.DataPort;
  // Ports whose id is 0 are passed over and leave no gap in the array. Once the array is full,
  // further ports are silently left out.
  for (const PortRef& port : instance.ports)
    if (port->entry.port.port_id != 0 && report.UdpPortsLength < std::ssize(report.UdpPorts))
      report.UdpPorts[report.UdpPortsLength++] = port->entry.view();
  report.LogLevel = instance.logLevel;
  report.SocketBufferSizeKBytes = basic.SocketBufferSizeKBytes;
  report.MulticastLoop = basic.MulticastLoop;
  report.MaxMemoryAllowedKBytes = basic.MaxMemoryAllowedKBytes;
  for (const auto& [field, setting] : reportedSettings) report.*field = advanced.*setting;
  report.ThreadAffinity = advanced.ThreadAffinity;
  // This name and the cluster text below are pointers into the instance, while the texts written
  // with copyText are the report's own.
  report.instanceName = instance.name.c_str();
  report.DWTCluster = advanced.DWTCluster.c_str();
  copyText(report.LogFile, advanced.LogFile);
  copyText(report.MulticastInterface, textOf(basic.MulticastInterface));
  copyText(report.AdvanceConfigFile, textOf(basic.AdvanceConfigFile));
  copyText(report.HostInformation, formatted("HostName= %s , HostAddress= %s", instance.hostName.c_str(),
                                             instance.hostAddress.c_str()));
  copyText(report.OsInformation, systemDescription());
  copyText(report.VyrVersion, buildIdentifier);
}

// Restarts the packet count and both peaks here and leaves the rest to the topics, which pass it
// on to their streams.
void reset_rx_instance_stats(VyrRxInstance& instance) {
  instance.counters.packets.count.reset();
  instance.counters.packets.peak = instance.counters.bytes.peak = 0;
  // The list of topics can have empty places, which hold nothing to reset.
  for (const TopicRef& topic : instance.topics)
    if (topic) reset_rx_topic_stats(instance, *topic);
}

void reset_rx_topic_stats(VyrRxInstance& instance, vyrRxTopic& topic) {
  for (Counter* counter : {&topic.messageLoss.lost, &topic.queue.trimmed.lost, &topic.messagesReceived,
                           &topic.messagesDelivered})
    counter->reset();
  // Shared is enough, since the list of streams is only read and the counters are changed through
  // its entries. A reset of the whole instance takes this hold anew for each topic.
  const RwHold table(instance.streams.lock, RwHold::shared);
  for (const StreamRef& stream : instance.streams.inOrder)
    if (stream->topic.get() == &topic) reset_rx_stream_stats(stream->counters);
}

// The topics' queue lengths are summed afresh on each call. The result is what fillState subtracts
// to find the packets that the application holds.
std::int32_t queuedPackets(const VyrRxInstance& instance) {
  std::int32_t count = 0;
  for (const TopicRef& topic : instance.topics)
    if (topic) count += topic->queue.length;
  return count;
}

}  // namespace kx::twb::rx
