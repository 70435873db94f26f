// One TCP connection. Packets follow each other on it with nothing between; bytes 6 and 7 of each hold its
// length.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "lib/twb/src/foundation/descriptor.h"
#include "lib/twb/src/network/addresses.h"

namespace kx::twb {

// Whoever holds one keeps the record and its descriptor, though the handler may have shut it down.
struct VyrTcpConn;
using TcpConnection = std::shared_ptr<VyrTcpConn>;

enum class TcpEvent {
  establishSuccess = 50,
  establishFailure = 51,
  establishTimeout = 52,
  establishInProcess = 53,
  newConnection = 60,
  ready = 61,
  heartbeatTimeout = 62,
  broke = 63,
  closed = 64,
};

const char* tcp_event_name(TcpEvent event);

struct TcpNotification {
  TcpEvent event;
  const TcpConnection& connection;  // never null, but open only for establishSuccess and ready
  std::string_view reason;          // of a failure
};

// Runs on the polling thread, without a lock of the handler.
using TcpNotify = std::function<void(const TcpNotification& notification)>;

// Bits of VyrTcpConn::invalid.
inline constexpr std::uint32_t tcpSendFailed = 1;
inline constexpr std::uint32_t tcpReported = 2;     // the receive direction is shut down and the owner told
inline constexpr std::uint32_t tcpLetGo = 4;        // by the threads that read
inline constexpr std::uint32_t tcpClosedHere = 16;  // on purpose: the owner is not told

struct VyrTcpConn {
  // Constant once the connection is established.
  std::uint64_t number = 0;  // from 1, never given twice in the process
  bool outgoing = false;
  std::array<std::uint8_t, 8> key{};  // address word, port and family of the end that connected
  std::string text;                   // for messages; until then the host
  std::uint16_t port = 0;             // outgoing: the destination's; incoming: the peer's
  SocketAddress local, peer;
  Descriptor descriptor;
  TcpNotify notify;

  std::atomic<std::uint32_t> invalid{0};
  std::atomic<bool> hasSpoken{false};  // a whole packet has come

  std::mutex sendLock;               // guards the next two; the last of all locks
  std::vector<std::uint8_t> unsent;  // the rest of one packet
  std::size_t unsentFrom = 0;

  // Belongs to the thread that has taken the connection from the ready queue.
  struct {
    std::unique_ptr<std::uint8_t[]> bytes;
    std::size_t capacity = 0;
    std::size_t position = 0;  // of the next packet
    std::size_t filled = 0;
  } input;

  // These two belong to the lock of the ready queue.
  bool queued = false;  // or being read
  std::int32_t emptyReads = 0;
};

// The key in hexadecimal, " -> " or " <- ", the host, "|" and the port.
std::string describeConnection(const VyrTcpConn& connection, std::string_view host, std::uint16_t port);

// ---- Sending. Never waits; any thread may call ----

struct TcpSendResult {
  enum Outcome {
    sent,     // nothing is left unsent
    pending,  // the connection keeps the rest for vyr_send
    busy,     // it still has the rest of an earlier packet: nothing of this one was taken
    failed,   // or was invalid before. It is left to the caller to invalidate it
  };
  Outcome outcome;
  int error = 0;            // of the system, also EAGAIN
  bool progressed = false;  // some bytes went out
};

TcpSendResult tcp_send_packet(VyrTcpConn& connection, const void* packet, std::size_t length);
// Goes on with the unsent rest, if any: sent, pending or failed.
TcpSendResult vyr_send(VyrTcpConn& connection);
bool tcp_has_unsent(VyrTcpConn& connection);

// Sets bits of `invalid` and gives them as they were. With tcpSendFailed the next poll closes the connection,
// and tells the owner that it broke unless tcpClosedHere is set too.
inline std::uint32_t tcp_invalidate(VyrTcpConn& connection, std::uint32_t bits = tcpSendFailed) {
  return connection.invalid.fetch_or(bits);
}

}  // namespace kx::twb
