/*
 * Checks who gets a connection by its handle, and what is left behind when it is given back.
 * LockedConnection locks in its constructor and releases in its destructor, so the ends of blocks
 * set the order of events. Owner, UseCount and the holds counted in the table are the shared
 * state: the tests read them to see who is waiting, and expectIdle demands that they are clear
 * again. Each thread calls useClient for a Work of its own.
 */
#include <atomic>
#include <thread>
#include <utility>
#include <vector>

#include "lib/client/connection/exit_context.h"
#include "lib/client/records/dispatch_slot.h"
#include "lib/client/records/object_handles.h"
#include "lib/wire/protocol.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "tests/client/connection/client_thread.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

constexpr std::uint32_t boundToThread = KXCNO_HANDLE_SHARE_NONE;
constexpr std::uint32_t blocking = KXCNO_HANDLE_SHARE_BLOCK;
constexpr std::uint32_t notBlocking = KXCNO_HANDLE_SHARE_NO_BLOCK;
// Verbs with this requirement also get a connection that is consuming, where others are refused.
constexpr std::uint32_t controlVerb = lockEstablished | lockWhileConsuming;

// 0 also for a connection that is not in the table any more.
std::int32_t tableHolds(std::int32_t hconn) {
  std::int32_t holds = 0;
  zutLookupGet(zutCommonAnchor().Connections, LookupBy::assignedHandle, hconn, nullptr, &holds, nullptr);
  return holds;
}

// There is no time limit: if the count is never reached, the test hangs here instead of failing.
void waitForTableHolds(std::int32_t hconn, std::int32_t holds) {
  while (tableHolds(hconn) != holds) std::this_thread::yield();
}

void expectIdle(const RKXC* connection) {
  EXPECT_EQ(connection->Owner, nullptr);
  EXPECT_EQ(connection->UseCount, 0);
  EXPECT_EQ(connection->TableHolds, 0);
  EXPECT_FALSE(connection->StartMutexTaken);
  EXPECT_EQ(tableHolds(connection->Hconn), 0);
}

TEST(ConnectionLock, DependsOnTheStateOfTheConnection) {
  Work* work = useClient();
  // The defaults describe a lock that succeeds. Outcome and held are separate because a failed
  // lock may still hold the connection: a broken one gives KXRC_CONNECTION_BROKEN together with
  // the record, while a consuming one gives a reason and no record.
  const struct {
    const char* state;
    std::uint32_t flags;
    std::uint32_t requirement = lockEstablished;
    Outcome outcome = done;
    bool held = true;
    ReconnectOutcome reconnect = {};
  } cases[] = {
      {.state = "established", .flags = connEstablished},
      {.state = "only opened by a transaction manager",
       .flags = connTransactionOpen,
       .outcome = failed(KXRC_CONNECTION_HANDLE_INVALID)},
      {.state = "broken", .flags = connEstablished | connBroken, .outcome = failed(KXRC_CONNECTION_BROKEN)},
      {.state = "not re-established",
       .flags = connEstablished | connBroken,
       .outcome = failed(KXRC_RECONNECT_FAILED),
       .reconnect = {KXCC_FAILED, KXRC_RECONNECT_FAILED}},
      {.state = "consuming",
       .flags = connEstablished | connConsumeStarted,
       .outcome = failed(KXRC_CONSUMPTION_STARTED),
       .held = false},
      {.state = "consuming, for a control verb",
       .flags = connEstablished | connConsumeStarted,
       .requirement = controlVerb},
      {.state = "consumption suspended",
       .flags = connEstablished | connConsumeStarted | connConsumeSuspended},
  };
  for (const std::uint32_t sharing : {boundToThread, blocking, notBlocking}) {
    RKXC* connection = connect(work, sharing);
    for (const auto& c : cases) {
      SCOPED_TRACE(c.state);
      connection->Flags = c.flags;
      connection->Reconnect = c.reconnect;
      {
        const LockedConnection lock(work, connection->Hconn, c.requirement);
        EXPECT_EQ(lock.outcome, c.outcome);
        EXPECT_EQ(lock.record, c.held ? connection : nullptr);
        EXPECT_EQ(connection->Owner == work, c.held);
        EXPECT_EQ(lock.token != nullptr, c.held && sharing != boundToThread);
        EXPECT_EQ(work->pSess, c.held ? connection->pSess : nullptr);
      }
      expectIdle(connection);
    }
    connection->Flags = connEstablished;
    EXPECT_EQ(disconnect(work, connection->Hconn), done);
    EXPECT_EQ(LockedConnection(work, KXHCONN_NONE).outcome, failed(KXRC_CONNECTION_HANDLE_INVALID));
  }
}

