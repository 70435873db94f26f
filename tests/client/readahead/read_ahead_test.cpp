// Gets that are served from messages sent ahead.
#include <random>
#include <vector>

#include "lib/kxi/exported_verbs.h"
#include "platform/common/trace.h"
#include "tests/client/readahead/streaming_fixture.h"
#include "tests/queuemanager/segments.h"

namespace {

using namespace std::chrono_literals;
using standin::Bytes;

// Checks gets that the client serves from messages the queue manager has sent ahead. A test starts
// with begin, or with prepare and its own connect, fills a queue, opens it and gets; the client
// asks for messages, holds what arrives and hands it out. The queue manager counts requests by
// Step, so a test can tell streamed from direct gets, and failNext delays, alters or breaks off
// what it sends. Many tests run at level 13 with KXOO_READ_AHEAD and again at level 12 without it,
// where gets are streamed too. Helpers give a failed get's reason as digits, such as 2033.
constexpr std::int32_t waiting = KXGMO_NO_SYNCPOINT | KXGMO_WAIT;

class ReadAhead : public StreamingTest {
 protected:
  // Supplies all messages before the first get, so large and empty ones have to keep their order
  // while they wait. The longest, 4194304 bytes, fits the get's buffer exactly. No Step::get may
  // be counted at the end, which shows that not one message was fetched directly.
  void expectAllLengths(KXHOBJ hobj, const std::function<void(const std::string&)>& supplyOne) {
    const std::size_t lengths[] = {0, 1, 3, 1000, 32000, 33000, 150000, 4 << 20, 2, 0};
    for (const std::size_t length : lengths) supplyOne(patternOf(length, length));
    for (const std::size_t length : lengths) {
      ASSERT_EQ(get(hobj, waiting, 4 << 20), done) << length;
      EXPECT_TRUE(got_ == patternOf(length, length)) << length;
    }
    EXPECT_EQ(get(hobj), failed(KXRC_NO_MSG_AVAILABLE));
    EXPECT_EQ(queueManager_->requests(Step::get), 0);
  }

  // For tests that need their own descriptor or options. The length can be that of a longer
  // message, so it is limited to the 100 bytes of the buffer: 250 becomes 100. This overload hides
  // those of the base class, hence the using-declaration below it.
  Answer get(KXHOBJ hobj, KXMD* md, KXGMO* gmo) {
    Answer answer;
    got_.assign(100, '\0');
    std::int32_t length = 0;
    KXGET(application_->hconn, hobj, md, gmo, 100, got_.data(), &length, &answer.compCode, &answer.reason);
    got_.resize(std::clamp(length, 0, 100));
    return answer;
  }
  using StreamingTest::get;

  // Selects by the first byte of the correlation identifier, the rest being zeros, as
  // putWithCorrelId sets it. Without a wait option the unlimited interval has no effect.
  std::string nextWithCorrelId(KXHOBJ hobj, char id, std::int32_t options = KXGMO_NO_SYNCPOINT) {
    KXMD md = KXMD_DEFAULT;
    md.CorrelId[0] = id;
    KXGMO gmo = getOptions(options, KX_UNLIMITED);
    const Answer answer = get(hobj, &md, &gmo);
    return answer == done ? got_ : std::to_string(answer.reason);
  }

  void putWithCorrelId(char id, const char* data, std::int32_t persistence = KXPER_NOT_PERSISTENT) {
    standin::Message message{data};
    message.descriptor.correlationId[0] = static_cast<std::uint8_t>(id);
    message.descriptor.persistence = persistence;
    queueManager_->put("Q", message);
  }

