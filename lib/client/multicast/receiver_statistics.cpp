// The counters of a receiver's topic, read once for all its subscriptions.
#include "lib/client/multicast/stream_routes.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// Adds onto what the sums already hold, so they must be zero before the first stream of a report.
// Two streams with 3 and 5 dropped packets give packets_dropped 8.
void add(const vyrRStreamStats& stream, cumRxTopicSummary* sums) {
  sums->msgs_bytes_received += stream.msgs_bytes_received;
  sums->packets_processed += stream.packets_processed;
  sums->packets_delivered += stream.packets_delivered;
  sums->packets_dropped += stream.packets_dropped;
  sums->packets_duplicate += stream.packets_duplicate;
  sums->naks_created += stream.naks_created;
  sums->nak_packets_sent += stream.nak_packets_sent;
  sums->repair_packets_requested += stream.repair_packets_requested;
  sums->repair_packets_received += stream.repair_packets_received;
  // A count too large for 32 bits wraps here and keeps its low 32 bits.
  sums->packets_repaired += static_cast<std::uint32_t>(stream.packets_repaired);
  sums->total_messages_received += stream.total_messages_received;
  sums->total_messages_delivered += stream.total_messages_delivered;
  sums->total_msgs_bytes_received += stream.total_msgs_bytes_received;
  sums->total_repair_packets_received += stream.total_repair_packets_received;
  sums->total_repair_packets_requested += stream.total_repair_packets_requested;
}

// 0, or the library's error code.
int renewSummary(cumTopic* topic) {
  vyrRxTopicStatistics report{};
  std::vector<vyrRStreamStats> streams;
  // On an error nothing of the topic has changed yet: the old summary and generation stay, and the
  // next reading tries again.
  if (const int error = readTopicStatistics(*topic, &report, &streams)) return error;
  // Replaces the whole summary. The sums, not named here, go back to 0, so that a second try after
  // a failed reset does not count the streams twice.
  topic->Summary = {.reliability = report.reliability,
                    .num_streams = report.num_streams,
                    .ackFeedback = report.ackFeedback,
                    .nackFeedback = report.nackFeedback,
                    .packets_lost = static_cast<std::uint32_t>(report.packets_lost),
                    .messages_received = report.messages_received,
                    .messages_delivered = report.messages_delivered};
  for (const vyrRStreamStats& stream : streams) add(stream, &topic->Summary);
  // The library counts anew from here, so that the next report does not contain this one again.
  if (int error = 0; vyrRxResetTopicStatistics(&topic->Handle, &error) != VYR_SUCCESS) return error;
  // Comes last, because it marks the summary as good for this generation. After a failed reset the
  // old number stays and the next reading renews the summary.
  topic->Generation = statisticsGeneration;
  return 0;
}

// The arguments follow the lines of the format one by one, and %lu stands for the 64-bit counters.
// A new counter or a changed type needs both adapted.
void traceSummary(const cumRxTopicSummary& summary) {
  xtr_parms(
      "Vyr.RxTopicStatistics:\n"
      "  reliability                   : %d\n"
      "  num_streams                   : %d\n"
      "  ackFeedback                   : %d\n"
      "  nackFeedback                  : %d\n"
      "  packets_lost                  : %u\n"
      "  messages_received             : %lu\n"
      "  messages_delivered            : %lu\n"
      "Vyr.[vyrRStreamStats]:\n"
      "  msgs_bytes_received           : %lu\n"
      "  packets_processed             : %u\n"
      "  packets_delivered             : %u\n"
      "  packets_dropped               : %u\n"
      "  packets_duplicate             : %u\n"
      "  naks_created                  : %u\n"
      "  nak_packets_sent              : %u\n"
      "  repair_packets_requested      : %u\n"
      "  repair_packets_received       : %u\n"
      "  packets_repaired              : %u\n"
      "  total_messages_received       : %lu\n"
      "  total_messages_delivered      : %lu\n"
      "  total_msgs_bytes_received     : %lu\n"
      "  total_repair_packets_received : %lu\n"
      "  total_repair_packets_requested: %lu\n",
      summary.reliability, summary.num_streams, summary.ackFeedback, summary.nackFeedback,
      summary.packets_lost, summary.messages_received, summary.messages_delivered,
      summary.msgs_bytes_received, summary.packets_processed, summary.packets_delivered,
      summary.packets_dropped, summary.packets_duplicate, summary.naks_created, summary.nak_packets_sent,
      summary.repair_packets_requested, summary.repair_packets_received, summary.packets_repaired,
      summary.total_messages_received, summary.total_messages_delivered, summary.total_msgs_bytes_received,
      summary.total_repair_packets_received, summary.total_repair_packets_requested);
}

}  // namespace

std::int32_t cumRxTopicStats(const cumSubscriber& subscriber, cumRxTopicSummary* summary, std::uint32_t flags,
                             std::int32_t* compCode, std::int32_t* reason) {
  // One step outdates the summaries of all topics at once, but each is renewed when it is next
  // asked for. Going from 7 to 8, the first subscriber of a topic marked 7 has it read and reset;
  // the second, asking without the flag, finds 8 and gets the same numbers.
  if ((flags & statisticsNewGeneration) != 0) ++statisticsGeneration;
  cumTopic* topic = subscriber.Topic;
  if (topic->Generation != statisticsGeneration)
    if (const int error = renewSummary(topic)) return cumLibraryFailed(error, compCode, reason);
  *summary = topic->Summary;
  if (traceIsOn()) traceSummary(*summary);
  return 0;
}

}  // namespace kx