TEST(ConnectionLock, RefusesOtherThreadsByTheKindOfHandle) {
  Work* work = useClient();
  // Blocking handles are left out: the other thread would wait for the lock while this one holds
  // it and waits in join.
  for (const auto& [sharing, reason] : {std::pair{boundToThread, KXRC_CONNECTION_HANDLE_INVALID},
                                        std::pair{notBlocking, KXRC_CALL_IN_PROGRESS}}) {
    RKXC* connection = connect(work, sharing);
    for (const std::uint32_t verb : {lockEstablished, controlVerb}) {
      const LockedConnection lock(work, connection->Hconn, verb);
      std::thread([&, refusal = reason] {
        const LockedConnection other(useClient(), connection->Hconn, verb);
        EXPECT_EQ(other.outcome, failed(refusal));
        EXPECT_EQ(other.record, nullptr);
      }).join();
      EXPECT_EQ(connection->Owner, work);
      EXPECT_EQ(connection->UseCount, 1);
    }
    expectIdle(connection);
    disconnect(work, connection->Hconn);
  }
}

TEST(ConnectionLock, BlocksUntilTheOtherThreadIsDone) {
  Work* work = useClient();
  RKXC* connection = connect(work, blocking);
  std::atomic<bool> released = false;
  std::thread other;
  {
    const LockedConnection lock(work, connection->Hconn);
    other = std::thread([&] {
      const LockedConnection waiting(useClient(), connection->Hconn);
      EXPECT_EQ(waiting.outcome, done);
      EXPECT_TRUE(released);
    });
    // Two holds mean that the waiter has found the entry beside the holder. As released is set
    // before the scope ends, a waiter that got in too early would see it still false. The join
    // stands outside the scope, because inside it both threads would wait for each other.
    waitForTableHolds(connection->Hconn, 2);
    released = true;
  }
  other.join();
  expectIdle(connection);
  disconnect(work, connection->Hconn);
}

TEST(ConnectionLock, NeverGivesOutAConnectionThatWasDeletedMeanwhile) {
  Work* work = useClient();
  RKXC* connection = connect(work, blocking);
  // Copied because the record must not be read after the deletion.
  const std::int32_t hconn = connection->Hconn;
  std::vector<std::thread> others;
  {
    const LockedConnection lock(work, hconn, controlVerb);
    for (int i = 0; i < 3; ++i)
      others.emplace_back([&] {
        const LockedConnection waiting(useClient(), hconn);
        EXPECT_EQ(waiting.outcome, failed(KXRC_CONNECTION_HANDLE_INVALID));
        EXPECT_EQ(waiting.record, nullptr);
      });
    // Four holds are this thread's own and one for each of the three waiters. The deletion happens
    // under all of them, and each waiter must wake up to an invalid handle instead of a record.
    waitForTableHolds(hconn, 4);
    connection->Flags |= connBroken;
    rccDeleteConnection(work, connection);
  }
  for (auto& other : others) other.join();
  EXPECT_EQ(disconnect(work, hconn), failed(KXRC_CONNECTION_HANDLE_INVALID));
}

TEST(ConnectionLock, LeavesAloneWhatAnotherThreadHolds) {
  const TemporaryDirectory failureRecords;
  setenv("ZVT_DATA_DIRECTORY", failureRecords.path().c_str(), 1);
  Work* work = useClient();
  RKXC* connection = connect(work, boundToThread);
  Work stranger;
  // No thread runs with stranger; it is entered as the owner by hand. Neither a refused lock nor a
  // release by the wrong thread may touch the owner or the count, so both are cleared by hand
  // before the disconnect.
  connection->Owner = &stranger;
  connection->UseCount = 1;
  {
    const LockedConnection lock(work, connection->Hconn);
    EXPECT_EQ(lock.outcome, failed(KXRC_CONNECTION_HANDLE_INVALID));
    EXPECT_EQ(lock.record, nullptr);
  }
  rccReleaseConnection(work, connection, nullptr);
  EXPECT_EQ(connection->Owner, &stranger);
  EXPECT_EQ(connection->UseCount, 1);
  connection->UseCount = 0;
  connection->Owner = nullptr;
  disconnect(work, connection->Hconn);
}

TEST(ConnectionLock, LetsOnlyTheVerbsOfExitsIntoAnotherVerb) {
  Work* work = useClient();
  for (const std::uint32_t sharing : {boundToThread, blocking, notBlocking}) {
    RKXC* connection = connect(work, sharing, "QM1");
    RKXC* another = connect(work, sharing, "QM2");
    {
      const LockedConnection lock(work, connection->Hconn);
      for (RKXC* target : {connection, another})
        EXPECT_EQ(LockedConnection(work, target->Hconn).outcome, failed(KXRC_CALL_IN_PROGRESS));
      EXPECT_EQ(work->pSess, connection->pSess);
      {
        const ExitContextScope context(work, connection);
        for (RKXC* target : {connection, another}) {
          const LockedConnection nested(work, target->Hconn, controlVerb);
          EXPECT_EQ(nested.outcome, done);
          EXPECT_EQ(nested.record, target);
          EXPECT_EQ(work->pSess, target->pSess);
          // The lock counts 1, the exit context another 1, and the nested lock a third when it is
          // for the same connection. A nested lock of the other one leaves the count at 2.
          EXPECT_EQ(connection->UseCount, target == connection ? 3 : 2);
        }
      }
      // The last nested lock had switched the session to that of the other connection, so leaving
      // the scopes has to bring the outer one back.
      EXPECT_EQ(work->CurrentConnection, connection);
      EXPECT_EQ(work->pSess, connection->pSess);
      EXPECT_EQ(connection->UseCount, 1);
      expectIdle(another);
    }
    expectIdle(connection);
    for (RKXC* target : {connection, another}) EXPECT_EQ(disconnect(work, target->Hconn), done);
  }
}

