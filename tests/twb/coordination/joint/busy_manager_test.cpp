// The next manager registers the nodes, and has no time yet for what they want to restore.
#include <algorithm>

#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/transmitter/instance.h"
#include "tests/twb/coordination/joint/managed_ends.h"

namespace coordinated {
namespace {

constexpr int Restores[] = {RestoreTxMap,  RestoreRxMap,   RestoreTxTopic,
                            RestoreTxDest, RestoreRxTopic, RestoreDurable};

void giveUpRequestsAfterASecond(const kx::twb::twbCMClient& client) {
  const kx::twb::cm::NodeAccess node(client.context.handle);
  node->request_timeout_milli = 1000;
}

std::vector<std::string> without(std::vector<std::string> lines, const std::string& word) {
  std::erase_if(lines, [&](const std::string& line) { return line.find(word) != line.npos; });
  return lines;
}

TEST(BusyManager, IsToldUntilItAnswersButNotOfWhatHasBeenClosed) {
  const Network network{4};
  const EmptyStore store;
  const Settings settings{
      .table = {{"prices", {.group = MappedGroup, .port = MappedPort, .store = store.location("prices")}},
                {"closing", {.group = "239.9.8.6", .port = MappedPort, .store = store.location("closing")}},
                {"orders", {}}}};
  Manager last(network[1], settings), busy(network[2], settings);
  const Host::Visit visit = network[0].enter();
  const Link link{{last.endpoint(), busy.endpoint()}, 30000, 1500};
  ManagedTransmitter transmitter(&network[0], link);
  ManagedReceiver receiver(&network[0], link);
  Inbox prices(receiver, durableInbox("prices", "ledger"));
  Outlet outlet(transmitter, [](vyrTxTopicParameters& topic) {
    mappedOutlet("prices")(topic);
    topic.tx_message_number = VYR_TX_SQN_SEND;
  });
  Outlet orders(transmitter, mappedOutlet("orders", VYR_TRANSPORT_MBU));
  std::optional<Inbox> closingInbox(std::in_place, receiver, durableInbox("closing", "closing"));
  Outlet closingOutlet(transmitter, mappedOutlet("closing"));
  outlet.submit(ofOneSize(7, 100));
  const auto knowsPosition = [](const Manager& manager) {
    const std::vector<Position> positions = manager.positions("ledger");
    return positions.size() == 1 && positions[0].sequence == 7;
  };
  ASSERT_TRUE(eventually([&] { return knowsPosition(last); }));
  std::vector<std::string> known;
  const auto countOf = [&](const char* kind) {
    return std::ranges::count_if(known, [&](const std::string& line) { return line.starts_with(kind); });
  };
  ASSERT_TRUE(eventually([&] {
    known = last.description();
    return countOf("topic") == 5 && countOf("destination") == 2 && countOf("durable") == 2;
  })) << testing::PrintToString(known);

  giveUpRequestsAfterASecond(*kx::twb::tx::findInstance(transmitter.instance)->coordination);
  giveUpRequestsAfterASecond(*kx::twb::rx::findRunningInstance(receiver.instance)->coordination);
  for (const int type : Restores) busy.setFault(type, {Fault::drop});
  last.setSilent(true);
  for (const int type : Restores) ASSERT_TRUE(eventually([&] { return busy.arrivals(type) > 0; })) << type;
  closingOutlet.close();
  closingInbox.reset();
  std::map<int, std::size_t> before;
  for (const int type : Restores) before[type] = busy.arrivals(type);
  for (const int type : Restores)
    ASSERT_TRUE(eventually([&] { return busy.arrivals(type) >= before[type] + 7; })) << type;
  busy.clearFaults();

  const std::vector<std::string> expected = without(known, "closing");
  std::vector<std::string> restored;
  eventually([&] { return (restored = busy.description()) == expected; });
  EXPECT_EQ(restored, expected);
  EXPECT_TRUE(eventually([&] { return knowsPosition(busy); }));

  const Host::Visit elsewhere = network[3].enter();
  ManagedReceiver newcomer(&network[3], {{busy.endpoint()}});
  const Inbox inbox(newcomer, mappedInbox("orders"));
  ASSERT_TRUE(transmitter.events.waitFor(VYR_MBU_DEST_ACTIVE));
  orders.submit(ofOneSize(3, 100));
  EXPECT_TRUE(inbox.waitFor(3));
}

}  // namespace
}  // namespace coordinated
