#include <algorithm>
#include <limits>
#include <span>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/foundation/messages.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/network/interfaces.h"
#include "lib/twb/src/network/messages.h"

namespace kx::twb {
namespace {

namespace messages = network_messages;

constexpr std::int32_t mostEntries = 64;

// Logs faults and remembers that there was one.
struct Findings {
  Logger logger;
  bool clean = true;

  template <typename... Arguments>
  void add(const LogMessage& message, const Arguments&... arguments) {
    vyr_log(logger, message, arguments...);
    clean = false;
  }
};

std::string nameOf(std::size_t index, const char* field) {
  return formatted("networkInterfaces[%zu]%s", index, field);
}

bool isInfiniBand(int protocol) {
  return protocol == VYR_PGM_IB || protocol == VYR_PGM_IB_IP || protocol == VYR_TCP_IB;
}

// An application's entries have positive identifiers, the library's own negative ones.
void checkIdentity(std::span<const vyrNetworkIf> entries, std::size_t index, Findings& findings) {
  using Limits = std::numeric_limits<std::int32_t>;
  const vyrNetworkIf& entry = entries[index];
  const bool own = entry.header.marker == VYR_STRUCT_MARKER_INTERNAL;
  if (!own && entry.header.marker != VYR_STRUCT_MARKER)
    return findings.add(structureNotInitialised, nameOf(index, ""), "check_config_net_ifs");
  if (entry.network_interface == nullptr)
    findings.add(messages::textMissing, nameOf(index, ".network_interface"));

  const std::int32_t lowest = own ? Limits::min() : 1, highest = own ? -1 : Limits::max();
  if (entry.net_if_id < lowest || entry.net_if_id > highest)
    return findings.add(messages::valueOutOfRange, nameOf(index, ".net_if_id"), entry.net_if_id, lowest,
                        highest);
  for (std::size_t earlier = 0; earlier < index; ++earlier)
    if (entries[earlier].net_if_id == entry.net_if_id)
      findings.add(messages::interfaceIdRepeated, earlier, index);
}

void checkProtocol(int ofEntry, std::size_t index, int ofInstance, int ipVersion, Findings& findings) {
  if (isInfiniBand(ofEntry) && (ipVersion == VYR_IPver_IPv6 || ipVersion == VYR_IPver_BOTH))
    findings.add(messages::infiniBandWithIpv6, index);
  if (ofInstance != VYR_MULTI_PROTOCOL || ofEntry == VYR_PGM_UDP || ofEntry == VYR_TCP) return;

  if (ofEntry == VYR_PGM_IP)
    findings.add(messages::rawIpAmongProtocols, index);
  else if (isInfiniBand(ofEntry))
    findings.add(messages::protocolNotSupported, ofEntry, protocolName(ofEntry));
  else
    findings.add(messages::notOneOfTwoValues, nameOf(index, ".protocol"), ofEntry, VYR_PGM_UDP,
                 protocolName(VYR_PGM_UDP), VYR_TCP, protocolName(VYR_TCP));
}

}  // namespace

const char* protocolName(int protocol) {
  switch (protocol) {
    case VYR_PGM_IP: return "VYR_PGM_IP";
    case VYR_PGM_UDP: return "VYR_PGM_UDP";
    case VYR_PGM_IB: return "VYR_PGM_IB";
    case VYR_PGM_IB_IP: return "VYR_PGM_IB_IP";
    case VYR_TCP: return "VYR_TCP";
    case VYR_TCP_IB: return "VYR_TCP_IB";
    case VYR_MULTI_PROTOCOL: return "VYR_MULTI_PROTOCOL";
    default: return "<INVALID>";
  }
}

bool check_config_net_ifs(const vyrNetworkIf* entries, std::int32_t count, int protocol, int ipVersion,
                          Logger logger) {
  Findings findings{logger};
  if (count < 0 || count > mostEntries) {
    findings.add(messages::valueOutOfRange, "networkInterfacesLength", count, 0, mostEntries);
  } else if (count == 0) {
    if (protocol == VYR_MULTI_PROTOCOL) findings.add(messages::interfacesMissing);
  } else if (entries == nullptr) {
    findings.add(messages::interfaceArrayMissing, count);
  } else {
    const std::span all(entries, static_cast<std::size_t>(count));
    for (std::size_t index = 0; index < all.size(); ++index) {
      checkIdentity(all, index, findings);
      checkProtocol(all[index].protocol, index, protocol, ipVersion, findings);
    }
  }
  return findings.clean;
}

}  // namespace kx::twb
