// What the client keeps of opened objects and subscriptions.
#include <gtest/gtest.h>

#include "tests/client/flows/sample_client.h"

namespace {

class ReplyHandlesTest : public testing::Test {
 protected:
  // Runs at the end of each test here, even one that an ASSERT left early. The members are still
  // alive in a destructor's body, so what the queue manager found wrong can still be asked for.
  ~ReplyHandlesTest() override { EXPECT_EQ(queueManager.problems(), ""); }

  // Finds the table entry by the handle the application holds. The result of the lookup itself is
  // dropped; entry starts as null, so a lookup that writes nothing gives null.
  kx::LookupEntry* entryOf(std::int32_t handle) {
    kx::LookupEntry* entry = nullptr;
    kx::zutLookupGet(session.connection.ObjectHandles, kx::LookupBy::assignedHandle, handle, nullptr, nullptr,
                     &entry);
    return entry;
  }
  int handlesOfQueueManager() { return queueManager.counters().handles; }

  // The order counts: the client's constructor needs the port of the queue manager, session refers
  // into the client, and handles comes last because its initializer already connects, opens and
  // subscribes.
  SampleQueueManager queueManager;
  SampleClient client{queueManager};
  FlowSession& session = client.session;
  SampleHandles handles = client.connect();
};

TEST_F(ReplyHandlesTest, AnObjectIsRememberedAsItWasOpened) {
  // The two defaults, 1 and 2, differ so that a mix-up of the fields in the record would show.
  queueManager.defineQueue("MODEL", {.defaultPersistence = 1, .defaultPutResponse = 2, .model = true});
  KXOD object = KXOD_DEFAULT;
  object.Version = 4;
  std::strcpy(object.ObjectName, "MODEL");
  std::strcpy(object.DynamicQName, "DYNAMIC.*");
  char selection[] = "a > 5";
  object.SelectionString = {selection, 0, 0, -1, KXCCSID_DEFAULT};
  std::int32_t handle = -1;
  ASSERT_EQ(session.call({.Type = kx::requestOpen,
                          .ObjectHandle = &handle,
                          .Od = &object,
                          .OpenOptions = KXOO_INPUT_SHARED}),
            0);
  // The application may reuse its memory after the call. A record that kept only the address would
  // now read "gone" instead of the selection.
  std::strcpy(selection, "gone");

  const kx::RMOH& record = *session.object(handle);
  EXPECT_EQ(record.Kind, kx::ObjectKind::opened);
  EXPECT_EQ(record.OpenOptions, static_cast<std::uint32_t>(KXOO_INPUT_SHARED));
  EXPECT_EQ(record.DefPersistence, 1);
  EXPECT_EQ(record.DefPutResponseType, 2);
  // The record's own name is the one asked for, while its descriptor holds the name made from the
  // pattern "DYNAMIC.*".
  EXPECT_STREQ(record.ObjectName, "MODEL");
  EXPECT_TRUE(std::string_view(record.ObjectDescriptor->ObjectName).starts_with("DYNAMIC."));
  EXPECT_STREQ(static_cast<char*>(record.ObjectDescriptor->SelectionString.StringPtr), "a > 5");
}

TEST_F(ReplyHandlesTest, ASubscriptionAndItsManagedQueueKnowEachOther) {
  const kx::RMOH& subscription = *session.object(handles.subscription);
  ASSERT_NE(subscription.ManagedQueue, nullptr);
  EXPECT_EQ(subscription.ManagedQueue->Subscription, &subscription);
  // The application named no open options for this queue; the record gets them along with the
  // subscription.
  EXPECT_EQ(subscription.ManagedQueue->OpenOptions,
            static_cast<std::uint32_t>(KXOO_INPUT_SHARED | KXOO_BROWSE));
  EXPECT_EQ(subscription.SubscriptionDescriptor->Options, KXSO_CREATE | KXSO_MANAGED);
  // The topic was passed with a length of 4, so four characters are compared without counting on a
  // NUL behind them.
  EXPECT_EQ(std::string(static_cast<char*>(subscription.SubscriptionDescriptor->ObjectString.StringPtr), 4),
            "news");
}

TEST_F(ReplyHandlesTest, AfterAReconnectionTheApplicationKeepsItsHandles) {
  session.connection.Flags |= kx::connReconnecting;
  for (const std::int32_t handle : {handles.queue, handles.subscription}) {
    kx::RMOH* record = session.object(handle);
    const std::int32_t before = record->ServerHandle;
    // Names the entry to renew. Together with the flag above it turns the next open or subscribe
    // into a repetition for a handle that exists already.
    session.connection.pReopenEntry = entryOf(handle);
    handle == handles.queue ? client.open("Q", KXOO_INPUT_SHARED) : client.subscribe();
    // The queue manager's handle is a new one, but the application's handle still leads to the
    // same record, so pointers to the record also stay valid.
    EXPECT_NE(record->ServerHandle, before);
    EXPECT_EQ(session.object(handle), record);
  }
  EXPECT_EQ(session.call({.Type = kx::requestClose, .ObjectHandle = &handles.queue}), 0);
}

TEST_F(ReplyHandlesTest, TheQueueManagerGetsBackWhatTheClientCannotKeep) {
  const int before = handlesOfQueueManager();
  // Without the table the client has nowhere to enter a handle, although the queue manager carries
  // out the open and the subscribe. The table is put back below, before anything else needs it.
  kx::LookupTable* table = std::exchange(session.connection.ObjectHandles, nullptr);
  KXOD object = KXOD_DEFAULT;
  std::strcpy(object.ObjectName, "Q");
  KXSD subscription = KXSD_DEFAULT;
  char topic[] = "news";
  subscription.Options = KXSO_CREATE | KXSO_MANAGED;
  subscription.ObjectString = {topic, 0, 0, 4, KXCCSID_DEFAULT};
  std::int32_t handle = -1, queue = -1;
  EXPECT_EQ(session.call({.Type = kx::requestOpen, .ObjectHandle = &handle, .Od = &object}),
            KXRC_UNEXPECTED_ERROR);
  EXPECT_EQ(session.call({.Type = kx::requestSubscribe,
                          .ObjectHandle = &queue,
                          .Sd = &subscription,
                          .SubscriptionHandle = &handle}),
            KXRC_UNEXPECTED_ERROR);
  session.connection.ObjectHandles = table;
  // The open yields one handle and the managed subscription two. An equal count shows that the
  // client closed them all again.
  EXPECT_EQ(handlesOfQueueManager(), before);
  // The closes in between must leave the connection usable: a reply left unread would be taken for
  // that of the commit.
  EXPECT_EQ(session.call({.Type = kx::requestCommit}), 0);
}

TEST_F(ReplyHandlesTest, MulticastObjectsRefuseWhatTheyAreNotFor) {
  const std::pair<kx::SegmentType, std::int32_t> refusals[] = {
      {kx::requestGet, KXRC_NOT_OPEN_FOR_INPUT},
      {kx::requestSet, KXRC_NOT_OPEN_FOR_SET},
      {kx::requestInquire, KXRC_NOT_OPEN_FOR_INQUIRE}};
  kx::RMOH* record = session.object(handles.queue);
  for (const auto& [verb, reason] : refusals) {
    // Changing the kind by hand is enough, as the refusal depends on the record and needs no
    // multicast traffic. A publisher gives a reason for each verb, a subscription the same one for
    // all three.
    record->Kind = kx::ObjectKind::multicastPublisher;
    EXPECT_EQ(session.call({.Type = verb, .ObjectHandle = &handles.queue}), reason);
    record->Kind = kx::ObjectKind::multicastSubscription;
    EXPECT_EQ(session.call({.Type = verb, .ObjectHandle = &handles.queue}), KXRC_OBJECT_HANDLE_INVALID);
    EXPECT_TRUE(session.servedLocally);
  }
  EXPECT_EQ(queueManager.requests(standin::Step::get), 0);
}

}  // namespace
