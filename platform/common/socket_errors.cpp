#include "platform/common/socket_errors.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <iterator>

namespace kx {
namespace {

struct SocketError {
  int system;
  std::int32_t number;
};

// The first one of a number lends it its words.
constexpr SocketError socketErrors[]{
    {EINTR, socketInterrupted},
    {ENOTSOCK, socketNotASocket},
    {EBADF, socketNotASocket},
    {EACCES, socketAccessDenied},
    {EPERM, socketAccessDenied},
    {EMFILE, socketTooManyOpen},
    {ENFILE, socketTooManyOpen},
    {EAGAIN, socketWouldBlock},
    {EINPROGRESS, socketInProgress},
    {EALREADY, socketAlready},
    {EMSGSIZE, socketMessageTooLong},
    {ENOPROTOOPT, socketNoProtocolOption},
    {EPROTONOSUPPORT, socketProtocolUnsupported},
    {EOPNOTSUPP, socketOperationUnsupported},
    {EAFNOSUPPORT, socketFamilyUnsupported},
    {EADDRINUSE, socketAddressInUse},
    {EADDRNOTAVAIL, socketAddressNotAvailable},
    {ENETDOWN, socketNetworkDown},
    {ENETUNREACH, socketNetworkUnreachable},
    {ENETRESET, socketNetworkReset},
    {ECONNABORTED, socketConnectionAborted},
    {ECONNRESET, socketConnectionReset},
    {EPIPE, socketConnectionReset},
    {ENOBUFS, socketNoBuffers},
    {ENOMEM, socketNoBuffers},
    {EISCONN, socketIsConnected},
    {ENOTCONN, socketNotConnected},
    {ESHUTDOWN, socketShutDown},
    {ETIMEDOUT, socketTimedOut},
    {ECONNREFUSED, socketConnectionRefused},
    {EHOSTDOWN, socketHostDown},
    {EHOSTUNREACH, socketHostUnreachable},
    {EINVAL, socketInvalidArgument},
};

}  // namespace

std::int32_t socketErrorFromSystem(int systemError) {
  const auto* found = std::ranges::find(socketErrors, systemError, &SocketError::system);
  return found != std::end(socketErrors) ? found->number : socketInvalidArgument;
}

const char* socketErrorWords(std::int32_t number) {
  const auto* found = std::ranges::find(socketErrors, number, &SocketError::number);
  return found != std::end(socketErrors) ? strerrordesc_np(found->system) : nullptr;
}

}  // namespace kx
