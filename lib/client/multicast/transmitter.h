// The publishers of the process on its one transmitter of the multicast library.
//
// Each function gives 0 or an internal code, and the outcome in completion code and reason.
#pragma once

#include <cstdint>
#include <list>
#include <string>

#include "lib/client/multicast/requests.h"
#include "vyr_transmitter.h"

namespace kx {

// What the library has counted for a topic since the last generation that read it.
struct cumTxTopicSummary {
  std::uint64_t messages_sent = 0;
  std::uint64_t bytes_sent = 0;
  std::uint64_t repair_bytes = 0;
  std::int32_t feedback_mode = 0;
  std::int32_t reliability = 0;
  std::uint32_t late_join_mark = 0;
  std::int32_t naks_received = 0;
  std::uint32_t repair_packets = 0;
  std::int32_t history_packets = 0;
  std::int32_t pending_packets = 0;
  std::int32_t packet_rate = 0;
  std::int32_t rate_kbps = 0;
  std::int32_t batch_time_micro = 0;
  std::int32_t heartbeat_timeout_milli = 0;
  std::int32_t dest_data_port = 0;
  std::int32_t dest_repair_port = 0;
  std::uint32_t acks_received = 0;
  std::int32_t active_ackers = 0;
  std::uint32_t total_repair_packets = 0;
  std::uint64_t packets_sent = 0;
  std::uint64_t total_packets_sent = 0;
  std::uint64_t total_messages_sent = 0;
  std::uint64_t total_bytes_sent = 0;
};

struct cumTxTopic;

// One handle that is open for output. Never changes.
struct cumTxPublisher {
  cumEventFunction OnEvent;
  RMOH* Handle;
  RKXC* Connection;
  bool Flush;
  std::int32_t Ccsid;  // that its publications are converted to
  std::int32_t Encoding;
  cumTxTopic* Topic;
};

// One topic string, with the settings of its first publisher.
struct cumTxTopic {
  // Set before the first publisher has it.
  std::string Name;
  std::uintptr_t Number = 0;  // by which the library's events name it
  MCPROP PropertyControl = MCPROP::all;
  bool HoldsBatches = false;  // until they are full
  vyrTxTopicHandle Library{};

  std::list<cumTxPublisher> Publishers;  // the newest first; see openTopicsMutex

  // With the statistics mutex.
  std::uint32_t Generation = 0;
  cumTxTopicSummary Summary;
};

// The request's event function may be called before this returns.
std::int32_t cumCreateTransmitter(cumTxPublisher** publisher, const cumTxRequest& request,
                                  std::int32_t* compCode, std::int32_t* reason);
// A topic's last publisher first waits until all is sent; 1, 2566 when that came to a standstill. Whatever
// the outcome, the publisher is gone and its pointer null. Accepts none.
std::int32_t cumCloseTransmitter(cumTxPublisher** publisher, std::int32_t* compCode, std::int32_t* reason);

// With the statistics mutex. `flags`: statisticsNewGeneration.
std::int32_t cumTxTopicStats(const cumTxPublisher& publisher, cumTxTopicSummary* summary, std::uint32_t flags,
                             std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