  // Does something once a get has asked for messages.
  std::jthread onceAsked(std::function<void()> action) {
    // Counted before the thread starts, so that a request sent straight after is not missed.
    const int before = queueManager_->requests(Step::requestMessages);
    // The action runs even if no request is seen, so a waiting get is still released. The returned
    // thread joins when it goes out of scope, so callers keep it until their get is over.
    return std::jthread([this, before, action] {
      EXPECT_TRUE(eventually([&] { return queueManager_->requests(Step::requestMessages) > before; }));
      action();
    });
  }
};

TEST_F(ReadAhead, BringsMessagesOfEveryLengthUnchangedAndInOrder) {
  for (const auto& [level, options] :
       {std::pair{13, KXOO_READ_AHEAD}, {12, KXOO_READ_AHEAD}, {12, 0}, {10, 0}, {9, 0}}) {
    SCOPED_TRACE(std::to_string(level) + " " + std::to_string(options));
    begin({.level = level});
    // At level 12 and below the option is 0 in three cases, and still no direct get may be
    // counted.
    expectAllLengths(open(options), [&](const std::string& data) { queueManager_->put("Q", {data}); });
    EXPECT_EQ(queueManager_->counters().accepted, 1);
  }
}

TEST_F(ReadAhead, ServesAManagedSubscription) {
  // The application does not open this queue itself, so read-ahead comes from the queue manager's
  // setting for managed queues.
  begin({.managedReadAhead = 1});
  const KXCHARV topicString{const_cast<char*>("prices"), 0, 0, KX_NUL_TERMINATED, KXCCSID_DEFAULT};
  KXSD sd = KXSD_DEFAULT;
  sd.Options = KXSO_CREATE | KXSO_MANAGED;
  sd.ObjectString = topicString;
  KXHOBJ queue = KXHOBJ_NONE, subscription = KXHOBJ_NONE;
  Answer answer;
  KXSUB(application_->hconn, &sd, &queue, &subscription, &answer.compCode, &answer.reason);
  ASSERT_EQ(answer, done);
  // The answer of each publication is not checked here; one that failed would be missed by the
  // gets.
  expectAllLengths(queue, [&](const std::string& data) {
    KXOD topic = KXOD_DEFAULT;
    topic.Version = 4;
    topic.ObjectType = KXOT_TOPIC;
    topic.ObjectString = topicString;
    KXMD md = KXMD_DEFAULT;
    KXPMO pmo = putOptions(KXPMO_NO_SYNCPOINT);
    KXPUT1(application_->hconn, &topic, &md, &pmo, static_cast<std::int32_t>(data.size()), data.data(),
           &answer.compCode, &answer.reason);
  });
  EXPECT_EQ(application_->close(&queue), done);
  EXPECT_EQ(application_->close(&subscription), done);
}

TEST_F(ReadAhead, IsDecidedByOpenOptionsAndQueue) {
  constexpr struct {
    std::int32_t options, ofQueue;
    bool streams;
  } cases[] = {{0, 0, false}, {0, 1, true}, {KXOO_NO_READ_AHEAD, 1, false}, {KXOO_READ_AHEAD, 2, false}};
  for (const auto& [options, ofQueue, streams] : cases) {
    begin();
    queueManager_->defineQueue("S", {.defaultReadAhead = ofQueue});
    supply({"one"}, "S");
    EXPECT_EQ(next(open(options, "S")), "one");
    EXPECT_EQ(queueManager_->requests(Step::get), streams ? 0 : 1) << options << " " << ofQueue;
  }
}

TEST_F(ReadAhead, AsksSeldomAndHoldsNoMoreThanItsBuffer) {
  begin();
  // Each message is reckoned at 1324 bytes against a buffer of 102400.
  constexpr int count = 1000, size = 1000 + 324, buffer = 100 * 1024;
  for (int i = 0; i < count; ++i) queueManager_->put("Q", {patternOf(1000, i)});
  const KXHOBJ hobj = open(), other = open(0, "R");
  for (int i = 0; i < count; ++i) {
    ASSERT_EQ(get(hobj, waiting, 1000), done);
    ASSERT_TRUE(got_ == patternOf(1000, i)) << i;
    if (i % 50 != 0) continue;
    // The answer to this put arrives behind the messages already sent, so the count of those left
    // in Q is settled.
    ASSERT_EQ(application_->put(other, "a round trip, behind all that was sent"), done);
    // What has left the queue but was not yet got is held by the client. With i = 0 and 921 left,
    // 78 are held, 103272 bytes, within the limit of 103724; a 79th would exceed it.
    const int held = count - 1 - i - static_cast<int>(queueManager_->messages("Q").size());
    EXPECT_LE(held * size, buffer + size);
  }
  // Fewer than 50 requests for 1000 messages, so the client cannot ask for each one.
  EXPECT_LT(queueManager_->requests(Step::requestMessages), count / 20);
}

TEST_F(ReadAhead, KeepsWhatAChangedSelectionPassesOver) {
  for (const int level : {13, 12}) {
    begin({.level = level});
    for (const char* data : {"a1", "b1", "a2", "b2", "a3"}) putWithCorrelId(data[0], data);
    const KXHOBJ hobj = open(level == 13 ? KXOO_READ_AHEAD : 0);
    // Getting a2 passes over b1, which the next plain get must still find first. Then a3 passes
    // over b2, which comes last, after a selection of a has found nothing more.
    EXPECT_EQ(next(hobj), "a1");
    EXPECT_EQ(nextWithCorrelId(hobj, 'a'), "a2");
    EXPECT_EQ(next(hobj), "b1");
    EXPECT_EQ(nextWithCorrelId(hobj, 'a'), "a3");
    EXPECT_EQ(nextWithCorrelId(hobj, 'a'), "2033");
    EXPECT_EQ(nextWithCorrelId(hobj, 'b'), "b2");
  }
}

TEST_F(ReadAhead, BringsASelectedMessageThoughThoseItPassesOverFillTheBuffer) {
  // More than the 102400 bytes of the buffer, so this one message fills it. A plain get never asks
  // for it here, and the selections for x have to get past it.
  constexpr std::size_t moreThanTheBuffer = 120'000;
  // Short delays keep the reconnection further down from holding up the test.
  directory_.write("client.ini", "CHANNELS:\n  ReconDelay=(0)(10,7)\n");
  begin({}, KXCNO_RECONNECT);
  supply({"first"});
  queueManager_->put("Q", {patternOf(moreThanTheBuffer)});
  const KXHOBJ hobj = open();
  EXPECT_EQ(get(hobj, KXGMO_NO_SYNCPOINT, moreThanTheBuffer), done);
  awaitDepth(hobj, 1);
  for (const char* data : {"x1", "x2"}) putWithCorrelId('x', data);
  for (const char* expected : {"x1", "x2", "2033"}) EXPECT_EQ(nextWithCorrelId(hobj, 'x'), expected);
  queueManager_->breakConnections();
  // x3 is put only after the reconnection, so the selection has to work on the new connection as
  // well.
  ASSERT_TRUE(eventually([&] { return queueManager_->requests(Step::reconnected) == 1; }));
  putWithCorrelId('x', "x3");
  EXPECT_EQ(nextWithCorrelId(hobj, 'x', waiting), "x3");
}

TEST_F(ReadAhead, PurgesOnlyWhatHasBeenPassedOverForLong) {
  // With a limit of one second, the message passed over below soon counts as old.
  directory_.write("client.ini", "MessageBuffer:\n  PurgeTime=1\n");
  begin();
  supply({"taken", "passed over"});
  const KXHOBJ hobj = open();
  EXPECT_EQ(next(hobj), "taken");
  EXPECT_EQ(nextWithCorrelId(hobj, 'x'), "2033");
  // Taken after the get that passed the message over. The wait ends when the clock shows a later
  // second, and the plain get at the end must no longer find it.
  const std::time_t passed = std::time(nullptr);
  ASSERT_TRUE(eventually([&] { return std::time(nullptr) > passed; }));
  putWithCorrelId('x', "wanted");
  EXPECT_EQ(nextWithCorrelId(hobj, 'x'), "wanted");
  EXPECT_EQ(next(hobj), "2033");
}

TEST_F(ReadAhead, BrowsesAndBeginsAgain) {
  for (const int level : {13, 12}) {
    begin({.level = level});
    supply({"one", "two", "three"});
    const KXHOBJ hobj = open(level == 13 ? KXOO_READ_AHEAD : 0);
    EXPECT_EQ(next(hobj, KXGMO_BROWSE_FIRST), "one");
    EXPECT_EQ(next(hobj, KXGMO_BROWSE_NEXT), "two");
    EXPECT_EQ(next(hobj, KXGMO_BROWSE_UNDER_CURSOR), "two");
    EXPECT_EQ(next(hobj, KXGMO_BROWSE_FIRST), "one");
    for (const char* expected : {"two", "three", "2033"}) EXPECT_EQ(next(hobj, KXGMO_BROWSE_NEXT), expected);
    // Browsing removed nothing, so one is still there. At level 13 the handle is bound to browsing
    // and refuses a removing get; at level 12 it delivers the message.
    EXPECT_EQ(next(hobj, 0), level == 13 ? "2457" : "one");
  }
}

TEST_F(ReadAhead, TruncatesOnlyWhenAllowedTo) {
  for (const int level : {13, 12}) {
    begin({.level = level});
    supply({"0123456789", "abcdefghij"});
    const KXHOBJ hobj = open(level == 13 ? KXOO_READ_AHEAD : 0);
    // A message that does not fit stays and its full length of 10 is reported, so the next get
    // with enough room receives all of it.
    EXPECT_EQ(get(hobj, waiting, 4), warned(KXRC_TRUNCATED_NOT_ACCEPTED));
    EXPECT_EQ(application_->length, 10);
    EXPECT_EQ(next(hobj), "0123456789");
    EXPECT_EQ(get(hobj, waiting, 4), warned(KXRC_TRUNCATED_NOT_ACCEPTED));
    EXPECT_EQ(next(hobj), "abcdefghij");

    supply({"0123456789"}, "R");
    // A second handle, because at level 13 a handle cannot begin to accept truncation after its
    // first get.
    const KXHOBJ accepting = open(level == 13 ? KXOO_READ_AHEAD : 0, "R");
    EXPECT_EQ(get(accepting, waiting | KXGMO_ACCEPT_TRUNCATED, 4), warned(KXRC_TRUNCATED_ACCEPTED));
    EXPECT_EQ(got_, "0123");
    // The rest of the shortened message is gone with it. The option is repeated here because it
    // may not change between gets.
    EXPECT_EQ(next(accepting, KXGMO_NO_SYNCPOINT | KXGMO_ACCEPT_TRUNCATED), "2033");
  }
}

TEST_F(ReadAhead, RefusesOptionsThatDoNotFit) {
  begin();
  const KXHOBJ hobj = open();
  // This first get settles the options with which those in the table are compared.
  ASSERT_EQ(next(hobj), "2033");
  constexpr struct {
    std::int32_t options, reason;
    // Rows that leave these out use options of version 3, a descriptor of version 1 and no wait.
    // The first row is a change that is allowed, so it ends with no message.
    std::int32_t version = 3, match = 0, waitInterval = 0, mdVersion = 1;
  } cases[] = {
      {KXGMO_NO_SYNCPOINT | KXGMO_FAIL_IF_QUIESCING, KXRC_NO_MSG_AVAILABLE},
      {KXGMO_NO_SYNCPOINT | KXGMO_ACCEPT_TRUNCATED, KXRC_GET_OPTIONS_CHANGED},
      {KXGMO_NO_SYNCPOINT | KXGMO_BROWSE_NEXT, KXRC_GET_OPTIONS_CHANGED},
      {KXGMO_SYNCPOINT, KXRC_OPTIONS_INVALID},
      {KXGMO_SYNCPOINT_IF_PERSISTENT | KXGMO_NO_SYNCPOINT, KXRC_OPTIONS_INVALID},
      {KXGMO_BROWSE_FIRST | KXGMO_BROWSE_NEXT, KXRC_OPTIONS_INVALID},
      {KXGMO_BROWSE_NEXT | KXGMO_MARK_BROWSE_COOP, KXRC_OPTIONS_INVALID},
      {KXGMO_SET_SIGNAL, KXRC_OPTIONS_INVALID},
      {KXGMO_LOGICAL_ORDER, KXRC_MESSAGE_DESCRIPTOR_VERSION_INVALID},
      {KXGMO_PROPERTIES_IN_HANDLE, KXRC_GET_OPTIONS_VERSION_INVALID},
      {KXGMO_NO_SYNCPOINT, KXRC_MATCH_OPTIONS_INVALID, 3, 0x40},
      {KXGMO_NO_SYNCPOINT, KXRC_GET_OPTIONS_VERSION_INVALID, 2, KXMO_MSG_TOKEN},
      {waiting, KXRC_TOKEN_MATCH_NOT_ALLOWED, 3, KXMO_MSG_TOKEN},
      {KXGMO_NO_SYNCPOINT, KXRC_WAIT_INTERVAL_INVALID, 3, 0, -2},
      {KXGMO_NO_SYNCPOINT, KXRC_MESSAGE_DESCRIPTOR_INVALID, 3, 0, 0, 2},
  };
  for (const auto& row : cases) {
    KXMD md = KXMD_DEFAULT;
    md.Version = row.mdVersion;
    KXGMO gmo = getOptions(row.options, row.waitInterval);
    gmo.Version = row.version;
    gmo.MatchOptions = row.match;
    // The distance from the start of the table prints the number of the failing row.
    EXPECT_EQ(get(hobj, &md, &gmo), failed(row.reason)) << &row - cases;
  }
  // After all the refusals the handle has to work as before.
  supply({"still there"});
  EXPECT_EQ(next(hobj), "still there");
}

TEST_F(ReadAhead, IsDrainedAfterAQuiesceClose) {
  begin();
  supply({"one", "two", "three"});
  KXHOBJ hobj = open();
  EXPECT_EQ(next(hobj), "one");
  // two and three are already with the client, so the close only warns and the handle stays valid.
  // The second attempt is answered without another request to the queue manager.
  EXPECT_EQ(close(&hobj, KXCO_QUIESCE), warned(KXRC_MESSAGES_STILL_QUEUED));
  EXPECT_EQ(close(&hobj, KXCO_QUIESCE), warned(KXRC_MESSAGES_STILL_QUEUED));
  EXPECT_EQ(queueManager_->requests(Step::close), 1);
  // Put after the close has begun, so it must not be sent ahead and is the one message left in Q
  // at the end.
  supply({"stays"});
  // 2517 tells that messages are still held but none matches; 2518, after the last of them, that
  // nothing is held.
  EXPECT_EQ(nextWithCorrelId(hobj, 'x'), "2517");
  for (const char* expected : {"two", "three", "2518"}) EXPECT_EQ(next(hobj), expected);
  EXPECT_EQ(close(&hobj, KXCO_QUIESCE), done);
  EXPECT_EQ(hobj, KXHOBJ_NONE);
  EXPECT_EQ(queueManager_->messages("Q").size(), 1U);
}

TEST_F(ReadAhead, TellsAWaitingGetWhyNothingWillCome) {
  // The actions look up queueManager_ only when they run, so the table can be built before begin.
  const std::pair<std::function<void()>, std::int32_t> cases[] = {
      {[&] { queueManager_->inhibitGets("Q"); }, KXRC_GET_INHIBITED},
      {[&] { queueManager_->quiesce(); }, KXRC_QUEUE_MANAGER_QUIESCING},
      {[&] { queueManager_->failStreams("Q", 2052); }, 2052},
      {[&] { queueManager_->breakConnections(); }, KXRC_CONNECTION_BROKEN},
  };
  for (const auto& [action, reason] : cases) {
    for (const int level : {13, 12}) {
      begin({.level = level});
      const KXHOBJ hobj = open(level == 13 ? KXOO_READ_AHEAD : 0);
      // The get below has to be waiting already, so the action is held back until its request is
      // seen.
      const auto meanwhile = onceAsked(action);
      EXPECT_EQ(get(hobj, waiting | KXGMO_FAIL_IF_QUIESCING), failed(reason)) << level;
    }
  }
}

TEST_F(ReadAhead, GoesOnWhenGetsAreAllowedAgain) {
  begin();
  const KXHOBJ hobj = open();
  // The message is in the queue while gets are inhibited. The failed get must not spoil the
  // handle, which delivers it once they are allowed.
  queueManager_->inhibitGets("Q");
  supply({"one"});
  EXPECT_EQ(next(hobj), "2016");
  queueManager_->inhibitGets("Q", false);
  EXPECT_EQ(next(hobj), "one");
}

// The application has not asked for read-ahead, so its close must not cost a message.
TEST_F(ReadAhead, LeavesNoRequestBehindAGetThatHasFailed) {
  for (const bool quiesces : {false, true}) {
    begin({.level = 12});
    KXHOBJ hobj = open(0);
    {
      // The enclosing block joins this thread at its end, so the change is complete before gets
      // are allowed again.
      const auto meanwhile =
          onceAsked([&] { quiesces ? queueManager_->quiesce() : queueManager_->inhibitGets("Q"); });
      EXPECT_EQ(get(hobj, waiting | KXGMO_FAIL_IF_QUIESCING),
                failed(quiesces ? KXRC_QUEUE_MANAGER_QUIESCING : KXRC_GET_INHIBITED));
    }
    queueManager_->inhibitGets("Q", false);
    EXPECT_EQ(application_->put(hobj, "stays"), done);
    EXPECT_EQ(application_->commit(), done);
    EXPECT_EQ(close(&hobj, KXCO_NONE), done);
    // Had the failed get's request stayed open, the new message would have been sent to the client
    // and lost with the close.
    EXPECT_EQ(queueManager_->messages("Q").size(), 1U) << quiesces;
  }
}

TEST_F(ReadAhead, GivesAMessageBackThatIsOnItsWayToAFailedGetWhenTheUnitOfWorkEnds) {
  constexpr std::int32_t options = KXGMO_SYNCPOINT_IF_PERSISTENT | KXGMO_WAIT;
  for (const bool disconnects : {false, true}) {
    begin();
    const KXHOBJ hobj = open();
    queueManager_->inhibitGets("Q");
    // The get fails, but its request for a message remains with the queue manager.
    EXPECT_EQ(next(hobj, options), "2016");
    standin::Message message{"unseen"};
    message.descriptor.persistence = KXPER_PERSISTENT;
    queueManager_->put("Q", message);
    // Allowing gets releases the message, and the delay keeps it under way for 300 ms. An empty
    // queue then shows that it has left without having arrived.
    queueManager_->failNext(Step::messageAhead, {.delay = 300ms});
    queueManager_->inhibitGets("Q", false);
    ASSERT_TRUE(eventually([&] { return queueManager_->messages("Q").empty(); }));

    // The application never saw this message, so neither a commit nor a disconnect may use it up;
    // it has to be back in the queue.
    EXPECT_EQ(disconnects ? application_->disconnect() : application_->commit(), done);
    ASSERT_EQ(queueManager_->messages("Q").size(), 1U) << disconnects;
    if (disconnects) continue;
    EXPECT_EQ(next(hobj, options), "unseen");
    // The count is taken after the get and compared after the commit, which has to end the unit of
    // work without another Step::checkFlow.
    const int checks = queueManager_->requests(Step::checkFlow);
    EXPECT_EQ(application_->commit(), done);
    EXPECT_EQ(queueManager_->requests(Step::checkFlow), checks);  // a get that was answered costs none
    EXPECT_EQ(next(hobj, KXGMO_SYNCPOINT_IF_PERSISTENT), "2033");
  }
}

TEST_F(ReadAhead, CanBeCancelledWithoutAReconnection) {
  begin({}, KXCNO_HANDLE_SHARE_BLOCK | KXCNO_RECONNECT);
  const KXHOBJ hobj = open();
  // The fields add up to the stated length: 4 bytes of id, 16 of integers and 24 of connection
  // identifier make 44.
  struct {
    char id[4]{'S', 'P', 'N', 'I'};
    std::int32_t version = 1, length = 44, options = 1, reason = 0;
    unsigned char connectionId[24];
  } in;
  // Names the connection whose get is to be cancelled; the request itself comes from a second
  // application.
  std::memcpy(in.connectionId, recordOf(application_->hconn)->ConnectionIds[0], sizeof in.connectionId);
  const auto meanwhile = onceAsked([&] {
    Application other(*queueManager_);
    ASSERT_EQ(other.connect(), done);
    char inOut[12] = {'S', 'P', 'N', 'U', 1, 0, 0, 0, 12}, out[12] = {'S', 'P', 'N', 'O', 1, 0, 0, 0, 12};
    constexpr std::int32_t cancelGet = 11;
    zstSPINewHObj(other.hconn, cancelGet, nullptr, inOut, &in, out, &other.answer.compCode,
                  &other.answer.reason);
    EXPECT_EQ(other.answer, done);
    other.disconnect();
  });
  // Although the application connected with KXCNO_RECONNECT, the cancelled get ends with a reason,
  // and the same handle goes on without reconnecting.
  EXPECT_EQ(get(hobj, waiting), failed(KXRC_CONNECTION_QUIESCING));
  supply({"one"});
  EXPECT_EQ(next(hobj), "one");
  EXPECT_EQ(queueManager_->requests(Step::reconnected), 0);
}

TEST_F(ReadAhead, GivesAGetItsMessageWhateverComesBehindIt) {
  begin({.level = 12});
  const KXHOBJ hobj = open(0);
  // Sends a notice that gets are inhibited behind the message, so the notice may overtake the
  // waiting get.
  queueManager_->failNext(Step::messageAhead,
                          {.times = 0, .behind = {{standin::GetsInhibited, KXRC_GET_INHIBITED}}});
  for (int i = 0; i < 50; ++i) {
    queueManager_->put("Q", {std::to_string(i)});
    Answer answer;
    // Tries again only while the message is still in the queue. Once it has left, the get must
    // deliver it, and another inhibited answer ends the loop and fails the check.
    do answer = get(hobj);
    while (answer.reason == KXRC_GET_INHIBITED && !queueManager_->messages("Q").empty());
    ASSERT_EQ(answer, done);
    EXPECT_EQ(got_, std::to_string(i));
  }
}

TEST_F(ReadAhead, CompletesAMessageWhoseGetHasLeft) {
  begin({.level = 12});
  const KXHOBJ hobj = open(0);
  queueManager_->put("Q", {patternOf(3000)});
  // The message comes in segments, with the notice and a pause between them. The waiting get
  // leaves early, and the next one has to receive all 3000 bytes.
  queueManager_->failNext(
      Step::messageAhead,
      {.segmentSize = 1024, .between = {{standin::GetsInhibited, KXRC_GET_INHIBITED}}, .pause = 300ms});
  // On a slow machine the get sees only the whole message.
  if (get(hobj, waiting, 3000) != done) {
    EXPECT_EQ(application_->answer, failed(KXRC_GET_INHIBITED));
    // Emptied so that the comparison below sees only what the second get brought.
    got_ = std::string();
    EXPECT_EQ(get(hobj, waiting, 3000), done);
  }
  EXPECT_TRUE(got_ == patternOf(3000));

  queueManager_->put("Q", {patternOf(3000)});
  // Breaking off after 1500 bytes must never pass for a complete message.
  queueManager_->failNext(Step::messageAhead, {.segmentSize = 1024, .breakOffAfter = 1500});
  EXPECT_EQ(get(hobj, waiting, 3000), failed(KXRC_CONNECTION_BROKEN));
}

TEST_F(ReadAhead, CopiesADescriptorByTheVersionOfTheCaller) {
  begin({.level = 12});
  const KXHOBJ hobj = open(0);
  supply({"one"});
  KXMD md = KXMD_DEFAULT;
  // Version 2 of the descriptor and version 3 of the options make the verb fill the later fields
  // too, such as ReturnedLength.
  md.Version = 2;
  KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT | KXGMO_WAIT | KXGMO_FAIL_IF_QUIESCING, longWait);
  gmo.Version = 3;
  ASSERT_EQ(get(hobj, &md, &gmo), done);
  EXPECT_EQ(std::string(gmo.ResolvedQName, 2), "Q ");
  EXPECT_EQ(gmo.ReturnedLength, 3);