TEST(ConnectionLock, MakesControlVerbsWaitForTheCallback) {
  Work* work = useClient();
  for (const std::uint32_t sharing : {boundToThread, blocking, notBlocking}) {
    RKXC* connection = connect(work, sharing);
    { const LockedConnection lock(work, connection->Hconn, controlVerb); }  // makes the start mutex
    connection->Flags |= connConsumeStarted;
    std::atomic<bool> inCallback = false, callbackDone = false;
    std::thread dispatcher([&] {
      Work* own = useClient();
      // The slot marks this thread as the one that runs the callback. That is why lockEstablished
      // succeeds here although consumption has started, which refuses it elsewhere.
      DispatchSlot slot{connection};
      own->Dispatch = &slot;
      // Taken before inCallback is set and held until the thread function ends, so the control
      // verb of the main thread meets a taken mutex. callbackDone is set while it is still held,
      // so that verb must find it true.
      const MutexHold turn(connection->StartMutex);
      inCallback = true;
      for (const std::uint32_t verb : {lockEstablished, controlVerb}) {
        const LockedConnection lock(own, connection->Hconn, verb);
        EXPECT_EQ(lock.outcome, done);
        EXPECT_EQ(lock.record, connection);
      }
      callbackDone = true;
      own->Dispatch = nullptr;
    });
    while (!inCallback) std::this_thread::yield();
    {
      const LockedConnection stop(work, connection->Hconn, controlVerb);
      EXPECT_EQ(stop.outcome, done);
      EXPECT_TRUE(callbackDone);
    }
    dispatcher.join();
    expectIdle(connection);
    EXPECT_EQ(disconnect(work, connection->Hconn), done);
  }
}

TEST(ConnectionLock, IsNotNeededByTheThreadThatReconnects) {
  Work* work = useClient();
  RKXC* connection = connect(work, notBlocking);
  std::thread([&] {
    Work* own = useClient();
    // The flag and CurrentConnection together let this thread in without a token, although it did
    // not make the connection. Once CurrentConnection is cleared below, the flag alone is not
    // enough.
    own->Flags |= workReconnecting;
    own->CurrentConnection = connection;
    {
      const LockedConnection lock(own, connection->Hconn);
      EXPECT_EQ(lock.outcome, done);
      EXPECT_EQ(lock.record, connection);
      EXPECT_EQ(own->pSess, connection->pSess);
      EXPECT_EQ(lock.token, nullptr);
    }
    EXPECT_EQ(own->CurrentConnection, connection);
    own->CurrentConnection = nullptr;
    EXPECT_EQ(LockedConnection(own, connection->Hconn).outcome, failed(KXRC_CONNECTION_HANDLE_INVALID));
  }).join();
  expectIdle(connection);
  disconnect(work, connection->Hconn);
}

TEST(ConnectionLock, LetsMulticastGoOnDuringAReconnection) {
  Work* work = useClient();
  RKXC* connection = connect(work, notBlocking);
  RMOH* topic = newObjectHandle();
  topic->Kind = ObjectKind::multicastPublisher;
  Outcome outcome;
  rccAddObjectHandle(connection, topic, &outcome.compCode, &outcome.reason);
  // The swap puts the session where a failed one is kept, as in the middle of a reconnection. A
  // put to the multicast topic must then be given that session, although the connection is marked
  // as broken.
  std::swap(connection->pSess, connection->pFailedSess);
  connection->Flags |= connReconnecting | connBroken;
  connection->ReconnectStatus = reconnectPossible | reconnectRequested;

  LookupEntry* token = nullptr;
  RKXC* locked = rccLockConnection(work, connection->Hconn, lockEstablished, &token, requestPut,
                                   topic->ClientHandle, &outcome.compCode, &outcome.reason);
  EXPECT_EQ(outcome, done);
  EXPECT_EQ(work->pSess, connection->pFailedSess);
  rccReleaseConnection(work, locked, token);

  connection->Flags = connEstablished;
  disconnect(work, connection->Hconn);
}

}  // namespace
}  // namespace kx
