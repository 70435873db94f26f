#include "lib/twb/src/transmitter/statistics.h"

#include <algorithm>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/operation_checks.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr std::int32_t kindTransmitterTopic = 2;

// The 32-bit fields of the reports wrap.
std::int32_t word(std::uint64_t count) {
  return static_cast<std::int32_t>(count);
}
std::int32_t word(SequenceNumber number) {
  return word(number.value);
}

std::int32_t lastAcknowledged(const vyrTxTopic& topic) {
  return topic.acknowledged() ? word(topic.acks.next.load() - 1) : 0;
}

void fillCounts(const vyrTxTopic& topic, vyrTxTopicStatistics& report) {
  const auto [total, since] = topic.counters.counts();
  report.messages_sent = since.messages;
  report.bytes_sent = since.bytes;
  report.packets_sent = since.packets;
  report.repair_bytes = since.repairBytes;
  report.repair_packets = word(since.repairPackets);
  report.naks_received = word(since.naks);
  report.acks_received = word(since.acks);
  report.total_messages_sent = total.messages;
  report.total_bytes_sent = total.bytes;
  report.total_packets_sent = total.packets;
  report.total_repair_packets = word(total.repairPackets);
  report.packet_rate = topic.counters.packetRate;
  report.rate_kbps = topic.counters.rateKbps;
}

// What is accepted and has not left counts as a packet at least.
std::int32_t pendingPackets(const vyrTxTopic& topic) {
  const std::int32_t queued = topic.pending.size;
  return queued > 0 || allHasLeft(topic) ? queued : 1;
}

void fillWindow(vyrTxTopic& topic, vyrTxTopicStatistics& report) {
  report.msg_sqn = topic.packer.nextMessage;
  report.spm_sqn = word(topic.sender.spmSequence);
  report.spm_size = topic.sender.spmLength;
  report.late_join_mark = word(topic.firstSequence);
  report.pending_packets = pendingPackets(topic);
  report.batch_time_micro = static_cast<std::int32_t>(topic.packer.batchTime * 1e6);
  report.last_ack_sqn = lastAcknowledged(topic);
  const std::scoped_lock hold(topic.history.lock, topic.acks.lock);
  report.txw_trail = word(topic.history.trail);
  report.txw_lead = word(topic.history.lead);
  report.history_packets = topic.history.size;
  report.active_ackers = word(static_cast<std::uint64_t>(std::ranges::count_if(
      topic.acks.ackers.entries, [](const Acker& acker) { return acker.receiver != 0; })));
}

// The copy keeps the caller's room for a shared-memory description.
void copyDestination(const Destination& destination, vyrTxDestination& copy) {
  vyrShmInfo* const room = copy.shm_info;
  copy = destination.given.value;
  copy.is_active = destination.isActive();
  copy.shm_info = room;
  if (room != nullptr && destination.region != nullptr) *room = destination.given.shmInfo;
}

void fillDestinations(vyrTxTopic& topic, vyrTxTopicStatistics& report) {
  const std::lock_guard hold(topic.destinations.lock);
  const std::vector<DestinationPtr>& list = topic.destinations.list;
  report.dest_data_port = list.empty() ? 0 : list.front()->address.dataPort;
  report.dest_repair_port = list.empty() ? 0 : list.front()->address.repairPort;
  copyText(report.dest_addr, list.empty() ? std::string_view() : list.front()->addressText);
  report.num_destinations = topic.isMbu() ? word(list.size()) : 0;
  report.destinations_copied = report.destinations != nullptr
                                   ? std::clamp(report.destinations_capacity, 0, report.num_destinations)
                                   : 0;
  for (std::int32_t i = 0; i < report.destinations_copied; ++i)
    copyDestination(*list[static_cast<std::size_t>(i)], report.destinations[i]);
}

void fillInstanceCounts(VyrTxInstance& instance, vyrTxStatistics& report) {
  const InstanceCounters& counters = instance.counters;
  const auto [total, since] = instanceCounts(instance);
  report.msgs_sent = since.messages;
  report.bytes_sent = since.bytes;
  report.packets_sent = word(since.packets);
  report.repair_packets = word(since.repairPackets);
  report.naks_received = word(since.naks);
  report.acks_received = word(since.acks);
  report.total_msgs_sent = total.messages;
  report.total_bytes_sent = total.bytes;
  report.total_packets_sent = total.packets;
  report.total_repair_packets = total.repairPackets;
  report.packet_rate = counters.packetRate;
  report.rate_kbps = counters.rateKbps;
  report.maximal_packet_rate = counters.maximalPacketRate;
  report.maximal_rate_kbps = counters.maximalRateKbps;
  report.token_bucket_rate = counters.bucketRateKbps;
}

