// From names to socket addresses and back.
#pragma once

#include <netinet/in.h>

#include <cstdint>
#include <span>

#include "lib/client/records/conversation_block.h"

namespace kx {

// The addresses of a host, at most one of each family. The family field tells which of them are there; port
// and scope are the caller's.
struct HostAddresses {
  sockaddr_in v4{};
  sockaddr_in6 v6{};
  std::int32_t error = 0;  // of the last look-up that failed, as a socket error

  bool hasV4() const { return v4.sin_family == AF_INET; }
  bool hasV6() const { return v6.sin6_family == AF_INET6; }
};

// Any family.
union SocketAddress {
  sockaddr any;
  sockaddr_in v4;
  sockaddr_in6 v6;
};
std::uint16_t portOf(const SocketAddress& address);
int lengthOf(const sockaddr* address);
// The address of one family; any address of this host when that family has none.
SocketAddress endpointOf(const HostAddresses& addresses, int family, std::int32_t port, std::uint32_t scope);

inline constexpr std::size_t addressTextSize = INET6_ADDRSTRLEN;

// 0 or hostNotAvailable, which the caller reports.
std::int32_t cciTcpResolveHostName(Work* work, const char* host, HostAddresses* addresses);

// Gives the numeric text, and the host's name if the conversation looks names up, else the numeric text once
// more. Either span may be empty. Failures go into the work area's error block.
std::int32_t cciTcpReverseLookup(Work* work, const CONV* conversation, const sockaddr* address,
                                 std::span<char> addressText, std::span<char> hostName);

// Fills the partner's host names, once for each conversation.
std::int32_t cciResolveHostNames(Work* work, CONV* conversation);

bool cciIsIPv6AddrUnspecified(const in6_addr& address);
bool cciIsIPv6AddrV4Mapped(const in6_addr& address);

struct HostNameList {
  char* names = nullptr;  // each ends with a NUL
  std::uint32_t count = 0;
};
// A conversation keeps the first list that it is given until its end, and frees any other.
void keepHostNames(CONV* conversation, HostNameList list);
HostNameList keptHostNames(const CONV* conversation);

}  // namespace kx
