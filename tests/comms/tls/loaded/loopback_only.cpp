// Preloaded into a partner that cannot be told where to listen.
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

extern "C" int bind(int socket, const sockaddr* address, socklen_t length) noexcept {
  sockaddr_in v4;
  sockaddr_in6 v6;
  if (address->sa_family == AF_INET) {
    v4 = *reinterpret_cast<const sockaddr_in*>(address);
    v4.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address = reinterpret_cast<const sockaddr*>(&v4);
  } else if (address->sa_family == AF_INET6) {
    v6 = *reinterpret_cast<const sockaddr_in6*>(address);
    v6.sin6_addr = in6addr_loopback;
    address = reinterpret_cast<const sockaddr*>(&v6);
  }
  return static_cast<int>(syscall(SYS_bind, socket, address, length));
}
