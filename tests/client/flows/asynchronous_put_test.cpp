// Puts that do not wait for their reply.
#include <gtest/gtest.h>

#include <set>

#include "tests/client/flows/sample_client.h"

using kx::PutOneMode;
using standin::Field;
using standin::Step;

namespace {

// Puts messages through a hand-made session and looks at the recorded request to see whether it
// asked for an asynchronous response. The helpers share one descriptor and one set of options, so
// a test fills these in before the call and finds there afterwards what the put returned. Requests
// for message identifiers are counted as well, and their replies falsified. The queue manager
// collects complaints about what it is sent, and the destructor expects none.
class AsynchronousPutTest : public testing::Test {
 protected:
  // The members are initialised first, so the client is already connected when this queue comes
  // into being. The tests have to open it themselves.
  AsynchronousPutTest() { queueManager.defineQueue("A", {.defaultPutResponse = 2}); }
  ~AsynchronousPutTest() override { EXPECT_EQ(queueManager.problems(), ""); }

  std::int32_t put(std::int32_t queue) {
    const kx::PutBuffer buffer{"data", 4};
    return session.call({.Type = kx::requestPut,
                         .ObjectHandle = &queue,
                         .Md = &descriptor,
                         .Pmo = &options,
                         .PutBuffers = &buffer,
                         .PutBufferCount = 1});
  }
  std::int32_t putOne() {
    KXOD object = KXOD_DEFAULT;
    std::strcpy(object.ObjectName, "A");
    const kx::PutBuffer buffer{"data", 4};
    return session.call({.Type = kx::requestPut1,
                         .Od = &object,
                         .Md = &descriptor,
                         .Pmo = &options,
                         .PutBuffers = &buffer,
                         .PutBufferCount = 1});
  }
  // As the request said, once the queue manager has it.
  bool wentWithoutReply(Step step) {
    // A put without a reply can return before the queue manager has read it. The commit is
    // answered, and it follows the put on the same conversation.
    EXPECT_EQ(session.call({.Type = kx::requestCommit}), 0);
    const raw::Bytes request = queueManager.lastRequest(step);
    // A put-one request has 168 more bytes in front of its options. The option word is therefore
    // read at 376 for a put and at 544 for a put-one.
    const std::size_t sentOptions = 44 + 324 + (step == Step::putOne ? 168 : 0);
    return (raw::number(request, sentOptions + 8) & KXPMO_ASYNC_RESPONSE) != 0;
  }

