// From the text that names a network interface to the interface and its addresses.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "lib/twb/src/foundation/log.h"
#include "lib/twb/src/network/addresses.h"

struct vyrNetworkIf;

namespace kx::twb {

enum class ChosenBy { address = 1, index = 2, name = 3, all = 4, any = 5 };

struct VyrIfInfo {
  std::string addressText;  // numeric: the caller's text, else the IPv4, global, site-local or link-local one
  std::string name;
  std::uint32_t index = 0;  // also the scope of the link-local address
  ChosenBy chosenBy = ChosenBy::any;
  VyrAddr ipv4, linkLocal, siteLocal, global;  // each may be none

  bool hasIpv6() const { return linkLocal || siteLocal || global; }
  // The global address, else the site-local one, else the link-local one.
  const VyrAddr& bestIpv6() const { return global ? global : siteLocal ? siteLocal : linkLocal; }
  bool has(int wanted) const { return wanted == AF_INET6 ? hasIpv6() : static_cast<bool>(ipv4); }
  int family() const { return ipv4 ? AF_INET : AF_INET6; }
  // AF_UNSPEC when it has both.
  int onlyFamily() const { return ipv4 && hasIpv6() ? AF_UNSPEC : family(); }
  // The scope with which an address is reached over this interface.
  std::uint32_t scopeOf(const VyrAddr& address) const { return is_ipv6_linklocal(address) ? index : 0; }
};

// One interface, or for "ALL" each that can be used.
using InterfaceChoice = std::vector<VyrIfInfo>;

inline constexpr int wrongIpVersion = 999;  // a code of NetworkError

// The text is an address, an index, a name, "ALL", or "NONE", "ANY" or empty for the first that can be used.
// Only "LOOPBACK", "LOCALHOST", "127.0.0.1" and "::1" choose loopback. The choice is empty after a failure.
// The steps are told in the record.
InterfaceChoice vyrGetLocalIf(std::string_view text, bool multicastRequired, int ipVersion,
                              NetworkError& error, const VyrLogRecord& record = {});

// "VYR_PGM_UDP" and so on.
const char* protocolName(int protocol);

// Checks the networkInterfaces of a configuration, and logs every fault.
bool check_config_net_ifs(const vyrNetworkIf* entries, std::int32_t count, int protocol, int ipVersion,
                          Logger logger);

}  // namespace kx::twb
