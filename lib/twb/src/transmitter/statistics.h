// Reports on instances and topics.
#pragma once

#include <span>

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

// Of all topics since the instance was created, the closed ones too.
Counts instanceCounts(VyrTxInstance& instance);

// Writes the report into the log. Takes no API mutex.
void snapshot_report_T(VyrTxInstance& instance);

// ---- No API mutex is needed, since callbacks may ask. Those with a result give 0 or -1 ----

int vyr_TxGetStatistics(const std::int32_t* number, vyrTxStatistics* report, bool withTopics, int* error);
int vyr_TxGetTopicStatistics(const vyrTxTopicHandle* handle, vyrTxTopicStatistics* report, int* error);
int vyr_TxGetLatencyInfo(const vyrTxTopicHandle* handle, vyrTxLatencyInfo* info, int* error);

void fill_tx_topic_stats(vyrTxTopic& topic, vyrTxTopicStatistics& report);
void reset_tx_topic_stats(vyrTxTopic& topic);
void resetInstanceStatistics(VyrTxInstance& instance);
void fillAckStatistics(const vyrTxTopic& topic, vyrTxTopicAckStatistics& report);

// Under the transmitter API mutex: settings may change.
int vyr_TxGetConfigurationStatistics(const std::int32_t* number, vyrTConfigStatistics* report, int* error);

// ---- For the coordination manager ----

struct TopicDestinationInfo {
  char address[VYR_HOSTNAME_STR_LEN];
  std::int32_t dataPort, repairPort;
};

struct TopicInfo {
  std::span<TopicDestinationInfo> destinations;  // the caller's; cut to those that were filled
  char name[256] = "";
  std::int32_t kind = 0;
  std::int32_t protocol = 0, reliability = 0, briskLaneMode = 0, messageProperties = 0, transport = 0,
               feedbackMode = 0, mbuIpVersion = 0;
};

// The handle is 65,536 x instance + slot + 1. 0, -1, or VYR_BUSY after half a second without the API mutex.
int get_tx_topic_info(TopicInfo& info, std::int32_t packedHandle);

}  // namespace kx::twb::tx
