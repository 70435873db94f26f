#include "lib/comms/tcp/listener_starts.h"

#include <algorithm>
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
unsigned responderDelay() {
  static const int delay = [] {
    char text[20];
    return cccGetEnv("KXSCHLDELAY", text, sizeof text) == nullptr ? 0 : std::atoi(text);
  }();
  return static_cast<unsigned>(std::max(delay, 0));
}

// The field's filling is part of the option.
template <std::size_t Size>
std::string_view wholeField(const char (&field)[Size]) {
  return {field, strnlen(field, Size)};
}

}  // namespace

std::int32_t cciTcpStartResponder(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, tcpStartResponder);
  setLinger(work, conversation, config->AcceptedHandle);
  if (const auto delay = responderDelay(); delay > 0) sleepSeconds(delay);
  return trace.result(startResponder(work, conversation, config, tcpName));
}

std::string tcpListenerOptions(const TransportConfig& config) {
  std::string options;
  const auto add = [&options](std::string_view name, std::string_view value) {
    addOption(&options, name);
    addOption(&options, value);
  };
  if (config.QMgrName[0] != '\0' && config.QMgrName[0] != ' ') add("-m", wholeField(config.QMgrName));
  add("-t", "TCP");
  if (config.Tcp.Port != -1) add("-p", std::to_string(config.Tcp.Port));
  if (config.LocalAddress[0] != '\0') add("-i", wholeField(config.LocalAddress));
  return options;
}

std::int32_t cciTcpStartListener(Work* work, CONV* conversation, TransportConfig* config) {
  return startListenerProgram(work, conversation, tcpListenerOptions(*config), tcpName);
}

}  // namespace kx
