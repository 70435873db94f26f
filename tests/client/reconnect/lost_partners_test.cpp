// Partners that are lost and hang: who waits for them, and for how long.
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <optional>
#include <thread>
#include <tuple>
#include <vector>

#include "tests/client/reconnect/reconnect_fixture.h"

namespace {

constexpr std::int32_t options = KXCNO_RECONNECT | KXCNO_HANDLE_SHARE_BLOCK | KXCNO_ALL_CONVERSATIONS_SHARE;

Application at(const standin::QueueManager& first, const standin::QueueManager& standby) {
  Application application(first);
  (first.address() + "," + standby.address())
      .copy(application.definition.ConnectionName, sizeof application.definition.ConnectionName);
  return application;
}

// Its port accepts, and nothing is answered.
void hang(standin::QueueManager& queueManager) {
  queueManager.stall();
  queueManager.breakConnections();
}

// Applications with a definition, or without one by KXSERVER.
class Fleet {
 public:
  Fleet(int size, const Application& model, bool hasDefinition = true) : applications_(size, model) {
    KXCNO cno = KXCNO_DEFAULT;
    cno.Version = 5;
    cno.Options = options;
    for (Application& application : applications_) {
      if (hasDefinition) cno.ClientConnPtr = &application.definition;
      KXCONNX("", &cno, &application.hconn, &application.answer.compCode, &application.answer.reason);
      EXPECT_EQ(application.answer, done);
      EXPECT_EQ(events_.listenTo(application.hconn), done);
    }
  }
  ~Fleet() {
    for (Application& application : applications_) application.disconnect();
  }

  bool isBack() { return events_.await(KXRC_RECONNECTED, std::ssize(applications_)); }
  bool hasHeard(std::int32_t reason) {
    const auto reasons = events_.reasons();
    return std::ranges::find(reasons, reason) != reasons.end();
  }
  auto count(std::int32_t reason) { return events_.count(reason); }
  void onEvent(EventLog::Action action) { events_.onEvent(std::move(action)); }
  std::vector<Application>& applications() { return applications_; }

