// The manager dies while messages flow, and the client tells the next one all that it knew.
#include <algorithm>

#include "tests/twb/coordination/joint/managed_ends.h"
#include "tests/twb/harness/process.h"

namespace coordinated {
namespace {

using Lines = std::vector<std::string>;
using std::to_string;

class ManagerProgram : public Process {
 public:
  ManagerProgram(const Host& host, const EmptyStore& store) : Process(host, commandOf(host, store)) {
    if (readLine() != "ready") throw std::runtime_error("twbmanager did not start");
  }

  Lines ask(const std::string& command) {
    writeLine(command);
    Lines lines;
    for (std::string line; (line = readLine().value()) != "end";) {
      EXPECT_FALSE(line.starts_with("violation")) << line;
      lines.push_back(line);
    }
    return lines;
  }

 private:
  static Arguments commandOf(const Host& host, const EmptyStore& store) {
    const std::string port = to_string(MappedPort);
    // clang-format off
    return {KX_BUILD_DIRECTORY "/twbmanager", host.ipv4(), to_string(Settings().port),
            "--map", "prices", MappedGroup, port,
            "--store", "prices", store.location("prices").connection, "", "prices",
            "--map", "closing", "239.9.8.6", port,
            "--topic", "orders",
            "--topic", "fills"};
    // clang-format on
  }
};

std::ptrdiff_t countOf(const Lines& lines, const std::string& kind) {
  return std::ranges::count_if(lines, [&](const std::string& line) { return line.starts_with(kind); });
}

Lines without(Lines lines, const std::string& word) {
  std::erase_if(lines, [&](const std::string& line) { return line.find(word) != line.npos; });
  return lines;
}

// A multicast, an MBU and a unicast topic carry messages all the time. "closing" is there to be closed.
class LostManager : public testing::Test {
 protected:
  void start(const Link& link) {
    first.emplace(network[1], store);
    transmitter.emplace(&network[0], link);
    receiver.emplace(&network[0], link);
    inboxes.emplace_back(*receiver, durableInbox("prices", "ledger"));
    outlets.emplace_back(*transmitter, [](vyrTxTopicParameters& topic) {
      mappedOutlet("prices")(topic);
      topic.tx_message_number = VYR_TX_SQN_SEND;
    });
    outlets.emplace_back(*transmitter, mappedOutlet("orders", VYR_TRANSPORT_MBU));
    inboxes.emplace_back(*receiver, mappedInbox("orders"));
    inboxes.emplace_back(*receiver, mappedInbox("fills"));
    outlets.emplace_back(*transmitter, mappedOutlet("fills", VYR_TRANSPORT_UDP_UNICAST));
    closingInbox.emplace(*receiver, mappedInbox("closing"));
    closingOutlet.emplace(*transmitter, mappedOutlet("closing"));
    ASSERT_TRUE(transmitter->events.waitFor(VYR_MBU_DEST_ACTIVE));

    sender = std::jthread([this](std::stop_token stop) {
      for (; !stop.stop_requested(); ++sent) {
        for (Outlet& outlet : outlets) outlet.submit(numberedMessage(sent, 100));
        std::this_thread::sleep_for(2ms);
      }
    });
    ASSERT_TRUE(eventually([&] {
      known = first->ask("state");
      return countOf(known, "topic") == 8 && countOf(known, "destination") == 4 &&
             !first->ask("positions").empty();
    })) << testing::PrintToString(known);
    ASSERT_EQ(countOf(known, "node"), 2);
    ASSERT_EQ(countOf(known, "map"), 8);
    ASSERT_EQ(countOf(known, "durable"), 1);
  }

  void closeOneTopic() {
    closingOutlet->close();
    closingInbox.reset();
  }

  void expectAllRestoredAndNothingLost(ManagerProgram& next) {
    const Lines expected = without(known, "closing");
    Lines restored;
    eventually([&] { return (restored = without(next.ask("state"), "newcomer")) == expected; });
    EXPECT_EQ(restored, expected);

    const int atRestore = sent;
    EXPECT_TRUE(eventually([&] { return sent > atRestore + 20; }));
    sender = {};
    for (const Inbox& inbox : inboxes) EXPECT_TRUE(gets(inbox, ofOneSize(sent, 100)));
    const std::string last = to_string(inboxes.front().deliveries().back().number) + " ";
    EXPECT_TRUE(eventually([&] { return countOf(next.ask("positions"), last) == 1; }));
    EXPECT_EQ(without(next.ask("state"), "newcomer"), expected);
  }