  // The order matters: each of the next three initialisers uses the member before it.
  SampleQueueManager queueManager;
  SampleClient client{queueManager};
  FlowSession& session = client.session;
  SampleHandles handles = client.connect();
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
};

TEST_F(AsynchronousPutTest, TheQueueAndTheOptionsDecide) {
  const std::int32_t asynchronous = client.open("A", KXOO_OUTPUT);
  // Persistence 1 outside a unit of work gets a reply even if KXPMO_ASYNC_RESPONSE is set; with
  // KXPMO_SYNCPOINT it goes without. An explicit option wins over the default of the queue.
  const struct {
    std::int32_t queue, options, persistence;
    bool withoutReply;
  } cases[] = {
      {asynchronous, 0, 0, true},
      {asynchronous, 0, 2, true},
      {asynchronous, 0, 1, false},
      {asynchronous, KXPMO_SYNCPOINT, 1, true},
      {asynchronous, KXPMO_LOGICAL_ORDER, 0, false},
      {asynchronous, KXPMO_SYNC_RESPONSE, 0, false},
      {asynchronous, KXPMO_ASYNC_RESPONSE, 1, false},
      {handles.queue, 0, 0, false},
      {handles.queue, KXPMO_ASYNC_RESPONSE, 0, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    options.Options = c.options;
    descriptor.Persistence = c.persistence;
    EXPECT_EQ(put(c.queue), 0);
    EXPECT_EQ(wentWithoutReply(Step::put), c.withoutReply);
    // The choice shows in the request only. In the first row the flag is sent, yet the caller
    // still finds 0 in his options.
    EXPECT_EQ(options.Options, c.options);
  }
  // The two wishes exclude each other, so the put is refused instead of one of them winning.
  options.Options = KXPMO_ASYNC_RESPONSE | KXPMO_SYNC_RESPONSE;
  EXPECT_EQ(put(asynchronous), KXRC_OPTIONS_INVALID);
}

TEST_F(AsynchronousPutTest, APutOneFollowsTheConfiguration) {
  // Queue A defaults to asynchronous puts, yet the first row gets a reply: here the configured
  // mode decides. Persistence 2 outside a unit of work also waits, unlike in an ordinary put to A.
  const struct {
    PutOneMode mode;
    std::int32_t options, persistence;
    bool withoutReply;
  } cases[] = {
      {PutOneMode::unset, KXPMO_SYNCPOINT, 0, false},
      {PutOneMode::asynchronous, 0, 0, true},
      {PutOneMode::asynchronous, 0, 2, false},
      {PutOneMode::asynchronousInUnitOfWork, 0, 0, false},
      {PutOneMode::asynchronousInUnitOfWork, KXPMO_SYNCPOINT, 2, true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    session.work.Configuration.PutOne = c.mode;
    options.Options = c.options;
    descriptor.Persistence = c.persistence;
    EXPECT_EQ(putOne(), 0);
    EXPECT_EQ(wentWithoutReply(Step::putOne), c.withoutReply);
  }
}

// They come in ranges of 255.
TEST_F(AsynchronousPutTest, MessageIdentifiersNeverRepeat) {
  options.Options = KXPMO_ASYNC_RESPONSE | KXPMO_NEW_MSG_ID | KXPMO_NEW_CORREL_ID;
  descriptor.Persistence = 0;
  // Both kinds of identifier go into one set, so a message identifier that equals a correlation
  // identifier would be noticed too.
  std::set<std::string> identifiers;
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(put(handles.queue), 0);
    identifiers.insert({reinterpret_cast<char*>(descriptor.MsgId), 24});
    identifiers.insert({reinterpret_cast<char*>(descriptor.CorrelId), 24});
  }
  EXPECT_EQ(identifiers.size(), 600U);
  // Two identifiers for each of 300 puts make 600. Two ranges hold only 510, so a third has to be
  // fetched.
  EXPECT_EQ(queueManager.requests(Step::serviceProvider), 3);

  // Without KXPMO_NEW_MSG_ID an identifier that is already in the descriptor stays as it is.
  const KXMD before = descriptor;
  options.Options = KXPMO_ASYNC_RESPONSE;
  ASSERT_EQ(put(handles.queue), 0);
  EXPECT_EQ(std::memcmp(before.MsgId, descriptor.MsgId, 24), 0);
}

TEST_F(AsynchronousPutTest, ARangeThatCannotBeRightIsRefused) {
  options.Options = KXPMO_ASYNC_RESPONSE;
  descriptor.Persistence = 0;
  // An identifier has 24 bytes, so an increment offset of 25 lies outside it. Every round reaches
  // the service provider again, because a refused range is not kept.
  const std::pair<Field, std::int32_t> wrong[] = {{Field::tagCount, 0},
                                                  {Field::tagCount, -5},
                                                  {Field::tagIncrementOffset, 0},
                                                  {Field::tagIncrementOffset, 25}};
  for (const auto& [field, number] : wrong) {
    queueManager.failNext(Step::serviceProvider, {.numbers = {{field, number}}});
    EXPECT_EQ(put(handles.queue), KXRC_UNEXPECTED_ERROR);
  }
  queueManager.failNext(Step::serviceProvider, {.result = standin::Result{1, 2102}});
  put(handles.queue);
  EXPECT_EQ(session.compCode, KXCC_FAILED);
  // Counts over all the rounds above: without a usable range the message is not sent at all.
  EXPECT_EQ(queueManager.requests(Step::put), 0);

  queueManager.failNext(Step::serviceProvider, {.numbers = {{Field::tagCount, 1000}}});
  EXPECT_EQ(put(handles.queue), 0);
  // A count that is too large is cut down, not refused.
  EXPECT_EQ(session.connection.Tags.Left, 255);
}

TEST_F(AsynchronousPutTest, TheContextIsWhatTheQueueManagerWouldSay) {
  KXMD got = KXMD_DEFAULT;
  KXGMO getOptions = KXGMO_DEFAULT;
  std::int32_t length = 0;
  char buffer[20];
  // The get leaves the context of its message with the object handle, from where the passing
  // options take it.
  ASSERT_EQ(session.call({.Type = kx::requestGet,
                          .ObjectHandle = &handles.queue,
                          .Md = &got,
                          .Gmo = &getOptions,
                          .Buffer = buffer,
                          .BufferLength = sizeof buffer,
                          .DataLength = &length}),
            0);
  kx::MessageContext& context = kx::rccFindObjectHandle(&session.work, &session.connection, &handles.queue,
                                                        &session.compCode, &session.reason)
                                    ->LastContext;
  EXPECT_EQ(std::memcmp(context.PutApplName, got.PutApplName, sizeof got.PutApplName), 0);
  // Values that differ from those of the connection and of the descriptor, so that each row shows
  // where its context came from.
  std::memcpy(context.ApplIdentityData, "passed", 6);
  std::memcpy(context.PutApplName, "origin", 6);
  context.PutApplType = 6;

  const struct {
    std::int32_t options;
    std::int32_t type;
    std::string_view name, identity;
  } cases[] = {
      {0, 11, "flows test", "      "},
      {KXPMO_NO_CONTEXT, 0, "      ", "      "},
      {KXPMO_SET_ALL_CONTEXT, 3, "given", "given"},
      {KXPMO_SET_IDENTITY_CONTEXT, 11, "flows test", "given"},
      {KXPMO_PASS_IDENTITY_CONTEXT, 11, "flows test", "passed"},
      {KXPMO_PASS_ALL_CONTEXT, 6, "origin", "passed"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.options);
    options.Options = KXPMO_ASYNC_RESPONSE | c.options;
    options.ContextHandle = handles.queue;
    descriptor.Persistence = 0;
    // Set anew in every round, since the put writes the resulting context back into the
    // descriptor.
    descriptor.PutApplType = 3;
    std::strcpy(descriptor.PutApplName, "given");
    std::strcpy(descriptor.ApplIdentityData, "given");
    ASSERT_EQ(put(handles.queue), 0);
    EXPECT_EQ(descriptor.PutApplType, c.type);
    EXPECT_TRUE(std::string_view(descriptor.PutApplName, 28).starts_with(c.name));
    EXPECT_TRUE(std::string_view(descriptor.ApplIdentityData, 32).starts_with(c.identity));
  }
}

TEST_F(AsynchronousPutTest, OldQueueManagersAlwaysReply) {
  session.session.ProtocolLevel = 8;
  // The pair that is refused at the newer level is accepted here, and the request does not carry
  // the asynchronous flag.
  options.Options = KXPMO_ASYNC_RESPONSE | KXPMO_SYNC_RESPONSE;
  EXPECT_EQ(put(handles.queue), 0);
  EXPECT_FALSE(wentWithoutReply(Step::put));
}

}  // namespace
