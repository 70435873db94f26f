// Texts for the two ends of a conversation.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <future>
#include <string>
#include <thread>

#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/host_names.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_start.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

constexpr std::size_t portTextLength = 19;

// "host(port)" in its two parts. The second keeps its parentheses and may be empty.
struct ConnectionText {
  std::string host;
  std::string port;
};

// Cuts the text at the first blank or terminator, so it serves both blank-filled fields and C
// strings. "alpha(5000)  " gives "alpha" and "(5000)".
ConnectionText split(std::string_view text) {
  // The length of 2 is needed: without it the literal would end at its zero byte, and only blanks
  // would be searched for.
  text = text.substr(0, text.find_first_of(std::string_view(" \0", 2)));
  // Without a parenthesis the position becomes the size, for which substr returns an empty port;
  // npos would make it throw.
  const auto parenthesis = std::min(text.find('('), text.size());
  return {std::string(text.substr(0, parenthesis)), std::string(text.substr(parenthesis, portTextLength))};
}

// Meant for names. A numeric IPv4 address would lose all but its first number, so describeHost
// compares the name with the address first.
std::string firstLabel(std::string_view name) {
  return std::string(name.substr(0, name.find('.')));
}

// An IPv4 partner of an IPv6 socket shows as what it is.
SocketAddress withoutMapping(const SocketAddress& address) {
  if (address.any.sa_family != AF_INET6 || !cciIsIPv6AddrV4Mapped(address.v6.sin6_addr)) return address;
  SocketAddress plain{};
  plain.v4.sin_family = AF_INET;
  plain.v4.sin_port = address.v6.sin6_port;
  // In a mapped address the last 4 of the 16 bytes are the IPv4 address. Address and port are both
  // in network byte order already and are copied without conversion.
  std::memcpy(&plain.v4.sin_addr, &address.v6.sin6_addr.s6_addr[12], sizeof plain.v4.sin_addr);
  return plain;
}

void keepHostName(Work* work, CONV* conversation, const std::string& name) {
  void* block = nullptr;
  // If storage is short, the name is simply not kept, and the look-up that led here still
  // succeeds.
  if (xcsGetMemFn(0, componentCommunications, tcpGetNameandAddress, name.size() + 1, 0, &block) != rcOk)
    return;
  std::memcpy(block, name.c_str(), name.size() + 1);
  // The block now belongs to the list kept for the conversation, so it isn't freed here.
  keepHostNames(conversation, {static_cast<char*>(block), 1});
  traceWithEcho(work, anyConsoleOption, "Cached resolved hostname: %s", name.c_str());
}

// The pointer leads into the argument, which must live as long as the pointer is used.
const sockaddr* preferred(const HostAddresses& addresses) {
  return addresses.hasV4() ? reinterpret_cast<const sockaddr*>(&addresses.v4)
                           : reinterpret_cast<const sockaddr*>(&addresses.v6);
}

void traceLookup(const Work* work, const CONV* conversation, HostNameList kept, const std::string& host,
                 const std::string& port) {
  traceWithEcho(work, anyConsoleOption, "Initial HostName: '%s' Port '%s'", host.c_str(), port.c_str());
  traceWithEcho(work, anyConsoleOption, "Initial pConv->PeerName '%s'", conversation->PeerName);
  traceWithEcho(work, anyConsoleOption, "Initial pConv->PeerHostNameCount %u", kept.count);
  if (kept.count != 0)
    traceWithEcho(work, anyConsoleOption, "Initial pConv->pPeerHostNameList '%s' (...)", kept.names);
}

// "name (address)", or only the address when it has no name.
std::int32_t describeHost(Work* work, CONV* conversation, const sockaddr* address, std::string* host) {
  char numeric[addressTextSize];
  char name[partnerNameLength + 1];
  if (const auto result = cciTcpReverseLookup(work, conversation, address, numeric, name); result != 0)
    return result;
  *host = numeric;
  // A host without a name comes back with its address as the name.
  if (*host == name) return 0;

  const auto shortName = firstLabel(name);
  *host = shortName + " (" + numeric + ")";
  // The first name found is kept and not replaced. cciTcpGetNameandAddress can then do without a
  // look-up for the same partner.
  if (keptHostNames(conversation).count == 0) keepHostName(work, conversation, shortName);
  return 0;
}

