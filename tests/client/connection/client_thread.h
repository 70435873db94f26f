// What the tests of connections share: a thread that uses the client, and connections without a queue
// manager.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <ostream>
#include <string_view>

#include "lib/client/connection/connection_lock.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/thread_work.h"
#include "lib/client/records/session_record.h"
#include "lib/client/session/session_storage.h"

namespace kx {

struct Outcome {
  std::int32_t compCode = KXCC_OK;
  std::int32_t reason = KXRC_NONE;
  bool operator==(const Outcome&) const = default;
};
inline std::ostream& operator<<(std::ostream& out, const Outcome& outcome) {
  return out << outcome.compCode << ", " << outcome.reason;
}
constexpr Outcome done{};
constexpr Outcome failed(std::int32_t reason) {
  return {KXCC_FAILED, reason};
}

struct QMgrName {
  char text[48];
  explicit QMgrName(std::string_view name) {
    std::memset(text, ' ', sizeof text);
    name.copy(text, sizeof text);
  }
};

// The calling thread's work area, as its first verb makes it. It goes with the thread.
inline Work* useClient() {
  Work* work = nullptr;
  Outcome outcome;
  rccInitThreadWork(xihQueryThreadEntry2(), &work, &outcome.compCode, &outcome.reason);
  EXPECT_EQ(outcome, done);
  return work;
}

// A connection that is held from its lock to the end of the scope.
struct LockedConnection {
  LockedConnection(Work* work, std::int32_t hconn, std::uint32_t requirement = lockEstablished)
      : work_(work) {
    record = rccLockConnection(work, hconn, requirement, &token, 0, 0, &outcome.compCode, &outcome.reason);
  }
  ~LockedConnection() { rccReleaseConnection(work_, record, token); }
  LockedConnection(const LockedConnection&) = delete;
  LockedConnection& operator=(const LockedConnection&) = delete;

  RKXC* record;
  LookupEntry* token = nullptr;
  Outcome outcome;

 private:
  Work* work_;
};

struct Created {
  RKXC* record;
  LookupEntry* token;
  bool needsConnecting;
  Outcome outcome;
};

inline Created create(Work* work, std::uint32_t options, std::string_view name = "QM1",
                      bool transactionOpen = false) {
  Created made{};
  made.record =
      rccCreateConnection(work, QMgrName(name).text, options, transactionOpen, &made.needsConnecting,
                          &made.token, &made.outcome.compCode, &made.outcome.reason);
  return made;
}

// An idle connection, as a successful connect leaves it.
inline RKXC* connect(Work* work, std::uint32_t options, std::string_view name = "QM1") {
  const Created made = create(work, options, name);
  EXPECT_EQ(made.outcome, done);
  made.record->pSess = newSession();
  made.record->Flags |= connEstablished;
  rccReleaseConnection(work, made.record, made.token);
  return made.record;
}

// What a disconnect does once the queue manager has answered.
inline Outcome disconnect(Work* work, std::int32_t hconn) {
  const LockedConnection connection(work, hconn, lockEstablished | lockWhileConsuming);
  if (connection.record != nullptr) rccDeleteConnection(work, connection.record);
  return connection.outcome;
}

}  // namespace kx
