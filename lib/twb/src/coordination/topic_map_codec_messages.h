// What the codec of topic maps traces.
#pragma once

#include "lib/twb/src/foundation/log.h"

namespace kx::twb::cm::codec_messages {

inline constexpr LogMessage gotSharedMemoryDestination{
    65142, Level::fullDetail,
    "TWB-CM Client gets the following additional destination fields which are compatible with TWB-CM server "
    "version 2400 or later: protocol={0}, type={1}, enable_standby={2}, probe_timeout_milli={3}, "
    "shm_info->is_unicast={4}, shm_info->size={5}, shm_info->name={6}, "
    "shm_info->fault_detection_policy={7}."};
inline constexpr LogMessage gotInterfaceDestination{
    65162, Level::fullDetail,
    "TWB-CM Client gets the following additional destination fields which are compatible with TWB-CM server "
    "version 2400 or later: protocol={0}, type={1}, enable_standby={2}, probe_timeout_milli={3}, primary if "
    "id={4}, backup if id={5}."};
inline constexpr LogMessage gotTransmitter2400{
    65167, Level::fullDetail,
    "TWB-CM Client gets the following additional topic mapping fields which are compatible with TWB-CM "
    "server version 2400 or later: is_late_join={0},heartbeat_timeout_milli={1}, "
    "heartbeat_interval_milli={2},ack_timeout_milli={3}, ack_interval_milli={4}, ack_probe_milli={5}, "
    "max_ack_retries={6},history_size_packets={7},history_time_milli={8},handshake_timeout_milli={9},"};
inline constexpr const char* gotTransmitter2400Rest =
    "single_source_tier_topic={0},num_ackers={1},num_mandatory_ackers={2},fast_ack_notification={3},"
    "authentication_message_length={4},authentication_message={5},p2pId_length={6},p2pId={7},tx_message_"
    "number={8}.";
inline constexpr LogMessage gotReceiver2400{
    65168, Level::fullDetail,
    "TWB-CM Client gets the following additional topic mapping fields which are compatible with server "
    "version 2400 or later: goback_time_milli={0}, stream_join_backtrack={1}, app_level_ack={2}, "
    "ackFeedback={3}, nackFeedback={4}, mandatory_acker={5}, msg_sqn_policy={6}."};
inline constexpr LogMessage gotTransmitter2500{
    65175, Level::fullDetail,
    "TWB-CM Client gets the following additional topic mapping fields which are compatible with TWB-CM "
    "server version 2500 or later: use_direct_send={0}, lb_params=["};
inline constexpr LogMessage gotReceiver2500{
    65322, Level::fullDetail,
    "TWB-CM Client gets the following additional topic mapping fields which are compatible with TWB-CM "
    "client version 2500 or later: durable={0},position_update_interval_ms={1}, "
    "position_update_interval_pckts={2} . "};
inline constexpr LogMessage gotTopic2603{
    65439, Level::fullDetail,
    "TWB-CM Client gets the following additional topic mapping fields which are compatible with TWB-CM "
    "client version 2603 or later: logging_control={0},unacked_data_kbytes{1} . "};
inline constexpr LogMessage gotSharedMemoryPolicies{
    65448, Level::fullDetail,
    "TWB-CM Client gets the following additional destination fields which are compatible with TWB-CM server "
    "version 2603 or later: shm_info->single_sender={0}, poll_policy={1}, thread_policy={2}."};
inline constexpr LogMessage gotPolicies{
    65453, Level::fullDetail,
    "TWB-CM Client gets the following additional destination fields which are compatible with TWB-CM server "
    "version 2603 or later: poll_policy={0}, thread_policy={1}."};
inline constexpr LogMessage setSharedMemoryDestination{
    65140, Level::fullDetail,
    "TWB-CM Server sets the following additional destination fields which are compatible with TWB-CM server "
    "version 2400 or later: protocol={0}, type={1}, enable_standby={2}, probe_timeout_milli={3}, "
    "shm_info->is_unicast={4}, shm_info->size={5}, shm_info->name={6}, "
    "shm_info->fault_detection_policy={7}."};
inline constexpr LogMessage setTransmitter2400{
    65138, Level::trace,
    "TWB-CM Client sets the following additional topic mapping fields which are compatible with TWB-CM "
    "server version 2400 or later: is_late_join={0},heartbeat_timeout_milli={1}, "
    "heartbeat_interval_milli={2},ack_timeout_milli={3}, ack_interval_milli={4}, ack_probe_milli={5}, "
    "max_ack_retries={6},history_size_packets={7},history_time_milli={8},handshake_timeout_milli={9},"};
inline constexpr const char* setTransmitter2400Rest =
    "single_source_tier_topic={0},num_ackers={1},num_mandatory_ackers={2},fast_ack_notification={3},"
    "authentication_message_length={4},authentication_message={5},p2pId_length={6},p2pId={7}, "
    "tx_message_number={8}.";
inline constexpr LogMessage setReceiver2400{
    65139, Level::trace,
    "TWB-CM Client sets the following additional topic mapping fields which are compatible with server "
    "version 2400 or later: goback_time_milli={0}, stream_join_backtrack={1}, app_level_ack={2}, "
    "ackFeedback={3}, nackFeedback={4}, mandatory_acker={5}, msg_sqn_policy={6}."};
inline constexpr LogMessage setTransmitter2500{
    65176, Level::trace,
    "TWB-CM Client sets the following additional topic mapping fields which are compatible with TWB-CM "
    "server version 2500 or later: use_direct_send={0}, lb_params=["};
inline constexpr LogMessage setReceiver2500{
    65323, Level::fullDetail,
    "TWB-CM Client sets the following additional topic mapping fields which are compatible with TWB-CM "
    "client version 2500 or later: durable={0},position_update_interval_ms={1}, "
    "position_update_interval_pckts={2} . "};
inline constexpr LogMessage setTopic2603{
    65440, Level::fullDetail,
    "TWB-CM Client sets the following additional topic mapping fields which are compatible with TWB-CM "
    "client version 2603 or later: logging_control={0}, unacked_data_kbytes={1}. "};
inline constexpr LogMessage setSharedMemoryPolicies{
    65448, Level::fullDetail,
    "TWB-CM Server sets the following additional destination fields which are compatible with TWB-CM server "
    "version 2603 or later: shm_info->single_sender={0}, poll_policy={1}, thread_policy={2}."};
inline constexpr LogMessage setPolicies{
    65452, Level::fullDetail,
    "TWB-CM Server sets the following additional destination fields which are compatible with TWB-CM server "
    "version 2603 or later: poll_policy={0}, thread_policy={1}"};
inline constexpr const char* loadBalancing =
    "pending_qsize={0}, history_qsize={1}, histclean_policy={2}, partitions_length={3}";

}  // namespace kx::twb::cm::codec_messages
