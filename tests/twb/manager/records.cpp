#include "tests/twb/manager/records.h"

#include <algorithm>

namespace manager {
namespace {

using harness::Malformed;

constexpr char SharedMemoryLayout[] =
    "is_unicast:1 size name:escaped fault_detection_policy:1 single_sender:1";
constexpr char HistogramLayout[] = "duration:8 average:8";
constexpr std::size_t LongestEscapedText = 1023;

template <typename Visit>
void forEachField(std::string_view layout, Visit visit) {
  while (!layout.empty()) {
    const std::string_view word = layout.substr(0, layout.find(' '));
    layout.remove_prefix(std::min(layout.size(), word.size() + 1));
    const std::size_t colon = word.find(':');
    visit(word.substr(0, colon), colon == word.npos ? "4" : word.substr(colon + 1));
  }
}

bool isEscaped(std::string_view text) {
  for (std::size_t place = 0; place < text.size(); ++place) {
    const char character = text[place];
    if (character < ' ' || character > '~' || std::string_view("<>\"'").find(character) != text.npos)
      return false;
    const auto standsHere = [&](const char* entity) { return text.substr(place).starts_with(entity); };
    const auto entities = {"&quot;", "&amp;", "&apos;", "&lt;", "&gt;", "&#x"};
    if (character == '&' && std::ranges::none_of(entities, standsHere)) return false;
  }
  return text.size() <= LongestEscapedText;
}

std::int64_t readNumber(Reader& in, std::string_view form) {
  if (form == "4") return static_cast<std::int32_t>(in.u32());
  if (form == "8") return static_cast<std::int64_t>(in.u64());
  if (form == "2") return in.u16();
  if (form == "1") return static_cast<std::int8_t>(in.u8());
  throw std::logic_error("there is no such form");
}

std::string_view readText(Reader& in, std::string_view form) {
  if (form == "short") return in.take(in.u16());
  const std::string_view text = in.take(in.u32());
  if (text.find('\0') != text.npos) throw Malformed("a text holds a NUL");
  if (form == "escaped" && !isEscaped(text)) throw Malformed("an inline text is not escaped");
  return text;
}

void walk(Reader& in, std::string_view layout, Record* record, const std::string& prefix);

// Gives how many there are.
std::int64_t walkInner(Reader& in, std::string_view form, Record* record, const std::string& name) {
  if (form == "destinations") {
    const std::int64_t count = in.u32();
    for (std::int64_t index = 0; index < count; ++index) {
      walk(in, TransmitterDestinationLayout, record, name + "." + std::to_string(index) + ".");
    }
    return count;
  }
  const bool isHistogram = form == "histogram";
  const int count = isHistogram ? in.u16() : in.u8();
  if (count > 1 || (isHistogram && count == 0 && in.u16() != 0))
    throw Malformed(name + " is neither there nor missing");
  if (count == 1) walk(in, isHistogram ? HistogramLayout : SharedMemoryLayout, record, name + ".");
  return count;
}

// Without a record nothing is kept.
void walk(Reader& in, std::string_view layout, Record* record, const std::string& prefix) {
  forEachField(layout, [&](std::string_view field, std::string_view form) {
    const auto name = [&] { return std::string(prefix).append(field); };
    if (form == "short" || form == "long" || form == "escaped") {
      const std::string_view text = readText(in, form);
      if (record != nullptr) record->texts[name()] = text;
    } else {
      const std::int64_t number =
          form.size() == 1 ? readNumber(in, form) : walkInner(in, form, record, name());
      if (record != nullptr) record->numbers[name()] = number;
    }
  });
}

}  // namespace

void Record::takeOver(const Record& other) {
  for (const auto& [name, number] : other.numbers) numbers[name] = number;
  for (const auto& [name, text] : other.texts) texts[name] = text;
}

void readFields(Reader& in, std::string_view layout, Record& record) {
  walk(in, layout, &record, "");
}

void checkFields(Reader& in, std::string_view layout) {
  walk(in, layout, nullptr, "");
}

Bytes writeFields(std::string_view layout, const Record& record) {
  Bytes bytes;
  forEachField(layout, [&](std::string_view field, std::string_view form) {
    const std::string name(field);
    if (form == "short") {
      bytes += shortText(record.texts.contains(name) ? record.texts.at(name) : "");
    } else {
      bytes += harness::bigEndian(record.numbers.contains(name) ? record[name] : 0, form[0] - '0');
    }
  });
  return bytes;
}

Bytes readShortText(Reader& in, std::size_t longest) {
  Bytes text = in.bytes(in.u16());
  if (text.size() > longest) throw Malformed("a text is longer than its field");
  if (text.find('\0') != text.npos) throw Malformed("a text holds a NUL");
  return text;
}

Bytes shortText(std::string_view text) {
  return harness::u16(text.size()).append(text);
}

const char* const TransmitterDestinationLayout =
    "dest_address:escaped dest_data_port dest_repair_port use_shared_memory enable_standby is_active "
    "probe_timeout_milli network_interface:escaped shm_info:shm backup_network_interface:long backup_in_use "
    "primary_if_id backup_if_id lb_partition_id";

const char* uploadLayout(int type) {
  switch (type) {
    case 200:
      return "instance_id Protocol IPVersion DataPort LogLevel LimitTransRate TransRateLimitKbps "
             "PacketSizeBytes McastSocketTTL MulticastLoop HeartbeatTimeoutMilli MaxMemoryAllowedKBytes "
             "MinimalHistoryKBytes RecvSocketBufferSizeKbyte SendSocketBufferSizeKbyte "
             "MaxPendingQueueKBytes MaxStreamsPerTransmitter ThreadPriority MaxFireOutThreads "
             "StreamsPerFireout PacketsPerRound PacketsPerRoundWhenCleaning RdataSendPercent "
             "CleaningMarkPercent MinTrimSize MaintenanceLoop InterHeartbeatAmbientMilli "
             "InterHeartbeatMinMilli InterHeartbeatMaxMilli SnapshotCycleMilli_tx PrintStreamInfo_tx "
             "RepairAlertRateHigh RepairAlertRateLow BatchingMode MinBatchingMicro MaxBatchingMicro "
             "BatchYield evntStrucQsize evntQsize FireoutPollMicro FixedRepairPort DefaultLogLevel "
             "LogFile:escaped MulticastInterface:escaped AdvanceConfigFile:escaped HostInformation:escaped "
             "OsInformation:escaped VyrVersion:escaped ThreadAffinity:8 instanceName:long SyncEventLevel "
             "DWTLevel DWTCluster:long direct_send_sockets IbSendSocketBufferSizeKbyte "
             "TcpSendSocketBufferSizeKbyte UdpRecvSocketBufferSizeKbyte IbRecvSocketBufferSizeKbyte "
             "TcpRecvSocketBufferSizeKbyte RepairSuppressionMicro MaxFireOutQueues LBThreadAffinity:8 "
             "LBThreadPriority LBThreadPollMicro LatencyMonSampleRate HistoryTrimmingIntervalMilli "
             "ThreadTerminationTimeoutMilli";
    case 202: return "txw_lead last_ack_sqn acks_received ack_alert_on lb_last_ack_msg:8";
    case 204:
      return "timestamp:8 global_id:8 msgs_sent:8 bytes_sent:8 instance_id nak_port data_port num_streams "
             "memory_alert packet_rate rate_kbps token_bucket_rate packets_sent repair_packets "
             "naks_received num_buffers buffers_in_use local_address:escaped acks_received "
             "instanceName:long DWTCluster:long DWTLevel twbcm_client_status maximal_packet_rate "
             "maximal_rate_kbps total_msgs_sent:8 total_bytes_sent:8 total_packets_sent:8 "
             "total_repair_packets:8";
    case 206:
      return "timestamp:8 stream_id:8 messages_sent:8 bytes_sent:8 repair_bytes:8 msg_sqn:8 transport "
             "feedback_mode reliability brisk_lane_mode txw_trail txw_lead last_ack_sqn spm_sqn spm_size "
             "late_join_mark naks_received repair_packets history_packets pending_packets packet_rate "
             "rate_kbps batch_time_micro heartbeat_timeout_milli dest_data_port dest_repair_port "
             "dest_addr:escaped stream_id_str:escaped topic_name:escaped num_mbu_destinations "
             "acks_received active_ackers total_repair_packets packets_sent:8 total_packets_sent:8 "
             "total_messages_sent:8 total_bytes_sent:8 lb_last_ack_msg:8";
    case 208:
      return "timestamp:8 global_id:8 msgs_received:8 bytes_received:8 instance_id num_topics num_streams "
             "num_rejected memory_alert packets_received packets_processed packets_dropped packets_lost "
             "packets_duplicate packet_rate rate_kbps nack_rate repair_req_rate nak_packets_sent "
             "repair_packets_received num_buffers buffers_in_use local_address:escaped ackFeedback "
             "twbcm_client_status repair_packets_requested packets_repaired out_of_order_packets "
             "maximal_packet_rate maximal_rate_kbps total_msgs_received:8 total_bytes_received:8 "
             "total_packets_received:8 total_packets_processed:8 total_packets_lost:8 "
             "total_repair_packets_requested:8 total_repair_packets_received:8 packets_in_app is_suspended";
    case 210:
      return "instance_id Protocol IPVersion DataPort LogLevel SocketBufferSizeKBytes MulticastLoop "
             "MaxMemoryAllowedKBytes NumExthreads ThreadPriority RecvPacketSize nackQsize rsrvQsize "
             "fragQsize packQsize SocketBufferSize HeartbeatTimeoutMilli BaseWaitMili LongWaitMili "
             "BaseWaitNano LongWaitNano SnapshotCycleMilli_rx PrintStreamInfo_rx MemoryCrisisCycle "
             "MemoryAlertPctLow MemoryAlertPctHigh NackAlertRateLow NackAlertRateHigh NackGenerCycle "
             "TaskTimerCycle NackTimeoutBOF NackTimeoutNCF NackTimeoutData NackTimeoutEvent NackRetriesNCF "
             "NackRetriesData MaxNacksPerCycle MaxSqnPerNack MaxRepairRequestRate MaxNackRetries "
             "NackRetryIntervalMilli NackTimeoutMilli MaxNackGap LatencyMonSampleRate RecvPacketNpoll "
             "evntStrucQsize evntQsize LogFile:escaped MulticastInterface:escaped "
             "AdvanceConfigFile:escaped HostInformation:escaped OsInformation:escaped VyrVersion:escaped "
             "ThreadAffinity:8 ThreadStackSize MbuFilterMcastAddr SyncEventLevel DWTLevel DWTCluster:long "
             "RejectedStreamTimeout IbSendSocketBufferSizeKbyte TcpSendSocketBufferSizeKbyte "
             "UdpRecvSocketBufferSizeKbyte IbRecvSocketBufferSizeKbyte TcpRecvSocketBufferSizeKbyte "
             "TcpReuseAddress TcpBindRetryTime RecvPacketPollMicro UseNoMA NumMAthreads "
             "ThreadTerminationTimeoutMilli";
    case 212:
      return "timestamp:8 stream_id:8 messages_delivered:8 bkl_msgs_filtered:8 messages_received:8 "
             "msgs_bytes_received:8 transport feedback_mode reliability brisk_lane_mode txw_trail txw_lead "
             "rxw_tail rxw_nak_tail rxw_ack_sent rxw_head packets_processed packets_delivered "
             "packets_dropped packets_lost packets_duplicate naks_created nak_packets_sent "
             "repair_packets_requested repair_packets_received ha_failovers_recorded ha_repair_requested "
             "src_nak_port src_addr:escaped dest_addr:escaped ackFeedback nackFeedback packets_repaired "
             "total_messages_received:8 total_messages_delivered:8 total_msgs_bytes_received:8 "
             "total_repair_packets_received:8 total_repair_packets_requested:8";
    case 214:
      return "timestamp:8 msg_sqn:8 instance_id reliability brisk_lane_mode bkl_labels_accepted "
             "ha_messages_lost num_streams ready_packets ackFeedback nackFeedback packets_lost "
             "messages_received:8 messages_delivered:8";
    case 216:
      return "reliability brisk_lane_mode enable_msg_properties notify_per_packet goback_time_milli "
             "max_pending_packets max_queueing_time_milli stream_join_backtrack app_level_ack ackFeedback "
             "nackFeedback filter_by_stream_mode mandatory_acker tmap_level tmap_unicast_only "
             "msg_sqn_policy durable mslj_pos_size position_update_interval_milli "
             "position_update_interval_packets logging_control";
    case 218:
      return "transport feedback_mode reliability brisk_lane_mode enable_msg_properties "
             "dest_address:escaped heartbeat_timeout_milli heartbeat_interval_milli dest_data_port "
             "dest_repair_port ack_timeout_milli ack_interval_milli ack_probe_milli max_ack_retries "
             "history_size_packets history_time_milli handshake_timeout_milli single_source_tier_topic "
             "network_interface:long app_controlled_batch mbu_ipver mbu_repair_policy "
             "mbu_destination_policy num_ackers num_mandatory_ackers shm_info:shm "
             "backup_network_interface:long fast_ack_notification tmap_level history_cleaning_policy "
             "tx_message_number destination_info:destinations use_direct_send logging_control "
             "unacked_data_kbytes";
    case 220:
      return "hist_packetQ:histogram hist_receive2process:histogram hist_appQ2process:histogram "
             "hist_sent2receive:histogram";
    case 222:
      return "hist_msgQ:histogram hist_packetQ:histogram hist_submit2sent:histogram "
             "hist_submit2pack:histogram";
    case 236:
    case 238:
      return "latency_histogram_unit monitor_level latency_histogram_size queue_histogram_size "
             "deliver_timestamp";
    case 240:
      return "first_msg_id:8 last_msg_id:8 last_delivered_msg_id:8 messages_delivered:8 pending_messages "
             "order_info_last_ack order_info_size order_info_max_size order_info_max_capacity";
    default: return nullptr;
  }
}

}  // namespace manager