 private:
  EventLog events_;
  std::vector<Application> applications_;
};

TEST(LostPartner, HoldsUpNoConnectionToAnother) {
  configureReconnection();
  standin::QueueManager hanging({.identifier = "HANGING"}), healthy({.identifier = "HEALTHY"});
  Fleet waiting(2, Application(hanging)), others(2, Application(healthy));
  hang(hanging);
  ASSERT_TRUE(hanging.waitUntil([](const standin::Counters& now) { return now.accepted == 2; }));

  healthy.stop();
  healthy.start();
  EXPECT_TRUE(others.isBack());
  EXPECT_EQ(hanging.counters().accepted, 2);
  EXPECT_FALSE(waiting.hasHeard(KXRC_RECONNECTED));
  hanging.resume();
  EXPECT_TRUE(waiting.isBack());
}

// The waits for a silent partner in short.
void configureShortWaits(int seconds, int reconnectTimeout, const std::string& delays = "(0)(2,3)(10,7)") {
  const std::string wait = std::to_string(seconds);
  static const std::string file = dataDirectory().write(
      "short.ini", "CHANNELS:\n  ReconDelay=" + delays +
                       "\n  KXReconnectTimeout=" + std::to_string(reconnectTimeout) +
                       "\nTCP:\n  BlockingReceiveTimeout=" + wait + "\n  Connect_Timeout=" + wait + "\n");
  setenv("KXCLNTCF", file.c_str(), 1);
}

// The time-out of the reconnection is shorter than an attempt, or all event handlers give up during the
// first. They hear behind it because the last delay is over, or because one of them has given up.
class GivenUpPartner : public testing::TestWithParam<std::tuple<int, std::string, bool>> {};
INSTANTIATE_TEST_SUITE_P(Cases, GivenUpPartner,
                         testing::Values(std::tuple(2, "(0)(2,3)(10,7)", false),
                                         std::tuple(200, "(0)(2,3)(10,7)", true),
                                         std::tuple(200, "(0)(100)(60000)", true)));

TEST_P(GivenUpPartner, IsWaitedForOnce) {
  const auto& [reconnectTimeout, delays, byHandlers] = GetParam();
  configureShortWaits(5, reconnectTimeout, delays);
  standin::QueueManager hanging;
  std::atomic<bool> isEnding = false;
  Fleet fleet(5, Application(hanging));
  fleet.onEvent([&](KXHCONN, KXCBC* context) {
    if (isEnding) context->ReconnectDelay = -1;
  });
  hang(hanging);
  ASSERT_TRUE(hanging.waitUntil([](const standin::Counters& now) { return now.accepted == 2; }));
  isEnding = byHandlers;
  std::vector<std::jthread> threads;
  for (Application& application : fleet.applications())
    threads.emplace_back([&] { EXPECT_EQ(application.put1("Q", "x"), failed(KXRC_RECONNECT_FAILED)); });
  threads.clear();
  EXPECT_EQ(hanging.counters().accepted, 2);
  hanging.resume();
}

// All hear behind the first attempt anyway, since the last delay is over.
TEST(LostPartner, LetsNoHandlerHearTwiceWhenOneGivesUp) {
  constexpr int size = 3;
  configureShortWaits(2, 200, "(100)(0)");
  standin::QueueManager hanging;
  Fleet fleet(size, Application(hanging));
  std::atomic<int> heard = 0;  // between the first attempt and the second
  fleet.onEvent([&](KXHCONN, KXCBC* context) {
    if (context->Reason != KXRC_RECONNECTING || hanging.counters().accepted != 2) return;
    if (++heard == 1) context->ReconnectDelay = -1;
  });
  hang(hanging);
  ASSERT_TRUE(hanging.waitUntil([](const standin::Counters& now) { return now.accepted > 2; }));
  EXPECT_LE(heard, size);
  hanging.resume();
}

constexpr std::chrono::milliseconds longWait(1100);
standin::Fault refusal(std::int32_t reason, std::chrono::milliseconds delay = {}) {
  return {.result = standin::Result{KXCC_FAILED, reason}, .delay = delay};
}

// Each takes longer than a second, and the first one fails.
TEST(LostPartner, LetsAHandlerHearOfItsOwnAttemptsAlone) {
  constexpr int size = 3;
  configureShortWaits(20, 200, "(0)(100)(60000)");
  standin::QueueManager partner;
  Fleet fleet(size, Application(partner));
  partner.failNext(standin::Step::connect, refusal(KXRC_QUEUE_MANAGER_UNAVAILABLE, longWait));
  partner.failNext(standin::Step::connect, {.times = 0, .delay = longWait});
  partner.breakConnections();
  EXPECT_TRUE(fleet.isBack());
  EXPECT_EQ(fleet.count(KXRC_RECONNECTING), size + 1);
}

// Holds up a consumer's turn, so that its connection is not at rest.
class Gate {
 public:
  void consumeFrom(Application& application) {
    KXCBD consumer = KXCBD_DEFAULT;
    consumer.CallbackArea = this;
    consumer.CallbackFunction = [](KXHCONN, KXMD*, KXGMO*, void*, KXCBC* context) {
      static_cast<Gate*>(context->CallbackArea)->pass();
    };
    KXMD md = KXMD_DEFAULT;
    KXGMO gmo = getOptions(KXGMO_NO_SYNCPOINT);
    KXCTLO control = KXCTLO_DEFAULT;
    KXHOBJ queue = KXHOBJ_NONE;
    Answer answer;
    ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED, &queue), done);
    isOpen_ = isReached_ = false;
    KXCB(application.hconn, KXOP_REGISTER, &consumer, queue, &md, &gmo, &answer.compCode, &answer.reason);
    KXCTL(application.hconn, KXOP_START, &control, &answer.compCode, &answer.reason);
    ASSERT_EQ(answer, done);
    isReached_.wait(false);
  }
  void open() {
    isOpen_ = true;
    isOpen_.notify_all();
  }

 private:
  void pass() {
    isReached_ = true;
    isReached_.notify_all();
    isOpen_.wait(false);
  }

  std::atomic<bool> isOpen_ = false, isReached_ = false;
};

