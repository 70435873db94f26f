/*
 * Asks the kernel how many bytes a TCP socket's partner has acknowledged and how many are still
 * queued, and gives zeros when either query fails.
 */
#include "platform/sockets/send_progress.h"

#include <linux/sockios.h>
#include <linux/tcp.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

namespace kx {

SendProgress sendProgressOf(int socket) {
  tcp_info state{};
  socklen_t length = sizeof state;
  int waiting = 0;
  if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &state, &length) != 0 ||
      ioctl(socket, SIOCOUTQ, &waiting) != 0)
    return {};
  return {state.tcpi_bytes_acked, static_cast<std::uint64_t>(waiting)};
}

}  // namespace kx
