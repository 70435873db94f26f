// Holding a connection for a verb.
#pragma once

#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

// What rccLockConnection requires.
constexpr std::uint32_t lockEstablished = connEstablished;
// The verb may also run while consumption is started; then it waits for the callback that runs.
constexpr std::uint32_t lockWhileConsuming = 0x40;

// None, or a record that this call holds, whatever the completion code: rccReleaseConnection ends the hold.
// Only a thread that re-establishes a connection (workReconnecting) gets it without one. `requestType` and
// `object` tell the lock which get or put may go on during a reconnection; 0 for other verbs.
RKXC* rccLockConnection(Work* work, std::int32_t hconn, std::uint32_t requirement, LookupEntry** token,
                        std::uint8_t requestType, std::int32_t object, std::int32_t* compCode,
                        std::int32_t* reason);

// Frees the record when it is deleted and this was its last hold. Accepts none, and a record that the thread
// does not hold.
void rccReleaseConnection(Work* work, RKXC* connection, LookupEntry* token);

// For a verb that waits for its connection's dispatcher. The record stays while this exists, even when
// another thread disconnects.
class ConnectionPause {
 public:
  ConnectionPause(Work* work, RKXC* connection, LookupEntry** token);
  ~ConnectionPause();
  ConnectionPause(const ConnectionPause&) = delete;
  ConnectionPause& operator=(const ConnectionPause&) = delete;

  void giveUp();     // the verb's hold, which is the only one, with its mutexes
  bool takeAgain();  // false when the connection is gone

 private:
  Work* work_;
  RKXC* connection_;
  LookupEntry** token_;
  LookupEntry* keeper_ = nullptr;
};

}  // namespace kx