  // The answer to a get that has left comes with the longer descriptor.
  queueManager_->failNext(
      Step::messageAhead,
      {.segmentSize = 512, .between = {{standin::GetsInhibited, KXRC_GET_INHIBITED}}, .pause = 300ms});
  queueManager_->put("Q", {patternOf(100)});
  // If the get was quick enough to receive the message, nothing is left for the second part to
  // examine.
  if (get(hobj, &md, &gmo) == done) return;
  md = KXMD_DEFAULT;
  // OriginalLength lies beyond a version 1 descriptor, so this mark must survive although the
  // answer carries the longer form.
  md.OriginalLength = 4711;
  ASSERT_EQ(get(hobj, &md, &gmo), done);
  EXPECT_EQ(md.Version, 1);
  EXPECT_EQ(md.OriginalLength, 4711);
}

TEST_F(ReadAhead, TakesPersistentMessagesUnderSyncpointOneAtATime) {
  begin();
  for (int i = 0; i < 20; ++i) {
    standin::Message message{std::to_string(i)};
    // Every third message is persistent: 0, 3, 6 and so on to 18.
    message.descriptor.persistence = i % 3 == 0 ? KXPER_PERSISTENT : KXPER_NOT_PERSISTENT;
    queueManager_->put("Q", message);
  }
  const KXHOBJ hobj = open();
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(next(hobj, KXGMO_SYNCPOINT_IF_PERSISTENT | KXGMO_WAIT), std::to_string(i));
    // The messages up to 17 are committed one by one. 18 is persistent and therefore in a unit of
    // work, so backing out returns it to the head of the queue.
    ASSERT_EQ(i < 18 ? application_->commit() : application_->backOut(), done);
    if (i == 18) break;
  }
  ASSERT_FALSE(queueManager_->messages("Q").empty());
  EXPECT_EQ(queueManager_->messages("Q")[0].data, "18");
}

