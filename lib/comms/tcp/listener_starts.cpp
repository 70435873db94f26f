/*
 * Passes work on from a TCP listener: an accepted connection goes to a responder, and a channel
 * record becomes the options with which the listener program is started. The responder takes its
 * socket from AcceptedHandle, so a connection must have been accepted before.
 */
#include "lib/comms/tcp/listener_starts.h"

#include <cstdlib>
#include <cstring>

#include "lib/comms/tcp/connected_socket.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/remote/inbound_conversation.h"
#include "lib/remote/listener/listener_program.h"
#include "platform/channel/channel_environment.h"

namespace kx {
namespace {

// Seconds to wait before each responder thread.
int responderDelay() {
  // The static makes this a single read of the environment; later changes to KXSCHLDELAY have no
  // effect.
  static const int delay = [] {
    char text[20];
    return cccGetEnv("KXSCHLDELAY", text, sizeof text) == nullptr ? 0 : std::atoi(text);
  }();
  return delay;
}

}  // namespace

std::int32_t cciTcpStartResponder(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, tcpStartResponder);
  setLinger(work, conversation, config->AcceptedHandle);
  delayResponder(responderDelay());
  return trace.result(startResponder(work, conversation, config, tcpName));
}

std::string tcpListenerOptions(const TransportConfig& config) {
  auto options = commonListenerOptions(config, "TCP");
  // A port of -1 stands for none given, so the option is left out.
  if (config.Tcp.Port != -1) addOption(&options, "-p", std::to_string(config.Tcp.Port));
  const auto& address = config.LocalAddress;  // its filling is part of the option
  // strnlen keeps within the field, which may be full and lack a terminator.
  if (address[0] != '\0') addOption(&options, "-i", {address, strnlen(address, sizeof address)});
  return options;
}

std::int32_t cciTcpStartListener(Work* work, CONV* conversation, TransportConfig* config) {
  return startListenerProgram(work, conversation, tcpListenerOptions(*config), tcpName);
}

}  // namespace kx
