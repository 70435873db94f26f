// Opens a conversation with the partner that the connection name tells.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/address_texts.h"
#include "lib/comms/tcp/connected_socket.h"
#include "lib/comms/tcp/outbound_connection.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/channel/channel_environment.h"

namespace kx {
namespace {

constexpr std::int32_t highestPort = 65535;
// In seconds. The first is for a channel that is one of several to choose from.
constexpr std::int32_t weightedConnectTimeout = 5;

// The first positive value wins. KXTCPTIMEOUT, once set, takes the place of the channel's
// Connect_Timeout altogether, so a text that atoi turns into 0 leads straight to the weight test:
// with Connect_Timeout 30 and a weighted channel the result is then 5, not 30. A result of 0 makes
// connectTo use a plain connect.
std::int32_t connectTimeout(const Work* work, const CONV* conversation) {
  char text[20];
  const bool given = cccGetEnv("KXTCPTIMEOUT", text, sizeof text) != nullptr;
  const auto timeout = given ? std::atoi(text) : conversation->Tcp.Connect_Timeout;
  if (timeout > 0) return timeout;
  const auto* definition = work->pSess == nullptr ? nullptr : work->pSess->Definition;
  return definition != nullptr && definition->Cd.ClientChannelWeight != 0 ? weightedConnectTimeout : 0;
}

// A colon before the port is the usual slip.
std::string unknownHost(const std::string& host) {
  // The advice goes into the message alone; by then the look-up has been tried with the host as it
  // was written.
  constexpr const char* advice = " (no host name; an address is written host(port))";
  return host.find(':') == std::string::npos ? host : host + advice;
}

std::int32_t findPartner(Work* work, const TransportConfig* config, CONV* conversation,
                         ConnectTarget* target) {
  const auto partner = parseConnectionName({config->ConnectionName, sizeof config->ConnectionName});
  const auto port = partner.port ? *partner.port : configuredPort(config);
  // The range is checked before the port is narrowed to 16 bits, where 70000 would quietly become
  // 4464. Port 0 passes.
  if (port < 0 || port > highestPort)
    return cciReportError2(&conversation->Memory, addressNotValid,
                           {.number = {1, 1}, .text = {"'" + partner.shown + "'", tcpName, " (xcsAtoi32)"}});
  target->host = partner.host;
  target->port = static_cast<std::uint16_t>(port);
  // Both address forms get the port, in network byte order, because the family is chosen later,
  // when the local address is known too.
  target->addresses.v4.sin_port = target->addresses.v6.sin6_port = htons(target->port);

  if (cciTcpResolveHostName(work, target->host.c_str(), &target->addresses) == 0) return 0;
  return cciReportError2(&conversation->Memory, hostNotAvailable,
                         {.number = {target->addresses.error},
                          .text = {unknownHost(target->host), tcpName, channelOrUnknown(conversation)}});
}

void noteLocalAddress(Work* work, CONV* conversation) {
  SocketAddress address{};
  int length = sizeof address;
  // The connection stands even if its local end can't be read, so a failure here gives a fixed
  // text instead of an error.
  const bool known = winsock.getsockname(conversation->Socket, &address.any, &length) == 0;
  storeLocalAddress(conversation, known ? localAddressText(work, conversation, address) : "127.0.0.1(0)");
  traceWithEcho(work, anyConsoleOption, "Socket bound to address '%s'", conversation->LocalAddress);
}

// "address(port)", unless the field is too short for it.
void addPortToPeerName(CONV* conversation, std::uint16_t port) {
  // Just enough for the longest port: "(65535)" has 7 characters, and the terminator makes 8.
  char text[8];
  std::snprintf(text, sizeof text, "(%hu)", port);
  const auto length = std::strlen(conversation->PeerName);
  // The comparison is strict to leave a byte for the terminator. When the port doesn't fit,
  // PeerName keeps the address alone, and the trace text below is the same as PeerName either way.
  if (length + std::strlen(text) < sizeof conversation->PeerName)
    std::memcpy(conversation->PeerName + length, text, std::strlen(text) + 1);
  storeText(conversation->TraceRemoteAddress, conversation->PeerName);
}

std::int32_t initiate(Work* work, const TransportConfig* config, CONV* conversation) {
  if (const auto result = findSocketFamilies(work, conversation); result != 0) return result;

  ConnectTarget target;
  if (const auto result = findPartner(work, config, conversation, &target); result != 0) return result;
  work->Flags |= workInTransportCall;
  target.timeout = connectTimeout(work, conversation);
  const std::string_view localAddresses(config->LocalAddress, sizeof config->LocalAddress);
  // Success leaves a connected socket in conversation->Socket. The steps below ask that socket for
  // its two ends and set its options, so they can't come earlier.
  if (const auto result = cciTcpConnectLocalAddresses(work, conversation, target, localAddresses);
      result != 0)
    return result;

  noteLocalAddress(work, conversation);
  setLinger(work, conversation, conversation->Socket);
  if (const auto result = applySocketOptions(work, conversation); result != 0) return result;
  conversation->MaxSize = static_cast<std::uint32_t>(config->Tcp.MaxTranSize);
  if (conversation->SecureType == secureTls)
    conversation->MaxSize = std::min(conversation->MaxSize, largestSecureSegment);
  traceWithEcho(work, anyConsoleOption, "pConv->MaxSize: %u", conversation->MaxSize);
  if (const auto result = cciTcpGetSocketAddresses(work, conversation); result != 0) return result;
  // This has to follow cciTcpGetSocketAddresses, which writes PeerName afresh without a port.
  addPortToPeerName(conversation, target.port);
  return 0;
}

}  // namespace

std::int32_t cciTcpInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                        std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, tcpInitiateConversation);
  const auto result = initiate(work, config, conversation);
  // On success the caller's value is left as it was.
  if (result != 0) *transferState = 1;
  return trace.result(result);
}

}  // namespace kx
