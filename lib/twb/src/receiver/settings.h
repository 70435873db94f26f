// A receiver's two layers of configuration: the caller's structure, and the advanced keys.
#pragma once

#include <cstdint>
#include <limits>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/foundation/log.h"
#include "lib/twb/src/network/sockets.h"
#include "lib/twb/src/receiver/relaxed.h"

namespace kx::twb::rx {

inline constexpr std::int32_t largestValue = std::numeric_limits<std::int32_t>::max();
inline constexpr std::int32_t mostTopics = 4096;
inline constexpr std::int32_t mostPortEntries = 100;
inline constexpr std::int32_t highestPort = 65535;
inline constexpr std::int32_t highestLogLevel = 9;

// ---- Basic configuration ----

// A vyrPort that owns what it points to.
struct PortEntry {
  vyrPort port{};  // its two pointers are null
  std::optional<vyrShmInfo> segment;
  std::optional<std::string> backupInterface;

  // As callers see it; it points into this entry.
  vyrPort view() const;
};

// An entry of the interface table.
struct RxInterface {
  std::int32_t id = 0;
  std::int32_t protocol = VYR_PGM_UDP;
  std::string text;
  std::int32_t isBond = 0;

  InterfaceChoice local{};                     // empty until it is opened
  std::unique_ptr<VyrSocket> multicastNaks{};  // with EnableMulticastNacks
};

// After the start it changes only under the API mutex.
struct RxConfig {
  vyrRConfig basic{};  // its pointers are the caller's, and are cleared when the creation ends
  std::vector<PortEntry> ports;
  std::vector<std::uint8_t> p2pId;
  std::list<RxInterface> interfaces;  // only grows; ports point to its entries