void fillInstance(VyrTxInstance& instance, vyrTxStatistics& report) {
  report.timestamp = vyr_tx_clock_ms(instance);
  std::ranges::copy(instance.identity, report.global_id);
  report.instance_id = instance.number;
  report.nak_port = instance.repairPort;
  report.data_port = instance.config.DataPort;
  report.num_streams = instance.topics.count;
  report.memory_alert = static_cast<std::int32_t>(instance.memory.alert.load());
  report.num_buffers = instance.memory.MaxPacketsAllowed;
  report.buffers_in_use = bpool_counts(*instance.memory.packets).inUse;
  copyText(report.local_address, instance.localAddressText());
  report.instanceName = instance.config.instanceName;
  report.DWTCluster = instance.clockCluster.c_str();
  report.DWTLevel = instance.settings.DWTLevel;
  twbCMClient* client = instance.coordination;
  report.twbcm_client_status = client != nullptr ? twbCMClientStatus(*client) : -1;
  fillInstanceCounts(instance, report);
}

void fillBasicConfiguration(const vyrTConfig& config, vyrTConfigStatistics& report) {
  report.Protocol = config.Protocol;
  report.IPVersion = config.IPVersion;
  report.DataPort = config.DataPort;
  report.LogLevel = config.LogLevel;
  report.LimitTransRate = config.LimitTransRate;
  report.TransRateLimitKbps = config.TransRateLimitKbps;
  report.PacketSizeBytes = config.PacketSizeBytes;
  report.McastSocketTTL = config.McastSocketTTL;
  report.MulticastLoop = config.MulticastLoop;
  report.HeartbeatTimeoutMilli = config.HeartbeatTimeoutMilli;
  report.MaxMemoryAllowedKBytes = config.MaxMemoryAllowedKBytes;
  report.MinimalHistoryKBytes = config.MinimalHistoryKBytes;
  report.direct_send_sockets = config.direct_send_sockets;
  report.instanceName = config.instanceName;
  copyText(report.MulticastInterface, textOf(config.MulticastInterface));
  copyText(report.AdvanceConfigFile, textOf(config.AdvanceConfigFile));
}

