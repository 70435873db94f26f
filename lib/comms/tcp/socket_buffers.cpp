// The sizes of the socket's own buffers.
#include <cstdlib>

#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/channel/channel_environment.h"

namespace kx {
namespace {

// Used for the standard sizes only, when RcvBuffSize is negative.
constexpr std::int32_t defaultReceiveBuffer = 2048;

// Sizes as this end of the socket sees them. A value of 0 or less makes setSize leave the system's
// size alone.
struct BufferSizes {
  std::int32_t send;
  std::int32_t receive;
};

// An unset variable and text that does not begin with a number both give 0, which applyEnvironment
// takes as not given.
std::int32_t sizeFromEnvironment(const char* name) {
  char text[20];
  return cccGetEnv(name, text, sizeof text) == nullptr ? 0 : std::atoi(text);
}

// Gives 0 if the socket does not answer. For a client or server without a configured size that
// counts as very small and leads to 32768.
std::int32_t currentSize(const CONV* conversation, int option) {
  int size = 0;
  socklen_t length = sizeof size;
  getsockopt(conversation->Socket, SOL_SOCKET, option, &size, &length);
  return size;
}

// A client or server whose sizes are not set only takes care that they are not very small.
std::int32_t atLeast32K(std::int32_t configured, std::int32_t current) {
  constexpr std::int32_t least = 32768;
  // Negative means not set. With -1 configured, a current size of 16384 gives 32768, while 65536
  // gives -1 and setSize changes nothing. A configured value, even one below 32768, is kept.
  return configured < 0 && current < least ? least : configured;
}

// Only negative values are replaced. A configured 0 passes through and leaves the system's size in
// place.
std::int32_t orDefault(std::int32_t configured, std::int32_t size) {
  return configured < 0 ? size : configured;
}

// The receiving end takes the standard sizes the other way round.
BufferSizes configuredSizes(const CONV* conversation, SocketBufferKind kind, const BufferSizes& current) {
  const TcpSettings& tcp = conversation->Tcp;
  const BufferSizes standard{orDefault(tcp.SndBuffSize, static_cast<std::int32_t>(conversation->MaxSize)),
                             orDefault(tcp.RcvBuffSize, defaultReceiveBuffer)};
  switch (kind) {
    case SocketBufferKind::standard: break;
    case SocketBufferKind::receivingEnd:
      // With nothing configured and a MaxSize of 32768, standard is 32768 to send and 2048 to
      // receive, so this end gets 2048 to send and 32768 to receive. A configured SndBuffSize
      // likewise becomes the receive size here, unless RcvRcvBuffSize is set.
      return {orDefault(tcp.RcvSndBuffSize, standard.receive), orDefault(tcp.RcvRcvBuffSize, standard.send)};
    case SocketBufferKind::client:
      return {atLeast32K(tcp.ClntSndBuffSize, current.send),
              atLeast32K(tcp.ClntRcvBuffSize, current.receive)};
    case SocketBufferKind::server:
      return {atLeast32K(tcp.SvrSndBuffSize, current.send), atLeast32K(tcp.SvrRcvBuffSize, current.receive)};
  }
  return standard;
}

void applyEnvironment(SocketBufferKind kind, BufferSizes* sizes) {
  // Read once, at the first call in the process; later changes to the environment have no effect.
  static const BufferSizes given{sizeFromEnvironment("KX_COMMS_IP_SDRBUF"),
                                 sizeFromEnvironment("KX_COMMS_IP_RCVBUF")};
  // The variables are swapped like the standard sizes: KX_COMMS_IP_SDRBUF sets the receive size at
  // the receiving end. A value other than 0 takes precedence over the configuration for every
  // kind.
  const bool swapped = kind == SocketBufferKind::receivingEnd;
  if (given.send != 0) (swapped ? sizes->receive : sizes->send) = given.send;
  if (given.receive != 0) (swapped ? sizes->send : sizes->receive) = given.receive;
}

// A refused size is only traced, and the connection carries on with the size it had.
void setSize(Work* work, const CONV* conversation, int option, const char* name, std::int32_t size) {
  if (size <= 0) return;
  if (winsock.setsockopt(conversation->Socket, SOL_SOCKET, option, &size, sizeof size) != 0)
    traceWithEcho(work, anyConsoleOption, "setsockopt(%s,%d) failed RC(%d)", name, size, lastSocketError());
  else
    traceWithEcho(work, anyConsoleOption, "Socket %s buffer size: %d",
                  option == SO_SNDBUF ? "send" : "receive", size);
}

void traceSizes(Work* work, const char* when, const BufferSizes& sizes) {
  traceWithEcho(work, anyConsoleOption, "%s socket receive buffer size: %d", when, sizes.receive);
  traceWithEcho(work, anyConsoleOption, "%s socket send buffer size: %d", when, sizes.send);
}

}  // namespace

// The current sizes must be read before anything is set, since the client and server rules depend
// on them. The environment is applied last so that it overrides the configuration.
std::int32_t cciTcpSetBuffers(Work* work, CONV* conversation, SocketBufferKind kind) {
  FunctionTrace trace(componentCommunications, tcpSetBuffers);
  const BufferSizes current{currentSize(conversation, SO_SNDBUF), currentSize(conversation, SO_RCVBUF)};
  traceSizes(work, "Current", current);

  auto sizes = configuredSizes(conversation, kind, current);
  applyEnvironment(kind, &sizes);
  setSize(work, conversation, SO_SNDBUF, "SO_SNDBUF", sizes.send);
  setSize(work, conversation, SO_RCVBUF, "SO_RCVBUF", sizes.receive);

  // The system may adjust a requested size, so the sizes are asked for again, but only when a
  // trace will show them.
  if (traceIsOn())
    traceSizes(work, "Final", {currentSize(conversation, SO_SNDBUF), currentSize(conversation, SO_RCVBUF)});
  return 0;
}

}  // namespace kx
