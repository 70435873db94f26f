#include "platform/links/link_records.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>

#include "platform/common/host_services.h"

namespace kx {
namespace {

constexpr std::int64_t openingTime = 5000;  // milliseconds

constexpr char answerAccepted = 0;
constexpr char answerUserRefused = 1;

// A time of xcsQueryTime.
using Deadline = std::optional<std::int64_t>;

struct RecordHead {
  char bytes[5]{};

  RecordHead() = default;
  RecordHead(RecordKind kind, std::size_t length) {
    const std::uint32_t stated = htonl(static_cast<std::uint32_t>(length));
    std::memcpy(bytes, &stated, sizeof stated);
    bytes[sizeof stated] = static_cast<char>(kind);
  }

  RecordKind kind() const { return static_cast<RecordKind>(bytes[sizeof(std::uint32_t)]); }
  std::uint32_t length() const {
    std::uint32_t stated = 0;
    std::memcpy(&stated, bytes, sizeof stated);
    return ntohl(stated);
  }
};

bool isReadableBy(int socket, std::int64_t deadline) {
  pollfd wait{socket, POLLIN, 0};
  const auto left = [deadline] {
    return static_cast<int>(std::max<std::int64_t>(deadline - xcsQueryTime(), 0));
  };
  return TEMP_FAILURE_RETRY(poll(&wait, 1, left())) > 0;
}

bool readAll(int socket, std::span<char> room, Deadline deadline = {}) {
  while (!room.empty()) {
    if (deadline && !isReadableBy(socket, *deadline)) return false;
    const auto count = TEMP_FAILURE_RETRY(recv(socket, room.data(), room.size(), 0));
    if (count <= 0) return false;
    room = room.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

// A record of just this kind and length.
bool readRecord(int socket, RecordKind kind, std::span<char> body, Deadline deadline = {}) {
  RecordHead head;
  return readAll(socket, head.bytes, deadline) && head.kind() == kind && head.length() == body.size() &&
         readAll(socket, body, deadline);
}

// Takes what has gone out off the front of a part, and gives what remains for the next part.
std::size_t advance(iovec* part, std::size_t sent) {
  const auto taken = std::min(sent, part->iov_len);
  *part = {static_cast<char*>(part->iov_base) + taken, part->iov_len - taken};
  return sent - taken;
}

}  // namespace

CallOutcome callOverLink(const LinkAddress& address, std::span<const char> opening, RecordLink* link) {
  link->Socket = Descriptor(newLinkSocket());
  if (!link->Socket) return CallOutcome::systemFailed;
  if (const int error = connectLink(link->Socket.get(), address); error != 0) {
    errno = error;
    return error == ECONNREFUSED ? CallOutcome::nobodyListens : CallOutcome::systemFailed;
  }
  char answer = 0;
  if (!sendRecord(*link, RecordKind::opening, opening) ||
      !readRecord(link->Socket.get(), RecordKind::answer, {&answer, 1}))
    return CallOutcome::nobodyListens;
  if (answer == answerAccepted) return CallOutcome::accepted;
  return answer == answerUserRefused ? CallOutcome::userRefused : CallOutcome::nobodyListens;
}

bool acceptOverLink(const LinkListener& listener, std::span<char> opening, RecordLink* link) {
  for (;;) {
    const int caller = accept4(listener.Socket.get(), nullptr, nullptr, SOCK_CLOEXEC);
    if (caller < 0 && errno != EINTR && errno != ECONNABORTED) return false;
    if (caller < 0) continue;
    RecordLink accepted{Descriptor(caller)};
    if (!readRecord(caller, RecordKind::opening, opening, xcsQueryTime() + openingTime) ||
        !sendRecord(accepted, RecordKind::answer, {&answerAccepted, 1}))
      continue;
    *link = std::move(accepted);
    return true;
  }
}

bool sendRecord(const RecordLink& link, RecordKind kind, std::span<const char> body) {
  RecordHead head(kind, body.size());
  iovec parts[] = {{head.bytes, sizeof head.bytes}, {const_cast<char*>(body.data()), body.size()}};
  msghdr message{};
  message.msg_iov = parts;
  message.msg_iovlen = std::size(parts);
  while (parts[0].iov_len + parts[1].iov_len > 0) {
    const auto sent = TEMP_FAILURE_RETRY(sendmsg(link.Socket.get(), &message, MSG_NOSIGNAL));
    if (sent < 0) return false;
    advance(&parts[1], advance(&parts[0], static_cast<std::size_t>(sent)));
  }
  return true;
}

RecordKind nextRecord(RecordLink* link, std::uint32_t longestData) {
  if (link->DataLeft > 0) return RecordKind::data;
  RecordHead head;
  if (!readAll(link->Socket.get(), head.bytes)) return RecordKind::none;
  switch (head.kind()) {
    case RecordKind::data:
      if (head.length() > longestData) return RecordKind::none;
      link->DataLeft = head.length();
      return RecordKind::data;
    case RecordKind::turn:
    case RecordKind::normalEnd:
    case RecordKind::abnormalEnd: return head.length() == 0 ? head.kind() : RecordKind::none;
    default: return RecordKind::none;
  }
}

bool takeData(RecordLink* link, std::span<char> room, std::uint32_t* count) {
  room = room.first(std::min<std::size_t>(room.size(), link->DataLeft));
  if (!readAll(link->Socket.get(), room)) return false;
  *count = static_cast<std::uint32_t>(room.size());
  link->DataLeft -= *count;
  return true;
}

RecordKind endThatWaits(const RecordLink& link) {
  RecordHead head;
  if (link.DataLeft > 0 ||
      recv(link.Socket.get(), head.bytes, sizeof head.bytes, MSG_PEEK | MSG_DONTWAIT) != sizeof head.bytes)
    return RecordKind::none;
  const bool ends = head.kind() == RecordKind::normalEnd || head.kind() == RecordKind::abnormalEnd;
  return ends ? head.kind() : RecordKind::none;
}

void endLink(const RecordLink& link, RecordKind end) {
  const RecordHead head(end, 0);
  send(link.Socket.get(), head.bytes, sizeof head.bytes, MSG_NOSIGNAL | MSG_DONTWAIT);
  shutdown(link.Socket.get(), SHUT_RDWR);
}

}  // namespace kx
