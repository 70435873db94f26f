#include "platform/common/socket_errors.h"

#include <cerrno>

namespace kx {

std::int32_t socketErrorFromSystem(int systemError) {
  switch (systemError) {
    case EINTR: return socketInterrupted;
    case EBADF:
    case ENOTSOCK: return socketNotASocket;
    case EACCES:
    case EPERM: return socketAccessDenied;
    case EMFILE:
    case ENFILE: return socketTooManyOpen;
    case EAGAIN: return socketWouldBlock;
    case EINPROGRESS: return socketInProgress;
    case EALREADY: return socketAlready;
    case EMSGSIZE: return socketMessageTooLong;
    case ENOPROTOOPT: return socketNoProtocolOption;
    case EPROTONOSUPPORT: return socketProtocolUnsupported;
    case EOPNOTSUPP: return socketOperationUnsupported;
    case EAFNOSUPPORT: return socketFamilyUnsupported;
    case EADDRINUSE: return socketAddressInUse;
    case EADDRNOTAVAIL: return socketAddressNotAvailable;
    case ENETDOWN: return socketNetworkDown;
    case ENETUNREACH: return socketNetworkUnreachable;
    case ENETRESET: return socketNetworkReset;
    case ECONNABORTED: return socketConnectionAborted;
    case ECONNRESET:
    case EPIPE: return socketConnectionReset;
    case ENOBUFS:
    case ENOMEM: return socketNoBuffers;
    case EISCONN: return socketIsConnected;
    case ENOTCONN: return socketNotConnected;
    case ESHUTDOWN: return socketShutDown;
    case ETIMEDOUT: return socketTimedOut;
    case ECONNREFUSED: return socketConnectionRefused;
    case EHOSTDOWN: return socketHostDown;
    case EHOSTUNREACH: return socketHostUnreachable;
    default: return socketInvalidArgument;
  }
}

}  // namespace kx