void fillAdvancedConfiguration(const AdvancedSettings& settings, vyrTConfigStatistics& report) {
  using R = vyrTConfigStatistics;
  using S = AdvancedSettings;
  static constexpr std::pair<std::int32_t R::*, Setting S::*> fields[] = {
      {&R::RecvSocketBufferSizeKbyte, &S::UdpRecvSocketBufferSizeKbyte},
      {&R::SendSocketBufferSizeKbyte, &S::UdpSendSocketBufferSizeKbyte},
      {&R::MaxPendingQueueKBytes, &S::MaxPendingQueueKBytes},
      {&R::MaxStreamsPerTransmitter, &S::MaxStreamsPerTransmitter},
      {&R::ThreadPriority, &S::ThreadPriority},
      {&R::MaxFireOutThreads, &S::MaxFireOutThreads},
      {&R::StreamsPerFireout, &S::StreamsPerFireout},
      {&R::PacketsPerRound, &S::PacketsPerRound},
      {&R::PacketsPerRoundWhenCleaning, &S::PacketsPerRoundWhenCleaning},
      {&R::RdataSendPercent, &S::RdataSendPercent},
      {&R::CleaningMarkPercent, &S::CleaningMarkPercent},
      {&R::MinTrimSize, &S::MinTrimSize},
      {&R::MaintenanceLoop, &S::MaintenanceLoop},
      {&R::InterHeartbeatAmbientMilli, &S::InterHeartbeatAmbientMilli},
      {&R::InterHeartbeatMinMilli, &S::InterHeartbeatMinMilli},
      {&R::InterHeartbeatMaxMilli, &S::InterHeartbeatMaxMilli},
      {&R::SnapshotCycleMilli_tx, &S::SnapshotCycleMilli},
      {&R::PrintStreamInfo_tx, &S::PrintStreamInfo_tx},
      {&R::RepairAlertRateHigh, &S::RepairAlertRateHigh},
      {&R::RepairAlertRateLow, &S::RepairAlertRateLow},
      {&R::BatchingMode, &S::AdaptivePacketRate},
      {&R::MinBatchingMicro, &S::MinBatchingMicro},
      {&R::MaxBatchingMicro, &S::MaxBatchingMicro},
      {&R::BatchYield, &S::AdaptiveFeedback},
      {&R::evntStrucQsize, &S::evntStrucQsize},
      {&R::evntQsize, &S::evntQsize},
      {&R::FireoutPollMicro, &S::FireoutPollMicro},
      {&R::FixedRepairPort, &S::FixedRepairPort},
      {&R::DefaultLogLevel, &S::DefaultLogLevel},
      {&R::SyncEventLevel, &S::SyncEventLevel},
      {&R::DWTLevel, &S::DWTLevel},
      {&R::IbSendSocketBufferSizeKbyte, &S::IbSendSocketBufferSizeKbyte},
      {&R::TcpSendSocketBufferSizeKbyte, &S::TcpSendSocketBufferSizeKbyte},
      {&R::UdpRecvSocketBufferSizeKbyte, &S::UdpRecvSocketBufferSizeKbyte},
      {&R::IbRecvSocketBufferSizeKbyte, &S::IbRecvSocketBufferSizeKbyte},
      {&R::TcpRecvSocketBufferSizeKbyte, &S::TcpRecvSocketBufferSizeKbyte},
      {&R::MaxFireOutQueues, &S::MaxFireOutQueues},
      {&R::LBThreadPollMicro, &S::LBThreadPollMicro},
      {&R::LBThreadPriority, &S::LBThreadPriority},
      {&R::LatencyMonSampleRate, &S::LatencyMonSampleRate},
      {&R::HistoryTrimmingIntervalMilli, &S::HistoryTrimmingIntervalMilli},
      {&R::ThreadTerminationTimeoutMilli, &S::ThreadTerminationTimeoutMilli},
  };
  for (const auto& [field, setting] : fields) report.*field = settings.*setting;
  report.ThreadAffinity = settings.ThreadAffinity;
  report.LBThreadAffinity = settings.LBThreadAffinity;
  copyText(report.LogFile, settings.LogFile);
}

// Under the lock of the instance's counters.
Totals addUp(VyrTxInstance& instance) {
  Totals totals = instance.counters.ofClosedTopics;
  forEachTopic(instance, [&](const vyrTxTopic& topic) {
    if (!topic.closed) totals = totals + topic.counters.totals();
  });
  return totals;
}

}  // namespace

Counts instanceCounts(VyrTxInstance& instance) {
  const std::lock_guard hold(instance.counters.lock);
  const Totals total = addUp(instance);
  return {total, total - instance.counters.baseline};
}

void fill_tx_topic_stats(vyrTxTopic& topic, vyrTxTopicStatistics& report) {
  report.timestamp = vyr_tx_clock_ms(topic.instance);
  std::ranges::copy(topic.streamId, report.stream_id);
  copyText(report.stream_id_str, topic.streamIdText);
  copyText(report.topic_name, topic.name);
  report.transport = topic.given().transport;
  report.feedback_mode = topic.feedback;
  report.reliability = topic.reliability;
  report.brisk_lane_mode = topic.given().brisk_lane_mode;
  report.heartbeat_timeout_milli = topic.given().heartbeat_timeout_milli;
  report.topic_params = &topic.given();
  report.lb_last_ack_msg = 0;
  fillCounts(topic, report);
  fillWindow(topic, report);
  fillDestinations(topic, report);
  if (topic.balanced != nullptr) vyrLBGetTopicStatistics(*topic.balanced, report);
}

void fillAckStatistics(const vyrTxTopic& topic, vyrTxTopicAckStatistics& report) {
  report.txw_lead = word(topic.history.lead);
  report.last_ack_sqn = lastAcknowledged(topic);
  report.acks_received = word(topic.counters.counts().sinceReset.acks);
  report.ack_alert_on = topic.acks.alert;
}

void reset_tx_topic_stats(vyrTxTopic& topic) {
  topic.counters.reset();
}

void resetInstanceStatistics(VyrTxInstance& instance) {
  InstanceCounters& counters = instance.counters;
  counters.maximalPacketRate = counters.maximalRateKbps = 0;
  forEachTopic(instance, [](vyrTxTopic& topic) {
    if (!topic.closed) reset_tx_topic_stats(topic);
  });
  const std::lock_guard hold(counters.lock);
  counters.baseline = addUp(instance);
}