std::string shortNameOf(const std::string& address) {
  HostNameList found;
  if (xcsResolveIPAddress(address.c_str(), &found.names, &found.count) != rcOk) return {};
  // firstLabel copies what it needs, so the list can be freed right after.
  const auto name = firstLabel(found.names);
  xcsFreeMemFn(0, componentCommunications, 0, found.names);
  return name;
}

// A look-up cannot be broken off, so a thread of its own is left with it. Empty when it takes too long.
std::string shortNameIfSoon(const std::string& address) {
  constexpr std::chrono::milliseconds patience{250};
  std::packaged_task lookUp(shortNameOf);
  auto name = lookUp.get_future();
  // The thread gets its own copy of the address and owns the task, so it can go on safely after
  // this function has returned.
  std::thread(std::move(lookUp), address).detach();
  // The future of a packaged_task doesn't wait when it is destroyed, unlike one from std::async,
  // so a slow look-up costs the caller 250 milliseconds and no more. An exception in the look-up
  // comes out of get().
  return name.wait_for(patience) == std::future_status::ready ? name.get() : "";
}

// What the caller is reporting stays the pending error, whatever a look-up meets.
class PendingErrorHold {
 public:
  explicit PendingErrorHold(Work* work) : work_(work), error_(work->Error) {}
  ~PendingErrorHold() { work_->Error = error_; }
  PendingErrorHold(const PendingErrorHold&) = delete;
  PendingErrorHold& operator=(const PendingErrorHold&) = delete;

 private:
  Work* work_;
  RERR error_;
};

}  // namespace

std::int32_t cciTcpGetSocketAddresses(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tcpGetSocketAddresses);
  constexpr std::string_view call = " (getpeername)";
  SocketAddress address{};
  int length = sizeof address;
  if (winsock.getpeername(conversation->Socket, &address.any, &length) != 0)
    return trace.result(reportFailedCall(conversation, communicationsFailed, lastSocketError(), call));
  // Taken before the mapping is undone, so the trace below tells the family of the socket, even
  // where the address shows as IPv4.
  const int family = address.any.sa_family;
  if (family != AF_INET && family != AF_INET6)
    return trace.result(reportFailedCall(conversation, communicationsFailed, family, call));

  address = withoutMapping(address);
  char text[addressTextSize];
  if (const auto result = cciTcpReverseLookup(work, conversation, &address.any, text, {}); result != 0)
    return trace.result(result);

  // Blanks follow the terminator: the whole field becomes the channel's connection name.
  std::memset(conversation->PeerName, ' ', partnerNameLength);
  // The terminator is copied too. PeerName holds no port at this point; for outgoing conversations
  // addPortToPeerName puts it over the terminator.
  std::memcpy(conversation->PeerName, text, std::strlen(text) + 1);
  std::snprintf(conversation->TraceRemoteAddress, sizeof conversation->TraceRemoteAddress, "%s(%hu)", text,
                portOf(address));
  traceWithEcho(work, anyConsoleOption, "1. Socket bound to PeerName '%s'", conversation->PeerName);
  traceWithEcho(work, anyConsoleOption, "Socket bound to PeerAddr6.port on port (%hu) - AF_INET%s",
                portOf(address), family == AF_INET6 ? "6" : "");
  traceWithEcho(work, anyConsoleOption, "2. Socket bound to PeerName(port) '%s'",
                conversation->TraceRemoteAddress);
  return 0;
}

