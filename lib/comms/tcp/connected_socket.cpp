#include "lib/comms/tcp/connected_socket.h"

#include <netinet/tcp.h>
#include <sys/ioctl.h>

#include <cstring>
#include <utility>

#include "lib/client/records/conversation_block.h"
#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_start.h"
#include "lib/comms/tcp/tcp_transport.h"

namespace kx {
namespace {

constexpr int on = 1;
constexpr std::int32_t defaultPort = 1414;
constexpr std::uint16_t lingerTime = 10;  // seconds

void probeFamily(Work* work, CONV* conversation, int family, std::uint32_t flag) {
  const int socket = winsock.socket(family, SOCK_STREAM, 0);
  conversation->FamilyFlags &= ~flag;
  if (socket < 0) return;
  conversation->FamilyFlags |= flag;
  conversation->Transport.CloseSocket(work, conversation, socket);
}

bool wantsKeepAlive(const TcpSettings& settings) {
  if ((settings.OptionFlags & tcpNoKeepAlive) != 0) return false;
  return settings.KeepAlive > 0 || (settings.OptionFlags & tcpKeepAlive) != 0;
}

}  // namespace

std::int32_t findSocketFamilies(Work* work, CONV* conversation) {
  if (const auto result = cciTcpStartup(conversation); result != 0) return result;
  probeFamily(work, conversation, AF_INET, familyV4);
  probeFamily(work, conversation, AF_INET6, familyV6);
  if (conversation->FamilyFlags != 0) return 0;
  return cciReportError2(&conversation->Memory, addressFamilyMissing, {.text = {"IPv4/IPv6"}});
}

std::int32_t configuredPort(const TransportConfig* config) {
  if (config->Tcp.Port != -1) return config->Tcp.Port & 0xFFFF;
  const servent* service = winsock.getservbyname("Vorpalin", "tcp");
  return service == nullptr ? defaultPort : ntohs(static_cast<std::uint16_t>(service->s_port));
}

std::int32_t setBlockingMode(Work* work, CONV* conversation, bool blocking) {
  traceWithEcho(work, anyConsoleOption, "Blocking mode %s", blocking ? "on" : "off");
  std::uint32_t nonBlocking = blocking ? 0 : 1;
  if (winsock.ioctlsocket(conversation->Socket, FIONBIO, &nonBlocking) == 0) return 0;
  return reportFailedCall(conversation, communicationsFailed, lastSocketError(), " (ioctlsocket)");
}

std::int32_t applySocketOptions(Work* work, CONV* conversation) {
  if (const auto result = setBlockingMode(work, conversation, conversation->Tcp.Blocking != 0); result != 0)
    return result;

  const bool noDelay =
      winsock.setsockopt(conversation->Socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on) == 0;
  traceWithEcho(work, anyConsoleOption, "TCP/IP TCP_NODELAY %s", noDelay ? "active" : "failed");

  if (!wantsKeepAlive(conversation->Tcp)) return 0;
  if (winsock.setsockopt(conversation->Socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) != 0)
    return reportFailedCall(conversation, communicationsFailed, lastSocketError(),
                            " (setsockopt(SO_KEEPALIVE))");
  traceWithEcho(work, anyConsoleOption, "TCP/IP KEEPALIVE active");
  return 0;
}

void setLinger(Work* work, const CONV* conversation, int socket) {
  if ((conversation->Tcp.OptionFlags & tcpLinger) == 0) return;
  constexpr SocketLinger lingering{.on = 1, .seconds = lingerTime};
  if (winsock.setsockopt(socket, SOL_SOCKET, SO_LINGER, &lingering, sizeof lingering) != 0)
    traceWithEcho(work, anyConsoleOption, "setsockopt(SO_LINGER) not supported.");
}

std::string localAddressText(Work* work, const CONV* conversation, const SocketAddress& address) {
  const bool isV6 = address.any.sa_family == AF_INET6;
  if (isV6 && cciIsIPv6AddrUnspecified(address.v6.sin6_addr)) return "::1";
  char text[addressTextSize];
  if (cciTcpReverseLookup(work, conversation, &address.any, text, {}) != 0)
    std::strcpy(text, isV6 ? "::1" : "127.0.0.1");
  return std::string(text) + "(" + std::to_string(portOf(address)) + ")";
}

void storeLocalAddress(CONV* conversation, const std::string& text) {
  storeText(conversation->LocalAddress, text);
  storeText(conversation->TraceLocalAddress, text);
}

std::int32_t cciTcpAcceptConversation(Work* work, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tcpAcceptConversation);
  if (const auto result = cciTcpStartup(conversation); result != 0) return trace.result(result);
  conversation->Socket = std::exchange(config->AcceptedHandle, noSocket);
  if (const auto result = applySocketOptions(work, conversation); result != 0) return trace.result(result);
  conversation->MaxSize = static_cast<std::uint32_t>(config->Tcp.MaxTranSize);
  if (const auto result = cciTcpGetSocketAddresses(work, conversation); result != 0)
    return trace.result(result);

  constexpr std::string_view call = " (getsockname)";
  SocketAddress address{};
  int length = sizeof address;
  if (winsock.getsockname(conversation->Socket, &address.any, &length) != 0)
    return trace.result(reportFailedCall(conversation, communicationsFailed, lastSocketError(), call));
  const int family = address.any.sa_family;
  if (family != AF_INET && family != AF_INET6)
    return trace.result(reportFailedCall(conversation, communicationsFailed, family, call));
  storeLocalAddress(conversation, localAddressText(work, conversation, address));
  traceWithEcho(work, anyConsoleOption, "Socket bound to LocalAddress '%s'", conversation->LocalAddress);
  return 0;
}

void cciTcpDropAccepted(TransportConfig* config) {
  const int socket = std::exchange(config->AcceptedHandle, noSocket);
  if (socket != noSocket) winsock.closesocket(socket);
}

void cciTcpShutDown(const CONV* conversation) {
  shutdown(conversation->Socket, SHUT_RDWR);
}

std::int32_t cciTcpFreeConversation(Work* work, CONV* conversation, std::uint32_t options) {
  FunctionTrace trace(componentCommunications, tcpFreeConversation);
  if ((options & freeClosesSocket) == 0 || conversation->Socket == noSocket) return 0;
  // The receive thread still reads a shared socket. It wakes up and ends; the primary conversation closes.
  if (hasOption(conversation, convShared)) {
    shutdown(conversation->Socket, SHUT_RD);
    return 0;
  }

  if (hasOption(conversation, convBroken)) {
    constexpr SocketLinger off{.on = 0, .seconds = 1};
    const int result = winsock.setsockopt(conversation->Socket, SOL_SOCKET, SO_LINGER, &off, sizeof off);
    traceWithEcho(work, anyConsoleOption, "setsockopt(SO_LINGER off) RC(%d)", result);
  }
  const auto result = conversation->Tcp.Blocking == 1 ? 0 : setBlockingMode(work, conversation, true);
  const int closed = winsock.closesocket(std::exchange(conversation->Socket, noSocket));
  traceWithEcho(work, anyConsoleOption, "closesocket RC(%d)", closed);
  return trace.result(result);
}

}  // namespace kx