int vyr_TxGetStatistics(const std::int32_t* number, vyrTxStatistics* report, bool withTopics, int* error) {
  const std::shared_ptr<VyrTxInstance> instance = instanceOfOperation(number, error);
  if (instance == nullptr || !isGiven(report, "report", "vyrTxGetStatistics", *instance, error))
    return VYR_FAILURE;
  fillInstance(*instance, *report);
  report->topics_copied = 0;
  if (withTopics && report->topics != nullptr)
    forEachTopic(*instance, [report](vyrTxTopic& topic) {
      if (!topic.closed && report->topics_copied < report->topics_capacity)
        fill_tx_topic_stats(topic, report->topics[report->topics_copied++]);
    });
  return succeed(error);
}

int vyr_TxGetTopicStatistics(const vyrTxTopicHandle* handle, vyrTxTopicStatistics* report, int* error) {
  const HeldTopic held = topicOfOperation(handle, error);
  if (held.topic == nullptr || !isGiven(report, "report", "vyrTxGetTopicStatistics", *held.instance, error))
    return VYR_FAILURE;
  fill_tx_topic_stats(*held.topic, *report);
  return succeed(error);
}

int vyr_TxGetLatencyInfo(const vyrTxTopicHandle* handle, vyrTxLatencyInfo* info, int* error) {
  const HeldTopic held = topicOfOperation(handle, error);
  if (held.topic == nullptr || !isGiven(info, "latency_info", "vyrTxGetLatencyInfo", *held.instance, error))
    return VYR_FAILURE;
  vyrTxTopic& topic = *held.topic;
  if (topic.balanced != nullptr) return vyrLBGetLatencyReport(*topic.balanced, *info, error);
  if (topic.latency.level == 0) {
    vyr_log(topic.logger(), says::latencyNotMonitored, topic.name, topic.streamIdText);
    return fail(error, VYR_ERR_BAD_PARAMETER);
  }
  reportLatency(topic, *info);
  return succeed(error);
}

int vyr_TxGetConfigurationStatistics(const std::int32_t* number, vyrTConfigStatistics* report, int* error) {
  const std::shared_ptr<VyrTxInstance> instance = instanceOfOperation(number, error);
  if (instance == nullptr || !isGiven(report, "config", "vyrTxGetConfigurationStatistics", *instance, error))
    return VYR_FAILURE;
  report->instance_id = instance->number;
  fillBasicConfiguration(instance->config, *report);
  fillAdvancedConfiguration(instance->settings, *report);
  copyText(report->HostInformation, instance->networkDescription);
  copyText(report->OsInformation, instance->osDescription);
  copyText(report->VyrVersion, buildIdentifier);
  report->DWTCluster = instance->clockCluster.c_str();
  report->StreamIdManagementPath = instance->streamIdPath.empty() ? nullptr : instance->streamIdPath.c_str();
  return succeed(error);
}

int get_tx_topic_info(TopicInfo& info, std::int32_t packedHandle) {
  const ApiHold api = vyr_tx_api_lock_timed(patienceOfQueries);
  if (!api) return VYR_BUSY;
  const HeldTopic held = holdTopic({.slot = (packedHandle & 0xFFFF) - 1, .instance = packedHandle >> 16});
  if (held.topic == nullptr || !held.topic->accepting) return VYR_FAILURE;
  vyrTxTopic& topic = *held.topic;
  copyText(info.name, topic.name);
  info.kind = kindTransmitterTopic;
  info.protocol = held.instance->config.Protocol;
  info.reliability = topic.reliability;
  info.briskLaneMode = topic.given().brisk_lane_mode;
  info.messageProperties = topic.given().enable_msg_properties != 0;
  info.transport = topic.given().transport;
  info.feedbackMode = topic.feedback;
  info.mbuIpVersion = topic.given().mbu_ipver;

  const std::lock_guard hold(topic.destinations.lock);
  const std::vector<DestinationPtr>& list = topic.destinations.list;
  info.destinations = info.destinations.first(std::min(info.destinations.size(), list.size()));
  for (std::size_t i = 0; i < info.destinations.size(); ++i) {
    info.destinations[i] = {"", list[i]->address.dataPort, list[i]->address.repairPort};
    copyText(info.destinations[i].address, list[i]->addressText);
  }
  return VYR_SUCCESS;
}

}  // namespace kx::twb::tx