// The queue manager gives no leave while another message is on its way.
TEST_F(ReadAhead, FindsAPersistentReplyBehindAMessageThatIsStillUnderWay) {
  begin();
  supply({"first"});
  const KXHOBJ hobj = open();
  EXPECT_EQ(next(hobj, KXGMO_SYNCPOINT_IF_PERSISTENT), "first");
  queueManager_->failNext(Step::messageAhead, {.delay = 100ms});
  supply({"another"});
  putWithCorrelId('x', "reply", KXPER_PERSISTENT);
  // Does not wait, so giving up while another is still delayed would return 2033 instead of the
  // reply.
  EXPECT_EQ(nextWithCorrelId(hobj, 'x', KXGMO_SYNCPOINT_IF_PERSISTENT), "reply");
}

// One send brings messages for two queues, each with a notification behind it.
TEST_F(ReadAhead, TakesWhatComesTogetherInItsOrder) {
  constexpr int together = 12;
  for (const int compression : {0, 15}) {
    SCOPED_TRACE(compression);
    // prepare leaves the connecting to the test, which first adds compression to the channel
    // definition.
    prepare({.compression = compression});
    if (compression != 0) {
      application_->definition.Version = KXCD_LAST_VERSION;
      application_->definition.MsgCompList[0] = KXCOMPRESS_RLE;
    }
    ASSERT_EQ(application_->connect(), done);
    const KXHOBJ first = open(), second = open(KXOO_READ_AHEAD, "R");
    supply({"begins"});
    supply({"begins"}, "R");
    for (const KXHOBJ hobj : {first, second}) ASSERT_EQ(next(hobj, waiting), "begins");

    Bytes held;
    int left = together;
    // Swallows the first eleven sends and lets all twelve go with the last, so messages and
    // notices for both queues arrive at once.
    const auto holdBack = [&](Bytes& bytes) {
      held.insert(held.end(), bytes.begin(), bytes.end());
      bytes = --left == 0 ? std::exchange(held, {}) : Bytes();
    };
    queueManager_->failNext(Step::messageAhead,
                            {.times = together, .edit = holdBack, .behind = {{standin::GetsAllowed, 0}}});
    // 0, 3, 6 and 9 go to R and the other eight to Q; the gets below follow the same pattern.
    for (int i = 0; i < together; ++i) queueManager_->put(i % 3 == 0 ? "R" : "Q", {std::to_string(i)});
    for (int i = 0; i < together; ++i)
      EXPECT_EQ(next(i % 3 == 0 ? second : first, waiting), std::to_string(i));
  }
}

