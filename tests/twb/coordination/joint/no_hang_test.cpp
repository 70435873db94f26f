// The application and the manager both work on the same instances, and neither holds the other up.
#include <algorithm>

#include "tests/twb/coordination/joint/managed_ends.h"

namespace coordinated {
namespace {

// Repeats a step on a thread of its own, which is born on the caller's host. It ends when it has done its
// share: while the API mutexes are never free, a new instance's event 100 waits behind all that is deferred.
class Worker {
 public:
  explicit Worker(std::function<void(int round)> step)
      : thread_([this, step, end = Clock::now() + 5s] {
          for (; rounds < 2 || Clock::now() < end; ++rounds) EXPECT_NO_THROW(step(rounds));
          isDone = true;
        }) {}

  std::atomic<bool> isDone = false;
  std::atomic<int> rounds = 0;

 private:
  std::jthread thread_;
};

// Each kind in turn, for one of the first topics.
Request someRequest(const Node& node, int turn) {
  constexpr std::pair<int, int> Kinds[] = {{SetRxLogLevel, SetTxLogLevel},
                                           {SetRxConfig, SetTxConfig},
                                           {SetRxLatency, SetTxLatency},
                                           {ResetRxStatistics, ResetTxStatistics},
                                           {ResetRxTopicStatistics, ResetTxTopicStatistics},
                                           {ResetRxLatency, ResetTxLatency}};
  const auto [forReceiver, forTransmitter] = Kinds[turn % std::ssize(Kinds)];
  return {.type = node.identity.type == ReceiverNode ? forReceiver : forTransmitter,
          .node = node.id,
          .level = 4,
          .topicHandle = turn % 5,
          .topic = "orders",
          .text = forReceiver == SetRxConfig ? "LATENCYMONSAMPLERATE=500" : "monitor_level=2"};
}

TEST(NoHang, TopicsAndInstancesComeAndGoWhileTheManagerPushesAsksAndWatches) {
  const EmptyStore store;
  const Mapping ledger{.group = "239.9.8.6", .port = MappedPort + 1, .store = store.location("ledger")};
  // A request that is held up for this long counts as a hang.
  Link link{.managers = {}, .requestTimeoutMilli = 10000};
  WatchedPair pair(
      {.monitoringLevel = 3, .monitoringIntervalMilli = 10, .table = {{"ledger", ledger}, {"orders", {}}}},
      link);
  Manager& manager = pair.manager;
  link.managers = {manager.endpoint()};
  pair.network.wire().stopRecording();
  const Host& host = pair.network[0];
  const auto visit = host.enter();
  {
    Worker outlets([&](int round) {
      constexpr int Transports[] = {VYR_TRANSPORT_MBU, VYR_TRANSPORT_UDP_UNICAST, VYR_TRANSPORT_MBU_LB};
      EXPECT_EQ(errorOfOutlet(pair.transmitter, mappedOutlet("orders", Transports[round % 3])), 0);
      EXPECT_EQ(errorOfOutlet(pair.transmitter, mappedOutlet("ledger")), 0);
      std::this_thread::sleep_for(5ms);  // a closed topic lingers in its slot
    });
    Worker inboxes([&](int) {
      EXPECT_EQ(errorOfInbox(pair.receiver, mappedInbox("orders")), 0);
      EXPECT_EQ(errorOfInbox(pair.receiver, durableInbox("ledger", "first")), 0);
    });
    // Every other instance has a client of its own, which starts and stops with it.
    const auto linkOf = [&](int round, int ownInterval) {
      Link chosen = link;
      if (round % 2 == 1) chosen.heartbeatIntervalMilli = ownInterval;
      return chosen;
    };
    Worker transmitters([&](int round) {
      ManagedTransmitter transmitter(&host, linkOf(round, 51));
      const Outlet leftOpen(transmitter, mappedOutlet("orders", VYR_TRANSPORT_MBU));
    });
    Worker receivers([&](int round) {
      ManagedReceiver receiver(&host, linkOf(round, 52));
      const Inbox inbox(receiver, durableInbox("ledger", "second"));
      if (round % 3 == 0) receiver.stop();
    });
    Worker managing([&](int round) {
      const int port = 7000 + round % 8;
      manager.push("orders", {pair.network[2].ipv4(), port, port});
      const std::vector<Node> nodes = manager.nodes();
      manager.send(someRequest(nodes.at(round % nodes.size()), round / nodes.size()));
      std::this_thread::sleep_for(10ms);
    });

    for (const Worker* worker : {&outlets, &inboxes, &transmitters, &receivers})
      EXPECT_TRUE(eventually([&] { return worker->isDone.load(); }));
    std::printf(
        "Rounds: %d of outlets, %d of inboxes, %d of transmitters, %d of receivers; %zu pushes, %zu uploads "
        "of a topic\n",
        outlets.rounds.load(), inboxes.rounds.load(), transmitters.rounds.load(), receivers.rounds.load(),
        manager.sent(MapUpdate), manager.count(RxTopicStatistics));
  }

  // A request that finds too many waiting is dropped, so the manager may have to ask again.
  EXPECT_TRUE(eventually([&] { return manager.ask({SetTxLogLevel, pair.txNode, 4}, 5s) == 0; }));
  EXPECT_EQ(manager.ask({SetRxLogLevel, pair.rxNode, 4}), 0);
  pair.exchange(10);
  // The two nodes, and of each the map and the topic "prices", which has one destination.
  EXPECT_TRUE(eventually([&] { return manager.description().size() == 7; }))
      << testing::PrintToString(manager.description());
}

TEST(NoHang, APushJustBeforeAMapAnswerDelaysNoCreationAndHasItsEffect) {
  constexpr int Creations = 20;
  WatchedPair pair({.table = {{"orders", {}}}});
  const Outlet orders(pair.transmitter, mappedOutlet("orders", VYR_TRANSPORT_MBU));
  std::atomic<bool> pushes = false;
  pair.manager.before(ResolveTxMap, [&, port = 7000](const Received&) mutable {
    if (!pushes) return;
    ++port;
    pair.manager.push("orders", {pair.network[2].ipv4(), port, port});
  });

  // A creation that waited for the push would take the half second of a callback's wait for the API mutex.
  const auto visit = pair.network[0].enter();
  std::vector<Duration> times[2];  // without a push, and behind one
  for (int creation = 0; creation < 2 * Creations; ++creation) {
    pushes = creation % 2 == 1;
    const Clock::time_point start = Clock::now();
    ASSERT_EQ(errorOfOutlet(pair.transmitter, mappedOutlet(TopicName)), 0);
    times[pushes].push_back(-until(start));
  }
  for (std::vector<Duration>& ofAKind : times) std::ranges::sort(ofAKind);
  EXPECT_LT(times[true][Creations / 2], times[false][Creations / 2] + 250ms);

  pair.manager.before(ResolveTxMap, nullptr);
  const int pushed = pair.manager.sent(MapUpdate);
  EXPECT_GE(pushed, Creations);
  EXPECT_TRUE(eventually([&] { return orders.statistics().num_destinations == pushed; }));
}

TEST(NoHang, APushThatOvertakesTheAnswerForItsOwnMapIsAskedForAgain) {
  Network network(2);
  Manager manager(network[1], {.table = {{TopicName, {}}}});
  ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}});
  manager.setFault(answerTo(ResolveTxMap), {.action = Fault::delay, .duration = 300ms});
  const std::jthread pusher([&] {
    if (manager.waitFor(ResolveTxMap)) manager.push(TopicName, {network[1].ipv4(), 7001, 7001});
  });
  const Outlet outlet(transmitter, mappedOutlet(TopicName, VYR_TRANSPORT_MBU));
  EXPECT_TRUE(eventually([&] { return outlet.statistics().num_destinations == 1; }));
}