// The attempts of the others, which all succeed, take longer than the time-out of the reconnection.
TEST(LostPartner, GivesATurnToWhoComesToRestLate) {
  configureShortWaits(20, 3);
  standin::QueueManager partner;
  partner.defineQueue("Q");
  partner.put("Q", {"x"});
  Fleet fleet(4, Application(partner));
  Application late(partner);
  EventLog events;
  Gate gate;
  ASSERT_EQ(late.connect(options), done);
  ASSERT_EQ(events.listenTo(late.hconn), done);
  gate.consumeFrom(late);

  const int connects = partner.requests(standin::Step::connect);
  partner.failNext(standin::Step::connect, {.times = 0, .delay = longWait});
  partner.breakConnections();
  while (partner.requests(standin::Step::connect) == connects) std::this_thread::yield();
  gate.open();
  EXPECT_TRUE(events.await(KXRC_RECONNECTED));
  EXPECT_TRUE(fleet.isBack());
  late.disconnect();
}

// The record of the connection is the same one, and it was due when it was given up.
TEST(LostPartner, LeavesNothingToTheNextConnectOfItsThread) {
  configureShortWaits(2, 200);
  standin::QueueManager partner;
  partner.defineQueue("Q");
  for (int i = 0; i < 2; ++i) partner.put("Q", {"x"});
  EventLog othersEvents, events;
  Application other(partner), application(partner);
  Gate gate;
  const auto connect = [&] {
    ASSERT_EQ(application.connect(KXCNO_RECONNECT), done);
    ASSERT_EQ(events.listenTo(application.hconn), done);
    gate.consumeFrom(application);
  };
  ASSERT_EQ(other.connect(options), done);
  ASSERT_EQ(othersEvents.listenTo(other.hconn), done);
  connect();

  hang(partner);
  ASSERT_TRUE(partner.waitUntil([](const standin::Counters& now) { return now.accepted == 2; }));
  gate.open();
  ASSERT_TRUE(partner.waitUntil([](const standin::Counters& now) { return now.accepted == 3; }));
  events.onEvent([](KXHCONN, KXCBC* context) { context->ReconnectDelay = -1; });
  ASSERT_TRUE(events.await(KXRC_RECONNECT_FAILED));
  events.onEvent([](KXHCONN, KXCBC*) {});
  partner.resume();
  ASSERT_TRUE(othersEvents.await(KXRC_RECONNECTED));

  connect();
  partner.breakConnections();
  EXPECT_TRUE(othersEvents.await(KXRC_RECONNECTED, 2));
  EXPECT_EQ(std::ranges::count(events.reasons(), KXRC_RECONNECTED), 0) << "while a callback is at work";
  gate.open();
  EXPECT_TRUE(events.await(KXRC_RECONNECTED));
  application.disconnect();
  other.disconnect();
}

// A port that answers no SYN: the queue of its listener is full.
class DeafPort {
 public:
  explicit DeafPort(std::uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    address.sin_port = htons(port);
    const auto* generic = reinterpret_cast<const sockaddr*>(&address);
    const int on = 1;
    setsockopt(sockets_[0], SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    EXPECT_EQ(bind(sockets_[0], generic, sizeof address), 0);
    EXPECT_EQ(listen(sockets_[0], 0), 0);
    for (std::size_t i = 1; i < sockets_.size(); ++i) connect(sockets_[i], generic, sizeof address);
  }
  ~DeafPort() {
    for (const int socket : sockets_) close(socket);
  }
  DeafPort(const DeafPort&) = delete;
  DeafPort& operator=(const DeafPort&) = delete;

 private:
  static int makeSocket() { return socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0); }
  std::array<int, 4> sockets_{makeSocket(), makeSocket(), makeSocket(), makeSocket()};
};

// With a definition of the application's own, or by KXSERVER; and whether the address answers no SYN.
class HangingFirstAddress : public testing::TestWithParam<std::tuple<bool, bool>> {};
INSTANTIATE_TEST_SUITE_P(Cases, HangingFirstAddress, testing::Combine(testing::Bool(), testing::Bool()));

