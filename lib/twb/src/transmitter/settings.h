// The advanced settings of an instance, and the "key=value" texts that change them.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

#include "lib/twb/include/vyr_transmitter.h"
#include "lib/twb/src/foundation/log.h"

namespace kx::twb::tx {

inline constexpr std::int32_t topicSlots = 4096;
inline constexpr std::int32_t largestMemoryKBytes = 4000000;
inline constexpr std::int32_t defaultRepairPortLow = 35000;
inline constexpr std::int32_t defaultRepairPortHigh = 60000;

// AdaptivePacketRate: whose load makes batches wait. 0 is nobody's.
inline constexpr std::int32_t adaptToTransmitter = 1;
inline constexpr std::int32_t adaptToReceivers = -1;

// Any of them may be changed while the threads run.
using Setting = std::atomic<std::int32_t>;

// Reported, and read by nothing: IbRecv- and IbSendSocketBufferSizeKbyte, StreamsPerFireout, MinTrimSize,
// PacketsPerRoundWhenCleaning, MaintenanceLoop, InterHeartbeatMaxMilli and batchMode.
struct AdvancedSettings {
  Setting UdpRecvSocketBufferSizeKbyte{1000};
  Setting IbRecvSocketBufferSizeKbyte{1000};
  Setting TcpRecvSocketBufferSizeKbyte{64};
  Setting UdpSendSocketBufferSizeKbyte{0};
  Setting IbSendSocketBufferSizeKbyte{4096};
  Setting TcpSendSocketBufferSizeKbyte{64};
  Setting MaxPendingQueueKBytes{20000};
  Setting MaxStreamsPerTransmitter{2048};
  Setting MaxFireOutThreads{1};
  Setting MaxFireOutQueues{4};
  Setting StreamsPerFireout{1};
  Setting FireoutPollMicro{0};
  Setting ThreadPriority{0};
  std::atomic<std::uint64_t> ThreadAffinity{0};
  Setting PacketsPerRound{20};
  Setting PacketsPerRoundWhenCleaning{5};
  Setting RdataSendPercent{90};
  Setting CleaningMarkPercent{80};
  Setting MinTrimSize{0};
  Setting MaintenanceLoop{100};
  Setting InterHeartbeatAmbientMilli{10000};
  Setting InterHeartbeatMinMilli{0};  // these two begin as shares of HeartbeatTimeoutMilli
  Setting InterHeartbeatMaxMilli{0};
  Setting SnapshotCycleMilli{0};
  Setting PrintStreamInfo_tx{1};
  Setting RepairAlertRateHigh{-1};
  Setting RepairAlertRateLow{-1};
  Setting FixedRepairPort{-1};
  Setting AdaptivePacketRate{0};
  Setting MinBatchingMicro{20};
  Setting MaxBatchingMicro{500};
  Setting AdaptiveFeedback{1};
  Setting AdaptiveGlobal{0};
  Setting LatencyMonSampleRate{0};
  Setting HistoryTrimmingIntervalMilli{100};
  Setting evntStrucQsize{128};
  Setting evntQsize{128};
  Setting DefaultLogLevel{0};
  Setting RdataRateLimit{0};
  Setting RepairPortRangeLow{defaultRepairPortLow};
  Setting RepairPortRangeHigh{defaultRepairPortHigh};
  Setting RepairSuppressionMicro{0};
  Setting SyncEventLevel{0};
  Setting DWTLevel{0};
  Setting LBThreadPollMicro{0};
  Setting LBThreadPriority{0};
  std::atomic<std::uint64_t> LBThreadAffinity{0};
  Setting ThreadTerminationTimeoutMilli{0};

  // The rest belongs to the transmitter API mutex.
  std::string batchMode = "Disabled";
  std::string LogFile = "STD";
  std::string StreamIdManagementPath;
  std::string ExternalMonitorLibrary = "None";
  std::string ExternalMonitorConfig = "None";
  std::string DWTCluster = "default";
  bool monitorConfigured = false;

  double minBatchingSeconds() const { return MinBatchingMicro * 1e-6; }
  double maxBatchingSeconds() const { return MaxBatchingMicro * 1e-6; }
  double repairSuppressionSeconds() const { return RepairSuppressionMicro * 1e-6; }
};

// False for an unknown key or a refused value. A number out of range is replaced, not refused.
bool vyr_tx_parse_config_line(std::string_view line, AdvancedSettings& settings);

// These two log what they refuse and go on. A named file that cannot be read fails check_tx_config later.
void read_tx_advanced_config(vyrTConfig& config, AdvancedSettings& settings, Logger logger);
void apply_tx_ancillary_params(const vyrTConfig& config, AdvancedSettings& settings, Logger logger);

// A name as it is compared with "NONE", "ANY" and "STD": its first seven characters, trimmed and in capitals.
std::string keywordOf(std::string_view name);

}  // namespace kx::twb::tx
