// How the TCP/IP transport traces and reports.
#pragma once

#include <cstdint>
#include <source_location>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/client/records/conversation_results.h"
#include "lib/comms/transport_reports.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/socket_errors.h"
#include "platform/common/trace.h"
#include "platform/sockets/socket_table.h"

namespace kx {

// Function numbers within componentCommunications.
enum TcpFunction : int {
  tcpInitialize = 601,
  tcpStartup,
  tcpTerminate,
  tcpInitiateConversation,
  tcpConnectLocalAddresses,
  tcpConnectSocket,
  tcpWaitConnect,
  tcpAcceptConversation,
  tcpFreeConversation,
  tcpSetBuffers,
  tcpResolveHostName,
  tcpReverseLookup,
  tcpResolveHostNames,
  tcpGetSocketAddresses,
  tcpGetNameandAddress,
  tcpGetUniversalAddress,
  tcpGetLocalHostName,
  tcpReceive,
  tcpReceiveBytes,
  tcpSend,
  tcpSelect,
  tcpControl,
  tcpReportBadData,
  tcpSetChannelPeerName,
  tcpListen,
  tcpStartResponder,
};

// The transport's trace lines are echoed whatever kind of lines the work area asks for.
constexpr std::uint32_t anyConsoleOption = 0xFFFFFFFF;

inline constexpr std::string_view tcpName = "TCP/IP";

inline std::int32_t lastSocketError() {
  return winsock.WSAGetLastError();
}

// Records a failed call with the socket error as both numbers. Gives the code back.
ResultCode reportFailedCall(CONV* conversation, ResultCode code, std::int32_t error, std::string_view call,
                            std::string_view partner = {},
                            std::source_location place = std::source_location::current());

// The partner as messages show it. This may take a look-up, so ask for it only after a failure. A shared
// socket leaves that to cciTcpNameLostPartner.
struct TcpPartnerText {
  TcpPartnerText(Work* work, CONV* conversation);
  operator std::string_view() const { return text; }

  char text[partnerNameLength + 1];
};

}  // namespace kx
