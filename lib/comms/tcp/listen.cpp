// Listens on the first local address that can be used, and takes the connections that arrive, one by one.
#include <sys/ioctl.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <utility>

#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/address_texts.h"
#include "lib/comms/tcp/connected_socket.h"
#include "lib/comms/tcp/host_names.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_start.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/remote/listener/listener_claim.h"
#include "platform/channel/channel_environment.h"
#include "platform/utilities/listener_parameters.h"

namespace kx {
namespace {

// setsockopt takes the value of an option by its address, so the 1 needs a place in storage.
constexpr int on = 1;

// The field is emptied before the socket is closed, so a second call finds noSocket and doesn't
// close a descriptor that may have been given out again. That lets openListener call this before
// each element, even the first.
void endListening(TransportConfig* config) {
  const int socket = std::exchange(config->ListenSocket, noSocket);
  if (socket != noSocket) winsock.closesocket(socket);
  closeListenerEvent(config);
}

// ---- Where to listen ----

struct ListenPlace {
  std::string name;  // as the configuration writes it; empty for any address of this host
  SocketAddress address{};
};

// What stands behind the name tells a range of ports, which a listener does not use.
std::string_view nameIn(std::string_view element) {
  // Without the min, an element of blanks alone would give npos, and remove_prefix must not go
  // past the end. Such an element yields an empty name, which means any address; "
  // alpha(5000,5010)" yields "alpha".
  element.remove_prefix(std::min(element.find_first_not_of(' '), element.size()));
  return element.substr(0, element.find_first_of("( "));
}

// Host and element must have the family in common; IPv4 wins.
std::int32_t resolvePlace(Work* work, CONV* conversation, const char* name, HostAddresses* addresses,
                          int* family) {
  const bool known = cciTcpResolveHostName(work, name, addresses) == 0;
  // A host with both kinds of address is taken as IPv4 if the conversation allows it. IPv6 gets
  // its turn when either the host or the conversation lacks IPv4.
  if (known && addresses->hasV4() && (conversation->FamilyFlags & familyV4) != 0) {
    *family = AF_INET;
    return 0;
  }
  if (known && addresses->hasV6() && (conversation->FamilyFlags & familyV6) != 0) {
    *family = AF_INET6;
    return 0;
  }
  xtr_parms("LOCALADDR: %s", name);
  // This code is one of the two that make openListener go on to the next local address.
  return cciReportError2(&conversation->Memory, localPortsInUse, {.text = {tcpName, name, "getaddrinfo"}});
}

// The family in the record is the caller's choice on input, and the one that is used on output.
std::int32_t findPlace(Work* work, CONV* conversation, TransportConfig* config, ListenPlace* place) {
  traceWithEcho(work, consoleConversations, "Listening Address(%s) Port(%d)", place->name.c_str(),
                config->Tcp.Port);
  const auto local = parseLocalEndpoint(place->name);
  const bool mayUseV6 = (conversation->FamilyFlags & familyV6) != 0;
  // The caller's choice of family decides only when no address is named. With a name, resolvePlace
  // sets the family from what the name resolves to.
  int family = config->ListenFamily == listenOnV6 && mayUseV6 ? AF_INET6 : AF_INET;
  HostAddresses addresses;
  if (!local.address.empty()) {
    const auto result = resolvePlace(work, conversation, local.address.c_str(), &addresses, &family);
    if (result != 0) return result;
  }
  // This overwrites the caller's choice, which is why openListener puts the saved value back
  // before each element.
  config->ListenFamily = family == AF_INET6 ? listenOnV6 : listenOnV4;
  place->address = endpointOf(addresses, family, config->Tcp.Port, local.scope);
  return 0;
}

void registerListener(Work* work, const CONV* conversation, const TransportConfig* config,
                      const ListenPlace& place) {
  char address[addressTextSize] = "*";
  // The result of the look-up is not used: a failure here does not keep the listener from
  // starting.
  if (!place.name.empty()) cciTcpReverseLookup(work, conversation, &place.address.any, address, {});
  zupSetListenerParms(transportTcp,
                      {.address = address, .port = config->Tcp.Port, .backlog = config->Tcp.ListenerBacklog});
}

// ---- The listening socket ----

std::int32_t makeSocket(CONV* conversation, TransportConfig* config, int family) {
  config->ListenSocket = winsock.socket(family, SOCK_STREAM, 0);
  xtr_parms("Socket: %#x", static_cast<unsigned>(config->ListenSocket));
  if (config->ListenSocket == noSocket)
    return reportFailedCall(conversation, communicationsFailed, lastSocketError(), " (socket)");

  const int socket = config->ListenSocket;
  // The record asks for exclusive use explicitly, so a refusal ends the attempt. SO_REUSEADDR is
  // different: ZVT_NO_SO_REUSE leaves it out, and a refusal is only traced.
  if ((config->Tcp.Flags & tcpListenerExclusive) != 0) {
    if (winsock.setsockopt(socket, SOL_SOCKET, socketExclusiveAddressUse, &on, sizeof on) != 0)
      return reportFailedCall(conversation, communicationsFailed, lastSocketError(),
                              " (setsockopt(SO_EXCLUSIVEADDRUSE))");
    xtr_parms("setsockopt(SO_EXCLUSIVEADDRUSE) set.");
  } else if (!cccIsEnvSet("ZVT_NO_SO_REUSE") &&
             winsock.setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0) {
    xtr_parms("setsockopt(SO_REUSEADDR) not supported.");
  }
  return 0;
}

std::int32_t reportUnusable(CONV* conversation, const TransportConfig* config, const ListenPlace& place,
                            std::string_view call, std::int32_t error) {
  return cciReportError2(&conversation->Memory, listenerAddressNotUsable,
                         {.number = {config->Tcp.Port, error}, .text = {call, tcpName, place.name + ":"}});
}

// Whether another try may end differently.
bool mayPass(std::int32_t bindError) {
  // Errors outside this list end bindPatiently at once, however many attempts are left.
  switch (bindError) {
    case socketAddressInUse:
    case socketInvalidArgument:
    case socketInterrupted:
    case socketAddressNotAvailable: return true;
    default: return false;
  }
}

// Tries the bind up to the given number of times and sleeps between the tries, not after the last.
// The defaults mean 10 tries with 9 pauses of a second. "3,5" in ZVT_RETRY_BIND means 3 tries with
// 2 pauses of 5 seconds, and "3" alone keeps the pause of 1. The first try is made even if the
// number is 0 or less.
std::int32_t bindPatiently(CONV* conversation, const TransportConfig* config, const ListenPlace& place) {
  int attempts = 10;
  int pause = 1;  // seconds
  char text[20];
  if (cccGetEnv("ZVT_RETRY_BIND", text, sizeof text) != nullptr)
    std::sscanf(text, "%d,%d", &attempts, &pause);
  xtr_parms("MaxAttempts:%d, SleepTime:%d", attempts, pause);

  const sockaddr* address = &place.address.any;
  for (int made = 1; winsock.bind(config->ListenSocket, address, lengthOf(address)) != 0; ++made) {
    const auto error = lastSocketError();
    if (made >= attempts || !mayPass(error))
      return reportUnusable(conversation, config, place, "bind", error);
    // A negative pause must become 0 first, as the cast to unsigned would turn it into a very long
    // sleep.
    sleepSeconds(static_cast<unsigned>(std::max(pause, 0)));
  }
  return 0;
}

std::int32_t beginListening(Work* work, CONV* conversation, const TransportConfig* config,
                            const ListenPlace& place) {
  traceWithEcho(work, consoleConversations, "Listen Backlog(%d)", config->Tcp.ListenerBacklog);
  // Only an interrupted call is repeated. Other errors are reported without a pause, unlike those
  // of the bind.
  while (winsock.listen(config->ListenSocket, config->Tcp.ListenerBacklog) != 0)
    if (const auto error = lastSocketError(); error != socketInterrupted)
      return reportUnusable(conversation, config, place, "listen", error);
  return 0;
}

// The order matters: findPlace settles the family that the socket is made with, and the bind needs
// that socket. A failure leaves the socket and the event in the record; endListening in
// openListener clears them away.
std::int32_t bindTo(Work* work, CONV* conversation, TransportConfig* config, ListenPlace* place) {
  if (const auto result = findPlace(work, conversation, config, place); result != 0) return result;
  registerListener(work, conversation, config, *place);
  if (const auto result = makeSocket(conversation, config, place->address.any.sa_family); result != 0)
    return result;
  if (const auto result = cclCreateListenerEvent(work, config); result != 0) return result;
  return bindPatiently(conversation, config, *place);
}

// Leaves either a socket that listens under a claimed name, or nothing.
std::int32_t openListener(Work* work, CONV* conversation, TransportConfig* config) {
  if (const auto result = findSocketFamilies(work, conversation); result != 0) return result;
  config->Tcp.Port = configuredPort(config);
  // Saved because findPlace changes the field. It is the starting point for each element, and the
  // value that goes back to the caller if nothing can be opened.
  const auto family = config->ListenFamily;
  ListenPlace place;
  std::int32_t result = 0;
  for (const auto element : splitLocalAddresses({config->LocalAddress, sizeof config->LocalAddress})) {
    endListening(config);  // what an earlier element has left
    config->ListenFamily = family;
    place.name = nameIn(element);
    result = bindTo(work, conversation, config, &place);
    // Success ends the loop, and so does a failure that isn't about this address. If all elements
    // fail, the result of the last one remains.
    if (result != localPortsInUse && result != listenerAddressNotUsable) break;
  }
  // The listen comes after the choice is made, so its failure does not lead to another element.
  if (result == 0) result = beginListening(work, conversation, config, place);
  if (result != 0) {
    endListening(config);
    config->ListenFamily = family;
    return result;
  }
  // What an earlier element recorded is no failure of the listener.
  conversation->Memory.Error.Code = 0;
  return 0;
}

// ---- Connections ----

std::int32_t acceptNext(CONV* conversation, TransportConfig* config) {
  // A connection can vanish between the wait and the accept. On a blocking socket the accept would
  // then hang outside the wait; this way it returns socketWouldBlock and the loop waits again.
  std::uint32_t nonBlocking = 1;
  if (winsock.ioctlsocket(config->ListenSocket, FIONBIO, &nonBlocking) != 0)
    return reportFailedCall(conversation, communicationsFailed, lastSocketError(), "(ioctlsocket)");
  for (;;) {
    const int ready =
        xcsWaitFd(&config->ListenSocket, 1, SocketWait::readable, nullptr, cciTcpBlockingHook, conversation);
    // A failed wait without a forced close falls through to the accept, whose own error then
    // decides what happens.
    if (ready < 0 && hasOption(conversation, convForceClose)) {
      endListening(config);
      return reportFailedCall(conversation, communicationsFailed, socketInterrupted,
                              " accept() [FORCE CLOSE]");
    }
    const int accepted = winsock.accept(config->ListenSocket, nullptr, nullptr);
    if (accepted != noSocket) {
      // The new socket goes into the record, where cciTcpStartResponder picks it up. The listening
      // socket stays open for the next call.
      config->AcceptedHandle = accepted;
      return 0;
    }
    const auto error = lastSocketError();
    // These three say that there is no connection to take just now, for instance because the
    // partner gave up while it was queued. The listener itself still works.
    if (error != socketInterrupted && error != socketWouldBlock && error != socketConnectionAborted)
      return cciReportError2(&conversation->Memory, acceptFailed, {.number = {error}, .text = {{}, tcpName}});
  }
}

}  // namespace

std::int32_t cciTcpListen(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, tcpListen);
  // An open socket in the record marks a listener that is already running, so later calls go
  // straight to the accept. After a forced close the field is empty, and the next call opens the
  // listener again.
  if (config->ListenSocket == noSocket)
    if (const auto result = openListener(work, conversation, config); result != 0)
      return trace.result(result);
  return trace.result(acceptNext(conversation, config));
}

}  // namespace kx
