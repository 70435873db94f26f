// Exits that do more than look at data, in the middle of an application's verbs.
#include <thread>

#include "lib/kxi/exported_verbs.h"
#include "platform/common/trace.h"
#include "tests/client/consume/callback_fixture.h"
#include "tests/client/exits/exit_fixture.h"
#include "tests/client/verbs/application.h"

namespace {

class BusyExits : public testing::Test {
 protected:
  BusyExits() {
    setenv("KXCLNTCF", dataDirectory().file("client.ini").c_str(), 1);
    queueManager.defineQueue("Q");
    application.definition.Version = KXCD_LAST_VERSION;
    setField(application.definition.SendExit, sampleExit("delegating"));
  }
  ~BusyExits() override {
    EXPECT_TRUE(queueManager.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_TRUE(!isInOrder || queueManager.problems().empty()) << queueManager.problems();
  }

  // The send exit does this whenever it is called for the reason.
  void onCall(std::int32_t reason, const std::function<void(KXCXP&, KXCD&)>& act) {
    exits.journal.delegate = [=](KXCXP& parameters, KXCD& definition) {
      if (parameters.ExitReason == reason) act(parameters, definition);
    };
  }
  void onData(const std::function<void()>& act) {
    onCall(KXXR_DATA, [=](KXCXP&, KXCD&) { act(); });
  }

  standin::QueueManager queueManager{{.compression = KXCOMPRESS_ZLIB_FAST}};
  Application application{queueManager};
  ExitWatch exits;
  bool isInOrder = true;  // not when the client cannot do what it has just agreed to
};

Answer convertText(KXHCONN hconn) {
  Answer answer;
  char converted[8];
  std::int32_t length = 0;
  reqKXXCNVC(hconn, 0, KXCCSID_UTF8, 1, "a", 1200, sizeof converted, converted, &length, &answer.compCode,
             &answer.reason);
  return answer;
}

// The thread has no connection of its own, so its environment would end with each of these verbs.
TEST_F(BusyExits, AreRefusedAConnectAndADisconnectWhileTheirVerbGoesOn) {
  ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  Application inner(queueManager);
  onData([&] { inner.connect(); });
  EXPECT_EQ(application.put1("Q", "one"), done);
  EXPECT_EQ(inner.answer, failed(KXRC_NOT_ALLOWED_HERE));

  inner.hconn = application.hconn;
  onData([&] { inner.disconnect(); });
  EXPECT_EQ(application.put1("Q", "two"), done);
  EXPECT_EQ(inner.answer, failed(KXRC_CALL_IN_PROGRESS));
  EXPECT_EQ(queueManager.messages("Q").size(), 2U);
  EXPECT_EQ(application.disconnect(), done);
}

TEST_F(BusyExits, AreRefusedAConnectAtTheEndOfTheirThread) {
  Application inner(queueManager);
  onCall(KXXR_TERMINATE, [&](KXCXP&, KXCD&) { inner.connect(); });
  std::thread([&] { EXPECT_EQ(application.connect(), done); }).join();
  EXPECT_EQ(inner.answer, failed(KXRC_NOT_ALLOWED_HERE));
}

TEST_F(BusyExits, MayConvertTextOnAnyHandle) {
  Application other(queueManager);
  ASSERT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  for (const std::int32_t sharing : {KXCNO_HANDLE_SHARE_NONE, KXCNO_HANDLE_SHARE_BLOCK}) {
    for (const Application* used : {&application, &other}) {
      ASSERT_EQ(application.connect(sharing), done);
      const KXHCONN hconn = application.hconn;
      onData([hconn = used->hconn] { EXPECT_EQ(convertText(hconn), done); });
      KXHOBJ queue = KXHOBJ_NONE;
      EXPECT_EQ(application.open("Q", KXOO_INPUT_SHARED, &queue), done);
      EXPECT_EQ(application.close(&queue), done);
      EXPECT_EQ(application.disconnect(), done);
      EXPECT_EQ(convertText(hconn), failed(KXRC_CONNECTION_HANDLE_INVALID));
      exits.journal.delegate = {};
    }
  }
  EXPECT_EQ(other.disconnect(), done);
}

// ---- On the receive thread, which serves every verb of the socket ----

class BusyReceiveExits : public BusyExits {
 protected:
  BusyReceiveExits() { setField(application.definition.ReceiveExit, sampleExit("delegating")); }

