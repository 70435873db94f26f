#include "lib/comms/tcp/tcp_start.h"

#include <mutex>

#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/tls/tls_layer.h"

namespace kx {
namespace {

constexpr std::uint16_t socketsVersion = 0x0202;

constinit std::mutex startLock;
constinit bool winsockStarted = false;
constinit char startUpData[512]{};  // filled by the library, read by nobody

std::int32_t startOnce() {
  std::lock_guard hold(startLock);
  if (winsockStarted) return 0;
  if (winsock.WSAStartup == nullptr) return socketOperationUnsupported;
  const auto error = winsock.WSAStartup(socketsVersion, startUpData);
  winsockStarted = error == 0;
  return error;
}

}  // namespace

std::int32_t cciTcpInitialize(Work*, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tcpInitialize);
  config->Tcp.Library1[sizeof config->Tcp.Library1 - 1] = '\0';
  MissingSocketFunction missing;
  if (loadSocketFunctions(config->Tcp.Library1, &missing)) return 0;
  return trace.result(cciReportError2(&conversation->Memory, softwareNotLoaded,
                                      {.number = {missing.systemError}, .text = {missing.name, tcpName}}));
}

std::int32_t cciTcpStartup(CONV* conversation) {
  FunctionTrace trace(componentCommunications, tcpStartup);
  const auto error = startOnce();
  if (error == 0) return 0;
  if (conversation == nullptr) return trace.result(socketNotAvailable);
  return trace.result(cciReportError2(&conversation->Memory, softwareNotStarted,
                                      {.number = {error}, .text = {"WSAStartup"}}));
}

std::int32_t cciTcpInitProcess() {
  return cciTcpStartup(nullptr);
}

std::int32_t cciTcpTermProcess() {
  return resultCode(0x20809701);
}

std::int32_t cciTcpTerminate(Work* work) {
  FunctionTrace trace(componentCommunications, tcpTerminate);
  std::int32_t unloaded = 0;
  return trace.result(cciSslSecureEndComms(work, &unloaded));
}

std::int32_t cciTcpCloseSocket(Work*, CONV*, int socket) {
  return winsock.closesocket(socket) == 0 ? 0 : lastSocketError();
}

int cciTcpBlockingHook(void* conversation) {
  if (!hasOption(static_cast<const CONV*>(conversation), convForceClose)) return 0;
  socketError = socketInterrupted;
  return -1;
}

}  // namespace kx
