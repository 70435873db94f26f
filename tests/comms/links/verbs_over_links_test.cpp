// Applications whose channel names NetBIOS, SPX or LU 6.2, against the stand-in.
#include <kxclient/kxi_xa.h>

#include <barrier>
#include <optional>
#include <random>
#include <thread>

#include "lib/wire/protocol.h"
#include "tests/client/exits/sealed_segments.h"
#include "tests/comms/links/over_links.h"

namespace {

using standin::Bytes;
using standin::Step;

std::string pattern(std::size_t length, unsigned seed = 0) {
  std::string data(length, '\0');
  for (std::size_t i = 0; i < length; ++i) data[i] = static_cast<char>(i * 7 + i / 251 + seed);
  return data;
}

class VerbsOverLinks : public OverEachLink {
 protected:
  void TearDown() override {
    if (!queueManager) return;
    if (application->hconn != KXHCONN_NONE) application->disconnect();
    EXPECT_TRUE(queueManager->waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    if (!sendsDamage) {
      EXPECT_EQ(queueManager->problems(), "");
    }
  }

  void start(standin::Options options = {}) {
    queueManager.emplace(onAllLinks(std::move(options)));
    queueManager->defineQueue("Q");
    application.emplace(newApplication());
  }
  Application newApplication() const {
    Application made(*queueManager);
    useTransport(&made.definition, GetParam());
    return made;
  }
  void connectAndOpen() {
    ASSERT_EQ(application->connect(), done) << errorLog();
    ASSERT_EQ(application->open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
  }
  void expectRoundTrip(std::size_t length) {
    SCOPED_TRACE(length);
    const auto sent = pattern(length);
    ASSERT_EQ(application->put(queue, sent), done) << errorLog();
    std::string got(length + 1, '.');
    ASSERT_EQ(application->get(queue, &got), done) << errorLog();
    EXPECT_TRUE(got == sent);
  }

  std::optional<standin::QueueManager> queueManager;
  std::optional<Application> application;
  KXHOBJ queue = KXHOBJ_NONE;
  bool sendsDamage = false;
};

TEST_P(VerbsOverLinks, CarryMessagesOfEverySizeAfterALogon) {
  start({.user = "alice", .password = "wonderland"});
  application->logOnAs("alice", "looking-glass");
  EXPECT_EQ(application->connect(), failed(KXRC_CHANNEL_NOT_AVAILABLE));
  application->logOnAs("alice", "wonderland");
  ASSERT_NO_FATAL_FAILURE(connectAndOpen());
  for (const std::size_t length : {0, 1, 533, 70'000, 4 << 20}) expectRoundTrip(length);
  for (std::size_t length = 3500; length < 3700; ++length) expectRoundTrip(length);  // segments about 4,094
  EXPECT_EQ(application->disconnect(), done);
  EXPECT_TRUE(queueManager->waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
  EXPECT_EQ(queueManager->counters().lost, 0);
}

// The string of the open has no place for a TP name, so LU 6.2 goes through side information.
TEST_P(VerbsOverLinks, TakePartInAGlobalTransaction) {
  start();
  dataDirectory().write("links/side-information",
                        "Destination:\nName=ORDERS\nPartnerLU=LOCAL.LU\nTPName=QM1\n");
  const char* partner = GetParam().type == kx::transportLu62 ? "ORDERS" : GetParam().partner;
  auto info = std::string("qmname=STANDIN,channel=CH,trptype=") + GetParam().stanza + ",conname=" + partner;
  const xa_switch_t* xa = kxXaSwitch(0);
  XID xid{7, 1, 1, "gb"};
  ASSERT_EQ(xa->xa_open_entry(info.data(), 1, TMNOFLAGS), XA_OK) << errorLog();
  KXCONN("STANDIN", &application->hconn, &application->answer.compCode, &application->answer.reason);
  ASSERT_EQ(application->answer, done) << errorLog();
  EXPECT_EQ(xa->xa_start_entry(&xid, 1, TMNOFLAGS), XA_OK);
  EXPECT_EQ(application->put1("Q", "order", KXPMO_SYNCPOINT), done);
  EXPECT_EQ(xa->xa_end_entry(&xid, 1, TMSUCCESS), XA_OK);
  EXPECT_EQ(xa->xa_prepare_entry(&xid, 1, TMNOFLAGS), XA_OK);
  EXPECT_EQ(queueManager->messages("Q").size(), 0U);
  EXPECT_EQ(xa->xa_commit_entry(&xid, 1, TMNOFLAGS), XA_OK);
  EXPECT_EQ(queueManager->messages("Q").size(), 1U);
  EXPECT_EQ(application->disconnect(), done);
  EXPECT_EQ(xa->xa_close_entry(info.data(), 1, TMNOFLAGS), XA_OK);
}

TEST_P(VerbsOverLinks, KeepSegmentsWithinWhatTheTransportCanCount) {
  configure(std::string(GetParam().stanza) + ":\nMaxTranSize=200000\n");
  start();
  ASSERT_NO_FATAL_FAILURE(connectAndOpen());
  expectRoundTrip(500'000);
  EXPECT_EQ(queueManager->lastRequest(Step::put).size() > 65535, GetParam().type == kx::transportLu62);
}

TEST_P(VerbsOverLinks, CommitBackOutAndPutWithoutWaiting) {
  start();
  ASSERT_NO_FATAL_FAILURE(connectAndOpen());
  EXPECT_EQ(application->put(queue, "undone", KXPMO_SYNCPOINT), done);
  EXPECT_EQ(application->backOut(), done);
  for (int i = 0; i < 600; ++i)
    ASSERT_EQ(application->put(queue, std::to_string(i), KXPMO_SYNCPOINT | KXPMO_ASYNC_RESPONSE), done);
  EXPECT_TRUE(queueManager->messages("Q").empty());
  EXPECT_EQ(application->commit(), done);
  EXPECT_LT(queueManager->requests(Step::serviceProvider), 10);
  const auto messages = queueManager->messages("Q");
  ASSERT_EQ(messages.size(), 600U);
  for (std::size_t i = 0; i < messages.size(); ++i) ASSERT_EQ(messages[i].data, std::to_string(i));
}

TEST_P(VerbsOverLinks, WakeAGetThatHasWaitedThroughHeartbeats) {
  start();
  application->definition.HeartbeatInterval = 1;
  ASSERT_NO_FATAL_FAILURE(connectAndOpen());
  std::jthread waker([this] {
    EXPECT_TRUE(queueManager->waitUntil([](const standin::Counters& now) { return now.waitingGets == 1; }));
    for (int i = 0; i < 6000 && queueManager->requests(Step::heartbeat) < 2; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    queueManager->put("Q", {.data = "at last"});
  });
  std::string got(100, '.');
  EXPECT_EQ(application->get(queue, &got, KXGMO_WAIT, 120'000), done);
  EXPECT_EQ(got, "at last");
  EXPECT_GE(queueManager->requests(Step::heartbeat), 2);
}

TEST_P(VerbsOverLinks, RunWithCompressionAndExits) {
  int securityMessages = 0;
  const auto answerSecurity = [&securityMessages](const Bytes&) {
    return ++securityMessages == 1 ? std::optional(Bytes{'h', 'i'}) : std::nullopt;
  };
  start({.maxSegmentSize = 32000,
         .compression = 15,
         .exits = {.security = answerSecurity, .receive = unsealSegment, .send = sealSegment}});
  KXCD& definition = application->definition;
  definition.HdrCompList[0] = KXCOMPRESS_SYSTEM;
  definition.MsgCompList[0] = KXCOMPRESS_ZLIB_FAST;
  fillField(definition.SecurityExit, KX_BUILD_DIRECTORY "/sample_channel_exits.so(talking)");
  fillField(definition.SecurityUserData, "hello");
  fillField(definition.SendExit, KX_BUILD_DIRECTORY "/sample_channel_exits.so(sealing)");
  fillField(definition.ReceiveExit, KX_BUILD_DIRECTORY "/sample_channel_exits.so(unsealing)");
  ASSERT_NO_FATAL_FAILURE(connectAndOpen());
  EXPECT_GE(securityMessages, 1);
  queueManager->failNext(Step::get, {.heartbeats = 2});
  for (const std::size_t length : {0, 5000, 200'000}) expectRoundTrip(length);
  EXPECT_NE(queueManager->lastRequest(Step::put)[kx::tshFlags2] & kx::flowDataCompressed, 0);
  EXPECT_EQ(application->disconnect(), done);
}

TEST_P(VerbsOverLinks, ServeEightThreadsThatConnectAtOnce) {
  constexpr unsigned threads = 8, messages = 1000;
  start();
  std::barrier together(threads);
  std::vector<std::jthread> running;
  for (unsigned number = 0; number < threads; ++number)
    running.emplace_back([&, number] {
      const auto name = std::string("Q").append(std::to_string(number));
      queueManager->defineQueue(name);
      auto own = newApplication();
      KXHOBJ ownQueue = KXHOBJ_NONE;
      together.arrive_and_wait();
      ASSERT_EQ(own.connect(), done);
      ASSERT_EQ(own.open(name, KXOO_INPUT_SHARED | KXOO_OUTPUT, &ownQueue), done);
      for (unsigned i = 0; i < messages; ++i) ASSERT_EQ(own.put(ownQueue, pattern(i, number)), done);
      std::string got;
      for (unsigned i = 0; i < messages; ++i) {
        got.resize(messages);
        ASSERT_EQ(own.get(ownQueue, &got), done);
        ASSERT_TRUE(got == pattern(i, number)) << i;
      }
      EXPECT_EQ(own.get(ownQueue, &got), failed(2033));
      EXPECT_EQ(own.disconnect(), done);
    });
}

// More often than NetBIOS has sessions.
TEST_P(VerbsOverLinks, LeaveNothingOpenWhenThePartnerDiesInAVerb) {
  start();
  std::ptrdiff_t before = 0;
  for (std::size_t round = 0; round < 12; ++round) {
    ASSERT_NO_FATAL_FAILURE(connectAndOpen());
    ASSERT_EQ(application->put(queue, pattern(100'000)), done);
    queueManager->failNext(Step::get, {.breakOffAfter = round * round * 700});
    std::string got(100'000, '.');
    EXPECT_EQ(application->get(queue, &got), failed(2009));
    application->disconnect();
    queueManager->stop();
    if (round == 0) before = openDescriptors();
    EXPECT_EQ(openDescriptors(), before);
    queueManager->start();
  }
  EXPECT_NE(errorLog().find(GetParam().name), std::string::npos) << errorLog();
}

TEST_P(VerbsOverLinks, AreNeverCarriedInTheClearWhenTheChannelNamesACipherSpec) {
  start();
  fillField(application->definition.SSLCipherSpec, "TLS_RSA_WITH_AES_128_CBC_SHA256");
  EXPECT_EQ(application->connect(), failed(2393));
  EXPECT_EQ(queueManager->requests(Step::initialData), 0);
  EXPECT_NE(errorLog().find("9635"), std::string::npos) << errorLog();
}

// The damage lies in front of the message's data, which no transport can check. The link closes behind it,
// since none of the three has a time-out.
TEST_P(VerbsOverLinks, NeverTakeADamagedReplyForAWholeMessage) {
  sendsDamage = true;
  std::mt19937 random(62);
  std::atomic<bool> damagesRecords = false;
  const auto damage = [&random](Bytes& bytes, std::size_t within) {
    switch (random() % 3) {
      case 0: bytes.resize(random() % (bytes.size() - 8)); break;
      case 1: bytes[random() % within] ^= static_cast<std::uint8_t>(1 + random() % 255); break;
      default: std::ranges::generate(bytes, [&random] { return static_cast<std::uint8_t>(random()); });
    }
  };
  standin::Options options;
  options.links.editRecords = [&](Bytes& records) {
    if (!damagesRecords.exchange(false)) return true;
    damage(records, 13);
    return false;
  };
  start(std::move(options));

  const auto sent = pattern(6000);
  int refused = 0;
  for (int round = 0; round < 150; ++round) {
    ASSERT_NO_FATAL_FAILURE(connectAndOpen());
    ASSERT_EQ(application->put(queue, sent), done);
    if (round % 2 == 0 && GetParam().type != kx::transportSpx)
      damagesRecords = true;
    else
      queueManager->failNext(Step::get,
                             {.edit = [&](Bytes& reply) { damage(reply, 8); }, .breakOffAfter = 1 << 20});
    std::string got(sent.size(), '.');
    if (application->get(queue, &got).compCode == KXCC_FAILED)
      ++refused;
    else
      ASSERT_TRUE(got == sent) << round;
    application->disconnect();
    ASSERT_TRUE(queueManager->waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
  }
  EXPECT_GT(refused, 140);
}

INSTANTIATE_TEST_SUITE_P(Transports, VerbsOverLinks, testing::Values(netbios, netbiosInOneStep, spx, lu62));

}  // namespace
