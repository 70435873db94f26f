// The counters of a transmitter topic. A reading resets them, so the topic keeps it for its other publishers.
#include <string>
#include <string_view>

#include "lib/client/multicast/transmitter.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

// Designated initializers have to stay in the order in which cumTxTopicSummary declares its
// fields. Four counters are signed in the library and unsigned here, so the casts keep the bits: a
// -1 would come out as 4294967295.
cumTxTopicSummary summaryOf(const vyrTxTopicStatistics& read) {
  return {
      .messages_sent = read.messages_sent,
      .bytes_sent = read.bytes_sent,
      .repair_bytes = read.repair_bytes,
      .feedback_mode = read.feedback_mode,
      .reliability = read.reliability,
      .late_join_mark = static_cast<std::uint32_t>(read.late_join_mark),
      .naks_received = read.naks_received,
      .repair_packets = static_cast<std::uint32_t>(read.repair_packets),
      .history_packets = read.history_packets,
      .pending_packets = read.pending_packets,
      .packet_rate = read.packet_rate,
      .rate_kbps = read.rate_kbps,
      .batch_time_micro = read.batch_time_micro,
      .heartbeat_timeout_milli = read.heartbeat_timeout_milli,
      .dest_data_port = read.dest_data_port,
      .dest_repair_port = read.dest_repair_port,
      .acks_received = static_cast<std::uint32_t>(read.acks_received),
      .active_ackers = read.active_ackers,
      .total_repair_packets = static_cast<std::uint32_t>(read.total_repair_packets),
      .packets_sent = read.packets_sent,
      .total_packets_sent = read.total_packets_sent,
      .total_messages_sent = read.total_messages_sent,
      .total_bytes_sent = read.total_bytes_sent,
  };
}

void traceSummary(const cumTxTopicSummary& summary) {
  constexpr std::size_t nameWidth = 24;
  std::string text = "Vyr.TxTopicStatistics     :\n";
  // Pads each name to 24 columns so that the colons line up. A name may have at most 24
  // characters, because the difference is unsigned and would wrap to a huge count; the longest
  // now, heartbeat_timeout_milli, has 23 and gets one space.
  const auto line = [&text](std::string_view name, auto value) {
    text.append("  ").append(name).append(nameWidth - name.size(), ' ');
    text.append(": ").append(std::to_string(value)).append("\n");
  };
  line("messages_sent", summary.messages_sent);
  line("bytes_sent", summary.bytes_sent);
  line("repair_bytes", summary.repair_bytes);
  line("feedback_mode", summary.feedback_mode);
  line("reliability", summary.reliability);
  line("late_join_mark", summary.late_join_mark);
  line("naks_received", summary.naks_received);
  line("repair_packets", summary.repair_packets);
  line("history_packets", summary.history_packets);
  line("pending_packets", summary.pending_packets);
  line("packet_rate", summary.packet_rate);
  line("rate_kbps", summary.rate_kbps);
  line("batch_time_micro", summary.batch_time_micro);
  line("heartbeat_timeout_milli", summary.heartbeat_timeout_milli);
  line("dest_data_port", summary.dest_data_port);
  line("dest_repair_port", summary.dest_repair_port);
  line("acks_received", summary.acks_received);
  line("active_ackers", summary.active_ackers);
  line("total_repair_packets", summary.total_repair_packets);
  line("packets_sent", summary.packets_sent);
  line("total_packets_sent", summary.total_packets_sent);
  line("total_messages_sent", summary.total_messages_sent);
  line("total_bytes_sent", summary.total_bytes_sent);
  xtr_FNC_text(componentClient, multicastAddTxStats, text);
}

}  // namespace

// Publishers of one topic share its counters, and reading them from the library also resets them.
// So the first call in a generation fetches them and keeps them in the topic, and later calls in
// that generation get the kept copy.
std::int32_t cumTxTopicStats(const cumTxPublisher& publisher, cumTxTopicSummary* summary, std::uint32_t flags,
                             std::int32_t* compCode, std::int32_t* reason) {
  // Raised before the comparison below, so a call with this flag gets fresh counters itself. With
  // both numbers at 4, the flag makes the global one 5, the topic is read again, and its next
  // publisher finds 5 equal to 5.
  if ((flags & statisticsNewGeneration) != 0) ++statisticsGeneration;
  cumTxTopic& topic = *publisher.Topic;
  if (topic.Generation != statisticsGeneration) {
    vyrTxTopicStatistics read{};
    int error = 0;
    // A failure here leaves the topic's kept summary and the caller's summary as they were.
    if (vyrTxGetTopicStatistics(&topic.Library, &read, &error) != 0)
      return cumLibraryFailed(error, compCode, reason);
    topic.Summary = summaryOf(read);
    // Comes after the read, because the reset discards what was counted.
    if (vyrTxResetTopicStatistics(&topic.Library, &error) != 0)
      return cumLibraryFailed(error, compCode, reason);
    // Set only when both library calls have worked. After a failed one the topic still counts as
    // unread, and the next call asks the library again.
    topic.Generation = statisticsGeneration;
  }
  *summary = topic.Summary;
  if (traceIsOn()) traceSummary(*summary);
  return 0;
}

}  // namespace kx
