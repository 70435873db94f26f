/*
 * Gives the transports a Winsock-style set of functions on top of the system's sockets. Most
 * wrappers make one system call and pass a failure through failed or checked, which store the
 * translated error for lastError and answer -1. SPX addresses are recognised by their size and
 * family and sent to the SPX functions, and partners on local links are shown as SPX partners.
 * bsdSocketFunctions lists the wrappers under the names by which they are looked up.
 */
#include "platform/sockets/bsd_sockets.h"

#include <arpa/inet.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/common/socket_errors.h"
#include "platform/common/synchronisation.h"
#include "platform/common/trace.h"
#include "platform/links/local_link.h"
#include "platform/links/spx_face.h"
#include "platform/sockets/socket_table.h"

namespace kx {
namespace {

int failed(std::int32_t error) {
  socketError = error;
  return -1;
}

int failed() {
  // errno is saved first, as later calls may change it. When the translation gives
  // socketInvalidArgument for something other than EINVAL, the trace keeps the real number, which
  // the caller would not see.
  const int systemError = errno;
  const auto error = socketErrorFromSystem(systemError);
  if (error == socketInvalidArgument && systemError != EINVAL) xtr_parms("System error %d", systemError);
  return failed(error);
}

int checked(int result) {
  return result < 0 ? failed() : result;
}

int checkedSpx(std::int32_t error) {
  return error == 0 ? 0 : failed(error);
}

// The address may be shorter than a sockaddr, and less aligned.
bool isIpx(const sockaddr* address, int length) {
  // The length is tested first, so that 14 bytes are there to copy. An IPv4 sockaddr_in has 16 and
  // cannot be mistaken for one.
  return length == sizeof(IpxAddress) && ipxAddressIn(address).Family == familyIpx;
}

// A partner on a local link is shown as an SPX partner.
void showPartner(sockaddr* address, int room, int* length) {
  // room is the caller's buffer size from before the system call. With fewer than 14 bytes the
  // address stays as the system wrote it. The partner's socket number is shown as 0.
  if (room < static_cast<int>(sizeof(IpxAddress)) || ipxAddressIn(address).Family != AF_UNIX) return;
  std::memcpy(address, &thisIpxMachine, sizeof thisIpxMachine);
  *length = sizeof thisIpxMachine;
}

int openSocket(int family, int type, int protocol) {
  // The IPX family is handled before the system call because the kernel gives the number 6 another
  // meaning.
  if (family == familyIpx)
    return type == SOCK_STREAM && protocol == protocolSpx ? checked(newLinkSocket())
                                                          : failed(socketProtocolUnsupported);
  return checked(socket(family, type | SOCK_CLOEXEC, protocol));
}

int startSockets(std::uint16_t, void*) {
  return 0;
}

// The descriptor is free after an interrupted close, too.
int closeSocket(int descriptor) {
  // Has to come before close: once the descriptor is closed, another thread may get the same
  // number for a new socket, and its claim would be erased instead.
  releaseSpxNumber(descriptor);
  return close(descriptor) == 0 || errno == EINTR ? 0 : failed();
}

bool hasFixedPort(int descriptor) {
  sockaddr_storage address{};
  socklen_t length = sizeof address;
  // A port of 0 means that the socket has not been bound to one. A failed query counts as the
  // same.
  if (getsockname(descriptor, reinterpret_cast<sockaddr*>(&address), &length) != 0) return false;
  // The port stands at the same place for both families.
  return reinterpret_cast<const sockaddr_in*>(&address)->sin_port != 0;
}

int connectSocket(int descriptor, const sockaddr* address, int length) {
  if (isIpx(address, length)) return checkedSpx(connectSpx(descriptor, ipxAddressIn(address)));
  if (connect(descriptor, address, static_cast<socklen_t>(length)) == 0) return 0;
  // The same two ends are connected already, so another local port may do.
  if (errno == EADDRNOTAVAIL && hasFixedPort(descriptor)) return failed(socketAddressInUse);
  return failed();
}

int listenOn(int descriptor, int backlog) {
  return checked(listen(descriptor, backlog));
}

int bindSocket(int descriptor, const sockaddr* address, int length) {
  if (isIpx(address, length)) return checkedSpx(bindSpx(descriptor, ipxAddressIn(address)));
  return checked(bind(descriptor, address, static_cast<socklen_t>(length)));
}

// A partner that is gone is an error, not a signal that ends the application.
int sendBytes(int descriptor, const char* data, int length, int flags) {
  const auto sent = send(descriptor, data, static_cast<std::size_t>(length), flags | MSG_NOSIGNAL);
  // The count may be smaller than length, so the caller has to send the rest itself.
  return sent < 0 ? failed() : static_cast<int>(sent);
}

int receiveBytes(int descriptor, char* buffer, int length, int flags) {
  const auto received = recv(descriptor, buffer, static_cast<std::size_t>(length), flags);
  // 0 is no error: on a stream the partner has finished sending.
  if (received >= 0) return static_cast<int>(received);
  // The connection is dead; "timed out" would read as a wait that may be tried again.
  return errno == ETIMEDOUT ? failed(socketConnectionReset) : failed();
}

int acceptConnection(int descriptor, sockaddr* address, int* length) {
  auto room = length == nullptr ? socklen_t{0} : static_cast<socklen_t>(*length);
  const int accepted = accept4(descriptor, address, length == nullptr ? nullptr : &room, SOCK_CLOEXEC);
  // The exchange stores the new length and hands on the old one as the room, before showPartner
  // runs. So *length ends as the system's length, or as 14 when the address was replaced.
  if (accepted >= 0 && length != nullptr)
    showPartner(address, std::exchange(*length, static_cast<int>(room)), length);
  return checked(accepted);
}

int setOption(int descriptor, int level, int option, const void* value, int length) {
  if (level != SOL_SOCKET) return checked(setsockopt(descriptor, level, option, value, length));
  if (option == socketExclusiveAddressUse) return 0;  // the rule here, unless address reuse is asked for
  if (option == SO_RCVTIMEO) {
    // The caller gives milliseconds, the system wants seconds and microseconds: 2500 becomes 2 and
    // 500000. The copy avoids relying on the alignment of value.
    SocketTimeout timeout;
    std::memcpy(&timeout, value, sizeof timeout);
    const timeval limit{.tv_sec = timeout.milliseconds / 1000,
                        .tv_usec = static_cast<suseconds_t>(timeout.milliseconds % 1000 * 1000)};
    return checked(setsockopt(descriptor, level, option, &limit, sizeof limit));
  }
  if (option == SO_LINGER) {
    // The caller's structure is converted field by field, since it is not the system's linger.
    SocketLinger given;
    std::memcpy(&given, value, sizeof given);
    const linger lingering{.l_onoff = given.on, .l_linger = given.seconds};
    return checked(setsockopt(descriptor, level, option, &lingering, sizeof lingering));
  }
  return checked(setsockopt(descriptor, level, option, value, static_cast<socklen_t>(length)));
}

int controlSocket(int descriptor, unsigned long request, std::uint32_t* argument) {
  // The system works on an int of its own, and the caller's value changes on success alone.
  int value = static_cast<int>(*argument);
  if (ioctl(descriptor, request, &value) != 0) return failed();
  *argument = static_cast<std::uint32_t>(value);
  return 0;
}

std::uint32_t addressFromText(const char* text) {
  // Text that is no address gives 0xFFFFFFFF, which is also the value of 255.255.255.255.
  return inet_addr(text);
}

int ownHostName(char* name, int length) {
  if (gethostname(name, static_cast<std::size_t>(length)) != 0) return failed();
  // A name cut to fit may come without its final zero. length must be at least 1.
  name[length - 1] = '\0';
  return 0;
}

hostent* hostByAddress(const char* address, int length, int family) {
  // The result lies in the library's static storage, so a later lookup may overwrite it. A null
  // answer does not set socketError.
  return gethostbyaddr(address, static_cast<socklen_t>(length), family);
}

int partnerAddress(int descriptor, sockaddr* address, int* length) {
  auto room = static_cast<socklen_t>(*length);
  const int result = checked(getpeername(descriptor, address, &room));
  if (result == 0) showPartner(address, std::exchange(*length, static_cast<int>(room)), length);
  return result;
}

int ownAddress(int descriptor, sockaddr* address, int* length) {
  auto room = static_cast<socklen_t>(*length);
  const int result = checked(getsockname(descriptor, address, &room));
  *length = static_cast<int>(room);
  return result;
}

// The answer is the calling thread's own.
servent* serviceByName(const char* name, const char* protocol) {
  static thread_local servent service;
  static thread_local char texts[1024];
  servent* found = nullptr;
  // The strings of the result point into texts, so they last until this thread's next lookup. An
  // entry too long for the buffer comes out as not found.
  return getservbyname_r(name, protocol, &service, texts, sizeof texts, &found) == 0 ? found : nullptr;
}

std::uint16_t toNetworkOrder(std::uint16_t value) {
  return htons(value);
}

std::uint16_t toHostOrder(std::uint16_t value) {
  return ntohs(value);
}

int lastError() {
  return socketError;
}

int selectSockets(int count, fd_set* readable, fd_set* writable, fd_set* exceptional, const timeval* limit) {
  timeval left{};
  // Linux writes the time left into the limit it is given, so it gets a copy and the caller's
  // stays unchanged. Without a limit the wait is unbounded.
  if (limit != nullptr) left = *limit;
  return checked(select(count, readable, writable, exceptional, limit == nullptr ? nullptr : &left));
}

int isInSet(int descriptor, fd_set* set) {
  // FD_ISSET promises just a nonzero value, which is made 1 here.
  return FD_ISSET(descriptor, set) ? 1 : 0;
}

}  // namespace

std::span<const LibraryFunction> bsdSocketFunctions() {
  // The array is static, so the span stays valid for libraries that keep it. The names must match
  // those that the socket table looks up.
  static const LibraryFunction functions[] = {
      entry("socket", openSocket),
      entry("WSAStartup", startSockets),
      entry("closesocket", closeSocket),
      entry("connect", connectSocket),
      entry("listen", listenOn),
      entry("bind", bindSocket),
      entry("send", sendBytes),
      entry("recv", receiveBytes),
      entry("accept", acceptConnection),
      entry("setsockopt", setOption),
      entry("ioctlsocket", controlSocket),
      entry("inet_ntoa", inet_ntoa),
      entry("inet_addr", addressFromText),
      entry("gethostname", ownHostName),
      entry("gethostbyaddr", hostByAddress),
      entry("gethostbyname", gethostbyname),
      entry("getpeername", partnerAddress),
      entry("getsockname", ownAddress),
      entry("getservbyname", serviceByName),
      entry("htons", toNetworkOrder),
      entry("ntohs", toHostOrder),
      entry("WSAGetLastError", lastError),
      entry("select", selectSockets),
      entry("__WSAFDIsSet", isInSet),
  };
  return functions;
}

}  // namespace kx
