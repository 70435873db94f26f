#include "lib/twb/src/network/addresses.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/foundation/config_reader.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/network/shared_memory/segment.h"

namespace kx::twb {
namespace {

constexpr std::size_t longestErrorText = 511;
constexpr std::size_t longestService = 15;
constexpr int hostNotFound = 11001;

// All zero for an address that is not IPv6.
in6_addr asIpv6(const VyrAddr& address) {
  in6_addr bytes{};
  if (address.length == ipv6Length) std::memcpy(&bytes, address.bytes.data(), ipv6Length);
  return bytes;
}

AddressScope ipv4Scope(const VyrAddr& address) {
  const int first = address.bytes[0], second = address.bytes[1];
  if (first == 127) return AddressScope::host;
  if (first == 169 && second == 254) return AddressScope::link;
  if (first == 10 || (first == 172 && second >= 16 && second < 32) || (first == 192 && second == 168))
    return AddressScope::site;
  return address == VyrAddr{.length = ipv4Length} ? AddressScope::none : AddressScope::global;
}

bool meansAnyHost(std::string_view host) {
  const std::string keyword = cfg_keyword(host);
  return keyword.empty() || keyword == "NONE" || keyword == "ANY" || keyword == "ALL";
}

}  // namespace

bool NetworkError::set(int newCode, std::string newText) {
  code = newCode;
  text = std::move(newText);
  if (text.size() > longestErrorText) text.resize(longestErrorText);
  return false;
}

VyrAddr VyrAddr::of(const void* address, std::size_t addressLength) {
  if (addressLength != ipv4Length && addressLength != ipv6Length) return {};
  VyrAddr result{.length = static_cast<std::uint32_t>(addressLength)};
  std::memcpy(result.bytes.data(), address, addressLength);
  return result;
}

SocketAddress::SocketAddress(const VyrAddr& address, std::uint16_t port, std::uint32_t scope) : ipv6{} {
  any.sa_family = static_cast<sa_family_t>(address.family());
  setPort(port);
  if (family() == AF_INET) std::memcpy(&ipv4.sin_addr, address.bytes.data(), ipv4Length);
  if (family() == AF_INET6) {
    ipv6.sin6_addr = asIpv6(address);
    ipv6.sin6_scope_id = scope;
  }
}

VyrAddr SocketAddress::address() const {
  if (family() == AF_INET) return VyrAddr::of(&ipv4.sin_addr, ipv4Length);
  return family() == AF_INET6 ? VyrAddr::of(&ipv6.sin6_addr, ipv6Length) : VyrAddr{};
}

std::uint16_t SocketAddress::port() const {
  return ntohs(family() == AF_INET6 ? ipv6.sin6_port : ipv4.sin_port);
}

void SocketAddress::setPort(std::uint16_t port) {
  (family() == AF_INET6 ? ipv6.sin6_port : ipv4.sin_port) = htons(port);
}

// ---- Kinds of address ----

bool is_ipv6_linklocal(const VyrAddr& address) {
  const in6_addr bytes = asIpv6(address);
  return IN6_IS_ADDR_LINKLOCAL(&bytes);
}

bool is_ipv6_sitelocal(const VyrAddr& address) {
  const in6_addr bytes = asIpv6(address);
  return IN6_IS_ADDR_SITELOCAL(&bytes);
}

bool is_ipv6_loopback(const VyrAddr& address) {
  const in6_addr bytes = asIpv6(address);
  return IN6_IS_ADDR_LOOPBACK(&bytes);
}

bool is_ipv6_v4compat(const VyrAddr& address) {
  const in6_addr bytes = asIpv6(address);
  return IN6_IS_ADDR_V4COMPAT(&bytes);
}

bool is_ipv6_v4mapped(const VyrAddr& address) {
  const in6_addr bytes = asIpv6(address);
  return IN6_IS_ADDR_V4MAPPED(&bytes);
}

bool is_multicast_addr(const VyrAddr& address) {
  return (address.length == ipv4Length && address.bytes[0] >= 224) ||
         (address.length == ipv6Length && address.bytes[0] == 0xFF);
}

AddressScope twbGetAddrScope(const VyrAddr& address) {
  if (address.length == ipv4Length) return ipv4Scope(address);
  const in6_addr bytes = asIpv6(address);
  if (IN6_IS_ADDR_UNSPECIFIED(&bytes)) return AddressScope::none;
  if (is_ipv6_loopback(address)) return AddressScope::host;
  if (is_ipv6_linklocal(address)) return AddressScope::link;
  return is_ipv6_sitelocal(address) ? AddressScope::site : AddressScope::global;
}

// ---- Text ----

VyrAddr string_to_addr(int family, std::string_view text) {
  in6_addr bytes;
  const auto converts = [&](int tried, std::string_view part) {
    char terminated[INET6_ADDRSTRLEN];
    copyText(terminated, part);
    return (family == tried || family == AF_UNSPEC) && part.size() < sizeof terminated &&
           inet_pton(tried, terminated, &bytes) == 1;
  };
  if (converts(AF_INET, text)) return VyrAddr::of(&bytes, ipv4Length);
  if (converts(AF_INET6, text.substr(0, text.find('%')))) return VyrAddr::of(&bytes, ipv6Length);
  return {};
}

int vyr_addr_family(std::string_view text) {
  return string_to_addr(AF_UNSPEC, text).family();
}

std::string vyr_ntop(const VyrAddr& address) {
  char text[INET6_ADDRSTRLEN];
  if (address.family() == AF_UNSPEC) return {};
  return inet_ntop(address.family(), address.bytes.data(), text, sizeof text);
}

AddressText vyrInetNtop(const SocketAddress& address, NetworkError* error) {
  if (address.region != nullptr)
    return {SHM_name(*address.region), std::to_string(SHM_descriptor(*address.region))};
  if (const VyrAddr bytes = address.address()) return {vyr_ntop(bytes), std::to_string(address.port())};
  if (error != nullptr)
    error->set(VYR_ERR_INTERNAL, formatted(" Failed to convert address, unknown af: %d ", address.family()));
  return {};
}

std::optional<SocketAddress> ResolvedHost::first(int family) const {
  const auto found = std::ranges::find_if(addresses, [family](const SocketAddress& address) {
    return family == AF_UNSPEC || address.family() == family;
  });
  return found != addresses.end() ? std::optional(*found) : std::nullopt;
}

ResolvedHost resolveHost(std::string_view host, std::string_view service, const AddressHints& hints) {
  const auto failure = [&](int code, std::string text) {
    ResolvedHost none;
    none.error.set(code, std::move(text));
    return none;
  };
  const std::string hostText(host), serviceText(service.substr(0, longestService));
  const char* const node = meansAnyHost(host) ? nullptr : hostText.c_str();
  const char* const port = service.empty() ? nullptr : serviceText.c_str();
  const auto shown = [](const char* text) { return text != nullptr ? text : "null"; };

  if (node == nullptr && (hints.flags & AI_PASSIVE) == 0)
    return failure(0, formatted("Destination address must be fully specified (_%s_)",
                                host.data() != nullptr ? hostText.c_str() : "null"));
  if (node == nullptr && port == nullptr) return failure(hostNotFound, "Both host and serv are NULL");

  addrinfo wanted{};
  wanted.ai_flags = hints.flags;
  wanted.ai_family = hints.family;
  wanted.ai_socktype = hints.type;
  wanted.ai_protocol = hints.protocol;
  addrinfo* results = nullptr;
  if (const int code = getaddrinfo(node, port, &wanted, &results); code != 0)
    return failure(code, formatted(" getaddrinfo failed for _%s_%s_ (error=%s)\n", shown(node), shown(port),
                                   gai_strerror(code)));
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> owned(results, freeaddrinfo);

  ResolvedHost resolved;
  for (const addrinfo* result = results; result != nullptr; result = result->ai_next) {
    if (result->ai_family != AF_INET && result->ai_family != AF_INET6) continue;
    if (hints.family != AF_UNSPEC && result->ai_family != hints.family) continue;
    std::memcpy(&resolved.addresses.emplace_back().ipv6, result->ai_addr,
                std::min<std::size_t>(result->ai_addrlen, sizeof(sockaddr_in6)));
  }
  if (!resolved.addresses.empty()) return resolved;
  return failure(0, formatted(" getaddrinfo failed? for _%s_%s_ (error=%s)\n", shown(node), shown(port),
                              gai_strerror(0)));
}

std::optional<SocketAddress> vyrGetAddrInfo(std::string_view host, std::string_view service,
                                            const AddressHints& hints, NetworkError& error) {
  ResolvedHost resolved = resolveHost(host, service, hints);
  if (resolved.addresses.empty()) error = std::move(resolved.error);
  return resolved.first(AF_UNSPEC);
}

}  // namespace kx::twb
