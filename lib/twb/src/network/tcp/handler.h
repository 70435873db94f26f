// The TCP connections of one endpoint: a receiver listens and accepts, a transmitter connects.
//
// The handler has no thread. Those who fetch packets drive it, so somebody must always be fetching.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>

#include "lib/twb/src/network/sockets.h"
#include "lib/twb/src/network/tcp/connection.h"

namespace kx::twb {

struct TcpSettings {
  bool receiver = false;
  int owner = 0;  // the instance's number, for messages
  Logger logger = nullptr;
  StopCheck stop{};
  std::function<std::uint64_t()> clock{};  // the owner's, in milliseconds; empty: the monotonic clock
  std::int64_t receiveBufferSize = 0;      // 0: the system's
  std::int64_t sendBufferSize = 0;

  // Where a receiver listens: on the first free port of the range.
  int ipVersion = VYR_IPver_IPv4;
  VyrIfInfo interface {};
  int lowPort = 0, highPort = 0;
  std::int64_t bindRetryMilli = 0;  // for a single port that is in use
};

// Logs its failures. The code is a VYR_ERR_ code and the text empty.
bool vyrCreateTcpSocket(VyrSocket& socket, TcpSettings settings, NetworkError& error);
// Reports what is not yet established as failed, and shuts the rest down without a word. No thread may be
// fetching; requests that come later are dropped. False when the socket has no open handler.
bool vyrCloseSocketTcp(VyrSocket& socket);

// The three callbacks run on the polling thread, without a lock of the handler.
struct TcpRequest {
  std::string host;
  std::uint16_t port = 0;
  VyrIfInfo interface {};
  bool pause = false;  // waits 100 ms first, since an attempt has just failed or a connection broken
  bool retry = false;  // the last attempt failed: this one is logged at the lowest level
  TcpNotify notify{};  // establishSuccess and later broke; or establishFailure; or establishTimeout
  std::function<bool()> wanted{};           // false once the topic is closed: the request fails
  std::function<bool()> holdsConnection{};  // true: the request is looked at again after 100 ms
};

// Any thread may ask, also a notification.
void tcp_request_connection(VyrSocket& socket, TcpRequest request);

// Waits for a packet from any connection, and gives its length and the connection's number. 0 when the
// handler's stop check answers or the socket is closing. A connection that breaks, or sends a packet that is
// longer than the buffer, is given up, and the wait goes on. Several threads may fetch at once, all with
// buffers of one size.
int tcp_fetch_packet(VyrSocket& socket, SocketAddress& source, void* buffer, std::size_t size,
                     std::uint64_t* connection = nullptr);

// Null when that connection has gone.
TcpConnection tcp_find_connection(VyrSocket& socket, std::uint64_t number);
std::size_t tcp_connection_count(VyrSocket& socket);

}  // namespace kx::twb
