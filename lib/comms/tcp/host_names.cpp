#include "lib/comms/tcp/host_names.h"

#include <arpa/inet.h>
#include <netdb.h>

#include <cerrno>
#include <cstring>
#include <mutex>
#include <string>

#include "lib/client/records/channel_substate.h"
#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

// Guards the host names that conversations keep: on a shared socket a sender and the receive thread may
// report at once. Never held over a look-up.
constinit std::mutex hostNameLock;

// Runs a look-up, and warns in the error log when it takes longer than the configuration likes.
template <typename Lookup>
auto timedLookup(const Work* work, std::string_view name, std::string_view call, Lookup lookup) {
  const auto threshold = work->Configuration.DNSLookupWarnInterval;
  if (threshold <= 0) return lookup();

  const auto start = xcsQueryTime();
  const auto result = lookup();
  const auto seconds = static_cast<std::int32_t>((xcsQueryTime() - start) / 1000);
  if (seconds > threshold) {
    RERR warning;
    rrxError2(&warning, slowNameLookup, {.number = {seconds}, .text = {name, call}});
    rrxReportError(&warning);
  }
  return result;
}

// Asks for the addresses of one family and takes the first.
bool resolveFamily(const Work* work, const char* host, const addrinfo& hints, HostAddresses* addresses) {
  addrinfo* found = nullptr;
  const int error =
      timedLookup(work, host, "getaddrinfo", [&] { return getaddrinfo(host, nullptr, &hints, &found); });
  if (error != 0) {
    addresses->error = socketErrorFromResolver(error);
    traceWithEcho(work, anyConsoleOption, "getaddrinfo(): %s%s: rc=%d errno=%d",
                  hints.ai_family == AF_INET6 ? "AF_INET6" : "AF_INET",
                  (hints.ai_flags & AI_NUMERICHOST) != 0 ? " & AI_NUMERICHOST" : "", error, errno);
    return false;
  }
  if (found->ai_family == AF_INET6) {
    addresses->v6.sin6_addr = reinterpret_cast<const sockaddr_in6*>(found->ai_addr)->sin6_addr;
    addresses->v6.sin6_family = AF_INET6;
  } else {
    addresses->v4.sin_addr = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr;
    addresses->v4.sin_family = AF_INET;
  }
  freeaddrinfo(found);
  return true;
}

// A name with an address of each family gives both, so that the caller can choose.
std::int32_t resolve(const Work* work, const char* host, HostAddresses* addresses) {
  addrinfo hints{};
  hints.ai_family = AF_INET;
  if (xcsIsEnvironment("ZVT_NO_IPV6")) {
    const bool found =
        resolveFamily(work, host, hints, addresses) || resolveFamily(work, host, hints, addresses);
    return found ? 0 : hostNotAvailable;
  }

  hints.ai_socktype = SOCK_STREAM;
  hints.ai_protocol = IPPROTO_TCP;
  hints.ai_flags = AI_NUMERICHOST;
  if (std::strchr(host, ':') != nullptr) {
    hints.ai_family = AF_INET6;
    if (resolveFamily(work, host, hints, addresses)) return 0;
    hints.ai_family = AF_INET;
  }
  if (resolveFamily(work, host, hints, addresses)) return 0;

  hints.ai_flags = 0;
  hints.ai_family = AF_INET6;
  const bool hasV6 = resolveFamily(work, host, hints, addresses);
  hints.ai_family = AF_INET;
  return resolveFamily(work, host, hints, addresses) || hasV6 ? 0 : hostNotAvailable;
}

void traceAddresses(const HostAddresses& addresses) {
  if (!traceIsOn()) return;
  const auto line = [](const char* title, const auto& address) {
    xtr_data_detail(componentCommunications, tcpResolveHostName, title, &address, sizeof address);
  };
  line("serv_addr4", addresses.v4);
  line("serv_addr6", addresses.v6);
}

bool numericText(const sockaddr* address, std::span<char> text) {
  const void* bytes =
      address->sa_family == AF_INET6
          ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in6*>(address)->sin6_addr)
          : &reinterpret_cast<const sockaddr_in*>(address)->sin_addr;
  return inet_ntop(address->sa_family, bytes, text.data(), static_cast<socklen_t>(text.size())) != nullptr;
}

bool nameOf(const Work* work, const sockaddr* address, std::span<char> name) {
  char numeric[addressTextSize] = "????";
  numericText(address, numeric);
  return timedLookup(work, numeric, "getnameinfo", [&] {
           return getnameinfo(address, static_cast<socklen_t>(lengthOf(address)), name.data(),
                              static_cast<socklen_t>(name.size()), nullptr, 0, 0);
         }) == 0;
}

}  // namespace

