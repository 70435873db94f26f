// Every verb against a queue manager, over a real socket.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "platform/common/code_pages.h"
#include "tests/client/flows/sample_client.h"

using kx::VerbRequest;

namespace {

class VerbFlowsTest : public testing::Test {
 protected:
  // Each flow is also judged from the other side: at the end of a test the queue manager must have
  // found nothing out of place.
  ~VerbFlowsTest() override { EXPECT_EQ(queueManager.problems(), ""); }

  // Puts one message from one buffer and returns the reason. The descriptor belongs to the caller
  // because the reply writes into it, for instance the message identifier; the put options are
  // dropped.
  std::int32_t put(std::int32_t queue, const std::string& data, KXMD* descriptor, std::int32_t options = 0) {
    KXPMO pmo = KXPMO_DEFAULT;
    pmo.Options = options;
    const kx::PutBuffer buffer{data.data(), static_cast<std::int32_t>(data.size())};
    return client.call({.Type = kx::requestPut,
                        .ObjectHandle = &queue,
                        .Md = descriptor,
                        .Pmo = &pmo,
                        .PutBuffers = &buffer,
                        .PutBufferCount = 1});
  }

  // Gets into the buffer at its present size, which is never changed here. dataLength takes the
  // new length only if the call did not fail, so after a failure it still tells that of an earlier
  // get.
  std::int32_t get(std::int32_t queue, std::string* buffer, KXMD* descriptor, std::int32_t options = 0) {
    KXGMO gmo = KXGMO_DEFAULT;
    gmo.Options = options;
    std::int32_t length = -1;
    VerbRequest request{.Type = kx::requestGet, .ObjectHandle = &queue, .Md = descriptor, .Gmo = &gmo};
    request.Buffer = buffer->data();
    request.BufferLength = static_cast<std::int32_t>(buffer->size());
    request.DataLength = &length;
    const std::int32_t reason = client.call(request);
    if (client.compCode != KXCC_FAILED) dataLength = length;
    return reason;
  }

