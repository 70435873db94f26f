// What an exchange over loopback costs without the client: the same bytes, in the same segments, over a
// socket of the same kind. A benchmark runs both in one process and compares.
#pragma once

#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <sched.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

namespace bench {

constexpr std::size_t largestSegment = 32748;  // as a client and its queue manager agree by default

// A request by its length, and what answers it: each text goes out with one send.
struct PreparedAnswer {
  std::size_t requestLength = 0;
  std::vector<std::string> segments = {};
  std::chrono::microseconds delay = {};  // as of a network and a queue manager
};

// ---- Processors ----

// Keeps the calling thread on one processor. What an exchange costs depends on where its two ends run, so
// those that are compared use the same two. A machine that has only one of them leaves the threads alone.
class OnProcessor {
 public:
  explicit OnProcessor(int processor) {
    sched_getaffinity(0, sizeof before_, &before_);
    cpu_set_t one;
    CPU_ZERO(&one);
    CPU_SET(processor, &one);
    sched_setaffinity(0, sizeof one, &one);
  }
  ~OnProcessor() { sched_setaffinity(0, sizeof before_, &before_); }
  OnProcessor(const OnProcessor&) = delete;
  OnProcessor& operator=(const OnProcessor&) = delete;

 private:
  cpu_set_t before_;
};
constexpr int clientProcessor = 0, partnerProcessor = 1;

inline double secondsOn(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

inline double processorSecondsOf(std::thread& thread) {
  clockid_t clock{};
  pthread_getcpuclockid(thread.native_handle(), &clock);
  return secondsOn(clock);
}

// A sleep would add the time of a wake-up, which varies.
inline void stayBusyFor(std::chrono::microseconds time) {
  if (time.count() == 0) return;
  const auto end = std::chrono::steady_clock::now() + time;
  while (std::chrono::steady_clock::now() < end) {
  }
}

// ---- Sockets ----

inline sockaddr_in loopback(std::uint16_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(port);
  return address;
}

inline void sendAtOnce(int connection) {
  const int noDelay = 1;
  setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &noDelay, sizeof noDelay);
}

inline int connectTo(std::uint16_t port) {
  const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  const sockaddr_in address = loopback(port);
  if (connect(connection, reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0)
    throw std::runtime_error("cannot connect over loopback");
  sendAtOnce(connection);
  return connection;
}

inline bool sendAll(int connection, std::string_view bytes) {
  while (!bytes.empty()) {
    const auto count = send(connection, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count <= 0) return false;
    bytes.remove_prefix(static_cast<std::size_t>(count));
  }
  return true;
}

// Waits on a port of its own for one connection.
class Listener {
 public:
  Listener() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    sockaddr_in address = loopback(0);
    socklen_t length = sizeof address;
    if (bind(socket_, reinterpret_cast<sockaddr*>(&address), length) != 0 || listen(socket_, 1) != 0)
      throw std::runtime_error("cannot listen on loopback");
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &length);
    port_ = ntohs(address.sin_port);
  }
  ~Listener() { close(socket_); }
  Listener(const Listener&) = delete;
  Listener& operator=(const Listener&) = delete;

  std::uint16_t port() const { return port_; }

  int accept() const {
    const int connection = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC);
    sendAtOnce(connection);
    return connection;
  }
  void stop() const { shutdown(socket_, SHUT_RDWR); }

 private:
  int socket_;
  std::uint16_t port_ = 0;
};

// ---- Both ends ----

// A partner on one connection that counts bytes and decodes nothing. It gives the same answer to every
// request, until the other end closes.
class PreparedPartner {
 public:
  explicit PreparedPartner(PreparedAnswer answer)
      : thread_([this, answer = std::move(answer)] { serve(answer); }) {}
  // The other end has closed before.
  ~PreparedPartner() {
    listener_.stop();
    thread_.join();
  }
  PreparedPartner(const PreparedPartner&) = delete;
  PreparedPartner& operator=(const PreparedPartner&) = delete;

  std::uint16_t port() const { return listener_.port(); }
  double processorSeconds() { return processorSecondsOf(thread_); }

 private:
  void serve(const PreparedAnswer& answer) const {
    const OnProcessor place(partnerProcessor);
    const int connection = listener_.accept();
    std::vector<char> buffer(1 << 20);
    std::size_t requested = 0;
    for (;;) {
      const auto count = recv(connection, buffer.data(), buffer.size(), 0);
      if (count <= 0) break;
      requested += static_cast<std::size_t>(count);
      if (requested < answer.requestLength) continue;
      requested = 0;
      stayBusyFor(answer.delay);
      for (const auto& segment : answer.segments) sendAll(connection, segment);
    }
    close(connection);
  }

  Listener listener_;
  std::thread thread_;
};

// The client's side without a client: a send for each segment, then reads into a buffer of a segment's size
// until the whole answer is there. Like a conversation, it waits only when a read found nothing.
class BareClient {
 public:
  explicit BareClient(std::uint16_t port) : socket_(connectTo(port)), buffer_(largestSegment) {
    fcntl(socket_, F_SETFL, O_NONBLOCK);
  }
  ~BareClient() { close(socket_); }
  BareClient(const BareClient&) = delete;
  BareClient& operator=(const BareClient&) = delete;

  void exchange(const std::string& request, std::size_t answerLength,
                std::size_t segmentLength = largestSegment) {
    for (std::size_t sent = 0; sent < request.size();) {
      const std::size_t segment = std::min(request.size() - sent, segmentLength);
      const auto count = send(socket_, request.data() + sent, segment, MSG_NOSIGNAL);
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