std::uint16_t portOf(const SocketAddress& address) {
  return ntohs(address.any.sa_family == AF_INET6 ? address.v6.sin6_port : address.v4.sin_port);
}

int lengthOf(const sockaddr* address) {
  return address->sa_family == AF_INET6 ? sizeof(sockaddr_in6) : sizeof(sockaddr_in);
}

SocketAddress endpointOf(const HostAddresses& addresses, int family, std::int32_t port, std::uint32_t scope) {
  SocketAddress address{};
  const auto networkPort = htons(static_cast<std::uint16_t>(port));
  if (family == AF_INET6) {
    address.v6 = addresses.v6;
    address.v6.sin6_family = AF_INET6;
    address.v6.sin6_port = networkPort;
    address.v6.sin6_scope_id = scope;
  } else {
    address.v4 = addresses.v4;
    address.v4.sin_family = AF_INET;
    address.v4.sin_port = networkPort;
  }
  return address;
}

std::int32_t cciTcpResolveHostName(Work* work, const char* host, HostAddresses* addresses) {
  FunctionTrace trace(componentCommunications, tcpResolveHostName);
  const ChannelSubstate substate(work, substateNameLookup);
  traceWithEcho(work, anyConsoleOption, "Hostname: '%s'", host);
  traceAddresses(*addresses);
  const auto result = resolve(work, host, addresses);
  traceAddresses(*addresses);
  return trace.result(result);
}

std::int32_t cciTcpReverseLookup(Work* work, const CONV* conversation, const sockaddr* address,
                                 std::span<char> addressText, std::span<char> hostName) {
  FunctionTrace trace(componentCommunications, tcpReverseLookup);
  const ChannelSubstate substate(work, substateNameLookup);
  const bool looksUp = (conversation->Tcp.Flags & tcpLookupOnError) != 0;
  if (looksUp && !hostName.empty())
    traceWithEcho(work, anyConsoleOption, "Performing Reverse DNS lookup (%s)...",
                  address->sa_family == AF_INET6 ? "IPv6" : "IPv4");

  if (!addressText.empty()) addressText[0] = '\0';
  if (!hostName.empty()) hostName[0] = '\0';
  std::span<char> failed;
  if (!addressText.empty() && !numericText(address, addressText))
    failed = addressText;
  else if (!hostName.empty() && !(looksUp ? nameOf(work, address, hostName) : numericText(address, hostName)))
    failed = hostName;

  if (!failed.empty()) {
    const int error = errno;
    rrxError2(&work->Error, hostNotAvailable,
              {.number = {error, error}, .text = {failed.data(), tcpName, channelOrUnknown(conversation)}});
    failed[0] = '\0';
    return trace.result(hostNotAvailable);
  }
  traceWithEcho(work, anyConsoleOption, "AddrName: '%s'",
                addressText.empty() ? "<NULL>" : addressText.data());
  traceWithEcho(work, anyConsoleOption, "Hostname: '%s'", hostName.empty() ? "<NULL>" : hostName.data());
  return 0;
}

HostNameList keptHostNames(const CONV* conversation) {
  const std::lock_guard hold(hostNameLock);
  return {conversation->pPeerHostNameList, conversation->PeerHostNameCount};
}

void keepHostNames(CONV* conversation, HostNameList list) {
  const std::lock_guard hold(hostNameLock);
  if (conversation->pPeerHostNameList == nullptr) {
    conversation->pPeerHostNameList = list.names;
    conversation->PeerHostNameCount = list.count;
  } else {
    xcsFreeMemFn(0, componentCommunications, 0, list.names);
  }
}

std::int32_t cciResolveHostNames(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tcpResolveHostNames);
  if ((conversation->Tcp.Flags & tcpLookupOnError) == 0) return 0;
  if (keptHostNames(conversation).count != 0) {
    traceWithEcho(work, anyConsoleOption, "Hostname list already resolved earlier");
    return 0;
  }
  const ChannelSubstate substate(work, substateNameLookup);
  const std::string address(conversation->PeerName, std::strcspn(conversation->PeerName, "( "));
  HostNameList found;
  const auto result = timedLookup(work, address, "gethostbyaddr", [&] {
    return xcsResolveIPAddress(address.c_str(), &found.names, &found.count);
  });
  if (result == rcOk) {
    keepHostNames(conversation, found);
    return 0;
  }
  return trace.result(result == rcAddressWithoutName ? hostWithoutName : resultCode(0x2080901B));
}

bool cciIsIPv6AddrUnspecified(const in6_addr& address) {
  return IN6_IS_ADDR_UNSPECIFIED(&address);
}

bool cciIsIPv6AddrV4Mapped(const in6_addr& address) {
  return IN6_IS_ADDR_V4MAPPED(&address);
}

}  // namespace kx