  // At each segment that comes while no verb of this thread waits for it.
  void onSegmentAhead(const std::function<void()>& act) {
    exits.journal.delegate = [=, application = std::this_thread::get_id()](KXCXP& parameters, KXCD&) {
      if (parameters.ExitId == KXXT_RECEIVE && parameters.ExitReason == KXXR_DATA &&
          std::this_thread::get_id() != application)
        act();
    };
  }
};

TEST_F(BusyReceiveExits, ConvertTheTextOfEachMessageOfAConsumer) {
  constexpr std::size_t messages = 300;
  for (const std::int32_t sharing :
       {KXCNO_HANDLE_SHARE_NONE, KXCNO_HANDLE_SHARE_BLOCK, KXCNO_HANDLE_SHARE_NO_BLOCK}) {
    ASSERT_EQ(application.connect(sharing), done);
    KXHOBJ queue = KXHOBJ_NONE;
    ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_READ_AHEAD, &queue), done);
    std::atomic<std::size_t> converted = 0;
    onSegmentAhead([&, hconn = application.hconn] {
      EXPECT_EQ(convertText(hconn), done);
      ++converted;
    });
    Listener consumer;
    ASSERT_EQ(consumer.consume(application.hconn, queue), done);
    ASSERT_EQ(control(application.hconn, KXOP_START), done);
    for (std::size_t i = 0; i < messages; ++i) queueManager.put("Q", {"one"});
    EXPECT_EQ(consumer.await(messages).size(), messages);
    EXPECT_EQ(control(application.hconn, KXOP_STOP), done);
    EXPECT_GE(converted, messages);
    EXPECT_EQ(application.disconnect(), done);
    exits.journal.delegate = {};
  }
}

// They would wait for a verb or a reply that waits for them.
TEST_F(BusyReceiveExits, AreRefusedTheControlOfConsumption) {
  ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  KXHOBJ queue = KXHOBJ_NONE;
  ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED | KXOO_READ_AHEAD, &queue), done);
  std::atomic<int> refusals = 0;
  Listener consumer;
  onSegmentAhead([&, hconn = application.hconn] {
    for (const std::int32_t operation : {KXOP_START, KXOP_STOP})
      EXPECT_EQ(control(hconn, operation), failed(KXRC_CALL_IN_PROGRESS));
    EXPECT_EQ(consumer.consume(hconn, queue).compCode, KXCC_FAILED);
    ++refusals;
  });
  {
    std::jthread producer([&] {
      EXPECT_TRUE(eventually([&] { return queueManager.requests(Step::requestMessages) > 0; }));
      queueManager.put("Q", {"for the get"});
    });
    std::string got(11, '\0');
    EXPECT_EQ(application.get(queue, &got, KXGMO_NO_SYNCPOINT | KXGMO_WAIT, longWait), done);
    EXPECT_EQ(got, "for the get");
  }
  EXPECT_GT(refusals.exchange(0), 0);

  ASSERT_EQ(consumer.consume(application.hconn, queue), done);
  ASSERT_EQ(control(application.hconn, KXOP_START), done);
  queueManager.put("Q", {"for the consumer"});
  EXPECT_EQ(consumer.await(1), Log{"for the consumer"});
  EXPECT_GT(refusals, 0);
  EXPECT_EQ(application.disconnect(), done);
}

// ---- The definition ----

TEST_F(BusyExits, FindWhatTheyHaveChangedWhileOtherConversationsDoNot) {
  Application other = application;
  ASSERT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  std::vector<std::int32_t> seen;
  ASSERT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  ASSERT_EQ(queueManager.counters().sockets, 1);
  onCall(KXXR_DATA, [&](KXCXP&, KXCD& definition) { seen.push_back(definition.NetworkPriority++); });
  for (Application* each : {&application, &application, &other, &application, &other}) each->commit();
  EXPECT_EQ(seen, (std::vector{0, 1, 0, 2, 1}));

  seen.clear();
  onCall(KXXR_TERMINATE, [&](KXCXP& parameters, KXCD&) { seen.push_back(parameters.SharingConversations); });
  EXPECT_EQ(other.disconnect(), done);
  EXPECT_EQ(application.disconnect(), done);
  EXPECT_EQ(seen, (std::vector{1, 1}));
}

TEST_F(BusyExits, SwitchCompressionOffForWhatIsSentAndStillReadWhatComes) {
  const std::string text(2000, 'a');
  const auto isCompressed = [&] {
    EXPECT_EQ(application.put1("Q", text), done);
    return (queueManager.lastRequest(standin::Step::putOne)[kx::tshFlags2] & kx::flowDataCompressed) != 0;
  };
  application.definition.MsgCompList[0] = KXCOMPRESS_ZLIB_FAST;
  for (const std::int32_t conversations : {0, 10}) {
    application.definition.SharingConversations = conversations;
    exits.journal.delegate = {};
    ASSERT_EQ(application.connect(), done);
    onCall(KXXR_DATA, [](KXCXP&, KXCD& definition) { definition.MsgCompList[0] = KXCOMPRESS_NONE; });
    EXPECT_TRUE(isCompressed());
    EXPECT_FALSE(isCompressed());

    KXHOBJ queue = KXHOBJ_NONE;
    std::string got(text.size(), '\0');
    ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED, &queue), done);
    EXPECT_EQ(application.get(queue, &got), done);
    EXPECT_EQ(got, text);
    EXPECT_EQ(application.disconnect(), done);
  }
}