  Network network{3};
  const Host::Visit visit = network[0].enter();
  EmptyStore store;
  std::optional<ManagerProgram> first, second;
  std::optional<ManagedTransmitter> transmitter;
  std::optional<ManagedReceiver> receiver;
  std::deque<Outlet> outlets;
  std::deque<Inbox> inboxes;
  std::optional<Outlet> closingOutlet;
  std::optional<Inbox> closingInbox;
  Lines known;
  std::atomic<int> sent = 0;
  std::jthread sender;
};

TEST_F(LostManager, IsStartedAgainAfterALongOutage) {
  // A busy machine holds the client up for seconds, which must not pass for another outage.
  ASSERT_NO_FATAL_FAILURE(start({{{network[1].ipv4(), Settings().port}}, 10000, 5000}));
  first->kill();
  const int atDeath = sent;
  for (const Events* events : {&transmitter->events, &receiver->events}) {
    ASSERT_TRUE(events->waitFor(VYR_TWBCM_DISCONNECTED));
    EXPECT_EQ(events->count(VYR_TWBCM_CONNECTED), 1);
  }
  for (const Inbox& inbox : inboxes) EXPECT_TRUE(inbox.waitFor(atDeath + 20));
  closeOneTopic();
  EXPECT_EQ(errorOfInbox(*receiver, mappedInbox("closing")), VYR_ERR_TOPIC_MAPPING);
  const Inbox newcomer(*receiver, mappedInbox("newcomer", TWBCM_TMAP_DISABLED));

  second.emplace(network[1], store);
  for (const Events* events : {&transmitter->events, &receiver->events}) {
    EXPECT_TRUE(events->waitFor(VYR_TWBCM_CONNECTED, 2));
    EXPECT_EQ(events->count(VYR_TWBCM_DISCONNECTED), 1);
  }
  expectAllRestoredAndNothingLost(*second);
  EXPECT_EQ(countOf(second->ask("state"), "topic"), 7) << "with the one that was made in the outage";
}

TEST_F(LostManager, AStandByTakesOverWithoutAnEvent) {
  second.emplace(network[2], store);
  const std::uint16_t port = Settings().port;
  ASSERT_NO_FATAL_FAILURE(start({{{network[1].ipv4(), port}, {network[2].ipv4(), port}}, 30000, 1500}));
  ASSERT_EQ(second->ask("state"), Lines());
  first->kill();
  closeOneTopic();

  expectAllRestoredAndNothingLost(*second);
  for (const Events* events : {&transmitter->events, &receiver->events}) {
    EXPECT_EQ(events->count(VYR_TWBCM_DISCONNECTED), 0);
    EXPECT_EQ(events->count(VYR_TWBCM_CONNECTED), 1);
  }
}

// The new manager numbers its pushes from 1 again.
TEST(NextManager, HasItsLostPushAskedFor) {
  Network network(2);
  const Settings settings{.table = {{TopicName, {}}}};
  std::optional<Manager> manager(std::in_place, network[1], settings);
  ManagedTransmitter transmitter(&network[0], {{manager->endpoint()}, 30000, 1500});
  Outlet outlet(transmitter, mappedOutlet(TopicName, VYR_TRANSPORT_MBU));
  const auto hasDestinations = [&](int count) {
    return eventually([&] { return outlet.statistics().num_destinations == count; });
  };
  for (const int port : {7001, 7002}) manager->push(TopicName, {network[1].ipv4(), port, port});
  ASSERT_TRUE(hasDestinations(2));

  manager.emplace(network[1], settings);
  ASSERT_TRUE(manager->waitFor(RestoreTxMap));
  EXPECT_EQ(manager->received(RestoreTxMap)[0].map.destinations.size(), 2u);
  manager->setFault(MapUpdate, {Fault::drop});
  ASSERT_EQ(manager->push(TopicName, {network[1].ipv4(), 7003, 7003}), 1);
  EXPECT_TRUE(hasDestinations(3));
}

}  // namespace
}  // namespace coordinated