// Each segment is masked with its number, so that any two that change places are garbage.
TEST_F(ReadAhead, KeepsExitsAndCompressionInStepBesideDirectGets) {
  // The same 28 bytes that the client's exit leaves unmasked.
  constexpr std::size_t header = 28;
  // The queue manager's side of the masking. It pads to a multiple of four, so 30 bytes become 32,
  // and each copy counts its own segments; the 8-bit key returns to 0 after 255.
  const auto mask = [key = std::uint8_t{0}](Bytes& segment) mutable {
    segment.resize((segment.size() + 3) & ~std::size_t{3});
    ++key;
    for (std::size_t i = header; i < segment.size(); ++i) segment[i] ^= key;
  };
  prepare({.compression = 15, .exits = {.receive = mask, .send = mask}});
  KXCD& definition = application_->definition;
  definition.Version = KXCD_LAST_VERSION;
  definition.HdrCompList[0] = KXCOMPRESS_SYSTEM;
  definition.MsgCompList[0] = KXCOMPRESS_RLE;
  // One exit function serves both directions, with a separate user area to count in for each.
  std::strcpy(definition.ReceiveExit, KX_BUILD_DIRECTORY "/counting_exit.so(mask)");
  std::strcpy(definition.SendExit, definition.ReceiveExit);
  ASSERT_EQ(application_->connect(), done);
  const KXHOBJ streamed = open(), direct = open(0, "R");

  constexpr int count = 600;
  const auto messageOf = [](int number, int priority) {
    standin::Message message{std::string(2000, 'm') + std::to_string(number)};
    // Priority tells the queues apart, 7 for Q and 2 for R, and feedback carries the number, so a
    // mixed-up descriptor shows as well as mixed-up data.
    message.descriptor.priority = priority;
    message.descriptor.feedback = number;
    return message;
  };
  for (int i = 0; i < count; ++i) queueManager_->put("R", messageOf(i, 2));
  // Puts while the gets below run, so streamed segments and answers to direct gets mix on the
  // connection. It joins before the things it refers to are destroyed.
  const std::jthread supplier([&] {
    for (int i = 0; i < count; ++i) queueManager_->put("Q", messageOf(i, 7));
  });
  for (int i = 0; i < count; ++i) {
    // Alternates between the handles in each round, so both kinds of get depend on the same count
    // of segments.
    for (const auto& [hobj, priority] : {std::pair{streamed, 7}, {direct, 2}}) {
      KXMD md = KXMD_DEFAULT;
      KXGMO gmo = getOptions(waiting, longWait);
      std::string data(3000, '\0');
      std::int32_t length = 0;
      Answer answer;
      KXGET(application_->hconn, hobj, &md, &gmo, 3000, data.data(), &length, &answer.compCode,
            &answer.reason);
      ASSERT_EQ(answer, done) << i;
      ASSERT_EQ(data.substr(0, length), messageOf(i, 0).data);
      ASSERT_EQ(std::pair(md.Feedback, md.Priority), std::pair(i, priority));
    }
  }
}

