/*
 * Lists which members of each statistics record go into a monitoring upload, as constant data with
 * no code to run. Each array is built through F, which is defined afresh for the record type in
 * hand, and the block at the end turns the arrays into the tables that the header declares. The
 * upload functions choose a table, and Report::send hands it to twbcm_encode_record together with
 * a pointer that has lost its type. The compiler therefore can't tell when a table and a record
 * don't belong together: the upload function must pair them correctly.
 */
#include "lib/twb/src/coordination/upload_tables.h"

#include "lib/twb/include/vyr_tier.h"

namespace kx::twb::cm {
namespace {

// clang-format off
#define F(member) TWBCM_FIELD(vyrTConfigStatistics, member)
// The order of the entries is the order on the wire, so moving, inserting or removing one shifts
// what follows it in the message. The two entries with from(2603) stand at the end, where the
// places of the others don't depend on them. The other tables that have such entries keep them
// last too.
constexpr twbCMFieldDescriptor transmitterConfigFields[] = {
    F(instance_id), F(Protocol), F(IPVersion), F(DataPort), F(LogLevel), F(LimitTransRate),
    F(TransRateLimitKbps), F(PacketSizeBytes), F(McastSocketTTL), F(MulticastLoop), F(HeartbeatTimeoutMilli),
    F(MaxMemoryAllowedKBytes), F(MinimalHistoryKBytes), F(RecvSocketBufferSizeKbyte),
    F(SendSocketBufferSizeKbyte), F(MaxPendingQueueKBytes), F(MaxStreamsPerTransmitter), F(ThreadPriority),
    F(MaxFireOutThreads), F(StreamsPerFireout), F(PacketsPerRound), F(PacketsPerRoundWhenCleaning),
    F(RdataSendPercent), F(CleaningMarkPercent), F(MinTrimSize), F(MaintenanceLoop),
    F(InterHeartbeatAmbientMilli), F(InterHeartbeatMinMilli), F(InterHeartbeatMaxMilli),
    F(SnapshotCycleMilli_tx), F(PrintStreamInfo_tx), F(RepairAlertRateHigh), F(RepairAlertRateLow),
    F(BatchingMode), F(MinBatchingMicro), F(MaxBatchingMicro), F(BatchYield), F(evntStrucQsize), F(evntQsize),
    F(FireoutPollMicro), F(FixedRepairPort), F(DefaultLogLevel), F(LogFile), F(MulticastInterface),
    F(AdvanceConfigFile), F(HostInformation), F(OsInformation), F(VyrVersion), F(ThreadAffinity),
    F(instanceName), F(SyncEventLevel), F(DWTLevel), F(DWTCluster), F(direct_send_sockets),
    F(IbSendSocketBufferSizeKbyte), F(TcpSendSocketBufferSizeKbyte), F(UdpRecvSocketBufferSizeKbyte),
    F(IbRecvSocketBufferSizeKbyte), F(TcpRecvSocketBufferSizeKbyte), F(RepairSuppressionMicro),
    F(MaxFireOutQueues), F(LBThreadAffinity), F(LBThreadPriority), F(LBThreadPollMicro),
    F(LatencyMonSampleRate), F(HistoryTrimmingIntervalMilli).from(2603),
    F(ThreadTerminationTimeoutMilli).from(2603),
};
#undef F

// F is bound to one record type at a time. The #undef behind each table is needed because a macro
// can't be redefined with a different body while it is still in force, and a leftover F would name
// members of the previous record.
#define F(member) TWBCM_FIELD(vyrTxStatistics, member)
// Goes with the record of the whole instance, which is read by instance handle and not by topic.
// The plain counters and their total_ counterparts are separate entries: msgs_sent is the third,
// while total_msgs_sent stands near the end.
constexpr twbCMFieldDescriptor transmitterFields[] = {
    F(timestamp), F(global_id), F(msgs_sent), F(bytes_sent), F(instance_id), F(nak_port), F(data_port),
    F(num_streams), F(memory_alert), F(packet_rate), F(rate_kbps), F(token_bucket_rate), F(packets_sent),
    F(repair_packets), F(naks_received), F(num_buffers), F(buffers_in_use), F(local_address),
    F(acks_received), F(instanceName), F(DWTCluster), F(DWTLevel), F(twbcm_client_status),
    F(maximal_packet_rate), F(maximal_rate_kbps), F(total_msgs_sent), F(total_bytes_sent),
    F(total_packets_sent), F(total_repair_packets),
};
#undef F

// This record has no read of its own: twbCMCMonTxTopicConfigUpdate reads a vyrTxTopicStatistics
// and passes on its topic_params. The table must therefore describe the parameters and not the
// statistics around them.
#define F(member) TWBCM_FIELD(vyrTxTopicParameters, member)
// tx_message_number, which is 0 or 1, also counts the destinations behind it.
constexpr twbCMFieldDescriptor transmitterTopicConfigFields[] = {
    F(transport), F(feedback_mode), F(reliability), F(brisk_lane_mode), F(enable_msg_properties),
    F(dest_address), F(heartbeat_timeout_milli), F(heartbeat_interval_milli), F(dest_data_port),
    F(dest_repair_port), F(ack_timeout_milli), F(ack_interval_milli), F(ack_probe_milli), F(max_ack_retries),
    F(history_size_packets), F(history_time_milli), F(handshake_timeout_milli), F(single_source_tier_topic),
    F(network_interface), F(app_controlled_batch), F(mbu_ipver), F(mbu_repair_policy),
    F(mbu_destination_policy), F(num_ackers), F(num_mandatory_ackers), F(shm_info),
    F(backup_network_interface), F(fast_ack_notification), F(tmap_level), F(history_cleaning_policy),
    F(tx_message_number), F(destination_info), F(use_direct_send), F(logging_control).from(2603),
    F(unacked_data_kbytes).from(2603),
};
#undef F

#define F(member) TWBCM_FIELD(vyrTxTopicStatistics, member)
// Taken from the same kind of record that leads to the topic parameters, but here the members of
// the statistics themselves are sent. topic_params is left out, since it travels in a message of
// its own. The upload puts one 16-bit word in front of these fields.
constexpr twbCMFieldDescriptor transmitterStreamFields[] = {
    F(timestamp), F(stream_id), F(messages_sent), F(bytes_sent), F(repair_bytes), F(msg_sqn), F(transport),
    F(feedback_mode), F(reliability), F(brisk_lane_mode), F(txw_trail), F(txw_lead), F(last_ack_sqn),
    F(spm_sqn), F(spm_size), F(late_join_mark), F(naks_received), F(repair_packets), F(history_packets),
    F(pending_packets), F(packet_rate), F(rate_kbps), F(batch_time_micro), F(heartbeat_timeout_milli),
    F(dest_data_port), F(dest_repair_port), F(dest_addr), F(stream_id_str), F(topic_name),
    F(num_destinations), F(acks_received), F(active_ackers), F(total_repair_packets), F(packets_sent),
    F(total_packets_sent), F(total_messages_sent), F(total_bytes_sent), F(lb_last_ack_msg),
};
#undef F

#define F(member) TWBCM_FIELD(vyrTxTopicAckStatistics, member)
// Apart from ack_alert_on, these members also appear in the stream table. They come from a
// separate record with its own read, so the two messages can show different moments, and a change
// to one table doesn't carry over to the other.
constexpr twbCMFieldDescriptor transmitterAckFields[] = {
    F(txw_lead), F(last_ack_sqn), F(acks_received), F(ack_alert_on), F(lb_last_ack_msg),
};
#undef F

#define F(member) TWBCM_FIELD(vyrTxLatencyInfo, member)
// The members are pointers to histograms, and sendLatency sets those without a measurement to null
// before the record is encoded. It fills the struct by position, whereas the entries here go by
// name, so the order of this list needn't follow that of the struct.
constexpr twbCMFieldDescriptor transmitterLatencyFields[] = {
    F(hist_msgQ), F(hist_packetQ), F(hist_submit2sent), F(hist_submit2pack),
};
#undef F

#define F(member) TWBCM_FIELD(vyrRConfigStatistics, member)
// Begins like the transmitter's configuration table but isn't interchangeable with it. The first
// five entries have the same names, from instance_id to LogLevel, then the sixth is
// SocketBufferSizeKBytes here and LimitTransRate there. SocketBufferSizeKBytes and
// SocketBufferSize are two different members, and both are sent.
constexpr twbCMFieldDescriptor receiverConfigFields[] = {
    F(instance_id), F(Protocol), F(IPVersion), F(DataPort), F(LogLevel), F(SocketBufferSizeKBytes),
    F(MulticastLoop), F(MaxMemoryAllowedKBytes), F(NumExthreads), F(ThreadPriority), F(RecvPacketSize),
    F(nackQsize), F(rsrvQsize), F(fragQsize), F(packQsize), F(SocketBufferSize), F(HeartbeatTimeoutMilli),
    F(BaseWaitMili), F(LongWaitMili), F(BaseWaitNano), F(LongWaitNano), F(SnapshotCycleMilli_rx),
    F(PrintStreamInfo_rx), F(MemoryCrisisCycle), F(MemoryAlertPctLow), F(MemoryAlertPctHigh),
    F(NackAlertRateLow), F(NackAlertRateHigh), F(NackGenerCycle), F(TaskTimerCycle), F(NackTimeoutBOF),
    F(NackTimeoutNCF), F(NackTimeoutData), F(NackTimeoutEvent), F(NackRetriesNCF), F(NackRetriesData),
    F(MaxNacksPerCycle), F(MaxSqnPerNack), F(MaxRepairRequestRate), F(MaxNackRetries),
    F(NackRetryIntervalMilli), F(NackTimeoutMilli), F(MaxNackGap), F(LatencyMonSampleRate),
    F(RecvPacketNpoll), F(evntStrucQsize), F(evntQsize), F(LogFile), F(MulticastInterface),
    F(AdvanceConfigFile), F(HostInformation), F(OsInformation), F(VyrVersion), F(ThreadAffinity),
    F(ThreadStackSize), F(MbuFilterMcastAddr), F(SyncEventLevel), F(DWTLevel), F(DWTCluster),
    F(RejectedStreamTimeout), F(IbSendSocketBufferSizeKbyte), F(TcpSendSocketBufferSizeKbyte),
    F(UdpRecvSocketBufferSizeKbyte), F(IbRecvSocketBufferSizeKbyte), F(TcpRecvSocketBufferSizeKbyte),
    F(TcpReuseAddress), F(TcpBindRetryTime), F(RecvPacketPollMicro), F(UseNoMA).from(2603),
    F(NumMAthreads).from(2603), F(ThreadTerminationTimeoutMilli).from(2603),
};
#undef F

#define F(member) TWBCM_FIELD(vyrRxStatistics, member)
// The receiver's counterpart of the instance statistics, again with the total_ counters as entries
// of their own. is_suspended is the one entry with from(2603) and has to stay last, behind
// packets_in_app, so that the places before it don't depend on it.
constexpr twbCMFieldDescriptor receiverFields[] = {
    F(timestamp), F(global_id), F(msgs_received), F(bytes_received), F(instance_id), F(num_topics),
    F(num_streams), F(num_rejected), F(memory_alert), F(packets_received), F(packets_processed),
    F(packets_dropped), F(packets_lost), F(packets_duplicate), F(packet_rate), F(rate_kbps), F(nack_rate),
    F(repair_req_rate), F(nak_packets_sent), F(repair_packets_received), F(num_buffers), F(buffers_in_use),
    F(local_address), F(ackFeedback), F(twbcm_client_status), F(repair_packets_requested),
    F(packets_repaired), F(out_of_order_packets), F(maximal_packet_rate), F(maximal_rate_kbps),
    F(total_msgs_received), F(total_bytes_received), F(total_packets_received), F(total_packets_processed),
    F(total_packets_lost), F(total_repair_packets_requested), F(total_repair_packets_received),
    F(packets_in_app), F(is_suspended).from(2603),
};
#undef F

#define F(member) TWBCM_FIELD(vyrRxTopicParameters, member)
// Describes what topic_params of a vyrRxTopicStatistics leads to, not that record itself.
// twbCMCMonRxTopicConfigUpdate reads the whole topic record and sends just this part.
constexpr twbCMFieldDescriptor receiverTopicConfigFields[] = {
    F(reliability_level), F(brisk_lane_mode), F(enable_msg_properties), F(notify_per_packet),
    F(goback_time_milli), F(max_pending_packets), F(max_queueing_time_milli), F(stream_join_backtrack),
    F(app_level_ack), F(ackFeedback), F(nackFeedback), F(filter_by_stream_mode), F(mandatory_acker),
    F(tmap_level), F(tmap_unicast_only), F(msg_sqn_policy), F(durable), F(mslj_pos_size),
    F(position_update_interval_milli), F(position_update_interval_packets), F(logging_control).from(2603),
};
#undef F

#define F(member) TWBCM_FIELD(vyrRxTopicStatistics, member)
// The record also leads to streams, topic_params and tier_statistics. None of them is listed,
// because each is sent with its own table in its own message. num_streams goes out as the library
// reported it, while the stream upload states how many entries were written.
constexpr twbCMFieldDescriptor receiverTopicFields[] = {
    F(timestamp), F(msg_sqn), F(instance_id), F(reliability), F(brisk_lane_mode), F(bkl_labels_accepted),
    F(ha_messages_lost), F(num_streams), F(ready_packets), F(ackFeedback), F(nackFeedback), F(packets_lost),
    F(messages_received), F(messages_delivered),
};
#undef F

#define F(member) TWBCM_FIELD(vyrRStreamStats, member)
// Encodes one element of the streams array. A topic with several streams gives several messages,
// each with this list behind the two words that hold the count and the index.
constexpr twbCMFieldDescriptor receiverStreamFields[] = {
    F(timestamp), F(stream_id), F(messages_delivered), F(bkl_msgs_filtered), F(messages_received),
    F(msgs_bytes_received), F(transport), F(feedback_mode), F(reliability), F(brisk_lane_mode), F(txw_trail),
    F(txw_lead), F(rxw_tail), F(rxw_nak_tail), F(rxw_ack_sent), F(rxw_head), F(packets_processed),
    F(packets_delivered), F(packets_dropped), F(packets_lost), F(packets_duplicate), F(naks_created),
    F(nak_packets_sent), F(repair_packets_requested), F(repair_packets_received), F(ha_failovers_recorded),
    F(ha_repair_requested), F(src_nak_port), F(src_addr), F(dest_addr), F(ackFeedback), F(nackFeedback),
    F(packets_repaired), F(total_messages_received), F(total_messages_delivered),
    F(total_msgs_bytes_received), F(total_repair_packets_received), F(total_repair_packets_requested),
};
#undef F

#define F(member) TWBCM_FIELD(vyrRxLatencyInfo, member)
// Works as the transmitter's latency table does, with null for a histogram that has no
// measurement, but over other histograms. Only hist_packetQ is a name that both have.
constexpr twbCMFieldDescriptor receiverLatencyFields[] = {
    F(hist_packetQ), F(hist_receive2process), F(hist_appQ2process), F(hist_sent2receive),
};
#undef F

#define F(member) TWBCM_FIELD(vyrTierTopicStatistics, member)
// Belongs to the record behind tier_statistics of a topic. sendTierStatistics returns before it
// uses this table when that pointer is null, so a topic without tier statistics sends no message
// of this kind.
constexpr twbCMFieldDescriptor receiverTierFields[] = {
    F(first_msg_id), F(last_msg_id), F(last_delivered_msg_id), F(messages_delivered), F(pending_messages),
    F(order_info_last_ack), F(order_info_size), F(order_info_max_size), F(order_info_max_capacity),
};
#undef F

#define F(member) TWBCM_FIELD(vyrLatencyMonParams, member)
// Serves both the transmitter's and the receiver's latency configuration upload, so a change here
// alters two messages. Only latency_histogram_unit has its wire type set by hand.
constexpr twbCMFieldDescriptor latencyConfigFields[] = {
    F(latency_histogram_unit).as(WireType::u32), F(monitor_level), F(latency_histogram_size),
    F(queue_histogram_size), F(deliver_timestamp),
};
#undef F
// clang-format on

}  // namespace

// A constexpr variable at namespace scope would normally be private to its file. The extern
// declarations in the included header come first and give these external linkage. Without that
// include the uploads wouldn't link.
constexpr FieldTable transmitterConfigTable = transmitterConfigFields;
constexpr FieldTable transmitterTable = transmitterFields;
constexpr FieldTable transmitterTopicConfigTable = transmitterTopicConfigFields;
constexpr FieldTable transmitterStreamTable = transmitterStreamFields;
constexpr FieldTable transmitterAckTable = transmitterAckFields;
constexpr FieldTable transmitterLatencyTable = transmitterLatencyFields;
constexpr FieldTable receiverConfigTable = receiverConfigFields;
constexpr FieldTable receiverTable = receiverFields;
constexpr FieldTable receiverTopicConfigTable = receiverTopicConfigFields;
constexpr FieldTable receiverTopicTable = receiverTopicFields;
constexpr FieldTable receiverStreamTable = receiverStreamFields;
constexpr FieldTable receiverLatencyTable = receiverLatencyFields;
constexpr FieldTable receiverTierTable = receiverTierFields;
// A new table needs three things: its array above, a definition in this block, and an extern
// declaration in the header, with the same name in both.
constexpr FieldTable latencyConfigTable = latencyConfigFields;

}  // namespace kx::twb::cm
