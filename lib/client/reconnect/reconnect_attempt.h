// What the reconnect thread does with a connection that is at rest.
#pragma once

#include <cstdint>

namespace kx {

class AddressCosts;
struct RKXC;
struct RSES;
struct Work;

// Meanwhile the thread's verbs go to this connection and to no other, without a hold.
class ReconnectingScope {
 public:
  ReconnectingScope(Work* work, RKXC* connection);
  ~ReconnectingScope();
  ReconnectingScope(const ReconnectingScope&) = delete;
  ReconnectingScope& operator=(const ReconnectingScope&) = delete;

 private:
  Work* work_;
  RKXC* outerConnection_;
  RSES* outerSession_;
};

// Events of the connection that its dispatcher has not brought any more come first.
void tellEventHandler(Work* work, RKXC* connection, std::int32_t compCode, std::int32_t reason);

// One attempt. It ends the reconnection, one way or the other, or leaves the connection queued for the next.
// True when the connection is back.
bool rrcReconnectConn(Work* work, std::int64_t now, RKXC* connection, AddressCosts* costs);
void rrcReconnectFailed(Work* work, RKXC* connection);

}  // namespace kx
