// What the files of the network layer share in calling the system.
#pragma once

#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string_view>

#include "lib/twb/src/foundation/descriptor.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/network/addresses.h"

namespace kx::twb {

// The trace shows no more of a packet than its fixed part: the options may hold an authentication message.
inline constexpr std::size_t tracedPacketBytes = 24;

template <typename Value>
bool setOption(const Descriptor& socket, int level, int option, const Value& value) {
  return setsockopt(socket.get(), level, option, &value, sizeof value) == 0;
}

// The system refuses no size, but cuts it to its limit without a word.
inline bool setBufferSize(const Descriptor& socket, int option, std::int64_t size) {
  const int fitting = static_cast<int>(std::min<std::int64_t>(size, std::numeric_limits<int>::max()));
  return setOption(socket, SOL_SOCKET, option, fitting);
}

// The system reports twice the size, to cover its own records.
inline std::int32_t bufferSizeInEffect(const Descriptor& socket, int option) {
  int size = 0;
  socklen_t length = sizeof size;
  getsockopt(socket.get(), SOL_SOCKET, option, &size, &length);
  return size / 2;
}

inline bool bindTo(const Descriptor& socket, const SocketAddress& address) {
  return bind(socket.get(), &address.any, address.length()) == 0;
}

inline bool readLocalAddress(const Descriptor& socket, SocketAddress& address) {
  socklen_t length = sizeof address.ipv6;
  return getsockname(socket.get(), &address.any, &length) == 0;
}

inline VyrAddr anyAddress(int family) {
  return {.length = family == AF_INET6 ? ipv6Length : ipv4Length};
}

// "SockMgm(operation):  what error 98 (EADDRINUSE)". Gives false.
inline bool socketFailure(NetworkError& error, int code, const char* operation, std::string_view what) {
  return error.set(code,
                   formatted("SockMgm(%s):  %.*s error %d (%s)", operation, static_cast<int>(what.size()),
                             what.data(), code, errno_name(code).c_str()));
}

}  // namespace kx::twb