// Rewrites the text in place and keeps the port at its end. With look-ups on and a kept name
// "alpha", the partner's address followed by "(5000)" becomes "alpha", the address in parentheses
// and then "(5000)". With look-ups off, just what follows the first blank is dropped.
std::int32_t cciTcpGetNameandAddress(Work* work, CONV* conversation, char text[partnerNameLength + 1]) {
  FunctionTrace trace(componentCommunications, tcpGetNameandAddress);
  const PendingErrorHold hold(work);
  const HostNameList kept = keptHostNames(conversation);
  auto [host, port] = split({text, partnerNameLength});
  std::int32_t result = 0;

  if ((conversation->Tcp.Flags & tcpLookupOnError) == 0) {
    traceWithEcho(work, anyConsoleOption, "Reverse DNS lookups: FALSE");
  } else if (kept.count != 0 && host == split(conversation->PeerName).host) {
    traceWithEcho(work, anyConsoleOption, "Reverse DNS lookups: TRUE (pre-resolved)");
    host = firstLabel(kept.names) + " (" + host + ")";
  } else {
    traceWithEcho(work, anyConsoleOption, "Reverse DNS lookups: TRUE (will resolve)");
    traceLookup(work, conversation, kept, host, port);
    HostAddresses addresses;
    result = cciTcpResolveHostName(work, host.c_str(), &addresses);
    // The text has not been touched yet, so the caller still has what it passed in.
    if (result != 0) return trace.result(result);
    result = describeHost(work, conversation, preferred(addresses), &host);
    if (result != 0) port.clear();
  }
  std::snprintf(text, partnerNameLength, "%s%s", host.c_str(), port.c_str());
  traceWithEcho(work, anyConsoleOption, "Resolved name: %s", text);
  return trace.result(result);
}

void cciTcpNameLostPartner(const CONV* primary, RERR* error) {
  char(&partner)[sizeof error->Texts[0]] = error->Texts[0];
  // Only a text equal to PeerName is known to be the partner's address; other texts in this place
  // stay as they are.
  if ((primary->Tcp.Flags & tcpLookupOnError) == 0 || std::strcmp(partner, primary->PeerName) != 0) return;
  try {
    const auto [address, port] = split(partner);
    // An empty name, from a failed or slow look-up, leaves the message unchanged.
    const auto name = shortNameIfSoon(address);
    if (!name.empty())
      std::snprintf(partner, sizeof partner, "%s (%s)%s", name.c_str(), address.c_str(), port.c_str());
  } catch (const std::exception&) {
    // Without a thread or storage, the address has to do.
  }
}

// Replaces a host, with or without a port, by its numeric address. The port is dropped, and the
// result is filled with blanks and has no terminator, so it must not be read as a C string.
std::int32_t cciTcpGetUniversalAddress(Work* work, CONV* conversation, char text[partnerNameLength]) {
  FunctionTrace trace(componentCommunications, tcpGetUniversalAddress);
  HostAddresses addresses;
  const auto host = split({text, partnerNameLength}).host;
  if (const auto result = cciTcpResolveHostName(work, host.c_str(), &addresses); result != 0)
    return trace.result(result);
  char numeric[addressTextSize];
  if (const auto result = cciTcpReverseLookup(work, conversation, preferred(addresses), numeric, {});
      result != 0)
    return trace.result(result);
  std::memset(text, ' ', partnerNameLength);
  std::memcpy(text, numeric, std::strlen(numeric));
  return 0;
}

std::int32_t cciTcpGetLocalHostName(Work* work, CONV* conversation, char text[partnerNameLength]) {
  FunctionTrace trace(componentCommunications, tcpGetLocalHostName);
  // The socket library has to be started before gethostname can be called.
  if (const auto result = cciTcpStartup(conversation); result != 0) return trace.result(result);
  if (winsock.gethostname(text, partnerNameLength) != 0)
    return trace.result(
        reportFailedCall(conversation, communicationsFailed, lastSocketError(), " (gethostname)"));
  // The host name is just a step on the way: the caller receives the numeric address that it
  // resolves to, in the same blank-filled form.
  return trace.result(cciTcpGetUniversalAddress(work, conversation, text));
}

}  // namespace kx
