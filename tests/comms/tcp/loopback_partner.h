// The other end of a conversation, which a test drives byte by byte.
#pragma once

#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

inline sockaddr_in loopbackAddress(std::uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

// Listens on a loopback port of its own.
class LoopbackListener {
 public:
  LoopbackListener() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address = loopbackAddress(0);
    socklen_t length = sizeof address;
    EXPECT_EQ(0, bind(socket_, reinterpret_cast<sockaddr*>(&address), length));
    EXPECT_EQ(0, listen(socket_, 16));
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &length);
    port_ = ntohs(address.sin_port);
  }
  ~LoopbackListener() { close(socket_); }
  LoopbackListener(const LoopbackListener&) = delete;
  LoopbackListener& operator=(const LoopbackListener&) = delete;

  std::uint16_t port() const { return port_; }
  std::string address() const { return "127.0.0.1(" + std::to_string(port_) + ")"; }
  int accept() const { return accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC); }

 private:
  int socket_;
  std::uint16_t port_ = 0;
};

// One connected end.
class LoopbackPartner {
 public:
  explicit LoopbackPartner(int socket = -1) : socket_(socket) {}
  LoopbackPartner(LoopbackPartner&& other) noexcept : socket_(other.release()) {}
  LoopbackPartner& operator=(LoopbackPartner&& other) noexcept {
    std::swap(socket_, other.socket_);
    return *this;
  }
  ~LoopbackPartner() { end(); }

  int release() { return std::exchange(socket_, -1); }

  // False when the other end is gone.
  bool send(std::string_view data) const {
    while (!data.empty()) {
      const auto sent = ::send(socket_, data.data(), data.size(), MSG_NOSIGNAL);
      if (sent <= 0) return false;
      data.remove_prefix(static_cast<std::size_t>(sent));
    }
    return true;
  }
  // Less than asked for when the other end closes before.
  std::string receive(std::size_t length) const {
    std::string data(length, '\0');
    std::size_t held = 0;
    while (held < length) {
      const auto received = recv(socket_, data.data() + held, length - held, 0);
      if (received <= 0) break;
      held += static_cast<std::size_t>(received);
    }
    data.resize(held);
    return data;
  }

  // Ends the connection also for a thread that uses it at the moment.
  void breakOff() const { shutdown(socket_, SHUT_RDWR); }
  void end() {
    if (socket_ >= 0) close(release());
  }
  // Ends with a reset in place of an orderly close.
  void reset() {
    const linger now{.l_onoff = 1, .l_linger = 0};
    setsockopt(socket_, SOL_SOCKET, SO_LINGER, &now, sizeof now);
    end();
  }

 private:
  int socket_;
};