TEST_P(HangingFirstAddress, IsWaitedForOnce) {
  constexpr int size = 25;
  const auto [hasDefinition, isDeaf] = GetParam();
  configureShortWaits(4, 200);
  standin::QueueManager first, standby;
  const std::string addresses = first.address() + "," + standby.address();
  setenv("KXSERVER", ("ANY/TCP/" + addresses).c_str(), 1);
  Application model(first);
  addresses.copy(model.definition.ConnectionName, sizeof model.definition.ConnectionName);
  Fleet fleet(size, model, hasDefinition);
  EXPECT_EQ(first.counters().sockets, 3);

  std::optional<DeafPort> port;
  if (isDeaf) {
    standby.stop();
    first.stop();
    port.emplace(first.port());
    standby.start();
  } else {
    hang(first);
  }
  EXPECT_TRUE(standby.waitUntil([](const standin::Counters& now) { return now.connections == size; }));
  EXPECT_EQ(standby.counters().sockets, 3);
  EXPECT_EQ(first.counters().accepted, isDeaf ? 3 : 4);
}

// Whether the definition names a second address. The first one is well again by then.
class LaterConnect : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(BySecondAddress, LaterConnect, testing::Bool());

TEST_P(LaterConnect, JoinsThoseThatAreBack) {
  constexpr int size = 3;
  const bool hasSecond = GetParam();
  configureShortWaits(20, 60);
  standin::QueueManager first, standby;
  Fleet fleet(size, hasSecond ? at(first, standby) : Application(first));
  first.stop();
  EXPECT_TRUE(!hasSecond || fleet.isBack());
  first.start();
  EXPECT_TRUE(fleet.isBack());

  Application later = fleet.applications().front();
  ASSERT_EQ(later.connect(options), done);
  const standin::Counters there = (hasSecond ? standby : first).counters();
  EXPECT_EQ(there.connections, size + 1);
  EXPECT_EQ(there.sockets, 1);
  later.disconnect();
}

// The first one to be re-established finds the first address away, and the others find it well again.
TEST(LostPartner, LeavesItsConnectionsTogether) {
  constexpr int size = 3;
  configureShortWaits(20, 60);
  standin::QueueManager first, standby;
  Fleet fleet(size, at(first, standby));
  fleet.onEvent([&](KXHCONN, KXCBC* context) {
    if (context->Reason == KXRC_RECONNECTED && first.counters().accepted == 1) first.start();
  });
  first.stop();
  EXPECT_TRUE(fleet.isBack());
  EXPECT_EQ(standby.counters().connections, size);
}

// While it opens the handles again, the first address refuses one for now, or hangs.
class SlowReopening : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(ByHanging, SlowReopening, testing::Bool());

TEST_P(SlowReopening, LeadsElsewhereOnlyWhenThePartnerHangs) {
  constexpr int size = 3;
  const bool hangs = GetParam();
  configureShortWaits(2, 200);
  standin::QueueManager first, standby;
  for (auto* each : {&first, &standby}) each->defineQueue("Q");
  Application model = at(first, standby);
  model.definition.Version = KXCD_LAST_VERSION;
  model.definition.HeartbeatInterval = 2;
  Fleet fleet(size, model);
  for (Application& application : fleet.applications()) {
    KXHOBJ queue = KXHOBJ_NONE;
    ASSERT_EQ(application.open("Q", KXOO_INPUT_SHARED, &queue), done);
  }

  const int opens = first.requests(standin::Step::open);
  first.failNext(standin::Step::open,
                 hangs ? standin::Fault{.noReply = true} : refusal(KXRC_OBJECT_IN_USE, longWait));
  first.breakConnections();
  while (first.requests(standin::Step::open) == opens) std::this_thread::yield();
  if (hangs) first.stall();
  EXPECT_TRUE(fleet.isBack());
  EXPECT_EQ((hangs ? standby : first).counters().connections, size);
  EXPECT_EQ(first.counters().accepted, hangs ? 2 : 3);
}

