// How far the partner of a TCP socket has come with what was written to it.
#pragma once

#include <cstdint>

namespace kx {

struct SendProgress {
  std::uint64_t Taken = 0;    // bytes that the partner's system has acknowledged since the connect
  std::uint64_t Waiting = 0;  // bytes that still lie in the socket's send buffer
};

// All 0 for a socket that does not tell.
SendProgress sendProgressOf(int socket);

}  // namespace kx
