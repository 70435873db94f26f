/*
 * Makes the outgoing connection of a conversation. For each local address in the list, it resolves
 * the address, picks a family that both ends share and walks through the local ports until a bind
 * and a connect succeed. The socket lives in conversation->Socket throughout, and a failed attempt
 * closes it, so the next address starts without one. The helpers for a single bind or connect
 * return plain socket errors, which decide between the next port and giving up; they become
 * reported result codes one level higher.
 */
#include "lib/comms/tcp/outbound_connection.h"

#include <sys/ioctl.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstdio>
#include <utility>

#include "lib/client/records/channel_substate.h"
#include "lib/comms/tcp/address_texts.h"
#include "lib/comms/tcp/connected_socket.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_start.h"
#include "platform/channel/channel_environment.h"

namespace kx {
namespace {

constexpr std::int32_t connectInProgressLimit = 20;  // seconds

// Where one attempt starts from.
struct ConnectSource {
  LocalEndpoint local;
  HostAddresses addresses;  // of the local address
  int family = AF_INET;
};

void closeSocket(Work* work, CONV* conversation) {
  // Emptying the field first makes a second call harmless, and lets the port loop see that it
  // needs a new socket.
  const int socket = std::exchange(conversation->Socket, noSocket);
  if (socket == noSocket) return;
  const int result = winsock.closesocket(socket);
  traceWithEcho(work, anyConsoleOption, "soclose(%X) RC(%d)", static_cast<unsigned>(socket), result);
}

// ---- Choosing ends ----

// The ports of the configuration, for a channel that names no local address.
PortRange configuredPorts(const CONV* conversation) {
  PortRange range{conversation->Tcp.StrPort, conversation->Tcp.EndPort};
  char text[20];
  // The variable overrides the record number by number: "5000" alone replaces the low end and
  // leaves the configured high end.
  if (cccGetEnv("KXTCPSDRPORT", text, sizeof text) != nullptr)
    std::sscanf(text, " %d , %d ", &range.low, &range.high);
  return range;
}

std::int32_t findSource(Work* work, CONV* conversation, std::string_view element, ConnectSource* source) {
  // An element that is empty or starts with a blank names no address, so the address stays empty
  // and just the ports are filled in.
  if (element.empty() || element.front() == ' ')
    source->local.ports = configuredPorts(conversation);
  else
    source->local = parseLocalEndpoint(element);
  source->local.ports = normalised(source->local.ports);

  const auto& address = source->local.address;
  // Without an address there is nothing to resolve, and chooseFamily then treats this end as open
  // to both families.
  if (address.empty() || cciTcpResolveHostName(work, address.c_str(), &source->addresses) == 0) return 0;
  return cciReportError2(&conversation->Memory, localAddressUnknown, {.text = {address}});
}

// Both ends and this host must have the family in common. IPv4 wins unless the configuration prefers IPv6.
std::int32_t chooseFamily(CONV* conversation, const HostAddresses& partner, ConnectSource* source) {
  const auto refuse = [conversation](ResultCode code, std::string_view family) {
    return cciReportError2(&conversation->Memory, code, {.text = {family}});
  };
  // No local address means no restriction from this end.
  const bool anyLocal = source->local.address.empty();
  const bool localV4 = anyLocal || source->addresses.hasV4();
  const bool localV6 = anyLocal || source->addresses.hasV6();

  source->family = AF_INET;
  // A host limited to one family leaves no choice: either both ends have it, or the attempt is
  // refused.
  if (conversation->FamilyFlags == familyV4) {
    if (!partner.hasV4()) return refuse(addressFamilyMissing, "IPv6");
    return localV4 ? 0 : refuse(addressFamiliesDiffer, "IPv4");
  }
  if (conversation->FamilyFlags == familyV6) {
    if (!localV6 || !partner.hasV6()) return refuse(addressFamilyMissing, "IPv4");
    source->family = AF_INET6;
    return 0;
  }
  const bool canV4 = partner.hasV4() && localV4;
  const bool canV6 = partner.hasV6() && localV6;
  if (!canV4 && !canV6) return refuse(addressFamiliesDiffer, "IPv6");
  // IPv6 is taken when IPv4 is impossible, or when both work and IPAddressVersion is 1. If the
  // partner has both but the local address is IPv4 only, canV6 is false and the preference has no
  // effect.
  if (canV6 && (!canV4 || conversation->Tcp.IPAddressVersion == 1)) source->family = AF_INET6;
  return 0;
}

// ---- One attempt ----

std::int32_t openSocket(Work* work, CONV* conversation, int family) {
  conversation->Socket = winsock.socket(family, SOCK_STREAM, 0);
  if (conversation->Socket < 0) {
    // Any negative value is brought to noSocket, the one value that the other methods test for.
    conversation->Socket = noSocket;
    return reportFailedCall(conversation, socketNotAvailable, lastSocketError(), " (socket)");
  }
  if (family == AF_INET6) traceWithEcho(work, anyConsoleOption, "IPv6 Socket");
  if (conversation->Tcp.Connect_Timeout > 0) return 0;
  const auto result = setBlockingMode(work, conversation, true);
  // The conversation must not keep a socket that is only half prepared; the port loop would take
  // it for a usable one.
  if (result != 0) closeSocket(work, conversation);
  return result;
}

// A port on which an earlier connection has ended is free for the next one at once. A failure shows in the
// bind.
void allowPortAgain(const CONV* conversation) {
  constexpr int on = 1;
  winsock.setsockopt(conversation->Socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
}

// 0 or the socket error.
std::int32_t bindTo(Work* work, const CONV* conversation, const ConnectSource& source, std::int32_t port) {
  const auto address = endpointOf(source.addresses, source.family, port, source.local.scope);
  traceWithEcho(work, anyConsoleOption, "Attempting to bind to address '%s' port %d",
                source.local.address.c_str(), port);
  // With port 0 the system picks a free port itself, so there is none to allow again.
  if (port != 0) allowPortAgain(conversation);
  std::int32_t error = 0;
  do {
    error =
        winsock.bind(conversation->Socket, &address.any, lengthOf(&address.any)) == 0 ? 0 : lastSocketError();
  } while (error == socketInterrupted);
  if (error == 0) traceWithEcho(work, anyConsoleOption, "Socket bound to port %d", port);
  return error;
}

// What became of a connect that was on its way: 0 or the socket error.
std::int32_t outcomeOfConnect(int socket) {
  int error = 0;
  socklen_t length = sizeof error;
  if (getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &length) != 0) error = errno;
  return error == 0 ? 0 : socketErrorFromSystem(error);
}

std::int32_t awaitConnect(CONV* conversation, const timeval* limit) {
  const int ready =
      xcsWaitFd(&conversation->Socket, 1, SocketWait::writable, limit, cciTcpBlockingHook, conversation);
  if (ready < 0) return lastSocketError();
  return ready == 0 ? socketTimedOut : outcomeOfConnect(conversation->Socket);
}

// 0 or the socket error.
std::int32_t connectTo(Work* work, CONV* conversation, const ConnectTarget& target, int family) {
  const ChannelSubstate substate(work, substateConnect);
  const bool v6 = family == AF_INET6;
  const auto* address = v6 ? reinterpret_cast<const sockaddr*>(&target.addresses.v6)
                           : reinterpret_cast<const sockaddr*>(&target.addresses.v4);
  const int length = v6 ? sizeof target.addresses.v6 : sizeof target.addresses.v4;
  const int result = target.timeout == 0
                         ? winsock.connect(conversation->Socket, address, length)
                         : cciTcpWaitConnect(work, conversation->Socket, address, length, target.timeout);
  // Read directly after the call, before another socket call can replace the error.
  const auto error = result == 0 ? 0 : lastSocketError();
  switch (error) {
    // Already being connected is what was wanted, so it counts as success.
    case socketIsConnected: return 0;
    case socketInProgress: {
      constexpr timeval limit{.tv_sec = connectInProgressLimit, .tv_usec = 0};
      return awaitConnect(conversation, &limit);
    }
    // A signal interrupted it, yet the system goes on connecting.
    case socketInterrupted:
    case socketAlready: return awaitConnect(conversation, nullptr);
    default: return error;
  }
}

std::int32_t reportFailedConnect(Work* work, CONV* conversation, const ConnectTarget& target,
                                 std::int32_t error) {
  constexpr std::string_view call = " (connect)";
  switch (const auto code = cciTcpMapSocketError(error)) {
    case hostNotAvailable: {
      // The call gets a copy to rewrite, so target.host stays as the connection name gave it. The
      // message then shows the text that comes back with the port behind it, such as "alpha
      // (5000)".
      char host[partnerNameLength + 1];
      storeText(host, target.host);
      conversation->Transport.GetNameandAddress(work, conversation, host);
      const auto partner = std::string(host) + " (" + std::to_string(target.port) + ")";
      return cciReportError2(
          &conversation->Memory, code,
          {.number = {error, error}, .text = {partner, tcpName, channelOrUnknown(conversation)}});
    }
    case hostUnreachable: return reportFailedCall(conversation, code, error, call, target.host);
    case internalError:
      // An internalError from the mapping means that the address can't be used, so the user is
      // told of an invalid address and sees it in quotes.
      return reportFailedCall(conversation, addressNotValid, error, call, "'" + target.host + "'");
    default: return reportFailedCall(conversation, code, error, call);
  }
}

}  // namespace

// Sorts errors by what the user can do with them: the partner doesn't answer, no route leads
// there, or the address or the call itself is wrong. What fits none of these is a general
// communications failure. The result also selects the wording in reportFailedConnect.
ResultCode cciTcpMapSocketError(std::int32_t error) {
  switch (error) {
    case socketInProgress:
    case socketAlready:
    case socketAddressInUse:
    case socketNetworkDown:
    case socketConnectionAborted:
    case socketConnectionReset:
    case socketNoBuffers:
    case socketIsConnected:
    case socketTimedOut:
    case socketConnectionRefused:
    case socketHostDown: return hostNotAvailable;
    case socketNetworkUnreachable:
    case socketHostUnreachable: return hostUnreachable;
    case socketAddressNotAvailable: return internalError;
    default:
      return error >= socketNotASocket && error <= socketFamilyUnsupported ? internalError
                                                                           : communicationsFailed;
  }
}

// Starts the connect on a non-blocking socket, waits for it to become writable for at most the
// given seconds, then asks for the outcome and makes the socket blocking again. A connect that
// succeeds at once skips the wait.
int cciTcpWaitConnect(Work*, int socket, const sockaddr* address, int length, std::int32_t timeout) {
  FunctionTrace trace(componentCommunications, tcpWaitConnect);
  std::uint32_t nonBlocking = 1;
  if (winsock.ioctlsocket(socket, FIONBIO, &nonBlocking) != 0) return -1;
  if (winsock.connect(socket, address, length) != 0) {
    const auto error = lastSocketError();
    // These two mean that the connect is on its way. Anything else is final, and the error is
    // still there for the caller to read.
    if (error != socketInProgress && error != socketWouldBlock) return -1;
    const timeval limit{.tv_sec = timeout, .tv_usec = 0};
    const int ready = xcsWaitFd(&socket, 1, SocketWait::writable, &limit, nullptr, nullptr);
    if (ready < 0) return -1;
    // Neither a time-out of the wait nor the outcome read from the socket sets the socket error by
    // itself. It is stored here because connectTo learns the reason for -1 from there.
    socketError = ready == 0 ? socketTimedOut : outcomeOfConnect(socket);
    if (socketError != 0) return -1;
  }
  nonBlocking = 0;
  return winsock.ioctlsocket(socket, FIONBIO, &nonBlocking);
}

// Walks the ports from low to high. Take 5000 to 5002: if 5000 can't be bound, the same socket
// tries 5001; if 5001 is bound but its connect finds the address in use, the socket is closed and
// a new one tries 5002. Any other connect error ends the walk, as another local port would not
// help.
std::int32_t cciTcpConnectSocket(Work* work, CONV* conversation, const ConnectTarget& target,
                                 std::string_view localAddress) {
  FunctionTrace trace(componentCommunications, tcpConnectSocket);
  ConnectSource source;
  if (const auto result = findSource(work, conversation, localAddress, &source); result != 0)
    return trace.result(result);
  if (const auto result = chooseFamily(conversation, target.addresses, &source); result != 0)
    return trace.result(result);

  const auto [low, high] = source.local.ports;
  std::int32_t error = 0;
  for (auto port = low; port <= high; ++port) {
    if (conversation->Socket == noSocket)
      if (const auto result = openSocket(work, conversation, source.family); result != 0)
        return trace.result(result);

    // With neither a port nor an address, the bind is left out and the system chooses the local
    // end during the connect.
    const bool binds = port != 0 || !source.local.address.empty();
    if (binds) {
      error = bindTo(work, conversation, source, port);
      if (error != 0) continue;  // the socket is still good for the next port
    }
    error = connectTo(work, conversation, target, source.family);
    if (error == 0) return 0;
    // A port allowed again by SO_REUSEADDR can pass the bind and still clash here, if the same
    // pair of ends is in use. That is the one connect error that another port can cure.
    if (error != socketAddressInUse) {
      const auto result = reportFailedConnect(work, conversation, target, error);
      closeSocket(work, conversation);
      return trace.result(result);
    }
    // A bound socket can't be bound a second time, so the next port needs a fresh one.
    if (binds) closeSocket(work, conversation);
  }

  traceWithEcho(work, anyConsoleOption, "No free port numbers in range %d to %d", low, high);
  // After a failed bind on the last port the socket is still open.
  closeSocket(work, conversation);
  return trace.result(
      cciReportError2(&conversation->Memory, localPortsInUse,
                      {.number = {error}, .text = {tcpName, rangeText(source.local), "bind"}}));
}

std::int32_t cciTcpConnectLocalAddresses(Work* work, CONV* conversation, const ConnectTarget& target,
                                         std::string_view localAddresses) {
  FunctionTrace trace(componentCommunications, tcpConnectLocalAddresses);
  std::int32_t result = 0;
  // The time-out applies to each element anew: 5 seconds and three addresses can take about 15
  // seconds when the partner is silent. If none connects, the caller gets the result of the last
  // element.
  for (const auto element : splitLocalAddresses(localAddresses)) {
    result = cciTcpConnectSocket(work, conversation, target, element);
    if (result != 0) continue;
    // What an earlier element recorded is no failure of the conversation.
    conversation->Memory.Error.Code = 0;
    return 0;
  }
  return trace.result(result);
}

}  // namespace kx
