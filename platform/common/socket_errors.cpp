#include "platform/common/socket_errors.h"

#include <netdb.h>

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

constexpr SocketError resolverErrors[]{
    {EAI_NONAME, socketHostNotFound}, {EAI_AGAIN, socketTryAgain},       {EAI_FAIL, socketNoRecovery},
    {EAI_NODATA, socketNoAddress},    {EAI_ADDRFAMILY, socketNoAddress}, {EAI_MEMORY, socketNoBuffers},
};

}  // namespace

std::int32_t socketErrorFromSystem(int systemError) {
  const auto* found = std::ranges::find(socketErrors, systemError, &SocketError::system);
  return found != std::end(socketErrors) ? found->number : socketInvalidArgument;
}

std::int32_t socketErrorFromResolver(int resolverError) {
  if (resolverError == EAI_SYSTEM) return socketErrorFromSystem(errno);
  const auto* found = std::ranges::find(resolverErrors, resolverError, &SocketError::system);
  return found != std::end(resolverErrors) ? found->number : socketNoRecovery;
}

const char* socketErrorWords(std::int32_t number) {
  if (const auto* found = std::ranges::find(socketErrors, number, &SocketError::number);
      found != std::end(socketErrors))
    return strerrordesc_np(found->system);
  const auto* found = std::ranges::find(resolverErrors, number, &SocketError::number);
  return found != std::end(resolverErrors) ? gai_strerror(found->system) : nullptr;
}

}  // namespace kx
