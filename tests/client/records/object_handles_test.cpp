/*
 * Adds, moves, finds and deletes object records on one connection. The application keeps its
 * ClientHandle while the server handle behind it may change, so the tests look records up by the
 * former. The helpers check the outcome of each call themselves. A subscription and its managed
 * queue depend on each other: the one closed first is hidden but stays in the table until the
 * second is closed.
 */
#include "lib/client/records/object_handles.h"

#include "tests/client/connection/client_thread.h"

namespace kx {
namespace {

class ObjectHandles : public testing::Test {
 protected:
  // connect needs work_, which is therefore declared before connection_.
  ObjectHandles() : work_(useClient()), connection_(connect(work_, KXCNO_HANDLE_SHARE_NO_BLOCK)) {}
  ~ObjectHandles() override { disconnect(work_, connection_->Hconn); }

  RMOH* add(std::int32_t serverHandle, ObjectKind kind = ObjectKind::opened) {
    RMOH* object = newObjectHandle();
    object->ServerHandle = serverHandle;
    object->Kind = kind;
    Outcome outcome;
    rccAddObjectHandle(connection_, object, &outcome.compCode, &outcome.reason);
    EXPECT_EQ(outcome, done);
    return object;
  }
  RMOH* find(std::int32_t handle) {
    Outcome outcome;
    RMOH* found = rccFindObjectHandle(work_, connection_, &handle, &outcome.compCode, &outcome.reason);
    // find accepts two outcomes: a record with success, or null with KXRC_OBJECT_HANDLE_INVALID.
    EXPECT_EQ(outcome, found != nullptr ? done : failed(KXRC_OBJECT_HANDLE_INVALID));
    return found;
  }
  // What a close does. Tells whether the record is gone.
  bool close(RMOH* object) {
    Outcome outcome;
    rccDeleteObjectHandle(connection_, object, &outcome.compCode, &outcome.reason);
    EXPECT_EQ(outcome, done);
    // A record that is just marked as deleted is still reachable through the table and its
    // partner, so it must not be freed here.
    if ((object->Flags & objectLogicallyDeleted) != 0) return false;
    freeObjectHandle(object);
    return true;
  }

  Work* work_;
  RKXC* connection_;
};

TEST_F(ObjectHandles, StayTheSameForTheApplication) {
  RMOH* object = add(500);
  add(500);  // of another multicast topic, say: server handles need not differ
  const std::int32_t handle = object->ClientHandle;
  LookupEntry* entry = nullptr;
  zutLookupGet(connection_->ObjectHandles, LookupBy::assignedHandle, handle, nullptr, nullptr, &entry);
  // The new server handle is set first, because the move takes the key from the record: the entry
  // goes from 500 to 700. The lookup above has to come before it, as it supplies the entry to
  // move.
  object->ServerHandle = 700;
  Outcome outcome;
  rccMoveObjectHandle(connection_, entry, object, &outcome.compCode, &outcome.reason);
  EXPECT_EQ(outcome, done);
  EXPECT_EQ(entry->Key, 700);
  EXPECT_EQ(find(handle), object);
  EXPECT_TRUE(close(object));
  EXPECT_EQ(find(handle), nullptr);
}

TEST_F(ObjectHandles, OfASubscriptionGoTogether) {
  for (const bool subscriptionFirst : {true, false}) {
    RMOH* subscription = add(1, ObjectKind::subscription);
    RMOH* managedQueue = add(2, ObjectKind::subscription);
    subscription->ManagedQueue = managedQueue;
    managedQueue->Subscription = subscription;
    RMOH* first = subscriptionFirst ? subscription : managedQueue;
    RMOH* second = subscriptionFirst ? managedQueue : subscription;
    // Kept aside, since the records may no longer be read once both are closed.
    const std::int32_t firstHandle = first->ClientHandle, secondHandle = second->ClientHandle;

    EXPECT_FALSE(close(first));
    EXPECT_EQ(find(firstHandle), nullptr);
    EXPECT_EQ(find(secondHandle), second);
    // While this flag is set, find also returns the record marked as deleted. Without it the same
    // handle is invalid.
    work_->Flags |= workReconnecting;  // which makes both anew
    EXPECT_EQ(find(firstHandle), first);
    work_->Flags &= ~workReconnecting;

    EXPECT_TRUE(close(second));
    LookupEntry* entry = nullptr;
    // Closing the second takes both handles out of the table, including that of the record hidden
    // earlier.
    for (const std::int32_t handle : {firstHandle, secondHandle})
      EXPECT_NE(zutLookupGet(connection_->ObjectHandles, LookupBy::assignedHandle, handle, nullptr, nullptr,
                             &entry),
                rcOk);
  }
}

TEST_F(ObjectHandles, NeedRecordsOfTheirKind) {
  Outcome outcome;
  RMOH object;
  // A wrong eye catcher makes both calls refuse the record.
  object.EyeCatcher[0] = '?';
  rccAddObjectHandle(connection_, &object, &outcome.compCode, &outcome.reason);
  EXPECT_EQ(outcome, failed(KXRC_UNEXPECTED_ERROR));
  // The connection is null here, so the refusal has to come before it is used.
  rccDeleteObjectHandle(nullptr, &object, &outcome.compCode, &outcome.reason);
  EXPECT_EQ(outcome, failed(KXRC_UNEXPECTED_ERROR));
  EXPECT_EQ(find(12345), nullptr);
}

}  // namespace
}  // namespace kx