TEST_F(BusyExits, GetTheBytesOfTheirUserDataAsTheyAre) {
  std::string given("K\0EY", 4), seen;
  given.resize(sizeof KXCD::SendUserData);
  given.copy(application.definition.SendUserData, given.size());
  onCall(KXXR_INITIALISE, [&](KXCXP& parameters, KXCD&) { seen.assign(parameters.ExitData, given.size()); });
  ASSERT_EQ(application.connect(), done);
  EXPECT_EQ(seen, given);
  EXPECT_EQ(application.disconnect(), done);
}

TEST_F(BusyExits, OfSecurityHearOfTheEndWhenTheReceiveThreadCannotStart) {
  setField(application.definition.SecurityExit, sampleExit("delegating"));
  std::vector<std::int32_t> ended;
  onCall(KXXR_TERMINATE, [&](KXCXP& parameters, KXCD&) { ended.push_back(parameters.ExitId); });
  // The queue manager needs a thread, too, and has it by the time that it answers.
  pthread_attr_t usual, enormous;
  pthread_getattr_default_np(&usual);
  pthread_getattr_default_np(&enormous);
  pthread_attr_setstacksize(&enormous, std::size_t{1} << 50);
  queueManager.failNext(standin::Step::initialData,
                        {.edit = [&](standin::Bytes&) { pthread_setattr_default_np(&enormous); }});
  EXPECT_EQ(application.connect().compCode, KXCC_FAILED);
  pthread_setattr_default_np(&usual);
  EXPECT_EQ(ended, (std::vector{KXXT_SEND, KXXT_SECURITY}));
  EXPECT_FALSE(isExitLibraryLoaded());
  isInOrder = false;
}

// The exit's block holds the user of whoever has called it last.
TEST_F(BusyExits, OfSecurityLogEachThreadOnAsItsOwnUser) {
  const standin::QueueManager guarded({.user = "GOOD",
                                       .password = "the right one",
                                       .exits = {.security = [](auto&) { return std::nullopt; }}});
  const auto applicationOf = [&](bool isGood) {
    Application made(guarded);
    made.definition.Version = KXCD_LAST_VERSION;
    setField(made.definition.SecurityExit, sampleExit("copying"));
    made.logOnAs(isGood ? "GOOD" : "EVIL", isGood ? "the right one" : "a wrong one");
    return made;
  };
  kx::setTraceSink([](std::string_view) {});
  auto first = applicationOf(true);  // keeps the socket
  ASSERT_EQ(first.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  std::vector<std::jthread> threads;
  for (const bool isGood : {true, false, true, false, true, false, true, false}) {
    threads.emplace_back([=] {
      auto member = applicationOf(isGood);
      const Answer right = isGood ? done : failed(KXRC_CHANNEL_NOT_AVAILABLE);
      for (int round = 0; round < 25; ++round) {
        EXPECT_EQ(member.connect(KXCNO_HANDLE_SHARE_BLOCK), right);
        if (member.answer == done) member.disconnect();
      }
    });
  }
  threads.clear();
  kx::setTraceSink({});
  EXPECT_EQ(first.disconnect(), done);
}

// The partner closes a socket once all its conversations have ended, so no other connect may join it then.
TEST_F(BusyExits, OfSecurityMayRefuseTheOnlyLogonOfASocket) {
  standin::QueueManager partner({.exits = {.security = [](auto&) { return std::nullopt; }}});
  Application first(partner);
  first.definition.Version = KXCD_LAST_VERSION;
  first.definition.SharingConversations = 2;
  setField(first.definition.SecurityExit, sampleExit("delegating"));
  Application second = first, refused = first, late = first;
  ASSERT_EQ(first.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  ASSERT_EQ(second.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  ASSERT_EQ(partner.counters().sockets, 1) << "which is full now";

  std::atomic<bool> refuses = true;
  onCall(KXXR_SECURITY_PARAMETERS, [&](KXCXP& parameters, KXCD&) {
    if (refuses.exchange(false)) parameters.ExitResponse = KXXA_CLOSE;
  });
  partner.failNext(standin::Step::endConversation, {.noReply = true});
  std::jthread refusal(
      [&] { EXPECT_EQ(refused.connect(KXCNO_HANDLE_SHARE_BLOCK), failed(KXRC_CHANNEL_NOT_AVAILABLE)); });
  EXPECT_TRUE(eventually([&] { return partner.requests(standin::Step::endConversation) == 1; }));
  EXPECT_EQ(late.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  EXPECT_EQ(partner.counters().sockets, 3);

  partner.breakConnections();
  refusal.join();
  for (Application* each : {&first, &second, &late}) each->disconnect();
}

// ---- A transaction monitor ----

using BusyMonitor = BusyExits;

TEST_F(BusyMonitor, IsRefusedADisconnectWhileTheConnectGoesOn) {
  static Answer inner;
  reqBANTInit(
      [](KXHCONN hconn, std::int32_t*, std::int32_t*) { KXDISC(&hconn, &inner.compCode, &inner.reason); });
  EXPECT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  reqBANTInit(nullptr);
  EXPECT_EQ(inner, failed(KXRC_CALL_IN_PROGRESS));
  EXPECT_EQ(application.put1("Q", "one"), done);
  EXPECT_EQ(application.disconnect(), done);
}

}  // namespace