TEST_F(ReadAhead, ShowsItsQueueInTheTrace) {
  setenv("KX_PROXYQ_DEBUG_POINTS", "255", 1);
  // 1073741831 is 0x40000007, the value expected among the lines below. Both variables are set
  // before the client starts.
  setenv("KX_PROXYQ_DEBUG_TRACE", "1073741831", 1);
  begin();
  std::string lines;
  kx::setTraceSink([&](std::string_view line) { lines.append(line) += '\n'; });
  supply({"one"});
  KXHOBJ hobj = open();
  EXPECT_EQ(next(hobj), "one");
  EXPECT_EQ(application_->close(&hobj), done);
  // Takes the sink away before lines, to which it refers, goes out of scope.
  kx::setTraceSink({});
  // The high mark of 102400 bytes is the 100 KB buffer and the low mark is a fifth of it. Deletion
  // is expected because the queue was closed before the sink was removed.
  for (const char* expected :
       {"HighwaterMark=102400B, LowwaterMark=20480B, PurgeTime=600secs", "Request Messages Check KXGET",
        "Before Remove TraceOptions(0x40000007)", "Messages on proxy queue:  {", "Deletion"})
    EXPECT_NE(lines.find(expected), std::string::npos) << expected;
}

// ---- Bad input ----

void putNumber(Bytes& bytes, std::size_t place, std::int32_t value) {
  // Writes in the machine's order; at throws if the place lies beyond the segment, though not if
  // only the end of the number does.
  std::memcpy(&bytes.at(place), &value, sizeof value);
}