// A node has 4,352 slots for notifications.
TEST(NoHang, UnansweredNotificationsGiveTheirSlotsBack) {
  Network network(2);
  network.wire().stopRecording();
  Manager manager(network[1]);
  const auto visit = network[0].enter();
  ManagedReceiver receiver(&network[0], {.managers = {manager.endpoint()}, .requestTimeoutMilli = 100});
  for (const int type : {RxTopicCreated, RxTopicClosed}) manager.setFault(answerTo(type), {Fault::drop});

  const Clock::time_point deadline = Clock::now() + 2 * Patience;
  while (manager.count(RxTopicCreated) + manager.count(RxTopicClosed) < 5000) {
    ASSERT_LT(Clock::now(), deadline) << "after " << manager.count(RxTopicCreated) << " topics";
    ASSERT_EQ(errorOfInbox(receiver, mappedInbox("passing", TWBCM_TMAP_DISABLED)), 0);
  }

  // Once the last of them has timed out.
  ASSERT_TRUE(eventually([&] { return !manager.next(RxTopicClosed, 300ms); }));
  const Inbox next(receiver, mappedInbox("the next", TWBCM_TMAP_DISABLED));
  EXPECT_TRUE(eventually([&] { return manager.latest(RxTopicCreated)->topic == "the next"; }));
}

}  // namespace
}  // namespace coordinated
