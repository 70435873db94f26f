// What is asked of a load-balanced topic is done with the topics of its destinations, and their answers are
// added up.
#include "lib/twb/src/cluster/balancer/records.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/statistics.h"
#include "lib/twb/src/transmitter/topic_changes.h"

namespace kx::twb::tx {
namespace {

using Statistics = vyrTxTopicStatistics;

// They are collected first, since an operation may take long, and acknowledgements need the topic lock.
std::vector<StreamPtr> innerTopicsOf(VyrLBTopic& topic, bool withNewcomers) {
  std::vector<StreamPtr> streams;
  const auto take = [&](const std::vector<BalancedDestinationPtr>& destinations) {
    for (const BalancedDestinationPtr& destination : destinations)
      if (destination != nullptr && destination->state != DestinationState::closed)
        streams.push_back(destination->stream);
  };
  const std::lock_guard hold(topic.lock);
  for (const VyrLBPartitionState& partition : topic.partitions) {
    // A partition without destinations is left out together with its broadcast topic.
    if (partition.destinationCount <= 0) continue;
    if (partition.broadcast != nullptr) streams.push_back(partition.broadcast);
    take(partition.slots);
    // Newcomers have no slot yet and so have nothing to send or report, but a setting that passed
    // them by would be missing once they join.
    if (withNewcomers) take(partition.newcomers);
  }
  return streams;
}

// ---- Statistics ----

void vyrlb_add_topic_stats(vyrTxTopic& stream, Statistics& sum) {
  Statistics one{};
  // Each topic writes its destinations straight behind those already in the array. With room for
  // 10 and 4 copied, the next one starts at entry 4 and has a capacity of 6.
  if (sum.destinations != nullptr) {
    one.destinations = sum.destinations + sum.destinations_copied;
    one.destinations_capacity = std::max(sum.destinations_capacity, 0) - sum.destinations_copied;
  }
  fill_tx_topic_stats(stream, one);

  using S = Statistics;
  // The 64-bit totals are simply added. The 32-bit ones further down are added in 64 bits and then
  // cut, since an overflow in signed 32-bit arithmetic would be undefined. destinations_copied is
  // among them, which moves the start for the next topic.
  for (const auto field : {&S::messages_sent, &S::bytes_sent, &S::repair_bytes, &S::packets_sent,
                           &S::total_packets_sent, &S::total_messages_sent, &S::total_bytes_sent})
    sum.*field += one.*field;
  // These wrap.
  for (const auto field : {&S::naks_received, &S::repair_packets, &S::history_packets, &S::pending_packets,
                           &S::packet_rate, &S::rate_kbps, &S::acks_received, &S::active_ackers,
                           &S::total_repair_packets, &S::num_destinations, &S::destinations_copied})
    sum.*field = static_cast<std::int32_t>(std::int64_t{sum.*field} + one.*field);
}

// ---- Latency ----

std::array<VyrLatencyReport*, 4> reportsOf(const vyrTxLatencyInfo& info) {
  // The order must match the histograms in mergeLatency, where one index serves both arrays.
  return {info.hist_msgQ, info.hist_packetQ, info.hist_submit2sent, info.hist_submit2pack};
}

// A report without buckets, or with a negative capacity, counts as having room for none.
std::int32_t bucketCapacityOf(const VyrLatencyReport* report) {
  return report != nullptr && report->buckets != nullptr ? std::max(report->bucket_capacity, 0) : 0;
}

void lat_merge_report(VyrLatencyHistogram& histogram, VyrLatencyReport& sum, VyrLatencyReport& one,
                      std::uint32_t messageCount) {
  // `one` is scratch space shared by all reports, so its capacity is set anew each time, and no
  // more buckets come back than `sum` can hold.
  one.bucket_capacity = bucketCapacityOf(&sum);
  one.reset = sum.reset;
  lat_report(&histogram, &one, messageCount);

  // The means are weighted by their samples: 10 with mean 2 and 30 with mean 6 give 200 / 40 = 5.
  // This must come before the samples are added up, and the check avoids dividing zero by zero.
  if (one.samples > 0)
    sum.mean =
        (sum.mean * sum.samples + one.mean * one.samples) / (static_cast<double>(sum.samples) + one.samples);
  sum.samples += one.samples;
  sum.out_of_range += one.out_of_range;
  sum.messages += one.messages;
  // Taken over rather than added, since the topics run side by side.
  sum.elapsed = one.elapsed;
  if (one.buckets_copied > 0) sum.bucket_width = one.bucket_width;
  // Buckets of `sum` from buckets_copied on hold nothing yet and count as zero. With 3 there and 5
  // in `one`, the first 3 are added and the last 2 taken over.
  for (std::int32_t i = 0; i < one.buckets_copied; ++i)
    sum.buckets[i] = one.buckets[i] + (i < sum.buckets_copied ? sum.buckets[i] : 0);
  sum.buckets_copied = std::max(sum.buckets_copied, one.buckets_copied);
}

void mergeLatency(vyrTxTopic& stream, const vyrTxLatencyInfo& info, VyrLatencyReport& scratch) {
  LatencyMonitor& monitor = stream.latency;
  // Held while all four kinds are merged, so that they belong to the same moment.
  const std::lock_guard hold(monitor.lock);
  const std::array histograms{monitor.messagesInPacket.get(), monitor.packetsPending.get(),
                              monitor.submitToSent.get(), monitor.submitToPacked.get()};
  const auto reports = reportsOf(info);
  for (std::size_t kind = 0; kind < reports.size(); ++kind)
    if (histograms[kind] != nullptr && reports[kind] != nullptr)
      lat_merge_report(*histograms[kind], *reports[kind], scratch, stream.history.lead.load().value);
}

void lat_percentiles(VyrLatencyReport& report) {
  // Each percentile is the lower edge of the bucket in which its share of the samples is reached.
  // With a width of 10 and counts of 60, 25 and 15, the median is 0 and the other three are 20. A
  // threshold beyond the counted samples sets nothing.
  const std::pair<double, double*> percentiles[] = {{0.5, &report.percentile_50},
                                                    {0.9, &report.percentile_90},
                                                    {0.95, &report.percentile_95},
                                                    {0.99, &report.percentile_99}};
  double below = 0;
  for (std::int32_t i = 0; i < report.buckets_copied; ++i) {
    if (report.buckets[i] == 0) continue;
    const double value = i * report.bucket_width, reached = below + report.buckets[i];
    // Empty buckets are skipped above, so `below` is zero only at the first filled one.
    if (below == 0) report.minimum = value;
    report.maximum = value;
    for (const auto& [share, field] : percentiles)
      if (const double threshold = share * report.samples; below < threshold && threshold <= reached)
        *field = value;
    below = reached;
  }
}

int apply(vyrTxTopic& stream, PartitionOperation operation, const PartitionArguments& arguments, int* error) {
  switch (operation) {
    case PartitionOperation::changeParameters:
      return vyrTxChangeTopicParameters(stream, arguments.changes, error);
    case PartitionOperation::setLatencyMonitoring:
      return set_tx_topic_latency_mon(stream, *arguments.monitoring, error);
    case PartitionOperation::send: schedule_tx_topic_fireout(stream); break;
    case PartitionOperation::addStatistics: vyrlb_add_topic_stats(stream, *arguments.statistics); break;
    case PartitionOperation::resetStatistics: reset_tx_topic_stats(stream); break;
    case PartitionOperation::mergeLatency:
      mergeLatency(stream, *arguments.latency, *arguments.scratch);
      break;
  }
  return VYR_SUCCESS;
}

}  // namespace

int vyrlb_partitions_apply(VyrLBTopic& topic, PartitionOperation operation,
                           const PartitionArguments& arguments, int* error) {
  // Only settings go to newcomers as well.
  const bool isSetting = operation == PartitionOperation::setLatencyMonitoring ||
                         operation == PartitionOperation::changeParameters;
  int result = VYR_SUCCESS;
  // One failure makes the whole result a failure, but the remaining topics still get the
  // operation.
  for (const StreamPtr& stream : innerTopicsOf(topic, isSetting))
    if (apply(*stream, operation, arguments, error) != VYR_SUCCESS) result = VYR_FAILURE;
  return result;
}

void vyrLBGetTopicStatistics(VyrLBTopic& topic, Statistics& report) {
  // The sums are added to what the report already holds, so the caller has to bring it emptied,
  // apart from the destinations array and its capacity. No error pointer is needed, as this
  // operation sets none.
  vyrlb_partitions_apply(topic, PartitionOperation::addStatistics, {.statistics = &report}, nullptr);
  report.lb_last_ack_msg = topic.lastAck;
  report.msg_sqn = topic.issued.value();
  copyText(report.topic_name, topic.stream.name);
  // These are a stream's, and the topic has none of its own.
  report.txw_trail = report.txw_lead = report.last_ack_sqn = report.spm_sqn = report.spm_size = 0;
  report.late_join_mark = report.dest_data_port = report.dest_repair_port = 0;
  std::ranges::fill(report.dest_addr, '\0');
}

int vyrLBGetLatencyReport(VyrLBTopic& topic, vyrTxLatencyInfo& info, int* error) {
  std::size_t mostBuckets = 0;
  for (VyrLatencyReport* report : reportsOf(info)) {
    lat_report(nullptr, report, 0);  // empties it
    // One scratch array serves all four reports in turn, so it needs the size of the largest.
    mostBuckets = std::max(mostBuckets, static_cast<std::size_t>(bucketCapacityOf(report)));
  }
  const std::unique_ptr<std::uint32_t[]> buckets(new (std::nothrow) std::uint32_t[mostBuckets]);
  if (buckets == nullptr) return fail(error, VYR_ERR_MEMORY);
  VyrLatencyReport scratch{};
  scratch.buckets = buckets.get();

  vyrlb_partitions_apply(topic, PartitionOperation::mergeLatency, {.latency = &info, .scratch = &scratch},
                         nullptr);
  // Percentiles of single topics cannot be added up, so they are worked out only once all buckets
  // are merged.
  for (VyrLatencyReport* report : reportsOf(info))
    if (report != nullptr) lat_percentiles(*report);
  setError(error, 0);
  return VYR_SUCCESS;
}

}  // namespace kx::twb::tx