// Places in a first segment for the queue Q, behind the header of a shared socket.
constexpr std::size_t shared = 8, dataLengthAt = shared + 44, msgLengthAt = shared + 56,
                      fullLengthAt = shared + 60, flagsAt = shared + 80, nameLengthAt = shared + 82,
                      versionAt = shared + 88;

TEST_F(ReadAhead, RefusesSegmentsWhoseLengthsDoNotAddUp) {
  // Each edit spoils one field of an otherwise sound segment, so that each check has to refuse on
  // its own. 104857601 is one byte more than 100 MB.
  const std::function<void(Bytes&)> edits[] = {
      [](Bytes& bytes) { bytes[nameLengthAt] = 49; },
      [](Bytes& bytes) { putNumber(bytes, dataLengthAt, -1); },
      [](Bytes& bytes) { putNumber(bytes, dataLengthAt, 4000); },
      [](Bytes& bytes) { putNumber(bytes, dataLengthAt, 4); },
      [](Bytes& bytes) { putNumber(bytes, msgLengthAt, 50); },
      [](Bytes& bytes) { putNumber(bytes, msgLengthAt, 104857601); },
      [](Bytes& bytes) { putNumber(bytes, fullLengthAt, 50); },
      [](Bytes& bytes) { putNumber(bytes, fullLengthAt, 4); },
      [](Bytes& bytes) { putNumber(bytes, versionAt, 3); },
      [](Bytes& bytes) { bytes[flagsAt] |= 0x40; },
      [](Bytes& bytes) { bytes[shared + 48] = 1; },
      [](Bytes& bytes) { bytes[shared + 9] = 14; },
  };
  for (const auto& edit : edits) {
    for (const int level : {13, 12}) {
      begin({.level = level});
      supply({"twelve bytes"});
      queueManager_->failNext(Step::messageAhead, {.edit = edit});
      // Whichever field was changed, the get has to fail with 2009 rather than return data or
      // hang.
      EXPECT_EQ(next(open(level == 13 ? KXOO_READ_AHEAD : 0)), "2009") << &edit - edits << " " << level;
    }
  }
}

