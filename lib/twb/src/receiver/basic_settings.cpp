// The instance's copy of the caller's configuration, and its check.
#include <algorithm>

#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/port_entries.h"
#include "lib/twb/src/receiver/settings.h"

namespace kx::twb::rx {
namespace {

constexpr std::int32_t firstVersionWithFaultPolicy = 2301;
constexpr std::int32_t smallestSocketBufferKBytes = 64;

// Four protocols pass. The three IB values are recognised but refused with a message of their own,
// while an unknown number gets the message that lists the accepted ones.
bool checkProtocol(int protocol, Logger logger) {
  switch (protocol) {
    case VYR_PGM_IP:
    case VYR_PGM_UDP:
    case VYR_TCP:
    case VYR_MULTI_PROTOCOL: return true;
    case VYR_PGM_IB:
    case VYR_PGM_IB_IP:
    case VYR_TCP_IB:
      vyr_log(logger, message::protocolNotSupported, protocol, protocolName(protocol));
      return false;
    default:
      vyr_log(logger, message::badProtocol, "Protocol", protocol, VYR_PGM_IP, "VYR_PGM_IP", VYR_PGM_UDP,
              "VYR_PGM_UDP", VYR_TCP, "VYR_TCP", VYR_MULTI_PROTOCOL, "VYR_MULTI_PROTOCOL");
      return false;
  }
}

// Any number from VYR_IPver_IPv4 to VYR_IPver_BOTH passes, so the check relies on the numeric
// order of these constants.
bool checkIpVersion(int version, Logger logger) {
  if (version >= VYR_IPver_IPv4 && version <= VYR_IPver_BOTH) return true;
  vyr_log(logger, message::badIpVersion, "IPVersion", version, VYR_IPver_IPv4, "IPv4", VYR_IPver_IPv6, "IPv6",
          VYR_IPver_ANY, "ANY", VYR_IPver_BOTH, "BOTH");
  return false;
}

// Zero and negative sizes pass unchecked and unlogged. Of the positive ones, 1 to 63 are refused
// and 64 is the smallest accepted.
bool checkSocketBuffer(std::int32_t kbytes, Logger logger) {
  return kbytes <= 0 ||
         checkRange("SocketBufferSizeKBytes", kbytes, smallestSocketBufferKBytes, largestValue, logger);
}

// The count is checked before the pointer: a null array is fine with a count of 0, but not with a
// positive one.
bool checkAncillaryParams(const vyrRConfig& basic, Logger logger) {
  if (!checkRange("Nparams", basic.Nparams, 0, largestValue, logger)) return false;
  if (basic.Nparams == 0 || basic.AncillaryParams != nullptr) return true;
  vyr_log(logger, message::ancillaryParamsMissing, basic.Nparams);
  return false;
}

// An empty name, or "none" in any mix of cases, means that there is no file. Otherwise the file is
// opened and read to its end with a callback that drops each line, so this tests readability and
// not content.
bool checkAdvancedFile(const vyrRConfig& basic, Logger logger) {
  const std::string name(textOf(basic.AdvanceConfigFile));
  if (name.empty() || cfg_to_upper(name) == "NONE") return true;
  int error = 0;
  const File file = vyr_fopen_utf8(name.c_str(), "r", error);
  if (file && forEachConfigLine(*file, [](std::string_view) {})) return true;
  vyr_log(logger, message::fileNotReadable, "AdvanceConfigFile", name);
  return false;
}

}  // namespace

// The result points into the interfaces vector, so it holds only until that vector changes. With
// duplicate ids the first entry wins.
const RxInterface* RxConfig::findInterface(std::int32_t id) const {
  const auto found = std::ranges::find(interfaces, id, &RxInterface::id);
  return found != interfaces.end() ? &*found : nullptr;
}

RxConfig copyConfiguration(const vyrRConfig& given) {
  RxConfig config;
  config.basic = given;
  // A length outside 1 to mostPortEntries leaves the ports empty and logs nothing here.
  if (given.UdpPorts != nullptr && given.UdpPortsLength > 0 && given.UdpPortsLength <= mostPortEntries) {
    for (const vyrPort& port : std::span(given.UdpPorts, given.UdpPortsLength)) {
      PortEntry& entry = config.ports.emplace_back(copyPortEntry(port));
      // For a caller with an api_version below 2301 the policy is forced to 0, whatever its
      // structure held: 2300 clears it, 2301 keeps it.
      if (entry.segment && given.header.api_version < firstVersionWithFaultPolicy)
        entry.segment->fault_detection_policy = 0;
    }
  }
  if (given.p2pId != nullptr && given.p2pId_length > 0) {
    const auto* bytes = static_cast<const std::uint8_t*>(given.p2pId);
    config.p2pId.assign(bytes, bytes + given.p2pId_length);
  }
  return config;
}

// Both bounds are allowed values.
bool checkRange(std::string_view name, std::int32_t value, std::int32_t lowest, std::int32_t highest,
                Logger logger) {
  if (value >= lowest && value <= highest) return true;
  vyr_log(logger, message::valueOutOfRange, name, value, lowest, highest);
  return false;
}

bool checkBasicConfiguration(RxConfig& config, Logger logger) {
  const vyrRConfig& basic = config.basic;
  // The results are joined with &= and not with &&, so a failed check does not stop the later ones
  // and one call logs the complaints of them all. Later checks must therefore cope with a protocol
  // or IP version that was just refused.
  bool valid = checkProtocol(basic.Protocol, logger);
  valid &= checkIpVersion(basic.IPVersion, logger);
  valid &= check_config_net_ifs(basic.networkInterfaces, basic.networkInterfacesLength, basic.Protocol,
                                basic.IPVersion, logger);
  valid &= check_udp_ports(config, PortsToCheck::all, logger);
  valid &= checkRange("LogLevel", basic.LogLevel, 0, highestLogLevel, logger);
  valid &= checkSocketBuffer(basic.SocketBufferSizeKBytes, logger);
  valid &= checkAncillaryParams(basic, logger);
  valid &= checkAdvancedFile(basic, logger);
  return valid;
}

}  // namespace kx::twb::rx