// At the second address somebody else has the queue, and the others stay there on a socket with room.
TEST(ExclusiveReader, ReturnsToItsQueueManager) {
  configureShortWaits(20, 60);
  standin::QueueManager first, standby;
  for (auto* each : {&first, &standby}) each->defineQueue("Q");
  Application rival(standby), reader = at(first, standby);
  Fleet others(3, reader);
  EventLog events;
  KXHOBJ queue = KXHOBJ_NONE;
  ASSERT_EQ(rival.connect(), done);
  ASSERT_EQ(reader.connect(options), done);
  ASSERT_EQ(events.listenTo(reader.hconn), done);
  for (Application* each : {&rival, &reader})
    ASSERT_EQ(each->open("Q", KXOO_INPUT_EXCLUSIVE | KXOO_OUTPUT, &queue), done);

  first.failNext(standin::Step::connect, refusal(KXRC_QUEUE_MANAGER_UNAVAILABLE, longWait));
  first.breakConnections();
  EXPECT_TRUE(others.isBack());
  EXPECT_TRUE(events.await(KXRC_RECONNECTED));
  EXPECT_EQ(reader.put(queue, "x"), done);
  EXPECT_EQ(first.depth("Q"), 1U);
  reader.disconnect();
  rival.disconnect();
}

// Its own is the second one, which has been silent for nobody. The first has refused a logon, and is well.
TEST(BoundConnection, IsNotLedAwayFromItsQueueManager) {
  configureShortWaits(20, 60);
  standin::QueueManager first({.identifier = "FIRST"}), standby({.identifier = "STANDBY"});
  standby.defineQueue("Q");
  Application bound = at(first, standby);
  EventLog events;
  KXHOBJ queue = KXHOBJ_NONE;
  first.stop();
  ASSERT_EQ(bound.connect(KXCNO_RECONNECT_Q_MGR), done);
  ASSERT_EQ(events.listenTo(bound.hconn), done);
  ASSERT_EQ(bound.open("Q", KXOO_INPUT_EXCLUSIVE, &queue), done);
  first.start();

  first.failNext(standin::Step::connect, refusal(KXRC_QUEUE_MANAGER_UNAVAILABLE, longWait));
  standin::Fault isInUse = refusal(KXRC_OBJECT_IN_USE);
  isInUse.times = 3;
  standby.failNext(standin::Step::open, isInUse);
  standby.breakConnections();
  EXPECT_TRUE(events.await(KXRC_RECONNECTED));
  EXPECT_EQ(standby.counters().connections, 1);
  bound.disconnect();
}

// Another connection has found its queue manager silent, and has gone elsewhere.
TEST(LostPartner, IsAskedAgainByWhoMayGoNowhereElse) {
  configureShortWaits(2, 200);
  standin::QueueManager first({.identifier = "FIRST"}), standby({.identifier = "STANDBY"});
  Application free = at(first, standby), bound = free;
  EventLog freeEvents, boundEvents;
  ASSERT_EQ(free.connect(options), done);
  ASSERT_EQ(freeEvents.listenTo(free.hconn), done);
  ASSERT_EQ(bound.connect(KXCNO_RECONNECT_Q_MGR | KXCNO_NO_CONVERSATION_SHARING), done);
  ASSERT_EQ(boundEvents.listenTo(bound.hconn), done);
  boundEvents.onEvent([&](KXHCONN, KXCBC* context) {
    if (standby.counters().accepted == 0) context->ReconnectDelay = 1000;
  });

  first.failNext(standin::Step::initialData, {.noReply = true});
  first.breakConnections();
  EXPECT_TRUE(freeEvents.await(KXRC_RECONNECTED));
  EXPECT_TRUE(boundEvents.await(KXRC_RECONNECTED));
  EXPECT_TRUE(standby.waitUntil([](const standin::Counters& now) { return now.connections == 1; }));
  EXPECT_EQ(first.counters().connections, 1);
  free.disconnect();
  bound.disconnect();
}

}  // namespace
