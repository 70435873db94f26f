/*
 * Builds and reads segments at byte offsets and carries them over a blocking loopback socket. The
 * free functions check the range and throw when a segment is too short; Client sends whole
 * segments and uses the length in each header to find where the next one ends.
 */
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string_view>
#include <vector>

// A client that knows only bytes and offsets, so that the queue manager's coder is not tested with itself.
namespace raw {

using Bytes = std::vector<std::uint8_t>;

// The view points into the bytes, so it must not outlive them or a resize.
inline std::string_view text(const Bytes& bytes, std::size_t offset, std::size_t length) {
  if (offset + length > bytes.size()) throw std::out_of_range("the segment is too short");
  return {reinterpret_cast<const char*>(bytes.data()) + offset, length};
}

// Copied, since an offset need not be aligned for an integer.
inline std::int32_t number(const Bytes& bytes, std::size_t offset) {
  std::int32_t value;
  std::memcpy(&value, text(bytes, offset, sizeof value).data(), sizeof value);
  return value;
}

// Overwrites in place and pads nothing: what stood behind a shorter value stays.
inline void set(Bytes& bytes, std::size_t offset, std::string_view value) {
  if (offset + value.size() > bytes.size()) throw std::out_of_range("the segment is too short");
  std::memcpy(bytes.data() + offset, value.data(), value.size());
}

inline void set(Bytes& bytes, std::size_t offset, std::int32_t value) {
  set(bytes, offset, std::string_view(reinterpret_cast<const char*>(&value), sizeof value));
}

// A segment of zeros with its header, and for a verb with its call length.
inline Bytes segment(std::uint8_t type, std::uint8_t flags, std::size_t length) {
  Bytes bytes(length);
  set(bytes, 0, "TSH ");
  set(bytes, 4, static_cast<std::int32_t>(htonl(static_cast<std::uint32_t>(length))));
  bytes[8] = 2;
  bytes[9] = type;
  bytes[10] = flags;
  set(bytes, 20, 546);
  bytes[24] = 0x52;  // CCSID 850
  bytes[25] = 0x03;
  // A later segment of a verb, without 0x10, has no call length; there the data starts at 28.
  if (type >= 0x81 && flags & 0x10) set(bytes, 28, static_cast<std::int32_t>(htonl(0x10000)));
  return bytes;
}

class Client {
 public:
  explicit Client(std::uint16_t port) : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    if (connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
      throw std::runtime_error("cannot connect");
    }
    int on = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  }
  ~Client() { close(socket_); }
  Client(const Client&) = delete;
  Client& operator=(const Client&) = delete;

  // MSG_NOSIGNAL keeps a closed connection from ending the test process with SIGPIPE. The result
  // is not looked at; the next receive() shows the loss.
  void send(const Bytes& bytes) { ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL); }

  // The next segment; empty when the socket closes instead.
  Bytes receive() {
    // The first 8 bytes include the length at 4, in network order, which counts the header too.
    // The resize keeps them and the rest is read behind them.
    Bytes bytes(8);
    if (!fill(bytes, 0)) return {};
    bytes.resize(ntohl(static_cast<std::uint32_t>(number(bytes, 4))));
    return fill(bytes, 8) ? bytes : Bytes();
  }

  Bytes exchange(const Bytes& request) {
    send(request);
    return receive();
  }

 private:
  // Succeeds without reading when nothing is left to read; a close in the middle gives fewer bytes
  // and so false.
  bool fill(Bytes& bytes, std::size_t from) {
    return from >= bytes.size() || recv(socket_, bytes.data() + from, bytes.size() - from, MSG_WAITALL) ==
                                       static_cast<ssize_t>(bytes.size() - from);
  }

  int socket_;
};

}  // namespace raw
