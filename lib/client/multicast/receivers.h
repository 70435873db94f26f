// The subscriptions of the process on the receivers of the multicast library.
//
// Each function gives 0 or an internal code, and the outcome in completion code and reason.
#pragma once

#include <cstdint>
#include <mutex>

#include "lib/client/multicast/requests.h"

namespace kx {

// The request's functions may be called before this returns. After a failure they no longer are.
std::int32_t cumCreateReceiver(cumSubscriber** subscriber, const cumRxRequest& request,
                               std::int32_t* compCode, std::int32_t* reason);
// Whatever the outcome, the subscriber is gone and its pointer null. Accepts none.
std::int32_t cumCloseReceiver(cumSubscriber** subscriber, std::int32_t* compCode, std::int32_t* reason);

// While it is held, none of the subscriber's functions runs.
std::mutex& cumTopicMutex(const cumSubscriber& subscriber);

// What the library has counted for a topic since the last generation that read it.
struct cumRxTopicSummary {
  std::int32_t reliability = 0;
  std::int32_t num_streams = 0;
  std::int32_t ackFeedback = 0;
  std::int32_t nackFeedback = 0;
  std::uint32_t packets_lost = 0;
  std::uint64_t messages_received = 0;
  std::uint64_t messages_delivered = 0;
  // Sums over the streams.
  std::uint64_t msgs_bytes_received = 0;
  std::uint32_t packets_processed = 0;
  std::uint32_t packets_delivered = 0;
  std::uint32_t packets_dropped = 0;
  std::uint32_t packets_duplicate = 0;
  std::uint32_t naks_created = 0;
  std::uint32_t nak_packets_sent = 0;
  std::uint32_t repair_packets_requested = 0;
  std::uint32_t repair_packets_received = 0;
  std::uint32_t packets_repaired = 0;
  std::uint64_t total_messages_received = 0;
  std::uint64_t total_messages_delivered = 0;
  std::uint64_t total_msgs_bytes_received = 0;
  std::uint64_t total_repair_packets_received = 0;
  std::uint64_t total_repair_packets_requested = 0;
};

// With the statistics mutex. `flags`: statisticsNewGeneration.
std::int32_t cumRxTopicStats(const cumSubscriber& subscriber, cumRxTopicSummary* summary, std::uint32_t flags,
                             std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
