// What an open and a subscribe ask of the adapter. A new request holds the defaults of the stanza
// "Multicast".
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <string_view>

#include "lib/client/multicast/adapter.h"
#include "lib/client/records/multicast_record.h"

namespace kx {

// What a transmitter and a receiver are both told.
struct cumNetworkSettings {
  std::int32_t Protocol = VYR_PGM_UDP;
  std::int32_t IPVersion = VYR_IPver_IPv4;
  std::int32_t LogLevel = 5;
  std::int32_t MulticastLoop = 1;
  char MulticastInterface[64]{};  // both end with a NUL
  char AdvanceConfigFile[1024]{};
};

struct cumTxRequest {
  cumEventFunction OnEvent = nullptr;
  RMOH* Handle = nullptr;
  RKXC* Connection = nullptr;
  std::string_view Topic;
  std::string_view GroupAddress;
  MCPROP PropertyControl = MCPROP::all;
  std::int32_t Ccsid = ccsidAsPublished;
  std::int32_t Encoding = encodingAsPublished;
  std::int32_t Flush = 0;

  // For the transmitter, if this request starts it.
  cumNetworkSettings Network;
  std::int32_t LimitTransRate = 0;
  std::int32_t TransRateLimitKbps = 100000;
  std::int32_t PacketSizeBytes = 1400;
  std::int32_t McastSocketTTL = 1;
  std::int32_t MaxMemoryAllowedKBytes = 200000;
  std::int32_t MinimalHistoryKBytes = 120000;

  // For the topic, if this request creates it.
  std::int32_t feedback_mode = VYR_FEEDBACK_NAK;
  std::int32_t reliability = VYR_RELIABLE;
  std::int32_t is_late_join = 0;
  std::int32_t heartbeat_timeout_milli = 20000;
  std::int32_t heartbeat_interval_milli = 2000;
  std::int32_t dest_data_port = 34343;
  std::int32_t dest_repair_port = -1;
  std::int32_t ack_timeout_milli = 5000;
  std::int32_t ack_interval_milli = 500;
  std::int32_t ack_probe_milli = 2000;
  std::int32_t max_ack_retries = 0;
  std::int32_t history_size_packets = 0;
  std::int32_t history_time_milli = 0;
  std::int32_t handshake_timeout_milli = 10000;
  std::int32_t app_controlled_batch = 0;
  std::int32_t num_ackers = 1;
  std::int32_t num_mandatory_ackers = 0;
  char backup_network_interface[64]{};
  std::int32_t fast_ack_notification = 0;
};

// A publication as a subscription's message function gets it; valid during the call only.
struct cumRxDelivery {
  RMOH* Handle;
  RKXC* Connection;
  const KXMD* Descriptor;
  std::string_view Properties;  // a whole block
  const char* SourceAddress;
};

// Runs on a thread of the library, under the topic's mutex.
using cumMessageFunction = void (*)(Work* work, std::string_view data, const cumRxDelivery& delivery);

struct cumRxRequest {
  cumEventFunction OnEvent = nullptr;
  cumMessageFunction OnMessage = nullptr;
  RMOH* Handle = nullptr;
  RKXC* Connection = nullptr;
  std::string_view Topic;
  std::string_view GroupAddress;
  std::int32_t WildcardScheme = 0;  // 1: characters; else topic levels
  MCPROP PropertyControl = MCPROP::all;

  // For the receiver of the port, if this request starts it.
  cumNetworkSettings Network;
  std::int32_t DataPort = 34343;
  std::int32_t SocketBufferSizeKBytes = 4096;
  std::int32_t MaxMemoryAllowedKBytes = 262144;

  // For the topic, if this request creates it.
  std::int32_t reliability_level = VYR_RELIABLE_ORDERED;
  std::int32_t goback_time_milli = 0;
  std::int32_t stream_join_backtrack = 0;
  std::int32_t app_level_ack = 0;
  std::int32_t mandatory_acker = 0;
};

// Refuses a topic string (2425) or a group address (2563) that the library cannot take.
inline std::int32_t cumCheckNames(std::string_view topic, std::string_view group, std::int32_t* compCode,
                                  std::int32_t* reason) {
  if (topic.empty() || topic.size() > longestTopicString || topic.find('\0') != std::string_view::npos)
    return cumFail(KXRC_TOPIC_STRING_INVALID, compCode, reason);
  if (group.empty() || group.size() > longestGroupAddress)
    return cumFail(KXRC_MULTICAST_ADDRESS_INVALID, compCode, reason);
  return 0;
}

}  // namespace kx
