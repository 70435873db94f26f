// One topic as client and manager exchange it. The records own all that they hold, so a copy is a deep one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/network/addresses.h"

namespace kx::twb::cm {

inline constexpr std::int32_t tmapReceiverTopic = 1;
inline constexpr std::int32_t tmapTransmitterTopic = 2;
// The marker of a version block whose fields are present.
inline constexpr std::int32_t tmapMarkerFull = 2;

inline constexpr std::size_t longestMapText = 255;
inline constexpr std::size_t longestSentTopicName = 250;
inline constexpr std::size_t mostMapDestinations = 128;
inline constexpr std::size_t mostMapPartitions = 64;

struct twbCMTmapDest {
  std::string dest_address;
  std::int32_t port_number = 0;
  std::int32_t repair_port = 0;

  // ---- From version 2400 ----
  std::int32_t has_2400_fields = 0;
  std::int32_t protocol = 0;
  std::optional<vyrShmInfo> shm_info;  // only with the kind VYR_PORT_TYPE_SHM
  std::int32_t kind = 0;               // a VYR_PORT_TYPE_
  std::int32_t primary_if_id = 0;
  std::int32_t backup_if_id = 0;
  std::int32_t enable_standby = 0;
  std::int32_t probe_timeout_milli = 0;
  std::int32_t priority = 0;

  // ---- From later versions ----
  std::int32_t lb_partition_id = 0;
  std::int32_t poll_micro = 0;
  std::int32_t poll_policy = 0;
  std::int32_t thread_policy = 0;

  // What the look-up of its name has found. It does not travel.
  ResolvedHost resolved = {};

  bool hasName() const { return !shm_info && vyr_addr_family(dest_address) == AF_UNSPEC; }
};

// What travels of a vyrLBPartition.
struct twbCMTmapPartition {
  std::string topic_name;
  std::int32_t partition_id = 0;
  std::int32_t type = 0;
  std::int32_t window_size = 0;
};

// What travels of a vyrLBParams.
struct twbCMTmapLBParams {
  std::int32_t pending_qsize = 0;
  std::int32_t history_qsize = 0;
  std::int32_t histclean_policy = 0;
  std::vector<twbCMTmapPartition> partitions;
};

struct twbCMTmapParams {
  std::int32_t reliability = 0;
  std::int32_t brisk_lane_mode = 0;
  std::int32_t enable_msg_properties = 0;
  std::vector<twbCMTmapDest> dests;
  std::int32_t transport = 0;  // this and the next two: transmitter topics
  std::int32_t feedback_mode = 0;
  std::int32_t mbu_ipver = 0;
  std::int32_t filter_by_stream_mode = 0;  // receiver topics

  // ---- Transmitter topics, from version 2400 ----
  std::int32_t is_late_join = 0;
  std::int32_t heartbeat_timeout_milli = 0;
  std::int32_t heartbeat_interval_milli = 0;
  std::int32_t ack_timeout_milli = 0;
  std::int32_t ack_interval_milli = 0;
  std::int32_t ack_probe_milli = 0;
  std::int32_t max_ack_retries = 0;
  std::int32_t history_size_packets = 0;
  std::int32_t history_time_milli = 0;
  std::int32_t handshake_timeout_milli = 0;
  std::int32_t single_source_tier_topic = 0;
  std::int32_t num_ackers = 0;
  std::int32_t num_mandatory_ackers = 0;
  std::int32_t fast_ack_notification = 0;
  std::int32_t tx_message_number = 0;
  std::vector<std::uint8_t> authentication_message;
  std::vector<std::uint8_t> p2pId;

  // ---- Transmitter topics, from version 2500 ----
  std::int32_t use_direct_send = 0;
  std::optional<twbCMTmapLBParams> lb_params;

  // ---- Receiver topics, from version 2400 ----
  std::int32_t goback_time_milli = 0;
  std::int32_t stream_join_backtrack = 0;
  std::int32_t app_level_ack = 0;
  std::int32_t ackFeedback = 0;
  std::int32_t nackFeedback = 0;
  std::int32_t mandatory_acker = 0;
  std::int32_t msg_sqn_policy = 0;

  // ---- Receiver topics, from version 2500 ----
  std::int32_t durable = 0;
  std::int32_t position_update_interval_ms = 0;
  std::int32_t position_update_interval_pckts = 0;

  // ---- From version 2603 ----
  std::int32_t logging_control = 0;
  std::int32_t unacked_data_kbytes = 0;  // transmitter topics
};

// The version blocks of an answer that came with their fields. A topic takes over the fields of these only.
struct TmapBlocks {
  bool of2400 = false;
  bool of2500 = false;
  bool of2603 = false;
};

struct twbCMTmapEntry {
  std::string topic_name;
  std::int32_t topic_id = 0;  // the requester's own; never sent
  std::int32_t topic_type = 0;
  std::int32_t protocol = 0;
  std::int32_t marker = 0;  // of the blocks to be written, or of the last one read
  twbCMTmapParams params;
  TmapBlocks received;

  // Any other type has the receiver's form.
  bool isTransmitter() const { return topic_type == tmapTransmitterTopic; }
};

// What a map record keeps of a request for its restore: no destinations, no message numbering, and nothing
// that came after version 2400.
twbCMTmapEntry keptPartOf(const twbCMTmapEntry& request);

// Fills in what a manager of that version does not send.
void applyDestinationDefaults(twbCMTmapDest& dest, std::int32_t serverVersion);

}  // namespace kx::twb::cm