// KX_TEST_ROUNDS makes the run longer.
TEST_F(ReadAhead, SurvivesMutatedSegments) {
  const char* wanted = std::getenv("KX_TEST_ROUNDS");
  const int rounds = wanted != nullptr ? std::atoi(wanted) : 80;
  const char* given = std::getenv("KX_TEST_SEED");
  // The seed is drawn anew unless one is given, and printed so that a failed run can be tried
  // again with KX_TEST_SEED.
  const auto seed = given != nullptr ? static_cast<unsigned>(std::atol(given)) : std::random_device()();
  std::printf("seed %u\n", seed);
  std::mt19937 random(seed);
  std::mutex drawing;  // the queue manager's threads draw, too

  // The frames stay, since a partner that falls silent is the heartbeats' business.
  const auto mutate = [&](Bytes& bytes) {
    const std::lock_guard hold(drawing);
    // One send can hold several segments. Bytes 6 and 7 give the length, high byte first, so 3 and
    // 32 mean 800; the walk relies on that length not being 0.
    std::vector<std::pair<std::size_t, std::size_t>> segments;
    for (std::size_t at = 0; at < bytes.size(); at += segments.back().second)
      segments.emplace_back(at, bytes[at + 6] * 256U + bytes[at + 7]);
    const auto [start, length] = segments[random() % segments.size()];
    constexpr std::size_t frame = 16;
    // Changes fall behind the first 16 bytes and within the first 100: a segment of 800 gives a
    // reach of 84. The segment has to be longer than the frame.
    const std::size_t reach = std::min<std::size_t>(length, 100) - frame;
    // One segment in eight has everything from byte 44 on replaced by random bytes.
    if (random() % 8 == 0)
      for (std::size_t i = shared + 36; i < length; ++i)
        bytes[start + i] = static_cast<std::uint8_t>(random());
    // Flips a single bit in one to three places, which may coincide.
    for (auto changes = random() % 3 + 1; changes > 0; --changes)
      bytes[start + frame + random() % reach] ^= static_cast<std::uint8_t>(1 << random() % 8);
  };

  prepare({.level = 12});
  for (int round = 0; round < 2 * rounds; ++round) {
    // Each round has its own queue, so nothing left by an earlier one can be taken for its
    // message.
    const std::string name = "Q" + std::to_string(round), data(1500, 'd');
    queueManager_->defineQueue(name);
    ASSERT_EQ(application_->connect(), done);
    // Rounds go in fours: read-ahead with a damaged message, then with a damaged notification,
    // then both again without the option.
    const KXHOBJ hobj = open(round % 4 < 2 ? KXOO_READ_AHEAD : 0, name.c_str());
    queueManager_->inhibitGets(name, round % 2 == 1);
    if (round % 2 == 0) queueManager_->put(name, {data});
    queueManager_->failNext(round % 2 == 0 ? Step::messageAhead : Step::notification,
                            {.segmentSize = 800, .edit = mutate});
    // A failure with any reason will do; only a success is held to its size and content.
    if (get(hobj, KXGMO_NO_SYNCPOINT, 2000) == done) {
      // A changed byte of the data cannot be told; one that never came is still 0.
      ASSERT_EQ(got_.size(), data.size()) << round;
      // Random bytes may contain zeros, about 6 in 1500, so a few are allowed, while a missing
      // piece would bring far more.
      ASSERT_LT(std::ranges::count(got_, '\0'), 30) << round;
    }
    // The answer is ignored, since the damage may already have ended the connection; the next
    // round connects anew.
    application_->disconnect();
  }
}

}  // namespace
