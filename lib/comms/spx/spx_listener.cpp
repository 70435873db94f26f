/*
 * Accepts SPX callers, and starts the programs that answer them or listen for them. The first
 * cciSpxListen of the process opens the listening socket, and later ones go straight on to the
 * accept. The listening socket and the accepted one are both kept in the TransportConfig, from
 * which the responder is started.
 */
#include <cstdio>
#include <mutex>
#include <utility>

#include "lib/comms/spx/spx_address.h"
#include "lib/comms/spx/spx_sockets.h"
#include "lib/comms/spx/spx_transport.h"
#include "lib/remote/inbound_conversation.h"
#include "lib/remote/listener/listener_claim.h"
#include "lib/remote/listener/listener_program.h"
#include "platform/common/host_services.h"
#include "platform/utilities/listener_parameters.h"

namespace kx {
namespace {

// Stands for a socket number that is not set; cciSpxStartListener then leaves out -x.
constexpr std::uint16_t noSocketNumber = 0xFFFF;

// Held during the whole preparation, so a second thread waits until the first has finished its
// try.
constinit std::mutex listenerLock;
constinit bool SpxListenerReady = false;  // with listenerLock

std::uint16_t socketNumberOf(const TransportConfig* config) {
  return static_cast<std::uint16_t>(config->Spx.Socket);
}

std::int32_t reportUnusable(CONV* conversation, const TransportConfig* config, std::string_view call) {
  return cciReportError2(
      &conversation->Memory, listenerAddressNotUsable,
      {.number = {socketNumberOf(config), winsock.WSAGetLastError()}, .text = {call, spxName}});
}

std::int32_t openListener(CONV* conversation, TransportConfig* config) {
  // The socket is put into the record at once, because the accept takes it from there.
  const int socket = config->ListenSocket = newSpxSocket();
  if (socket == noSocket) return reportSocketCall(conversation, " (socket)");
  constexpr int on = 1;
  // The option is a help and no condition: where it is refused, that is only traced, and bind
  // decides.
  if (winsock.setsockopt(socket, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) != 0)
    xtr_parms("setsockopt(SO_REUSEADDR) not supported.");

  const auto address = spxListeningAddress(socketNumberOf(config));
  if (winsock.bind(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
    return reportUnusable(conversation, config, "bind");
  if (winsock.listen(socket, config->Spx.ListenerBacklog) != 0)
    return reportUnusable(conversation, config, "listen");
  return 0;
}

// A process has one try: after a failure every accept fails.
std::int32_t prepareOnce(Work* work, CONV* conversation, TransportConfig* config) {
  // Comes before the flag is set, so a failure to start the library does not use up the one try.
  if (const auto result = startSpx(conversation); result != 0) return result;
  const std::lock_guard hold(listenerLock);
  // Set before the work is done, and not taken back. Later calls return 0 here without touching
  // their record, so they have to pass the one that holds the listening socket.
  if (std::exchange(SpxListenerReady, true)) return 0;
  // The event and the parameters come before the socket, so they are there even when bind or
  // listen fails.
  if (const auto result = cclCreateListenerEvent(work, config); result != 0) return result;
  zupSetListenerParms(transportSpx, {.port = socketNumberOf(config), .backlog = config->Spx.ListenerBacklog});
  return openListener(conversation, config);
}

}  // namespace

std::int32_t cciSpxListen(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, spxListen);
  if (const auto result = prepareOnce(work, conversation, config); result != 0) return trace.result(result);
  // The caller's address is not asked for here; cciSpxAcceptConversation gets it from the socket
  // later.
  const int accepted =
      repeatInterrupted([&] { return winsock.accept(config->ListenSocket, nullptr, nullptr); });
  if (accepted == noSocket)
    return trace.result(cciReportError2(&conversation->Memory, acceptFailed,
                                        {.number = {winsock.WSAGetLastError()}, .text = {{}, spxName}}));
  config->AcceptedHandle = accepted;
  return 0;
}

std::int32_t cciSpxStartResponder(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, spxStartResponder);
  // Set while this process still has the socket at hand, before the responder is started with the
  // record.
  lingerAtClose(config->AcceptedHandle);
  // A variable that is missing or cannot be read as an integer means no delay.
  if (std::int32_t delay = 0; xcsGetEnvironmentInteger("KXSCHLDELAY", &delay) == rcOk) delayResponder(delay);
  return trace.result(startResponder(work, conversation, config, spxName));
}

std::int32_t cciSpxStartListener(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, spxStartListener);
  auto options = commonListenerOptions(*config, "SPX");
  if (socketNumberOf(config) != noSocketNumber) {
    // Room for four hexadecimal digits and the terminator, which is enough for 16 bits: 0x5E86 is
    // passed as 5e86, without a prefix.
    char number[5];
    std::snprintf(number, sizeof number, "%hx", socketNumberOf(config));
    addOption(&options, "-x", number);
  }
  return trace.result(startListenerProgram(work, conversation, options, spxName));
}

}  // namespace kx
