/*
 * Loads and starts the socket library for SPX, and holds the socket calls that the other SPX code
 * shares. cciSpxInitialize has to come first, because it fills in the functions of winsock that
 * the rest calls. After that the first startOnce starts the library for the whole process, and
 * later calls find it started.
 */
#include "lib/comms/spx/spx_sockets.h"

#include <mutex>

#include "lib/comms/spx/spx_transport.h"
#include "platform/links/spx_face.h"

namespace kx {
namespace {

// Version 1.1, with one part in each byte.
constexpr std::uint16_t socketsVersion = 0x0101;

constinit std::mutex startLock;
constinit bool SpxWinsockStarted = false;  // with startLock
constinit char startUpData[512]{};         // filled by the library, read by nobody

std::int32_t startOnce() {
  const std::lock_guard hold(startLock);
  if (SpxWinsockStarted) return 0;
  // The pointer is null when the function was not loaded; calling it would crash.
  if (winsock.WSAStartup == nullptr) return socketOperationUnsupported;
  const auto error = winsock.WSAStartup(socketsVersion, startUpData);
  // Set only on success, so after a failure the next call tries again.
  SpxWinsockStarted = error == 0;
  return error;
}

}  // namespace

std::int32_t cciSpxInitialize(Work*, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, spxInitialize);
  auto& library = config->Spx.Library1;
  // The name is passed on as a C string, so it must end within the field; a name that fills the
  // field loses its last character.
  library[sizeof library - 1] = '\0';
  MissingSocketFunction missing;
  if (loadSocketFunctions(library[0] == textUnset ? nullptr : library, &missing, SocketUser::spx)) return 0;
  return trace.result(cciReportError2(&conversation->Memory, softwareNotLoaded,
                                      {.number = {missing.systemError}, .text = {missing.name, spxName}}));
}

std::int32_t startSpx(CONV* conversation) {
  const auto error = startOnce();
  if (error == 0) return 0;
  return cciReportError2(&conversation->Memory, softwareNotStarted,
                         {.number = {error}, .text = {"WSAStartup"}});
}

// Tries out whether SPX can be used, by making a socket and closing it again. There is no
// conversation to report to, so only the code tells of a failure.
std::int32_t cciSpxInitProcess() {
  const int socket = startOnce() == 0 ? newSpxSocket() : noSocket;
  if (socket == noSocket) return socketNotAvailable;
  winsock.closesocket(socket);
  return 0;
}

std::int32_t cciSpxTermProcess() {
  return 0;
}

// The caller has to compare the result with noSocket, and read the error before making another
// socket call.
int newSpxSocket() {
  return winsock.socket(familyIpx, SOCK_STREAM, protocolSpx);
}

// With this set, closesocket can wait up to 10 seconds for data that is still to be sent. A
// refusal is only traced.
void lingerAtClose(int socket) {
  constexpr SocketLinger lingering{.on = 1, .seconds = 10};
  if (winsock.setsockopt(socket, SOL_SOCKET, SO_LINGER, &lingering, sizeof lingering) != 0)
    xtr_parms("setsockopt(SO_LINGER) not supported.");
}

// Has to follow the failed call directly, because the error is read here and another socket call
// could replace it.
std::int32_t reportSocketCall(CONV* conversation, std::string_view call) {
  return reportCall(conversation, communicationsFailed, {spxName, call, winsock.WSAGetLastError()});
}

}  // namespace kx