  bool hasConfiguredInterfaces() const { return basic.networkInterfacesLength != 0; }
  const RxInterface* findInterface(std::int32_t id) const;
};

// Leaves out what the check will refuse.
RxConfig copyConfiguration(const vyrRConfig& given);

// ---- Advanced configuration ----

using Setting = Relaxed<std::int32_t>;

struct TierSettings {
  std::uint64_t PAXTThreadAffinity = 0;
  std::int32_t PAXTThreadPriority = 0;
  std::int32_t PAXTThreadStackSize = 0;
  std::int32_t PAXTRecvPacketsPerRound = 100;
  std::int32_t PAXTRecvPacketNPoll = 0;
  std::int32_t PAXTOrderInfoConfIntervalMilli = 1000;
  std::int32_t PAXTCtrlStateIntervalMilli = 60000;
  std::int32_t PAXTMaxAppMsgAckEntries = 65536;
  std::int32_t PAXTLogLevel = 0;
  std::int32_t PAXTCheckpointIntervalMilli = 0;
  std::int32_t PAXTStreamTimeoutMilli = 300000;
  std::int32_t PAXTSyncWindowSizeKB = 10000;
  std::int32_t PAXTSyncTimeoutMilli = 15000;
  std::int32_t PAXTRecvPacketPollMicro = 0;
  std::int32_t PAXTIntraTierMsgSizeBytes = 8000;
  std::int32_t PAXTIntraTierMaxMemoryKB = 65536;
  std::int32_t PAXTLoggingControl = 0;
  std::int32_t PAXTThreadTerminationTimeoutMilli = 0;
  std::int32_t SnapshotCycleMilli = 0;
};

// Times are milliseconds unless their name says otherwise. Reported, and read by nothing: fragQsize,
// packQsize, IbRecv- and IbSendSocketBufferSizeKbyte, LongWaitMili, LongWaitNano and TcpReuseAddress.
struct RxAdvanced {
  Setting NumExthreads = 0;
  Setting NumMAthreads = 1;
  Setting UseNoMA = 1;
  Setting ThreadPriority = 0;
  std::uint64_t ThreadAffinity = 0;
  Setting ThreadStackSize = 0;
  Setting RecvPacketSize = 8192;
  Setting evntStrucQsize = 128;
  Setting nackQsize = 2048;
  Setting evntQsize = 128;
  Setting rsrvQsize = 1024;
  Setting fragQsize = 1024;
  Setting packQsize = 0;
  Setting UdpRecvSocketBufferSizeKbyte = 0;  // these two start as SocketBufferSizeKBytes
  Setting IbRecvSocketBufferSizeKbyte = 0;
  Setting TcpRecvSocketBufferSizeKbyte = 256;
  Setting UdpSendSocketBufferSizeKbyte = 0;
  Setting IbSendSocketBufferSizeKbyte = 0;
  Setting TcpSendSocketBufferSizeKbyte = 0;
  Setting HeartbeatTimeout = 0;
  Setting RejectedStreamTimeout = 0;
  Setting BaseWaitMili = 9;
  Setting LongWaitMili = 64;
  Setting BaseWaitNano = 9000000;
  Setting LongWaitNano = 64000000;
  Setting SnapShotCycle = 0;
  Setting PrintStreamInfo_rx = 1;
  Setting MemoryCrisisCycle = 100;
  Setting MemoryAlertPctHi = 0;
  Setting MemoryAlertPctLo = 0;
  Setting NackGenerCycle = 16;
  Setting TaskTimerCycle = 1;
  Setting NackTimeoutBOF = 0;
  Setting NackTimeoutNCF = 150;
  Setting NackTimeoutData = 200;
  Setting NackTimeoutEvent = largestValue;
  Setting NackRetriesNCF = 256;
  Setting NackRetriesData = 512;
  Setting MaxNacksPerCycle = 1024;
  Setting MaxSqnPerNack = 62;
  Setting MaxNackRetries = 0;
  Setting NackRetryInterval = 0;
  Setting MaxNackTime = 0;
  Setting MaxNackGap = 0;
  Setting MaxRepairRequestRate = 0;
  Setting NackAlertRateHi = 0;
  Setting NackAlertRateLo = 0;
  Setting EnableMulticastNacks = 0;
  Setting MaxMulticastNackRate = 500;
  Setting RecvPacketNpoll = 1;
  Setting RecvPacketPollMicro = 0;
  Setting UseJoinRefCount = 0;
  Setting MbuFilterMcastAddr = 1;
  Setting SyncEventLevel = 0;
  Setting TcpReuseAddress = 1;
  Setting TcpBindRetryTime = 3000;
  Setting ThreadTerminationTimeoutMilli = 0;
  Setting MonSampleRate = 0;
  std::string ExtMonLib = "None";
  std::string ExtMonCfg = "None";
  Setting MaxTopicsPerInstance = mostTopics;
  Setting LogLevel = 0;
  std::string LogFile = "std";
  Setting DWTLevel = 0;
  std::string DWTCluster = "default";
  TierSettings tier;

  bool tellsLossAtOnce() const { return SyncEventLevel >= 2; }
};

enum class KeySet { atCreation, atRunTime };

// False for a line that is refused.
bool vyr_rx_parse_config_line(KeySet keys, RxAdvanced& advanced, std::string_view line);

// The defaults, then the advanced file, then the ancillary parameters. False when a named file cannot be
// read.
bool read_rx_config(const vyrRConfig& basic, RxAdvanced& advanced, Logger logger);

// Applies the texts that are valid, within their ranges. False when one was not.
bool changeAtRunTime(RxAdvanced& advanced, const char* const* texts, std::int32_t count, Logger logger);

// ---- Checks, in the order in which a creation makes them. Each logs all that it finds ----

bool checkBasicConfiguration(RxConfig& config, Logger logger);
void clampAdvancedConfiguration(RxAdvanced& advanced, Logger logger);
bool checkMemory(const vyrRConfig& basic, RxAdvanced& advanced, Logger logger);

// How many packet buffers the memory limit allows.
std::int64_t packetBudget(const vyrRConfig& basic, const RxAdvanced& advanced);

// False, with the message, for a value outside the range.
bool checkRange(std::string_view name, std::int32_t value, std::int32_t lowest, std::int32_t highest,
                Logger logger);

}  // namespace kx::twb::rx
