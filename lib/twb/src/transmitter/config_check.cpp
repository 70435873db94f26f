#include "lib/twb/src/transmitter/config_check.h"

#include <algorithm>
#include <cstring>

#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/network/interfaces.h"
#include "lib/twb/src/transmitter/instance.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/parameter_check.h"

namespace kx::twb::tx {
namespace {

constexpr std::int32_t mostSupplementalInterfaces = 63;

void requireRange(ParameterCheck& check, const char* name, std::int32_t value, std::int32_t low,
                  std::int32_t high) {
  check.require(within(value, low, high), says::outOfRange, name, value, low, high);
}

void requireIpVersion(ParameterCheck& check, const LogMessage& refusal, const char* name,
                      std::int32_t value) {
  check.require(within(value, VYR_IPver_IPv4, VYR_IPver_BOTH), refusal, name, value, VYR_IPver_IPv4, "IPv4",
                VYR_IPver_IPv6, "IPv6", VYR_IPver_ANY, "ANY", VYR_IPver_BOTH, "BOTH");
}

void checkProtocol(ParameterCheck& check, std::int32_t protocol) {
  const bool infiniBand = protocol == VYR_PGM_IB || protocol == VYR_PGM_IB_IP || protocol == VYR_TCP_IB;
  const bool known = protocol == VYR_PGM_IP || protocol == VYR_PGM_UDP || protocol == VYR_TCP ||
                     protocol == VYR_MULTI_PROTOCOL;
  if (infiniBand)
    check.require(false, says::protocolNotSupported, protocol, protocolName(protocol));
  else
    check.require(known, says::protocolNotValid, "Protocol", protocol, VYR_PGM_IP, "VYR_PGM_IP", VYR_PGM_UDP,
                  "VYR_PGM_UDP", VYR_TCP, "VYR_TCP", VYR_MULTI_PROTOCOL, "VYR_MULTI_PROTOCOL");
  check.print("Protocol={0}, ", protocol);
}

void checkNumbers(ParameterCheck& check, const vyrTConfig& config) {
  requireIpVersion(check, says::notOneOfFour, "IPVersion", config.IPVersion);
  check.print("IPVersion={0}, ", config.IPVersion);
  requireRange(check, "DataPort", config.DataPort, 0, UINT16_MAX);
  check.print("DataPort={0}, ", config.DataPort);
  requireRange(check, "LogLevel", config.LogLevel, 0, 9);
  check.print("LogLevel={0}, ", config.LogLevel);
  check.require(within(config.LimitTransRate, VYR_RATE_DISABLED, VYR_RATE_DYNAMIC), says::notOneOfThree,
                "LimitTransRate", config.LimitTransRate, VYR_RATE_DISABLED, "Disabled", VYR_RATE_STATIC,
                "Static", VYR_RATE_DYNAMIC, "Dynamic");
  check.print("LimitTransRate={0}, ", config.LimitTransRate);
  if (config.LimitTransRate != VYR_RATE_DISABLED)
    requireRange(check, "TransRateLimitKbps", config.TransRateLimitKbps, 8, INT32_MAX);
  check.print("TransRateLimitKbps={0}, ", config.TransRateLimitKbps);
  requireRange(check, "PacketSizeBytes", config.PacketSizeBytes, 300, largestPacket);
  check.print("PacketSizeBytes={0}, ", config.PacketSizeBytes);
  requireRange(check, "McastSocketTTL", config.McastSocketTTL, 0, UINT8_MAX);
  check.print("McastSocketTTL={0}, MulticastLoop={1}, ", config.McastSocketTTL, config.MulticastLoop);
  requireRange(check, "HeartbeatTimeoutMilli", config.HeartbeatTimeoutMilli, 0, INT32_MAX);
  check.print("HeartbeatTimeoutMilli={0}, ", config.HeartbeatTimeoutMilli);
  requireRange(check, "direct_send_sockets", config.direct_send_sockets, 0, 1);
  check.print("direct_send_sockets={0}, ", config.direct_send_sockets);
}

void checkMemory(ParameterCheck& check, const vyrTConfig& config, std::int32_t pending) {
  const std::int32_t all = config.MaxMemoryAllowedKBytes, history = config.MinimalHistoryKBytes;
  if (check.require(all <= largestMemoryKBytes, says::tooLarge, "MaxMemoryAllowedKBytes", all,
                    largestMemoryKBytes) &&
      check.require(history <= largestMemoryKBytes, says::tooLarge, "MinimalHistoryKBytes", history,
                    largestMemoryKBytes)) {
    const std::int64_t least = (std::int64_t{pending} + history) * 12 / 10;
    check.require(all >= least && all >= 0 && history >= 0 && pending >= config.PacketSizeBytes / 200,
                  says::memoryTooSmall, "MaxMemoryAllowedKBytes", all, least);
  }
  check.print("MaxMemoryAllowedKBytes={0}, MinimalHistoryKBytes={1}, ", all, history);
}

void checkInterfaceEntries(ParameterCheck& check, const vyrTConfig& config) {
  const std::int32_t count = config.networkInterfacesLength;
  if (!check.include(check_config_net_ifs(config.networkInterfaces, count, config.Protocol, config.IPVersion,
                                          check.logger())))
    return;
  check.print("networkInterfacesLength={0}, ", count);
  if (count == 0) return;
  check.print("networkInterfaces=[ ");
  for (const vyrNetworkIf& entry : std::span(config.networkInterfaces, static_cast<std::size_t>(count)))
    check.print("(net_if_id={0} protocol={1} network_interface={2} is_bond={3}) ", entry.net_if_id,
                entry.protocol, entry.network_interface, entry.is_bond);
  check.print("], ");
}

void checkInterfaceTexts(ParameterCheck& check, vyrTConfig& config) {
  const std::int32_t count = config.supplementalInterfacesLength;
  check.print("MulticastInterface={0}, ", textOf(config.MulticastInterface));
  if (cfg_to_upper(textOf(config.MulticastInterface)) == "NONE") copyText(config.MulticastInterface, "NONE");
  check.print("supplementalInterfacesLength={0}, ", count);
  if (!check.require(within(count, 0, mostSupplementalInterfaces), says::valueOutOfRange,
                     "supplementalInterfacesLength", count, 0, mostSupplementalInterfaces))
    return;
  if (count == 0 || !check.require(config.supplementalInterfaces != nullptr, says::valueNotValid,
                                   "supplementalInterface", "NULL"))
    return;
  check.print("supplementalInterfaces=[ ");
  for (std::int32_t i = 0; i < count; ++i) {
    const char* text = config.supplementalInterfaces[i];
    if (check.require(text != nullptr, says::valueNotValid, formatted("supplementalInterface[%d]", i),
                      "NULL"))
      check.print("{0} ", text);
  }
  check.print("], ");
}

void checkManagerAddresses(ParameterCheck& check, const twbCMParameters& parameters) {
  check.print("twbcm_addrs=[ ");
  const char* name = "twbcm_params->twbcm_addrs";
  if (!check.require(parameters.twbcm_addrs != nullptr, says::coordinationAddressNotValid, name, 0)) return;
  for (std::int32_t i = 0; i < parameters.twbcm_addrs_length; ++i) {
    const twbCMServerAddress& address = parameters.twbcm_addrs[i];
    const bool terminated =
        strnlen(address.ip_address, sizeof address.ip_address) < sizeof address.ip_address;
    if (check.require(terminated && within(address.port_number, 0, UINT16_MAX),
                      says::coordinationAddressNotValid, name, i))
      check.print("{0}|{1} ", textOf(address.ip_address), address.port_number);
  }
}

void check_twbcm_params(ParameterCheck& check, const twbCMParameters& parameters) {
  const bool initialised = check.require(parameters.header.marker == VYR_STRUCT_MARKER,
                                         says::coordinationNotInitialised, "twbcm_params");
  requireIpVersion(check, says::coordinationIpVersion, "twbcm_params->ip_version", parameters.ip_version);
  const bool hasAddresses =
      check.require(parameters.twbcm_addrs_length >= 1, says::coordinationWithoutAddress,
                    "twbcm_params->twbcm_addrs_length", parameters.twbcm_addrs_length);
  check.print("twbcm_params(");
  check.print("ip_version={0}, ", parameters.ip_version);
  check.print("action_timeout_milli={0}, ", parameters.request_timeout_milli);
  check.print("heartbeat_timeout_milli={0}, ", parameters.heartbeat_timeout_milli);
  check.print("heartbeat_interval_milli={0}, ", parameters.heartbeat_interval_milli);
  check.print("application_id={0}, ", textOf(parameters.application_id));
  check.print("client_id={0}, ", textOf(parameters.client_id));
  check.print("twbcm_addrs_length={0}, ", parameters.twbcm_addrs_length);
  if (initialised && hasAddresses) checkManagerAddresses(check, parameters);
  check.print("]), ");
}

void checkBalancerMemory(ParameterCheck& check, const vyrTConfig& config) {
  requireRange(check, "LBLayerBuffersSizeBytes", config.LBLayerBuffersSizeBytes, 64, 1048576);
  requireRange(check, "LBLayerMaxMemoryKBytes", config.LBLayerMaxMemoryKBytes, 5000, largestMemoryKBytes);
  check.print("LBLayerMaxMemoryKBytes={0}, LBLayerBuffersSizeBytes={1}, ", config.LBLayerMaxMemoryKBytes,
              config.LBLayerBuffersSizeBytes);
}

void checkAdvancedFile(ParameterCheck& check, const vyrTConfig& config) {
  const std::string name(textOf(config.AdvanceConfigFile));
  check.print("AdvanceConfigFile={0}], ", name);
  if (name.empty() || name == "NONE") return;
  int error = 0;
  const File file = vyr_fopen_utf8(name.c_str(), "r", error);
  check.require(file && forEachConfigLine(*file, [](std::string_view) {}), says::fileNotReadable,
                "AdvanceConfigFile", cfg_to_upper(name));
}

void mendSettings(AdvancedSettings& s) {
  if (s.RepairAlertRateHigh > 0 && s.RepairAlertRateLow < 0) s.RepairAlertRateLow = s.RepairAlertRateHigh / 2;
  s.InterHeartbeatMaxMilli = std::max<std::int32_t>(s.InterHeartbeatMaxMilli, s.InterHeartbeatMinMilli);
  s.MaxBatchingMicro = std::max<std::int32_t>(s.MaxBatchingMicro, s.MinBatchingMicro);
  if (s.RepairPortRangeLow < 1 || !within(s.RepairPortRangeHigh, s.RepairPortRangeLow, UINT16_MAX)) {
    s.RepairPortRangeLow = defaultRepairPortLow;
    s.RepairPortRangeHigh = defaultRepairPortHigh;
  }
  s.RepairSuppressionMicro = std::max<std::int32_t>(s.RepairSuppressionMicro, 0);
}

void printSettings(const ParameterCheck& check, const AdvancedSettings& s) {
  check.print("Advanced: [");
  check.print("RecvSocketBufferSizeKbyte={0}, SendSocketBufferSizeKbyte={1}, MaxPendingQueueKBytes={2}, ",
              s.UdpRecvSocketBufferSizeKbyte, s.UdpSendSocketBufferSizeKbyte, s.MaxPendingQueueKBytes);
  check.print(
      "MaxStreamsPerTransmitter={0}, MaxFireOutThreads={1}, StreamsPerFireout={2}, MaxFireOutQueues={3}, ",
      s.MaxStreamsPerTransmitter, s.MaxFireOutThreads, s.StreamsPerFireout, s.MaxFireOutQueues);
  check.print("FireoutPollMicro={0}, ThreadPriority={1}, ThreadAffinity={2}, ", s.FireoutPollMicro,
              s.ThreadPriority, Hex(s.ThreadAffinity.load()));
  check.print("PacketsPerRound={0}, PacketsPerRoundWhenCleaning={1}, RdataSendPercent={2}, ",
              s.PacketsPerRound, s.PacketsPerRoundWhenCleaning, s.RdataSendPercent);
  check.print("CleaningMarkPercent={0}, MinTrimSize={1}, MaintenanceLoop={2}, ", s.CleaningMarkPercent,
              s.MinTrimSize, s.MaintenanceLoop);
  check.print("InterHeartbeatAmbientMilli={0}, InterHeartbeatMinMilli={1}, InterHeartbeatMaxMilli={2}, ",
              s.InterHeartbeatAmbientMilli, s.InterHeartbeatMinMilli, s.InterHeartbeatMaxMilli);
  check.print(
      "SnapshotCycleMilli={0}, RepairAlertRateHigh={1}, RepairAlertRateLow={2},  FixedRepairPort={3}, "
      "RepairSuppressionMicro={4}, ",
      s.SnapshotCycleMilli, s.RepairAlertRateHigh, s.RepairAlertRateLow, s.FixedRepairPort,
      s.RepairSuppressionMicro);
  check.print(
      "AdaptivePacketRate=[batchMode={0} MinBatchingMicro={1} MaxBatchingMicro={2}], "
      "PrintStreamInfo_tx={3}, ",
      s.batchMode, s.MinBatchingMicro, s.MaxBatchingMicro, s.PrintStreamInfo_tx);
  check.print(
      "LatencyMonSampleRate={0}, HistoryTrimmingIntervalMilli={1}, evntStrucQsize={2}, "
      "ThreadTerminationTimeoutMilli={3}, ",
      s.LatencyMonSampleRate, s.HistoryTrimmingIntervalMilli, s.evntStrucQsize,
      s.ThreadTerminationTimeoutMilli);
  check.print(
      "evntQsize={0}, DefaultLogLevel={1}, LogFile={2},RdataRateLimit={3}, RepairPortRangeLow={4}, "
      "RepairPortRangeHigh={5}, SyncEventLevel={6}, DWTLevel={7}, DWTCluster={8}, ",
      s.evntQsize, s.DefaultLogLevel, s.LogFile, s.RdataRateLimit, s.RepairPortRangeLow,
      s.RepairPortRangeHigh, s.SyncEventLevel, s.DWTLevel, s.DWTCluster);
  check.print("LBThreadPollMicro={0}, LBThreadPriority={1}, LBThreadAffinity={2} ", s.LBThreadPollMicro,
              s.LBThreadPriority, s.LBThreadAffinity);
  check.print(
      "UdpRecvSocketBufferSizeKbyte={0}, IbRecvSocketBufferSizeKbyte={1}, TcpRecvSocketBufferSizeKbyte={2}, "
      "UdpSendSocketBufferSizeKbyte={3}, IbSendSocketBufferSizeKbyte={4}, TcpSendSocketBufferSizeKbyte={5}]",
      s.UdpRecvSocketBufferSizeKbyte, s.IbRecvSocketBufferSizeKbyte, s.TcpRecvSocketBufferSizeKbyte,
      s.UdpSendSocketBufferSizeKbyte, s.IbSendSocketBufferSizeKbyte, s.TcpSendSocketBufferSizeKbyte);
  check.print(", StreamIdManagementPath={0} ", s.StreamIdManagementPath);
}

}  // namespace

bool check_tx_config(vyrTConfig& config, AdvancedSettings& settings, Logger logger) {
  ParameterCheck check(logger, VyrLogRecord(logger, Level::information, says::configurationRecord));
  check.print("The VYR transmitter is being created using the following configuration parameters: Basic: [");
  checkProtocol(check, config.Protocol);
  checkNumbers(check, config);
  checkMemory(check, config, settings.MaxPendingQueueKBytes);
  checkInterfaceEntries(check, config);
  if (config.networkInterfacesLength < 1) checkInterfaceTexts(check, config);
  if (config.twbcm_params != nullptr)
    check_twbcm_params(check, *config.twbcm_params);
  else
    check.print("twbcm_params={0}, ", 0);
  check.print("on_event={0}, ", addressOf(config.on_event));
  checkBalancerMemory(check, config);
  checkAdvancedFile(check, config);
  mendSettings(settings);
  printSettings(check, settings);

  if (check.passed()) vyr_log(logger, says::versionRunning, buildIdentifier, 0, 10, 11, "Linux");
  if (settings.RepairAlertRateHigh > 0 && config.on_event == nullptr)
    vyr_log(logger, says::repairAlertWithoutCallback);
  return check.passed();
}

}  // namespace kx::twb::tx