  // The order of the members is the order of the setup: queue manager, connection, then the
  // handles, whose initializer makes the first calls.
  SampleQueueManager queueManager;
  SampleClient connection{queueManager};
  FlowSession& client = connection.session;
  SampleHandles handles = connection.connect();
  std::int32_t dataLength = -1;
};

TEST_F(VerbFlowsTest, ConnectTakesIdentifierAndCapabilities) {
  // The identifier and the capabilities come with the reply to the connect; 1 is what
  // SampleQueueManager was set up with.
  EXPECT_EQ(client.connection.ConnectionIds[0][0], 'C');
  EXPECT_EQ(client.session.CapabilityFlags, 1U);
  EXPECT_NE(client.connection.Flags & kx::connClientConversion, 0U);
  EXPECT_EQ(client.call({.Type = kx::requestDisconnect}), 0);
  EXPECT_NE(client.session.Conversation->LongestWait, 0);
  // The queue manager sees the end of the connection in its own time, perhaps after the disconnect
  // has returned, so the count is waited for.
  EXPECT_TRUE(queueManager.waitUntil([](const standin::Counters& now) { return now.connections == 0; }));
}

TEST_F(VerbFlowsTest, MessagesOfAnyLengthGoRoundUnchanged) {
  queueManager.defineQueue("P");
  const std::int32_t queue = connection.open("P", KXOO_OUTPUT | KXOO_INPUT_SHARED);
  // From an empty message to one of 4 MiB, 4194304 bytes, with odd lengths between that do not end
  // on a boundary of four.
  for (const std::size_t length : {0, 1, 32758, 40001, 4 << 20}) {
    SCOPED_TRACE(length);
    std::string data(length, '\0');
    // The product alone would repeat every 256 bytes. The second term raises the pattern by one
    // every 512 bytes, so that swapped or repeated pieces show: byte 0 is 0 and byte 512 is 1.
    for (std::size_t i = 0; i < length; ++i) data[i] = static_cast<char>(i * 7 + (i >> 9));
    KXMD sent = KXMD_DEFAULT, received = KXMD_DEFAULT;
    ASSERT_EQ(put(queue, data, &sent), 0);
    EXPECT_EQ(sent.MsgId[0], 'M');

    // The three further bytes must still be dots afterwards, which shows that nothing is written
    // behind the message.
    std::string buffer(length + 3, '.');
    ASSERT_EQ(get(queue, &buffer, &received), 0);
    EXPECT_EQ(dataLength, static_cast<std::int32_t>(length));
    // Compared as a truth value, so that a failure does not print megabytes.
    EXPECT_TRUE(buffer == data + "...");
    EXPECT_EQ(std::memcmp(sent.MsgId, received.MsgId, sizeof sent.MsgId), 0);
  }
}

TEST_F(VerbFlowsTest, TruncatedMessagesFillTheBufferAndTellTheirLength) {
  queueManager.defineQueue("P");
  const std::int32_t queue = connection.open("P", KXOO_OUTPUT | KXOO_INPUT_SHARED);
  KXMD descriptor = KXMD_DEFAULT;
  ASSERT_EQ(put(queue, "0123456789", &descriptor), 0);
  std::string buffer(4, '.');
  // Without the option the message stays on the queue, and so the next get can find it again.
  EXPECT_EQ(get(queue, &buffer, &descriptor), KXRC_TRUNCATED_NOT_ACCEPTED);
  EXPECT_EQ(client.compCode, KXCC_WARNING);
  EXPECT_EQ(get(queue, &buffer, &descriptor, KXGMO_ACCEPT_TRUNCATED), KXRC_TRUNCATED_ACCEPTED);
  EXPECT_EQ(buffer, "0123");
  // The length is that of the whole message, 10, though only 4 bytes were copied.
  EXPECT_EQ(dataLength, 10);

  // The message is gone by now. A get that fails must leave the caller's descriptor as it was,
  // byte for byte.
  const KXMD before = descriptor;
  EXPECT_EQ(get(queue, &buffer, &descriptor), KXRC_NO_MSG_AVAILABLE);
  EXPECT_EQ(std::memcmp(&before, &descriptor, sizeof before), 0);
}

TEST_F(VerbFlowsTest, AMessageOutOfSeveralBuffersIsOneMessage) {
  queueManager.defineQueue("P");
  KXOD object = KXOD_DEFAULT;
  std::strcpy(object.ObjectName, "P");
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  const std::string large(40000, 'x');
  // An empty buffer without an address lies between the others and must add nothing: 2 + 0 + 40000
  // + 2 bytes make one message.
  const kx::PutBuffer buffers[] = {{"ab", 2}, {nullptr, 0}, {large.data(), 40000}, {"cd", 2}};
  EXPECT_EQ(client.call({.Type = kx::requestPut1,
                         .Od = &object,
                         .Md = &descriptor,
                         .Pmo = &options,
                         .PutBuffers = buffers,
                         .PutBufferCount = 4}),
            0);
  // ASSERT, because the next line reads the first message.
  ASSERT_EQ(queueManager.messages("P").size(), 1U);
  EXPECT_TRUE(queueManager.messages("P")[0].data == "ab" + large + "cd");
}

TEST_F(VerbFlowsTest, ADistributionListTellsWhatBecameOfEachQueue) {
  queueManager.defineQueue("A");
  // Only "A" is defined, so one of the two queues cannot be opened.
  KXObjectRecord queues[2] = {{"A", ""}, {"MISSING", ""}};
  KXResponseRecord responses[2]{};
  KXOD object = KXOD_DEFAULT;
  object.Version = 2;
  object.RecsPresent = 2;
  object.ObjectRecPtr = queues;
  object.ResponseRecPtr = responses;
  std::int32_t handle = -1;
  EXPECT_EQ(
      client.call(
          {.Type = kx::requestOpen, .ObjectHandle = &handle, .Od = &object, .OpenOptions = KXOO_OUTPUT}),
      KXRC_MULTIPLE_REASONS);
  // One open queue is enough for a warning instead of a failure, and the handle is valid and has
  // to be closed. The reason of each queue stands in its response record.
  EXPECT_EQ(client.compCode, KXCC_WARNING);
  EXPECT_EQ(responses[0].Reason, 0);
  EXPECT_EQ(responses[1].Reason, KXRC_OBJECT_NAME_UNKNOWN);
  EXPECT_EQ(object.Version, 2);
  // The descriptor still has the application's own address after the reply was copied into it.
  EXPECT_EQ(object.ObjectRecPtr, queues);
  EXPECT_EQ(client.call({.Type = kx::requestClose, .ObjectHandle = &handle}), 0);
}

TEST_F(VerbFlowsTest, AnOpenedTopicReturnsItsNames) {
  KXOD object = KXOD_DEFAULT;
  object.Version = 4;
  object.ObjectType = KXOT_TOPIC;
  std::strcpy(object.ObjectName, "NEWS");
  // Eight bytes are too few for the full topic name, while the block of the open gets one of 64.
  char text[] = "/sport", resolved[8], returned[64];
  object.ObjectString = {text, 0, 0, -1, KXCCSID_DEFAULT};
  object.ResolvedObjectString = {resolved, 0, sizeof resolved, 0, KXCCSID_DEFAULT};
  kx::LPOO block;
  block.Flags = kx::openReturnsNames;
  block.ReturnedString = {returned, 0, sizeof returned, 0, KXCCSID_DEFAULT};
  std::int32_t handle = -1;
  ASSERT_EQ(client.call({.Type = kx::requestOpen,
                         .ObjectHandle = &handle,
                         .Od = &object,
                         .OpenOptions = KXOO_OUTPUT,
                         .OpenBlock = &block}),
            0);
  const std::string topic(returned, static_cast<std::size_t>(block.ReturnedString.StringLength));
  EXPECT_TRUE(topic.starts_with("news/today")) << topic;
  // The length tells how long the full name is, not how much of it was stored.
  EXPECT_EQ(object.ResolvedObjectString.StringLength, static_cast<std::int32_t>(topic.size()));
  // A buffer that is too small receives the end of the name, not its beginning: of
  // news/today/sport it would hold ay/sport.
  EXPECT_EQ(std::string(resolved, sizeof resolved), topic.substr(topic.size() - sizeof resolved));
  // The text passed in is the application's: neither its address nor the -1 may be replaced by
  // what travelled.
  EXPECT_EQ(object.ObjectString.StringPtr, text);
  EXPECT_EQ(object.ObjectString.StringLength, -1);
}

// "The application's own" and "the default" mean nothing to a partner.
TEST_F(VerbFlowsTest, ReturnedTextsAreAskedForInACharacterSet) {
  // Of the text whose descriptor lies at this place behind the headers.
  const auto sentCcsid = [&](standin::Step verb, std::size_t descriptorPlace) {
    // In the wire form, four fields of four bytes come before the character set.
    constexpr std::size_t ccsidPlace = 16;
    std::int32_t ccsid = 0;
    const auto request = queueManager.lastRequest(verb);
    // at() throws if the request is shorter than the place asked for.
    std::memcpy(&ccsid, &request.at(kx::verbHeaderLength + descriptorPlace + ccsidPlace), sizeof ccsid);
    return ccsid;
  };
  const std::int32_t own = kx::processCcsid();
  KXOD object = KXOD_DEFAULT;
  object.Version = 4;
  std::strcpy(object.ObjectName, "Q");
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  ASSERT_EQ(client.call({.Type = kx::requestPut1, .Od = &object, .Md = &descriptor, .Pmo = &options}), 0);
  // The application left the default in the descriptor, and the request must carry the number of
  // the process's character set.
  EXPECT_EQ(sentCcsid(standin::Step::putOne, 376), own);

  KXSTS status = KXSTS_DEFAULT;
  status.Version = 2;
  ASSERT_EQ(client.call({.Type = kx::requestStatus, .Sts = &status}), 0);
  // The status structure starts 4 bytes behind the headers and has two such descriptors, 20 bytes
  // apart.
  for (const std::size_t place : {4 + 224, 4 + 244}) EXPECT_EQ(sentCcsid(standin::Step::status, place), own);
}

TEST_F(VerbFlowsTest, AttributesAreInquiredAndSet) {
  queueManager.defineQueue("P", {.attributes = {{{10, 5}}, {{2013, "a text"}}}});
  const std::int32_t queue = connection.open("P", KXOO_INQUIRE | KXOO_SET);
  const std::int32_t selectors[] = {10, 2013};
  // The queue starts with 5 and "a text". Other values are set here, so that the inquire below
  // cannot succeed with the old ones.
  std::int32_t integer = 7;
  char characters[] = "A TEXT";
  VerbRequest request{.Type = kx::requestSet, .ObjectHandle = const_cast<std::int32_t*>(&queue)};
  request.Selectors = selectors;
  request.SelectorCount = 2;
  request.IntAttrs = &integer;
  request.IntAttrCount = 1;
  request.CharAttrs = characters;
  // Leaves out the NUL. The array is cleared before the inquire, so its last byte still ends the
  // text for the comparison.
  request.CharAttrLength = 6;
  EXPECT_EQ(client.call(request), 0);

  // Wiped, so that the values compared below can only come from the reply. The request still
  // points to the same variables and needs no more than another type.
  integer = 0;
  std::memset(characters, 0, sizeof characters);
  request.Type = kx::requestInquire;
  EXPECT_EQ(client.call(request), 0);
  EXPECT_EQ(integer, 7);
  EXPECT_STREQ(characters, "A TEXT");
}

TEST_F(VerbFlowsTest, UnitsOfWorkEndAsAsked) {
  queueManager.defineQueue("P");
  const std::int32_t queue = connection.open("P", KXOO_OUTPUT);
  KXMD descriptor = KXMD_DEFAULT;
  // The descriptor is used for both puts and carries the identifier of the first one along; the
  // option asks for a new one each time.
  ASSERT_EQ(put(queue, "lost", &descriptor, KXPMO_SYNCPOINT | KXPMO_NEW_MSG_ID), 0);
  EXPECT_EQ(client.call({.Type = kx::requestBackout}), 0);
  ASSERT_EQ(put(queue, "kept", &descriptor, KXPMO_SYNCPOINT | KXPMO_NEW_MSG_ID), 0);
  EXPECT_EQ(client.call({.Type = kx::requestCommit}), 0);
  // The backout must have removed "lost" and the commit kept the other, so exactly one message is
  // there.
  ASSERT_EQ(queueManager.messages("P").size(), 1U);
  EXPECT_EQ(queueManager.messages("P")[0].data, "kept");
}

TEST_F(VerbFlowsTest, AManagedSubscriptionHasTwoHandles) {
  KXSD subscription = KXSD_DEFAULT;
  subscription.Options = KXSO_CREATE | KXSO_MANAGED;
  // Zeroed, so that the returned name ends in a NUL whether or not one is stored with it.
  char topic[] = "news/today", resolved[40]{};
  subscription.ObjectString = {topic, 0, 0, -1, KXCCSID_DEFAULT};
  subscription.ResolvedObjectString = {resolved, 0, sizeof resolved, 0, KXCCSID_DEFAULT};
  std::int32_t queue = -1, handle = -1;
  ASSERT_EQ(client.call({.Type = kx::requestSubscribe,
                         .ObjectHandle = &queue,
                         .Sd = &subscription,
                         .SubscriptionHandle = &handle}),
            0);
  EXPECT_STREQ(resolved, "news/today");
  EXPECT_NE(queue, handle);

  KXSRO options = KXSRO_DEFAULT;
  EXPECT_EQ(client.call({.Type = kx::requestSubscriptionRequest,
                         .SubscriptionHandle = &handle,
                         .Action = 1,
                         .Sro = &options}),
            0);
  std::string buffer(10, '.');
  KXMD descriptor = KXMD_DEFAULT;
  // That there is no message is the good outcome here: the get was accepted, so the handle belongs
  // to a queue open for input.
  EXPECT_EQ(get(queue, &buffer, &descriptor), KXRC_NO_MSG_AVAILABLE);
  EXPECT_EQ(client.call({.Type = kx::requestClose, .ObjectHandle = &handle}), 0);
}

TEST_F(VerbFlowsTest, TransactionsReturnTheirValues) {
  // The global part has 3 bytes and the branch part 2, together the five characters of the data.
  const XID32 branch{17, 3, 2, "abcde"};
  // count is the room in the array when the call goes in and the number of branches found when it
  // returns.
  std::int32_t handle = 4, value = 5, count = 4;
  XID32 recovered[4]{};
  // Fills in the same fields for every verb and leaves each to take what it needs. The result is
  // the value of the XA call, such as XA_OK, in place of a reason.
  const auto transaction = [&](kx::SegmentType type, std::int32_t flags = 0) {
    VerbRequest request{.Type = type, .Rmid = 1, .XaFlags = flags, .Xid = &branch, .XaInfo = "info"};
    request.RecoveredXids = recovered;
    request.RecoveredCount = &count;
    request.XaHandle = &handle;
    request.XaReturnValue = &value;
    return client.call(request);
  };
  EXPECT_EQ(transaction(kx::requestXaOpen), XA_OK);
  // The branch has not been started, so it is unknown. The completion code is still KXCC_OK,
  // because the call itself was carried out and only its XA value tells of the refusal.
  EXPECT_EQ(transaction(kx::requestXaEnd), XAER_NOTA);
  EXPECT_EQ(client.compCode, KXCC_OK);
  EXPECT_EQ(transaction(kx::requestXaStart), XA_OK);
  KXMD descriptor = KXMD_DEFAULT;
  // Done between start and end, so that the branch has work to prepare.
  EXPECT_EQ(put(handles.queue, "work", &descriptor, KXPMO_SYNCPOINT), 0);
  EXPECT_EQ(transaction(kx::requestXaEnd, TMSUCCESS), XA_OK);
  EXPECT_EQ(transaction(kx::requestXaPrepare), XA_OK);
  // Must come between prepare and commit, as only a prepared branch is there to be recovered.
  EXPECT_EQ(transaction(kx::requestXaRecover, TMSTARTRSCAN), XA_OK);
  ASSERT_EQ(count, 1);
  // Compares the whole structure, so the unused bytes behind the five characters must come back as
  // zeros too.
  EXPECT_EQ(std::memcmp(&recovered[0], &branch, sizeof branch), 0);
  EXPECT_EQ(transaction(kx::requestXaCommit), XA_OK);
  EXPECT_EQ(transaction(kx::requestXaComplete), XA_OK);
  EXPECT_EQ(value, 5);
  EXPECT_EQ(transaction(kx::requestXaClose), XA_OK);
}

}  // namespace
