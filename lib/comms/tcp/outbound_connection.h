// Connecting to a partner from one of several local addresses and ports.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/comms/tcp/host_names.h"

namespace kx {

struct ConnectTarget {
  std::string host;
  std::uint16_t port = 0;
  HostAddresses addresses;   // with the port
  std::int32_t timeout = 0;  // seconds, 0 = as long as the system tries
};

// Tries the elements of the list until one connects. The connection is the conversation's socket.
std::int32_t cciTcpConnectLocalAddresses(Work* work, CONV* conversation, const ConnectTarget& target,
                                         std::string_view localAddresses);
// The same with a single element.
std::int32_t cciTcpConnectSocket(Work* work, CONV* conversation, const ConnectTarget& target,
                                 std::string_view localAddress);

// A connect that gives up after the time-out. 0, or -1 with the reason in the socket error.
int cciTcpWaitConnect(Work* work, int socket, const sockaddr* address, int length, std::int32_t timeout);

// The failure that a socket error of a connect means.
ResultCode cciTcpMapSocketError(std::int32_t error);

}  // namespace kx
