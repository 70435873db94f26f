// The bytes of one connection: cutting packets out of the stream, and sending without waiting.
#include "lib/twb/src/network/tcp/connection.h"

#include <bit>
#include <cstring>
#include <new>
#include <span>

#include "lib/twb/src/network/socket_calls.h"
#include "lib/twb/src/network/tcp/handler_state.h"
#include "lib/twb/src/network/tcp/messages.h"

namespace kx::twb {
namespace {

namespace messages = tcp_messages;

using Bytes = std::span<const std::uint8_t>;

// ---- Reading ----

// So much of a packet tells its length.
constexpr std::size_t framingBytes = 8;
// A large buffer lets one recv bring in several packets, which later calls then cut out without a
// system call.
constexpr std::size_t packetsInAReadBuffer = 16;

// Big-endian: bytes 5 and 220 give 5 * 256 + 220 = 1500. The caller must have checked that
// framingBytes are there.
std::size_t lengthIn(Bytes framing) {
  return std::size_t{framing[6]} << 8 | framing[7];
}

// The bytes between position and filled. The view points into the read buffer, so compact makes it
// stale.
Bytes unreadBytes(const VyrTcpConn& connection) {
  const auto& input = connection.input;
  return {input.bytes.get() + input.position, input.filled - input.position};
}

// When memory is short, fewer packets will do.
bool haveReadBuffer(VyrTcpConn& connection, std::size_t packetSize) {
  auto& input = connection.input;
  // Starts at 16 packets and shrinks by an eighth after each failed allocation, down to no less
  // than one packet. For 1500 bytes it tries 24000, 21000, 18375 and so on. A buffer that already
  // exists is kept as it is.
  for (std::size_t size = packetsInAReadBuffer * packetSize; input.bytes == nullptr && size >= packetSize;
       size = size * 7 / 8) {
    input.bytes.reset(new (std::nothrow) std::uint8_t[size]);
    input.capacity = size;
  }
  return input.bytes != nullptr;
}

// Moves the beginning of a packet to the front, unless the largest packet fits behind it.
void compact(VyrTcpConn& connection, std::size_t packetSize) {
  auto& input = connection.input;
  const Bytes unread = unreadBytes(connection);
  // With nothing unread the move costs nothing and frees the whole buffer, so it is left out only
  // when unread bytes would have to be copied.
  if (!unread.empty() && input.capacity - input.filled >= packetSize) return;
  // The old and new places may overlap, which memcpy does not allow.
  std::memmove(input.bytes.get(), unread.data(), unread.size());
  input.position = 0;
  input.filled = unread.size();
}

void logOversized(Logger logger, const VyrTcpConn& connection, std::size_t length, std::size_t packetSize) {
  const Bytes unread = unreadBytes(connection);
  const std::size_t capacity = connection.input.capacity;
  const bool beyondBuffer = length > capacity;
  if (beyondBuffer)
    vyr_log(logger, messages::packetBeyondBuffer, connection.text, capacity, length);
  else
    vyr_log(logger, messages::oversizedPacket, connection.text, std::bit_cast<std::uint64_t>(connection.key),
            packetSize, length);

  const LogMessage& dump = beyondBuffer ? messages::packetBeyondBufferDump : messages::oversizedPacketDump;
  // Tested first, so the hex text is built only when it will be logged.
  if (vyr_log_is_enabled(logger, dump))
    vyr_log(logger, dump, connection.text, beyondBuffer ? capacity : packetSize, length,
            to_hex_string(unread.data(), std::min(unread.size(), tracedPacketBytes)));
}

// Above 0 when bytes came, 0 when there are none now, -1 when none will ever come.
int receiveMore(VyrSocket& socket, VyrTcpConn& connection) {
  auto& input = connection.input;
  ++socket.receiveCalls;
  const ssize_t received = recv(connection.descriptor.get(), &input.bytes[input.filled],
                                input.capacity - input.filled, MSG_DONTWAIT);
  if (received > 0) {
    input.filled += static_cast<std::size_t>(received);
    return 1;
  }
  // Nothing to read just now, or a signal came; the connection stays usable.
  if (received < 0 && (errno == EAGAIN || errno == EINTR)) return 0;
  if (received < 0)
    vyr_log(socket.tcp->settings.logger, messages::receiveFailed, connection.text, errno);
  else
    vyr_log(socket.tcp->settings.logger, messages::closedByPeer, connection.text, input.capacity,
            input.filled);
  // Reached after an error and also after recv gave 0, which is the peer's orderly end of the
  // stream.
  return -1;
}

// ---- Sending, under the connection's lock ----

// Takes what went out off the front of the bytes.
TcpSendResult sendSome(VyrTcpConn& connection, Bytes& bytes) {
  // Checked under the lock, so nothing more is sent once the connection has been marked invalid.
  if (connection.invalid != 0) return {TcpSendResult::failed, EPIPE};
  if (bytes.empty()) return {TcpSendResult::sent};
  const ssize_t sent =
      send(connection.descriptor.get(), bytes.data(), bytes.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
  if (sent < 0)
    return {errno == EAGAIN || errno == EINTR ? TcpSendResult::pending : TcpSendResult::failed, errno};
  bytes = bytes.subspan(static_cast<std::size_t>(sent));
  // The kernel may take only a part: if 600 of 1500 bytes go out, bytes keeps the last 900 and the
  // outcome is pending.
  return {bytes.empty() ? TcpSendResult::sent : TcpSendResult::pending, 0, sent > 0};
}

// Sent bytes are not erased from the vector; unsentFrom moves past them instead.
Bytes unsentBytes(const VyrTcpConn& connection) {
  return Bytes(connection.unsent).subspan(connection.unsentFrom);
}

}  // namespace

const char* tcp_event_name(TcpEvent event) {
  switch (event) {
    case TcpEvent::establishSuccess: return "TCP_CONNECTION_ESTABLISH_SUCCESS";
    case TcpEvent::establishFailure: return "TCP_CONNECTION_ESTABLISH_FAILURE";
    case TcpEvent::establishTimeout: return "TCP_CONNECTION_ESTABLISH_TIMEOUT";
    case TcpEvent::establishInProcess: return "TCP_CONNECTION_ESTABLISH_IN_PROCESS";
    case TcpEvent::newConnection: return "TCP_NEW_CONNECTION";
    case TcpEvent::ready: return "TCP_CONNECTION_READY";
    case TcpEvent::heartbeatTimeout: return "TCP_CONNECTION_HEARTBEAT_TIMEOUT";
    case TcpEvent::broke: return "TCP_CONNECTION_BROKE";
    case TcpEvent::closed: return "TCP_CONNECTION_CLOSED";
  }
  return "UNKNOWN";
}

// Gives the key in hex, an arrow for the direction, then host and port, as in "<key> ->
// host|7500".
std::string describeConnection(const VyrTcpConn& connection, std::string_view host, std::uint16_t port) {
  return to_hex_string(connection.key.data(), connection.key.size()) +
         (connection.outgoing ? " -> " : " <- ") + std::string(host) + "|" + std::to_string(port);
}

// Gives the packet's length, 0 when no whole packet is there yet, or -1 when the stream cannot go
// on. What is already buffered is used before the descriptor is read.
int extractPacket(VyrSocket& socket, VyrTcpConn& connection, void* buffer, std::size_t size) {
  // At least framingBytes, so that even a tiny caller buffer leaves room to read a length. Without
  // memory it gives 0, and a later call tries the allocation again.
  if (!haveReadBuffer(connection, std::max(size, framingBytes))) return 0;
  for (;;) {
    if (const Bytes unread = unreadBytes(connection); unread.size() >= framingBytes) {
      const std::size_t length = lengthIn(unread);
      if (length > size) logOversized(socket.tcp->settings.logger, connection, length, size);
      // The length is the only mark of where the next packet begins, so a bad one loses the place
      // in the stream for good. One below framingBytes could not even cover its own framing, and 0
      // would never advance.
      if (length > size || length < framingBytes) return -1;
      if (length <= unread.size()) {
        std::memcpy(buffer, unread.data(), length);
        connection.input.position += length;
        return static_cast<int>(length);
      }
    }
    // Must precede the read: with no free space, recv would be asked for 0 bytes and its 0 would
    // look like the peer closing.
    compact(connection, std::max(size, framingBytes));
    if (const int result = receiveMore(socket, connection); result <= 0) return result;
  }
}

// Pending means that the connection has taken over the rest, even if no byte went out yet. The
// caller must not send that packet again; vyr_send carries on with it.
TcpSendResult tcp_send_packet(VyrTcpConn& connection, const void* packet, std::size_t length) {
  const std::lock_guard hold(connection.sendLock);
  // A new packet may not start before the last one is out, or their bytes would mix in the stream.
  // An invalid connection skips this test and gets its failure from sendSome.
  if (connection.invalid == 0 && !unsentBytes(connection).empty()) return {TcpSendResult::busy, EAGAIN};
  Bytes rest(static_cast<const std::uint8_t*>(packet), length);
  const TcpSendResult result = sendSome(connection, rest);
  if (result.outcome != TcpSendResult::pending) return result;
  try {
    // Copied, as the caller's buffer need not outlive this call.
    connection.unsent.assign(rest.begin(), rest.end());
    connection.unsentFrom = 0;
    return result;
  } catch (const std::bad_alloc&) {
    // Whatever followed half a packet would be read as its rest.
    tcp_invalidate(connection, tcpLetGo);
    return {TcpSendResult::failed, ENOMEM};
  }
}

TcpSendResult vyr_send(VyrTcpConn& connection) {
  const std::lock_guard hold(connection.sendLock);
  Bytes rest = unsentBytes(connection);
  const TcpSendResult result = sendSome(connection, rest);
  // Derived from what is left: with 900 bytes stored and 300 remaining, the next send starts at
  // 600. After a failure rest is unchanged, and so is the offset.
  connection.unsentFrom = connection.unsent.size() - rest.size();
  return result;
}

bool tcp_has_unsent(VyrTcpConn& connection) {
  // Needed even for a look, because a sending thread may be replacing the vector.
  const std::lock_guard hold(connection.sendLock);
  return !unsentBytes(connection).empty();
}

}  // namespace kx::twb
