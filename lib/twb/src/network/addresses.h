// Addresses as bytes, as socket addresses and as text.
#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kx::twb {

struct VyrShmRegion;

// Why an operation of this folder failed. The caller decides whether to log it.
struct NetworkError {
  int code = 0;  // mostly an errno value
  std::string text;

  // Cuts the text to 511 characters, and gives false:  return error.set(code, text);
  bool set(int newCode, std::string newText);
};

inline constexpr std::uint32_t ipv4Length = 4;
inline constexpr std::uint32_t ipv6Length = 16;

// Network order. Bytes beyond the length are 0.
struct VyrAddr {
  std::uint32_t length = 0;  // 0: none
  std::array<std::uint8_t, ipv6Length> bytes{};

  // Any length but 4 and 16 gives none.
  static VyrAddr of(const void* address, std::size_t addressLength);

  explicit operator bool() const { return length != 0; }
  int family() const { return length == ipv4Length ? AF_INET : length == ipv6Length ? AF_INET6 : AF_UNSPEC; }
  auto operator<=>(const VyrAddr&) const = default;
};

// An IP address with its port, or a shared-memory segment.
struct SocketAddress {
  SocketAddress() : ipv6{} {}
  SocketAddress(const VyrAddr& address, std::uint16_t port, std::uint32_t scope = 0);
  explicit SocketAddress(VyrShmRegion& segment) : ipv6{}, region(&segment) {}

  int family() const { return any.sa_family; }  // AF_UNSPEC for a segment
  socklen_t length() const { return family() == AF_INET6 ? sizeof ipv6 : sizeof ipv4; }
  VyrAddr address() const;
  std::uint16_t port() const;  // host order
  void setPort(std::uint16_t port);
  std::uint32_t scope() const { return family() == AF_INET6 ? ipv6.sin6_scope_id : 0; }

  union {
    sockaddr any;
    sockaddr_in ipv4;
    sockaddr_in6 ipv6;
  };
  VyrShmRegion* region = nullptr;  // not owned
};

// A family as texts and connection keys show it: 2 or 23, else 0.
constexpr int familyNumber(int family) {
  return family == AF_INET ? 2 : family == AF_INET6 ? 23 : 0;
}

// ---- Kinds of address ----

bool is_ipv6_linklocal(const VyrAddr& address);
bool is_ipv6_sitelocal(const VyrAddr& address);
bool is_ipv6_loopback(const VyrAddr& address);
bool is_ipv6_v4compat(const VyrAddr& address);
bool is_ipv6_v4mapped(const VyrAddr& address);
// For IPv4 all from 224.0.0.0 up.
bool is_multicast_addr(const VyrAddr& address);

enum class AddressScope { none = 0, host = 1, link = 2, site = 3, global = 4 };
AddressScope twbGetAddrScope(const VyrAddr& address);

// ---- Text ----

// A numeric address of this family, or of either with AF_UNSPEC; else none. A zone ("%eth0") is left out.
VyrAddr string_to_addr(int family, std::string_view text);
// AF_UNSPEC for a text that is no numeric address.
int vyr_addr_family(std::string_view text);
// Empty for none.
std::string vyr_ntop(const VyrAddr& address);

struct AddressText {
  std::string address;  // of a segment: its name
  std::string port;
};

// Both texts are empty when the address is of no known kind.
AddressText vyrInetNtop(const SocketAddress& address, NetworkError* error = nullptr);

struct AddressHints {
  int family = AF_UNSPEC;
  int type = 0;
  int protocol = 0;
  int flags = 0;  // with AI_PASSIVE an empty host, "NONE", "ANY" and "ALL" mean any address
};

// The addresses in the resolver's order, or the reason why there are none.
struct ResolvedHost {
  std::vector<SocketAddress> addresses;
  NetworkError error;

  // The first of that family, or of any with AF_UNSPEC.
  std::optional<SocketAddress> first(int family) const;
};

// Resolves a host and a service. May wait for a name server.
ResolvedHost resolveHost(std::string_view host, std::string_view service, const AddressHints& hints);
// The same, for one address.
std::optional<SocketAddress> vyrGetAddrInfo(std::string_view host, std::string_view service,
                                            const AddressHints& hints, NetworkError& error);

}  // namespace kx::twb
