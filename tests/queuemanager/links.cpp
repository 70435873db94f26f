/*
 * Serves local client links over Unix stream sockets. LinkListeners binds a socket for each
 * configured name and gives it an accept thread, which passes callers to serve_. On NetBIOS and LU
 * 6.2 a RecordLink turns the byte stream into records: readRecord checks them and gathers segments
 * in data_, which takeData empties, while send wraps outgoing segments and write pushes them out.
 * hasTurn_ keeps the half-duplex order. Both classes hold the options by reference, so these must
 * outlive them.
 */
#include "tests/queuemanager/links.h"

#include <fcntl.h>
#include <openssl/sha.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <system_error>

#include "tests/queuemanager/segments.h"

namespace standin {

namespace {

enum Kind : std::uint8_t { Opening = 1, Answer, Data, Turn, NormalEnd, AbnormalEnd };

constexpr std::size_t LongestRecord = 16 * 1024 * 1024;
constexpr std::size_t LongestNetbiosMessage = 65535;

std::string padded(std::string text, std::size_t length) {
  text.resize(length, ' ');
  return text;
}

std::uint32_t lengthAt(const std::uint8_t* place) {
  std::uint32_t length;
  std::memcpy(&length, place, sizeof length);
  return bigEndian(length);
}

// The length in front is big-endian and counts the body alone, not the five bytes of the head: a
// body of 300 bytes begins 00 00 01 2C.
void append(Bytes& records, Kind kind, std::span<const std::uint8_t> body = {}) {
  for (int shift = 24; shift >= 0; shift -= 8)
    records.push_back(static_cast<std::uint8_t>(body.size() >> shift));
  records.push_back(kind);
  records.insert(records.end(), body.begin(), body.end());
}

bool readWhole(int socket, std::span<std::uint8_t> room) {
  while (!room.empty()) {
    ssize_t count = TEMP_FAILURE_RETRY(recv(socket, room.data(), room.size(), 0));
    if (count <= 0) return false;
    room = room.subspan(static_cast<std::size_t>(count));
  }
  return true;
}

// All that is left, where a test has damaged the header.
std::size_t firstSegmentLength(std::span<const std::uint8_t> segments) {
  // A segment states its length in its second word. With 40 bytes left, a stated 0 or 50 gives 40.
  // Input that is not empty never gives 0, or the loop in send would not end.
  std::size_t stated = segments.size() < 8 ? 0 : lengthAt(&segments[4]);
  return stated >= sizeof(SegmentHeader) && stated <= segments.size() ? stated : segments.size();
}

std::string digestOf(const std::string& name) {
  unsigned char digest[SHA256_DIGEST_LENGTH];
  SHA256(reinterpret_cast<const unsigned char*>(name.data()), name.size(), digest);
  char text[2 * sizeof digest + 1];
  for (std::size_t i = 0; i < sizeof digest; ++i) std::snprintf(&text[2 * i], 3, "%02x", digest[i]);
  return text;
}

}  // namespace

bool RecordLink::readRecord() {
  std::uint8_t head[5];
  if (hasEnded_ || !readWhole(socket_, head)) return false;
  expect(lengthAt(head) <= (isHalfDuplex_ ? LongestRecord : LongestNetbiosMessage), "a record is too long");
  Bytes body(lengthAt(head));
  if (!readWhole(socket_, body)) return false;

  auto kind = static_cast<Kind>(head[4]);
  // Holds for an opening on a link that is not yet open and for other kinds on an open one, so a
  // missing and a second opening both fail.
  expect(isOpen_ != (kind == Opening), "a link does not begin with one opening");
  // Looked at before the turn is checked, so a client may end the link after giving the turn away.
  // Over NetBIOS an abnormal end passes on and fails at the check of the kind.
  hasEnded_ = kind == NormalEnd || (kind == AbnormalEnd && isHalfDuplex_);
  if (hasEnded_) return false;
  if (kind == Opening) return answerOpening(body);
  expect(!hasTurn_, "a client sends without the turn");
  if (kind == Turn && isHalfDuplex_) return hasTurn_ = true;
  expect(kind == Data, "a record is of a kind that the link does not know");
  expect(body.size() >= 8 && lengthAt(&body[4]) == body.size(), "a record is not one segment");
  data_.insert(data_.end(), body.begin(), body.end());
  return true;
}

bool RecordLink::answerOpening(const Bytes& opening) {
  expect(opening.size() == (isHalfDuplex_ ? 32 : 16), "an opening has the wrong length");
  isOpen_ = true;
  std::string wanted = padded(options_.luUser, 12) + padded(options_.luPassword, 12);
  bool refused =
      isHalfDuplex_ && !options_.luUser.empty() && std::string(opening.begin() + 8, opening.end()) != wanted;
  std::uint8_t answer = refused ? 1 : 0;
  Bytes record;
  append(record, Answer, {&answer, 1});
  return write(std::move(record)) && !refused;
}

std::size_t RecordLink::takeData(std::span<std::uint8_t> room) {
  std::size_t count = std::min(room.size(), data_.size());
  std::copy_n(data_.begin(), count, room.begin());
  data_.erase(data_.begin(), data_.begin() + static_cast<std::ptrdiff_t>(count));
  return count;
}

bool RecordLink::send(std::span<const std::uint8_t> segments) {
  // Data that arrive during the wait stay in data_ for takeData.
  while (isHalfDuplex_ && !hasTurn_) {
    if (!readRecord()) return false;
  }
  Bytes records;
  while (!segments.empty()) {
    std::size_t length = firstSegmentLength(segments);
    append(records, Data, segments.first(length));
    segments = segments.subspan(length);
  }
  if (isHalfDuplex_) append(records, Turn);
  hasTurn_ = false;
  return write(std::move(records));
}

bool RecordLink::write(Bytes records) {
  // The hook may change the records in place. When it returns false they still go out, and the
  // link is shut down behind them.
  bool goesOn = !options_.editRecords || options_.editRecords(records);
  for (std::span<const std::uint8_t> left = records; !left.empty();) {
    ssize_t count = TEMP_FAILURE_RETRY(::send(socket_, left.data(), left.size(), MSG_NOSIGNAL));
    if (count < 0) return false;
    left = left.subspan(static_cast<std::size_t>(count));
  }
  if (!goesOn) shutdown(socket_, SHUT_RDWR);
  return goesOn;
}

LinkListeners::LinkListeners(const LinkOptions& options, ServeCaller serve)
    : options_(options), serve_(std::move(serve)) {
  char number[5];
  std::snprintf(number, sizeof number, "%04X", options.spxSocket);
  if (!options.netbiosName.empty()) listenOn("netbios", padded(options.netbiosName, 16));
  if (options.spxSocket != 0) listenOn("spx", number);
  if (!options.tpName.empty()) listenOn("cpic", options.tpName);
}

LinkListeners::~LinkListeners() {
  for (Listener& listener : listeners_) {
    // The shutdown makes the blocked accept4 fail, which ends the thread. Closing waits for the
    // join, as the number could otherwise be reused while the thread still accepts on it.
    shutdown(listener.socket, SHUT_RDWR);
    listener.acceptor.join();
    close(listener.socket);
    close(listener.lock);
  }
}

void LinkListeners::listenOn(const std::string& network, const std::string& name) {
  const char* data = std::getenv("ZVT_DATA_DIRECTORY");
  std::string path = std::string(data != nullptr ? data : "/var/lib/kxclient") + "/links";
  mkdir(path.c_str(), 0700);
  int folder = open(path.c_str(), O_PATH | O_CLOEXEC);
  // A socket address has room for only 108 bytes on Linux. Going through the folder's descriptor
  // and hashing the name keep the path within that, however long the directory and the name are.
  std::string file = "/proc/self/fd/" + std::to_string(folder) + "/" + network + "." + digestOf(name);
  sockaddr_un address = {AF_UNIX, {}};
  file.copy(address.sun_path, sizeof address.sun_path - 1);

  int lock = open((file + ".lock").c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0666);
  int listener = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  // The lock has to be held before the unlink, so that a stale socket file is removed but not one
  // that a running process serves. It lasts while its descriptor is open, which is why the
  // Listener keeps that.
  if (flock(lock, LOCK_EX | LOCK_NB) != 0 || (unlink(file.c_str()) != 0 && errno != ENOENT) ||
      bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
      listen(listener, SOMAXCONN) != 0) {
    throw std::system_error(errno, std::generic_category(), "the queue manager cannot listen on " + name);
  }
  close(folder);

  std::thread acceptor([this, listener, network] {
    for (int caller; (caller = TEMP_FAILURE_RETRY(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC))) >= 0;) {
      serve_(caller,
             network == "spx" ? nullptr : std::make_unique<RecordLink>(caller, network == "cpic", options_));
    }
  });
  listeners_.push_back({lock, listener, std::move(acceptor)});
}

}  // namespace standin
