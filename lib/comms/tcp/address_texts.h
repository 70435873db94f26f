// The texts that say where a connection goes and where it starts.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kx {

// "host", "host(port)" or "address%scope(port)". The scope is not used.
struct PartnerEndpoint {
  std::string host;
  std::optional<std::int32_t> port;
  std::string shown;  // for a message about a port that is not valid
};
PartnerEndpoint parseConnectionName(std::string_view text);

struct PortRange {
  std::int32_t low = 0;  // 0 = any port
  std::int32_t high = 0;
};

// "address", "address(port)", "(low,high)" and so on. Without an address any one of this host will do.
struct LocalEndpoint {
  std::string address;
  std::uint32_t scope = 0;
  PortRange ports;
};
LocalEndpoint parseLocalEndpoint(std::string_view element);

// The list's elements, at least one.
std::vector<std::string_view> splitLocalAddresses(std::string_view list);

// Turns a range the right way round, and a single port into a range of one. Ports that do not exist become
// the nearest that does.
PortRange normalised(PortRange range);

// "address(low,high)", "address(port)" or "port".
std::string rangeText(const LocalEndpoint& local);

}  // namespace kx
