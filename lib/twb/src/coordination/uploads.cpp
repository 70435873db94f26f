/*
 * Turns a message type and a job into at most a few notifications. upload() finds the row for the
 * type, sets up a Report on the stack and runs the row's function, which reads a record from the
 * library and, if that succeeds, passes it to Report::send with the matching field table. A failed
 * read leaves its code in Report::error, and upload() logs it afterwards with the text from the
 * same row. reportBusy() and sendTierStatistics() take their names from those rows too. Records
 * are local to each run, so nothing is kept between uploads.
 */
#include "lib/twb/src/coordination/uploads.h"

#include <algorithm>

#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/coordination/upload_tables.h"
#include "lib/twb/src/transmitter/statistics.h"

namespace kx::twb::cm {
namespace {

// reportBusy fills the placeholders in this order: the library function, the line, and the upload
// function.
constexpr LogMessage libraryBusy{65389, Level::moreDetail,
                                 "The TWB CM Client received the VYR_BUSY return code when calling the VYR "
                                 "function {0} at line {1} in function {2}."};

// One upload under way.
struct Report {
  // Borrowed, not copied: the job must outlive the Report, which lasts no longer than the call
  // that received the job.
  const MonitoringJob& job;
  MessageType type;
  const char* name;
  // Stays 0 when the read succeeds but the sending fails, because the upload functions drop the
  // result of send. upload() then has nothing to log.
  int error = 0;  // of the statistics operation

  // Points into the job, since the statistics calls take the handle by address.
  const std::int32_t* instance() const { return &job.context.instance_handle; }
  // Both handles are built from job, which must stay declared before them because members are
  // initialized in order of declaration. The same topic number goes into both, and an upload uses
  // the one for its own side.
  const vyrTxTopicHandle txTopic{job.topic_handle, job.context.instance_handle};
  const vyrRxTopicHandle rxTopic{job.topic_handle, job.context.instance_handle};

