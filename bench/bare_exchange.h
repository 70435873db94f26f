// What an exchange over loopback costs without the client: the same bytes, in the same segments, over a
// socket of the same kind. A benchmark runs both in one process and compares.
#pragma once

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace bench {

// A request by its length, and what answers it: each text goes out with one send.
struct PreparedAnswer {
  std::size_t requestLength;
  std::vector<std::string> segments;
};

// A partner on one connection that counts bytes and decodes nothing. It plays the opening once, then answers
// every further request with the last answer, until the other end closes.
class PreparedPartner {
 public:
  explicit PreparedPartner(std::vector<PreparedAnswer> opening, PreparedAnswer repeated)
      : listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(listener_, 1) != 0)
      throw std::runtime_error("cannot listen on loopback");
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread(
        [this, opening = std::move(opening), repeated = std::move(repeated)] { play(opening, repeated); });
  }
  // The other end has closed before.
  ~PreparedPartner() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }
  PreparedPartner(const PreparedPartner&) = delete;
  PreparedPartner& operator=(const PreparedPartner&) = delete;

  std::uint16_t port() const { return port_; }
  std::string connectionName() const { return "127.0.0.1(" + std::to_string(port_) + ")"; }

 private:
  void play(const std::vector<PreparedAnswer>& opening, const PreparedAnswer& repeated) const {
    const int connection = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC);
    const int noDelay = 1;
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &noDelay, sizeof noDelay);
    std::vector<char> buffer(1 << 20);
    bool connected = connection >= 0;
    for (const auto& answer : opening) connected = connected && play(connection, answer, buffer);
    while (connected) connected = play(connection, repeated, buffer);
    close(connection);
  }

  static bool play(int connection, const PreparedAnswer& answer, std::vector<char>& buffer) {
    for (std::size_t left = answer.requestLength; left > 0;) {
      const auto received = recv(connection, buffer.data(), std::min(left, buffer.size()), 0);
      if (received <= 0) return false;
      left -= static_cast<std::size_t>(received);
    }
    for (const auto& segment : answer.segments)
      for (std::size_t sent = 0; sent < segment.size();) {
        const auto count = send(connection, segment.data() + sent, segment.size() - sent, MSG_NOSIGNAL);
        if (count <= 0) return false;
        sent += static_cast<std::size_t>(count);
      }
    return true;
  }

  int listener_;
  std::uint16_t port_ = 0;
  std::thread thread_;
};

// The client's side without a client: one send, then reads into a buffer of a segment's size until the whole
// answer is there. Like a conversation, it waits only when a read found nothing.
class BareClient {
 public:
  BareClient(std::uint16_t port, std::size_t largestSegment)
      : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)), buffer_(largestSegment) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    if (connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
      throw std::runtime_error("cannot connect over loopback");
    const int noDelay = 1;
    setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &noDelay, sizeof noDelay);
    fcntl(socket_, F_SETFL, O_NONBLOCK);
  }
  ~BareClient() { close(socket_); }
  BareClient(const BareClient&) = delete;
  BareClient& operator=(const BareClient&) = delete;

  void exchange(const std::string& request, std::size_t answerLength) {
    for (std::size_t sent = 0; sent < request.size();) {
      const auto count = send(socket_, request.data() + sent, request.size() - sent, MSG_NOSIGNAL);
      if (count > 0)
        sent += static_cast<std::size_t>(count);
      else
        await(POLLOUT);
    }
    for (std::size_t left = answerLength; left > 0;) {
      const auto count = recv(socket_, buffer_.data(), std::min(left, buffer_.size()), 0);
      if (count == 0) throw std::runtime_error("the partner has closed");
      if (count > 0)
        left -= static_cast<std::size_t>(count);
      else
        await(POLLIN);
    }
  }

 private:
  void await(short event) const {
    pollfd wait{socket_, event, 0};
    poll(&wait, 1, -1);
  }

  int socket_;
  std::vector<char> buffer_;
};

}  // namespace bench
