/*
 * Writes the statistics of one publisher or subscription as a run of items and keeps the two
 * health averages that go with it. rmcAddTxStats and rmcAddRxStats first read the library's
 * counters, then work out a health from 0 to 100 for the interval. writeHead folds that into the
 * kept averages and writes the items both kinds share, and the kind's own counters follow. As a
 * run changes what is kept, it is made once per report.
 */
#include "lib/client/multicast/statistics_items.h"

#include <algorithm>
#include <utility>

#include "lib/client/multicast/receivers.h"
#include "lib/client/multicast/transmitter.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/records/object_handle_record.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// ---- Health ----

constexpr std::int32_t averageScale = 1024;
constexpr std::int32_t perfectHealth = 100;

std::int32_t healthOf(std::int64_t all, std::int64_t bad) {
  if (all <= 0) return perfectHealth;
  // For 200 packets with 10 bad ones this is 100 * 190 / 200 = 95. Bad may be a sum of several
  // counters and exceed all: 10 with 15 bad give -50, which becomes 0.
  return static_cast<std::int32_t>(std::max<std::int64_t>(perfectHealth * (all - bad) / all, 0));
}

// The added 1 lets an average reach a health above it, which the division alone would never do.
std::int32_t averaged(std::int32_t average, std::int32_t health, std::int32_t weight) {
  // The average is kept in 1024ths of a percent. With weight 8, 102399 and a health of 100
  // (102400) would stay at 102399 for good; raised by 1 first, it arrives. It is raised only from
  // below, so it cannot pass the health.
  const std::int32_t scaled = health * averageScale;
  if (scaled > average) ++average;
  return ((weight - 1) * average + scaled) / weight;
}

std::int32_t percentOf(std::int32_t average) {
  // Rounds to the nearest percent: 89600 is 87.5 and goes out as 88.
  return (average + averageScale / 2) / averageScale;
}

// ---- Items ----

// The first item of a run tells whose it is.
constexpr std::uint16_t itemSubscription = 0x01;
constexpr std::uint16_t itemPublisher = 0x02;

template <typename Number>
void writeItem(SegmentWriter& out, std::uint16_t identifier, Number value) {
  out.u16(identifier);
  // The length is that of the value alone, so a 32-bit number takes 8 bytes in all. It follows the
  // argument's C++ type: another type for a field changes the report.
  out.u16(sizeof value);
  out.raw(&value, sizeof value);
}

void writeHead(SegmentWriter& out, std::uint16_t item, const Reading& reading, std::int32_t health,
               HandleStatistics* kept) {
  // Goes out in whole seconds. A clock that was set back gives 0, not a negative time.
  const std::int64_t elapsed = reading.Now - std::exchange(kept->LastReport, reading.Now);
  // Before the averages are written, so that they include this interval.
  noteHealth(health, kept);
  writeItem(out, item, reading.ServerHandle);
  writeItem(out, 0x03, static_cast<std::int32_t>(std::max<std::int64_t>(elapsed, 0) / 1000));
  writeItem(out, 0x04, percentOf(kept->ShortTermAverage));
  writeItem(out, 0x05, percentOf(kept->LongTermAverage));
}

struct QueueCounts {
  std::uint64_t Accepted = 0;
  std::uint64_t Discarded = 0;
  std::uint64_t Delivered = 0;
  std::uint32_t DiscardedSinceReport = 0;
};

QueueCounts takeCounts(ProxyQueue* queue) {
  if (queue == nullptr) return {};
  // One lock for all four, so that they belong to the same moment. The exchange begins the next
  // interval of discards.
  const ShortLock lock(queue->Mutex);
  return {queue->ReceivedMsgs, queue->DiscardedMsgs, queue->DeliveredMsgs,
          static_cast<std::uint32_t>(std::exchange(queue->DiscardedSinceReport, 0))};
}

}  // namespace

HandleStatistics freshStatistics(std::int64_t now) {
  return {now, perfectHealth * averageScale, perfectHealth * averageScale};
}

void noteHealth(std::int32_t percent, HandleStatistics* kept) {
  // After one interval of health 0, a perfect average falls to 88 here and to 98 in the long term.
  kept->ShortTermAverage = averaged(kept->ShortTermAverage, percent, 8);
  kept->LongTermAverage = averaged(kept->LongTermAverage, percent, 64);
}

