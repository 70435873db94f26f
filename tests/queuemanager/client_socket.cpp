#include "tests/queuemanager/client_socket.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <utility>

#include "tests/queuemanager/links.h"
#include "tests/queuemanager/segments.h"

namespace standin {

namespace {

constexpr std::size_t BufferSize = 256 * 1024;
constexpr std::size_t LongestSegment = 16 * 1024 * 1024;

}  // namespace

ClientSocket::ClientSocket(int descriptor, std::unique_ptr<RecordLink> records)
    : socket_(descriptor),
      wakeUp_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      records_(std::move(records)),
      buffer_(std::make_unique_for_overwrite<std::uint8_t[]>(BufferSize)),
      size_(BufferSize) {
  int on = 1;
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

ClientSocket::~ClientSocket() {
  close(socket_);
  close(wakeUp_);
}

ClientSocket::Arrival ClientSocket::receive(std::span<std::uint8_t>& segment,
                                            std::optional<Clock::time_point> until) {
  while (true) {
    if (isShutDown_) return Arrival::closed;
    if (nextHeld(segment)) return Arrival::segment;
    if (records_ && records_->holdsData()) {
      end_ += records_->takeData({buffer_.get() + end_, size_ - end_});
      continue;
    }
    if (until) {
      Arrival arrival = waitForInput(*until);
      if (arrival != Arrival::segment) return arrival;
    }
    if (records_) {
      if (!records_->readRecord()) return Arrival::closed;
      continue;
    }
    ssize_t count = recv(socket_, buffer_.get() + end_, size_ - end_, 0);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return Arrival::closed;
    end_ += static_cast<std::size_t>(count);
  }
}

// Hands out a segment that is complete, or makes room for the rest of it.
bool ClientSocket::nextHeld(std::span<std::uint8_t>& segment) {
  std::size_t held = end_ - begin_;
  std::size_t length = sizeof(SegmentHeader);
  if (held >= sizeof(SegmentHeader)) {
    SegmentHeader header = headerOf({buffer_.get() + begin_, held});
    checkHeader(header);
    length = bigEndian(header.length);
    if (held >= length) {
      segment = {buffer_.get() + begin_, length};
      begin_ += length;
      return true;
    }
  }
  if (held == 0 || begin_ + length > size_) {
    std::unique_ptr<std::uint8_t[]> larger;
    if (length > size_) larger = std::make_unique_for_overwrite<std::uint8_t[]>(size_ = length);
    std::memmove(larger ? larger.get() : buffer_.get(), buffer_.get() + begin_, held);
    if (larger) buffer_ = std::move(larger);
    begin_ = 0;
    end_ = held;
  }
  return false;
}

void ClientSocket::checkHeader(const SegmentHeader& header) const {
  std::string_view form(header.eyeCatcher, sizeof header.eyeCatcher);
  bool known = isShared_ ? form == AddressedForm || form == ControlForm : form == PlainForm;
  if (!known) throw ProtocolError("a segment begins with \"" + std::string(form) + "\"");
  std::size_t length = bigEndian(header.length);
  std::size_t shortest = sizeof header + (form == AddressedForm ? AddressGrowth : 0);
  if (length < shortest || length > LongestSegment) {
    throw ProtocolError("a segment has the length " + std::to_string(length));
  }
}

ClientSocket::Arrival ClientSocket::waitForInput(Clock::time_point until) {
  while (true) {
    auto left = std::chrono::ceil<std::chrono::milliseconds>(until - Clock::now()).count();
    if (left <= 0) return Arrival::late;
    pollfd watched[] = {{socket_, POLLIN, 0}, {wakeUp_, POLLIN, 0}};
    int timeout = static_cast<int>(std::min<long long>(left, 60'000));
    if (poll(watched, 2, timeout) < 0 && errno != EINTR) return Arrival::closed;
    if (watched[1].revents != 0) {
      std::uint64_t wakes;
      [[maybe_unused]] ssize_t count = read(wakeUp_, &wakes, sizeof wakes);
      return Arrival::woken;
    }
    if (watched[0].revents != 0) return Arrival::segment;
  }
}

bool ClientSocket::send(std::span<const std::uint8_t> bytes) {
  std::lock_guard lock(sending_);
  if (isShutDown_) return false;  // what goes out says that the messages before it have
  if (records_) return records_->send(bytes);
  while (!bytes.empty()) {
    ssize_t count = ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return false;
    bytes = bytes.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

void ClientSocket::gather(bool gathers) {
  if (std::exchange(gathers_, gathers) == gathers) return;
  int value = gathers ? 1 : 0;
  setsockopt(socket_, IPPROTO_TCP, TCP_CORK, &value, sizeof value);
}

void ClientSocket::wake() {
  std::uint64_t one = 1;
  [[maybe_unused]] ssize_t count = write(wakeUp_, &one, sizeof one);
}

void ClientSocket::shutDown() {
  isShutDown_ = true;
  shutdown(socket_, SHUT_RDWR);
}

}  // namespace standin
