// Data that is no segment: the conversation cannot go on, so all that is left is to say what came.
#include <sys/ioctl.h>

#include <array>
#include <string_view>

#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/transfer_records.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

constexpr unsigned drainPause = 2;  // seconds in which the rest of the data may arrive

struct ForeignClient {
  std::string_view start;
  const char* name;
};

using namespace std::string_view_literals;

// What browsers and terminal programs send first.
constexpr std::array<ForeignClient, 7> foreignClients{{
    {"GET /"sv, "HTTP GET."},
    {"POST /"sv, "HTTP POST."},
    {"\xFF\xFB\x1F\xFF\xFB\x20\xFF\xFB\x18\xFF\xFB\x27\xFF\xFD\x01\xFF"sv, "telnet request(1)."},
    {"\r\n\r\n"sv, "telnet request(2)."},
    {"\xFF\xFB\x25\xFF\xFD\x26\xFF\xFB\x26"sv, "telnet request(3)."},
    {"\xFF\xF4\xFF\xFD\x06"sv, "telnet request(4)."},
    {"\x04\x04\x04\x04"sv, "telnet request(5)."},
}};

// Reads what else has arrived behind the data, as far as the receive buffer goes.
std::int32_t drain(Work* work, CONV* conversation, const char* data, std::uint32_t* length) {
  if (conversation->SecureHandle != nullptr) return 0;  // TLS records do not go on where the clear data end
  std::uint32_t waiting = 0;
  if (winsock.ioctlsocket(conversation->Socket, FIONREAD, &waiting) != 0)
    return reportFailedCall(conversation, communicationsFailed, lastSocketError(), " (ioctl)");
  char* end = conversation->RecvBuffer + (data - conversation->RecvBuffer) + *length;
  const auto room = conversation->RecvBuffer + conversation->RecvBufferSize - end;
  if (waiting == 0 || room <= 0) return 0;

  traceWithEcho(work, anyConsoleOption, "Issuing recv %td", room);
  const int received = winsock.recv(conversation->Socket, end, static_cast<int>(room), 0);
  traceWithEcho(work, anyConsoleOption, "return recv %d", received);
  if (received <= 0) return 0;
  const auto from = *length;
  *length += static_cast<std::uint32_t>(received);
  recordTransfer(work, conversation, segmentReceived, data, *length, from);
  return 0;
}

}  // namespace

bool cciTcpCheckBadData(int component, int function, const char* data, std::uint32_t length) {
  static const bool recordsEverything = xcsIsEnvironment("ZVT_BAD_COMMS_DATA_FDCS");
  if (recordsEverything) {
    xtr_FNC_text(component, function, "Heuristic ignored");
    return true;
  }
  for (const auto& client : foreignClients) {
    if (!std::string_view(data, length).starts_with(client.start)) continue;
    xtr_FNC_text(component, function, client.name);
    xtr_FNC_text(component, function, "Suppress FDC");
    return false;
  }
  return true;
}

std::int32_t cciTcpReportBadData(Work* work, CONV* conversation, const char* data, std::uint32_t length,
                                 bool writeFailureRecord) {
  FunctionTrace trace(componentCommunications, tcpReportBadData);
  sleepSeconds(drainPause);
  if (const auto result = drain(work, conversation, data, &length); result != 0) return trace.result(result);

  cciReportError2(&conversation->Memory, badDataReceived,
                  {.text = {TcpPartnerText(work, conversation), tcpName, channelOrUnknown(conversation)}});
  if (writeFailureRecord) {
    const RERR error = pendingError(&conversation->Memory);
    xcsFFSTFn({"bad_data", __LINE__}, componentCommunications, tcpReportBadData, 1, badDataReceived,
              errorInserts(error),
              {{"Dump of Transmission Segment Header", data, tracedLength(segmentReceived, data, length)}});
  }
  return trace.result(badDataReceived);
}

}  // namespace kx