  // Behind the words comes the record, if there is one.
  int send(FieldTable table, const void* record, std::initializer_list<std::uint16_t> words = {}) const {
    // Holds references to the caller's record and words, so it may only be called before send
    // returns.
    const auto write = [&](PacketWriter& out) {
      for (const std::uint16_t word : words) out.u16(word);
      // Without a record the message ends after the words, which is how a topic with no streams is
      // reported.
      if (record != nullptr) twbcm_encode_record(table, record, out);
    };
    return twbCMNotifyMessage(job.context,
                              {.topic_name = job.topic_name,
                               .object_name = job.object_name,
                               .topic_handle = job.topic_handle,
                               .upload = write},
                              type, name);
  }
};

// For a topic that is monitored. A histogram without a measurement is left out.
template <typename Info, typename Topic, typename GetParameters, typename GetInfo>
void sendLatency(Report& report, const Topic& topic, GetParameters getParameters, GetInfo getInfo,
                 FieldTable table) {
  // The parameters are asked for first, since level 0 means that the topic isn't monitored and
  // nothing should be sent. That case leaves no error behind, so it isn't logged either.
  vyrLatencyMonParams parameters{};
  if (getParameters(&topic, &parameters, &report.error) != VYR_SUCCESS || parameters.monitor_level == 0)
    return;
  // The library writes through these pointers, so all four histograms must exist before the call,
  // whichever of them turn out to be used.
  VyrLatencyReport a{}, b{}, c{}, d{};
  Info info{&a, &b, &c, &d};
  if (getInfo(&topic, &info, &report.error) != VYR_SUCCESS) return;
  // Values outside the range count as measurements: 0 samples with 5 out of range is kept, and
  // only 0 with 0 becomes null.
  const auto filled = [](VyrLatencyReport& h) { return h.samples > 0 || h.out_of_range > 0 ? &h : nullptr; };
  // Replaces the pointers only after the read. The message is sent even if all four have become
  // null.
  info = {filled(a), filled(b), filled(c), filled(d)};
  report.send(table, &info);
}

// ---- Of a transmitter ----

void twbCMCMonTConfigStatsUpdate(Report& report) {
  // Zeroed first, as in the other uploads, so that a member the library leaves alone is sent as
  // zero and not as whatever was on the stack.
  vyrTConfigStatistics record{};
  if (tx::vyr_TxGetConfigurationStatistics(report.instance(), &record, &report.error) == VYR_SUCCESS)
    report.send(transmitterConfigTable, &record);
}

void twbCMCMonTxStatsUpdate(Report& report) {
  vyrTxStatistics record{};
  if (tx::vyr_TxGetStatistics(report.instance(), &record, false, &report.error) == VYR_SUCCESS)
    report.send(transmitterTable, &record);
}

void twbCMCMonTxTopicConfigUpdate(Report& report) {
  vyrTxTopicStatistics record{};
  // topic_params is followed while the message is encoded, so the API mutex has to be held through
  // the sending and not just through the read.
  if (tx::vyr_TxGetTopicStatistics(&report.txTopic, &record, &report.error) == VYR_SUCCESS)
    report.send(transmitterTopicConfigTable, record.topic_params);
}

void twbCMCMonTxTopicStreamStatsUpdate(Report& report) {
  vyrTxTopicStatistics record{};
  // The word 1 goes ahead of the record. Unlike the receiver's stream upload, this one sends a
  // single message and no index.
  if (tx::vyr_TxGetTopicStatistics(&report.txTopic, &record, &report.error) == VYR_SUCCESS)
    report.send(transmitterStreamTable, &record, {1});
}

void twbCMCMonTxStreamAckStatsUpdate(Report& report) {
  vyrTxTopicAckStatistics record{};
  if (vyrTxGetTopicAckStatistics(&report.txTopic, &record, &report.error) == VYR_SUCCESS)
    report.send(transmitterAckTable, &record);
}

void twbCMCMonTxTopicLatencyConfigUpdate(Report& report) {
  vyrLatencyMonParams record{};
  if (vyrTxGetLatencyMonitoringParams(&report.txTopic, &record, &report.error) == VYR_SUCCESS)
    report.send(latencyConfigTable, &record);
}

void twbCMCMonTxTopicLatencyInfoUpdate(Report& report) {
  // Only the info type has to be named; the handle and the two calls are deduced from the
  // arguments.
  sendLatency<vyrTxLatencyInfo>(report, report.txTopic, vyrTxGetLatencyMonitoringParams,
                                tx::vyr_TxGetLatencyInfo, transmitterLatencyTable);
}

// ---- Of a receiver ----

void twbCMCMonRConfigStatsUpdate(Report& report) {
  vyrRConfigStatistics record{};
  if (vyr_RxGetConfigurationStatistics(report.instance(), &record, &report.error) == VYR_SUCCESS)
    report.send(receiverConfigTable, &record);
}

void twbCMCMonRxStatsUpdate(Report& report) {
  vyrRxStatistics record{};
  if (vyrRxGetStatistics(report.instance(), &record, 0, &report.error) == VYR_SUCCESS)
    report.send(receiverTable, &record);
}

// The record is input as well as output: streams and streams_capacity tell the library where it
// may write streams and how many. A zeroed record offers no room, which suits the callers that
// want only the topic's own values.
bool readTopic(Report& report, vyrRxTopicStatistics& record) {
  return vyrRxGetTopicStatistics(&report.rxTopic, &record, &report.error) == VYR_SUCCESS;
}

void twbCMCMonRxTopicConfigUpdate(Report& report) {
  if (vyrRxTopicStatistics record{}; readTopic(report, record))
    report.send(receiverTopicConfigTable, record.topic_params);
}

void twbCMCMonRxTopicStatsUpdate(Report& report) {
  if (vyrRxTopicStatistics record{}; readTopic(report, record)) report.send(receiverTopicTable, &record);
}

void twbCMCMonRxTopicTierStatsUpdate(Report& report) {
  // A null tier_statistics leads to no message and no log entry, as the result is dropped and
  // error stays 0.
  if (vyrRxTopicStatistics record{}; readTopic(report, record)) sendTierStatistics(report.job, record);
}

// One message for each stream, with their number and its index.
void twbCMCMonRxTopicStreamStatsUpdate(Report& report) {
  // Reads twice: the first pass learns how many streams there are, the second fills an array of
  // that size.
  vyrRxTopicStatistics record{};
  if (!readTopic(report, record)) return;
  // Count and index travel as 16-bit words, so 70000 streams would be cut to 65535.
  record.streams_capacity = std::min(record.num_streams, UINT16_MAX);
  std::vector<vyrRStreamStats> streams(static_cast<std::size_t>(record.streams_capacity));
  record.streams = streams.data();
  // With no streams there is nothing to fill, and the second read is skipped.
  if (!streams.empty() && !readTopic(report, record)) return;

  // Takes the number of entries actually written, which needn't equal the room that was offered.
  const auto count = static_cast<std::uint16_t>(record.streams_written);
  // Still sends one message, with the word 0 and no record, so that the absence of streams is
  // reported too.
  if (count == 0) report.send(receiverStreamTable, nullptr, {count});
  // Three streams give the word pairs 3 0, 3 1 and 3 2. At the largest count, 65535, the index
  // stops there without wrapping.
  for (std::uint16_t i = 0; i < count; ++i) report.send(receiverStreamTable, &streams[i], {count, i});
}

void twbCMCMonRxTopicLatencyConfigUpdate(Report& report) {
  vyrLatencyMonParams record{};
  if (vyrRxGetLatencyMonitoringParams(&report.rxTopic, &record, &report.error) == VYR_SUCCESS)
    report.send(latencyConfigTable, &record);
}

void twbCMCMonRxTopicLatencyInfoUpdate(Report& report) {
  sendLatency<vyrRxLatencyInfo>(report, report.rxTopic, vyrRxGetLatencyMonitoringParams, vyrRxGetLatencyInfo,
                                receiverLatencyTable);
}

// ---- All of them ----

struct Upload {
  MessageType type;
  // Returns nothing: a failed read is reported through Report::error.
  void (*run)(Report&);
  const char* name;
  // Used only for the busy message, so it must be kept in step with the function by hand.
  const char* source;  // the statistics operation
  std::uint32_t failureNumber;
  const char* failureText;
};

// The name comes from the function itself and can't drift from the pointer. The subject and tail
// must be string literals, because they are joined to the fixed text at compile time.
#define UPLOAD(type, function, source, number, subject, tail)                          \
  Upload {                                                                             \
    type, function, #function, source, number,                                         \
        "TWBCM client failed to submit the " subject " to the TWB CM Server for " tail \
  }

// Rows are found by type, so their order is free, but each type may appear only once: the search
// stops at the first match.
constexpr Upload uploads[] = {
    UPLOAD(TWBCM_MSG_MON_TX_CONFIG_STATS, twbCMCMonTConfigStatsUpdate, "vyr_TxGetConfigurationStatistics",
           65338, "transmitter configuration statistics", "no {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_TX_STATS, twbCMCMonTxStatsUpdate, "vyr_TxGetStatistics", 65337,
           "transmitter statistics", "node {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_TX_TOPIC_CONFIG, twbCMCMonTxTopicConfigUpdate, "vyr_TxGetTopicStatistics", 65339,
           "transmitter topic configuration statistics",
           "topic {0}. The error code is {1}. The error is {2}. "),
    UPLOAD(TWBCM_MSG_MON_TX_TOPIC_STREAM_STATS, twbCMCMonTxTopicStreamStatsUpdate, "vyr_TxGetTopicStatistics",
           65336, "transmitter streams statistics", "topic {0}. The error code is {1}. The error is {2}. "),
    UPLOAD(TWBCM_MSG_MON_TX_STREAM_ACK_STATS, twbCMCMonTxStreamAckStatsUpdate, "vyrTxGetTopicAckStatistics",
           65328, "transmitter stream ACK statistics",
           "topic {0}. The error code is {1}. The error is: {2} "),
    UPLOAD(TWBCM_MSG_MON_TX_TOPIC_LATENCY_CONFIG, twbCMCMonTxTopicLatencyConfigUpdate,
           "vyrTxGetLatencyMonitoringParams", 65361, "transmitter topic latency configuration information",
           "topic {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_TX_TOPIC_LATENCY_INFO, twbCMCMonTxTopicLatencyInfoUpdate,
           "vyrTxGetLatencyMonitoringParams", 65340, "transmitter topic latency information",
           "topic {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_RX_CONFIG_STATS, twbCMCMonRConfigStatsUpdate, "vyr_RxGetConfigurationStatistics",
           65414, "receiver configuration statistics",
           "topic {0}. The error code is {1}.  The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_RX_STATS, twbCMCMonRxStatsUpdate, "vyr_RxGetStatistics", 65335,
           "receiver statistics", "node {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_RX_TOPIC_CONFIG, twbCMCMonRxTopicConfigUpdate, "vyr_RxGetTopicStatistics", 65329,
           "receiver topic configuration statistics", "topic {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_RX_TOPIC_STATS, twbCMCMonRxTopicStatsUpdate, "vyr_RxGetTopicStatistics", 65330,
           "receiver topic statistics", "node {0}. The error code is {1}. The error is {2}. "),
    UPLOAD(TWBCM_MSG_MON_RX_TOPIC_TIER_STATS, twbCMCMonRxTopicTierStatsUpdate, "vyr_RxGetTopicStatistics",
           65362, "receiver topic tier statistics", "topic {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_RX_TOPIC_STREAM_STATS, twbCMCMonRxTopicStreamStatsUpdate, "vyr_RxGetTopicStatistics",
           65331, "receiver streams statistics", "node {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_RX_TOPIC_LATENCY_CONFIG, twbCMCMonRxTopicLatencyConfigUpdate,
           "vyrRxGetLatencyMonitoringParams", 65360, "receiver topic latency configuration information",
           "topic {0}. The error code is {1}. The error is {2}."),
    UPLOAD(TWBCM_MSG_MON_RX_TOPIC_LATENCY_INFO, twbCMCMonRxTopicLatencyInfoUpdate,
           "vyrRxGetLatencyMonitoringParams", 65341, "receiver topic latency information",
           "topic {0}. The error code is {1}. The error code is {2}."),
};

#undef UPLOAD

const Upload& uploadOf(MessageType type) {
  // The type must have a row, since the result of the search is dereferenced directly.
  return *std::ranges::find(uploads, type, &Upload::type);
}

}  // namespace

void upload(MessageType type, const MonitoringJob& job) {
  const Upload& kind = uploadOf(type);
  Report report{job, type, kind.name};
  // The function works on the report by reference, so the error it leaves can be examined once the
  // pass is over.
  runPass(kind.name, [&] { kind.run(report); });
  // An invalid instance is passed over as quietly as a success.
  if (report.error == 0 || report.error == VYR_ERR_INSTANCE_INVALID) return;
  // An empty object_name marks a job for the whole node, and the instance name is logged in place
  // of the topic's.
  vyr_log(job.context.logger, {kind.failureNumber, Level::fullDetail, kind.failureText},
          job.object_name.empty() ? job.context.instance_name : job.topic_name, report.error,
          errorText(report.error));
}

void reportBusy(MessageType type, Logger logger) {
  const Upload& kind = uploadOf(type);
  // Names the library function that was not called. The line is the one of this statement, the
  // same for every upload.
  vyr_log(logger, libraryBusy, kind.source, __LINE__, kind.name);
}

// Lets a caller that already holds the topic's statistics send the tier part without another read.
// The type is fixed and has a row, so the lookup succeeds, and the temporary Report lives until
// send has returned.
int sendTierStatistics(const MonitoringJob& job, const vyrRxTopicStatistics& statistics) {
  if (statistics.tier_statistics == nullptr) return VYR_FAILURE;
  constexpr MessageType type = TWBCM_MSG_MON_RX_TOPIC_TIER_STATS;
  return Report{job, type, uploadOf(type).name}.send(receiverTierTable, statistics.tier_statistics);
}

}  // namespace kx::twb::cm