std::int32_t rmcAddTxStats(RMOH* publisher, const Reading& reading, SegmentWriter& out) {
  FunctionTrace trace(componentClient, multicastAddTxStats);
  cumTxTopicSummary topic;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  if (const auto code =
          cumTxTopicStats(*publisher->Multicast.Publisher, &topic, reading.Flags, &compCode, &reason))
    return trace.result(code);

  const std::int32_t health = healthOf(static_cast<std::int64_t>(topic.packets_sent), topic.repair_packets);
  writeHead(out, itemPublisher, reading, health, &publisher->Multicast.Statistics);
  writeItem(out, 0x06, topic.messages_sent);
  writeItem(out, 0x07, topic.bytes_sent);
  writeItem(out, 0x08, topic.repair_bytes);
  writeItem(out, 0x09, topic.feedback_mode);
  writeItem(out, 0x0A, topic.reliability);
  writeItem(out, 0x0B, topic.late_join_mark);
  writeItem(out, 0x0C, topic.naks_received);
  writeItem(out, 0x0D, topic.repair_packets);
  writeItem(out, 0x0E, topic.history_packets);
  writeItem(out, 0x0F, topic.pending_packets);
  writeItem(out, 0x10, topic.packet_rate);
  writeItem(out, 0x11, topic.rate_kbps);
  writeItem(out, 0x12, topic.batch_time_micro);
  writeItem(out, 0x13, topic.heartbeat_timeout_milli);
  writeItem(out, 0x14, topic.dest_data_port);
  writeItem(out, 0x15, topic.dest_repair_port);
  writeItem(out, 0x16, topic.acks_received);
  writeItem(out, 0x17, topic.active_ackers);
  writeItem(out, 0x18, topic.packets_sent);
  writeItem(out, 0x19, topic.total_repair_packets);
  writeItem(out, 0x1A, topic.total_packets_sent);
  writeItem(out, 0x1B, topic.total_messages_sent);
  writeItem(out, 0x1C, topic.total_bytes_sent);
  return 0;
}

std::int32_t rmcAddRxStats(RMOH* subscription, const Reading& reading, SegmentWriter& out) {
  FunctionTrace trace(componentClient, multicastAddRxStats);
  cumRxTopicSummary topic;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  if (const auto code =
          cumRxTopicStats(*subscription->Multicast.Subscriber, &topic, reading.Flags, &compCode, &reason))
    return trace.result(code);
  // Only once the library has answered: this zeroes DiscardedSinceReport, and a failed reading
  // must leave it for the next report.
  const QueueCounts queue = takeCounts(subscription->Multicast.Queue);

  // The first operand makes the whole sum 64 bits wide.
  const std::int64_t badPackets = std::int64_t{topic.repair_packets_requested} + topic.packets_duplicate +
                                  topic.packets_dropped + topic.packets_lost;
  // The worse of network and queue counts. With 50 bad of 1000 packets (95) and 40 discarded of
  // 400 messages (90), the health is 90.
  const std::int32_t health =
      std::min(healthOf(topic.packets_processed, badPackets),
               healthOf(static_cast<std::int64_t>(topic.messages_delivered), queue.DiscardedSinceReport));
  writeHead(out, itemSubscription, reading, health, &subscription->Multicast.Statistics);
  writeItem(out, 0x0A, topic.reliability);
  writeItem(out, 0x1D, topic.num_streams);
  writeItem(out, 0x1E, topic.ackFeedback);
  writeItem(out, 0x1F, topic.nackFeedback);
  writeItem(out, 0x20, topic.packets_lost);
  writeItem(out, 0x21, topic.messages_received);
  writeItem(out, 0x22, topic.msgs_bytes_received);
  writeItem(out, 0x23, topic.messages_delivered);
  writeItem(out, 0x24, topic.packets_processed);
  writeItem(out, 0x25, topic.packets_delivered);
  writeItem(out, 0x26, topic.packets_dropped);
  writeItem(out, 0x27, topic.packets_duplicate);
  writeItem(out, 0x28, topic.naks_created);
  writeItem(out, 0x29, topic.nak_packets_sent);
  writeItem(out, 0x2A, topic.repair_packets_requested);
  writeItem(out, 0x2B, topic.repair_packets_received);
  writeItem(out, 0x2C, topic.packets_repaired);
  writeItem(out, 0x2D, topic.total_messages_received);
  writeItem(out, 0x2E, topic.total_messages_delivered);
  writeItem(out, 0x2F, topic.total_msgs_bytes_received);
  writeItem(out, 0x30, topic.total_repair_packets_received);
  writeItem(out, 0x31, topic.total_repair_packets_requested);
  writeItem(out, 0x32, queue.Accepted);
  writeItem(out, 0x33, queue.Discarded);
  writeItem(out, 0x34, queue.Delivered);
  return 0;
}

}  // namespace kx
