// Finding a manager, losing it, and whom the client listens to.
#include "lib/twb/src/coordination/notifications.h"
#include "lib/twb/src/foundation/text.h"
#include "tests/twb/coordination/client/test_node.h"

namespace client_test {
namespace {

using ClientConnection = ClientTest;
using manager::answerTo;

void beatQuickly(TestNode& node, std::int32_t timeoutMilli) {
  node.parameters.heartbeat_interval_milli = 25;
  node.parameters.heartbeat_timeout_milli = timeoutMilli;
}

std::uint64_t droppedMessages(TestNode& node) {
  return node.inside([](twbCMNode& own) { return own.client.counts.messagesDropped; });
}

TEST_F(ClientConnection, ANodeTellsEachVersionWhatThatUnderstands) {
  vyrShmInfo segment{.is_unicast = 1,
                     .size = 4096,
                     .name = "ring",
                     .fault_detection_policy = 2,
                     .header = {},
                     .single_sender = 0};
  vyrPort ports[2] = {};
  ports[0].type = VYR_PORT_TYPE_SHM, ports[0].port_number = 1, ports[0].shm_info = &segment;
  ports[1].type = VYR_PORT_TYPE_UNICAST, ports[1].assigned_port = 6001, ports[1].backupInterface = "eth1";
  copyText(ports[1].networkInterface, "10.1.2.3");

  for (const int version : {100, 2400, 2500, 2603}) {
    SCOPED_TRACE(version);
    Manager manager(network[1], {.version = version});
    TestNode node({manager.endpoint()});
    copyText(node.node.application_id, "shop");
    node.node.receiver_ports = ports, node.node.receiver_ports_length = 2;
    node.node.interfaces = {{1, VYR_PGM_UDP, "eth0", "10.77.0.1"}};
    node.node.instance_name = "rx";
    node.connect();

    EXPECT_EQ(node.calls(), Calls{"connected " + std::to_string(version)});
    const manager::Identity told = manager.node(manager::ReceiverNode).identity;
    EXPECT_EQ(told.application, "shop");
    EXPECT_EQ(told.unicastAddress, "10.1.2.3");
    EXPECT_EQ(told.ports.at(1).number, 6001);
    EXPECT_EQ(told.interfaces.size(), version > 100 ? 1U : 0U);
    EXPECT_EQ(told.instanceName, version > 2400 ? "rx" : "");
    EXPECT_EQ(node.inside([](twbCMNode& own) { return own.client.notification_level; }),
              version > 2400 ? 3 : 0);
  }
}

TEST_F(ClientConnection, ARefusedConnectCountsAsUnanswered) {
  periods.connectTimeoutMilli = 200;
  for (const auto& [type, status] :
       {std::pair{manager::Connect, 2}, {manager::Connect, 10}, {manager::ConnectNode, 6}}) {
    SCOPED_TRACE(testing::Message() << type << " with " << status);
    Manager manager(network[1]);
    manager.setFault(type, {.action = Fault::refuse, .status = status});
    TestNode node({manager.endpoint()});
    const auto start = harness::Clock::now();
    ASSERT_EQ(node.start(), 0);
    ASSERT_TRUE(eventually([&, type = type] { return manager.arrivals(type) >= 5; }));
    EXPECT_GE(harness::Clock::now() - start, 390ms);  // no exchange without a pause
    EXPECT_EQ(node.calls(), Calls{});
    manager.clearFaults();
    EXPECT_TRUE(node.awaitCalls(1));
  }
}

TEST_F(ClientConnection, AManagerThatIsHeardAgainKnowsTheNodeAndIsAskedForWhatItPushedMeanwhile) {
  Manager manager(network[1], {.table = {{"orders", {}}}});
  TestNode node({manager.endpoint()}, NodeType::transmitter);
  beatQuickly(node, 2000);
  node.connect();
  ASSERT_EQ(node.resolve(transmitterTopic("orders", VYR_TRANSPORT_MBU)), 0);
  ASSERT_TRUE(node.awaitCalls(2));

  manager.setFault(answerTo(manager::Heartbeat), {Fault::drop});
  manager.setFault(manager::MapUpdate, {Fault::drop});
  ASSERT_EQ(manager.push("orders", {.address = "10.77.0.3", .port = 6000}), 1);
  ASSERT_TRUE(node.awaitCalls(3));
  manager.clearFaults();
  EXPECT_EQ(node.calls().at(2), "reconnected");
  EXPECT_EQ(manager.count(manager::ConnectNode), 1U);
  EXPECT_TRUE(
      eventually([&] { return node.inside([](twbCMNode& own) { return own.maps[0].num_dests == 1; }); }));
}

TEST_F(ClientConnection, AResolveMadeDuringAnOutageGoesToTheStandByAndARemovalDoesNot) {
  Manager first(network[1], withPrices()), standBy(network[2], withPrices());
  TestNode node({first.endpoint(), standBy.endpoint()});
  beatQuickly(node, 1500);
  periods.connectTimeoutMilli = withoutTimeLimit;
  node.connect();
  twbCMMapHandle old;
  ASSERT_EQ(node.resolve(receiverTopic("prices"), &old), 0);
  ASSERT_TRUE(node.awaitCalls(2));

  first.setSilent(true);
  ASSERT_EQ(twbCMClientRemoveMap(&old, nullptr), VYR_SUCCESS);
  ASSERT_EQ(node.resolve(receiverTopic("prices")), 0);
  ASSERT_TRUE(node.awaitCalls(3));
  EXPECT_EQ(node.calls(), (Calls{"connected 2603", "map 0", "map 0"}));
  EXPECT_EQ(standBy.node(manager::ReceiverNode).maps.size(), 1U);
  EXPECT_EQ(standBy.arrivals(manager::RemoveMap), 0U);
  EXPECT_EQ(node.inside([](twbCMNode& own) { return own.numTmapRecs; }), 1);
}

TEST_F(ClientConnection, ADestinationIsNotRestoredOnceItIsGoneThoughTheManagerWantsNoWordOfIt) {
  Manager first(network[1]), standBy(network[2], {.notificationLevel = 0});
  TestNode node({first.endpoint(), standBy.endpoint()}, NodeType::transmitter);
  beatQuickly(node, 1500);
  node.connect();
  const vyrTxDestination destination{};
  const twbCMNotifyRecord topic{
      .topic_name = "prices", .object_name = "o", .dest_id = 5, .destinations = {&destination, 1}};
  const auto notify = [&](MessageType type) {
    return twbCMNotifyMessage({node.handle, 0, "", nullptr}, topic, type, "the test");
  };
  ASSERT_EQ(notify(TWBCM_MSG_NOTIFY_TX_TOPIC_CREATED), VYR_SUCCESS);
  ASSERT_EQ(notify(TWBCM_MSG_NOTIFY_TX_DEST_ADDED), VYR_SUCCESS);

  standBy.setFault(manager::RestoreTxDest, {Fault::drop});
  first.setSilent(true);
  ASSERT_TRUE(eventually([&] { return standBy.arrivals(manager::RestoreTxDest) > 0; }));
  EXPECT_EQ(notify(TWBCM_MSG_NOTIFY_TX_DEST_REMOVED), VYR_FAILURE);
  EXPECT_TRUE(eventually([&] { return node.hasNothingOutstanding(); }, 20s));
}

TEST_F(ClientConnection, ALongOutageIsReportedAndEndsWhatWaits) {
  Manager manager(network[1], withPrices());
  TestNode node({manager.endpoint()});
  beatQuickly(node, 1500);
  node.parameters.request_timeout_milli = 1500;
  std::atomic<int> errorInCallback = -1;
  node.during = [&](const std::string& call) {
    if (call == "connected 2603" && !node.calls().empty())
      errorInCallback = node.resolve(receiverTopic("prices"));
    return 0;
  };
  node.connect();
  periods.connectTimeoutMilli = 200;
  manager.setSilent(true);
  ASSERT_TRUE(
      eventually([&] { return node.inside([](twbCMNode& own) { return own.state != State::connected; }); }));
  twbCMStoreLocation location;
  const twbCMTmapEntry topic = receiverTopic("prices");
  int error = 0;
  EXPECT_EQ(twbCMClientResolveStoreLocation(&node.handle, &location, &topic, &error), VYR_FAILURE);
  EXPECT_TRUE(error == TWBCM_ERR_NO_ANSWER || error == TWBCM_ERR_NOT_CONNECTED) << error;

  ASSERT_TRUE(node.awaitCalls(2));
  EXPECT_EQ(node.resolve(topic), TWBCM_ERR_NOT_CONNECTED);
  manager.setSilent(false);
  ASSERT_TRUE(node.awaitCalls(4));
  EXPECT_EQ(node.calls().at(1), "disconnected");
  EXPECT_EQ(errorInCallback, 0);
}

TEST_F(ClientConnection, ANodeThatTheManagerHasForgottenRegistersAgain) {
  Manager manager(network[1], withPrices());
  TestNode node({manager.endpoint()});
  node.connect();
  manager.setFault(manager::ResolveTxMap, {Fault::drop});
  ASSERT_EQ(node.resolve(transmitterTopic("prices")), 0);
  manager.forgetNode(node.id());
  ASSERT_EQ(node.resolve(receiverTopic("prices")), 0);

  ASSERT_TRUE(node.awaitCalls(5));
  Calls calls = node.calls();
  EXPECT_EQ(calls.at(1), "map 6");
  EXPECT_EQ(calls.at(4), "connected 2603");
  std::ranges::sort(calls);
  EXPECT_EQ(calls, (Calls{"connected 2603", "connected 2603", "disconnected", "map 1", "map 6"}));
  EXPECT_TRUE(eventually([&] { return node.hasNothingOutstanding(); }));
}

TEST_F(ClientConnection, ConnectionCallbacksWaitForTheApiMutexAndHoldNoMapUp) {
  Manager manager(network[1], withPrices());
  TestNode node({manager.endpoint()});
  {
    const ApiHold creatingATopic = vyr_rx_api_lock();
    ASSERT_EQ(node.start(), 0);
    ASSERT_TRUE(eventually([&] { return node.resolve(receiverTopic("prices")) == 0; }));
    ASSERT_TRUE(node.awaitCalls(1));
  }
  ASSERT_TRUE(node.awaitCalls(2));
  EXPECT_EQ(node.calls(), (Calls{"map 0", "connected 2603"}));
}

TEST_F(ClientConnection, OnlyTheManagersAddressIsHeard) {
  Manager manager(network[1], withPrices());
  TestNode node({manager.endpoint()});
  node.connect();
  manager.setFault(answerTo(manager::ResolveRxMap), {.action = Fault::fromElsewhere, .host = &network[2]});
  ASSERT_EQ(node.resolve(receiverTopic("prices")), 0);
  ASSERT_TRUE(eventually(
      [&] { return node.inside([](twbCMNode& own) { return own.client.counts.packetsDropped >= 2; }); }));
  EXPECT_EQ(node.calls().size(), 1U);
  manager.clearFaults();
  EXPECT_TRUE(node.awaitCalls(2));
}

TEST_F(ClientConnection, AHeartbeatAsksForMissedUpdatesButNotWithoutEnd) {
  using harness::u16, harness::u32, harness::u64;
  Manager manager(network[1]);
  TestNode node({manager.endpoint()});
  node.connect();
  manager.setFault(manager::GetMapUpdate, {Fault::drop});
  const auto updatesAfter = [&](const harness::Bytes& heartbeat) {
    const std::uint64_t before = droppedMessages(node);
    manager.send(manager.clients().at(0), answerTo(manager::Heartbeat), heartbeat);
    manager.send(manager.clients().at(0), 999, "");  // is dropped, and tells that the other has been read
    EXPECT_TRUE(eventually([&] { return droppedMessages(node) > before; }));
    return node.inside([](twbCMNode& own) { return own.update_sqn.value; });
  };
  const auto entry = [&](std::uint32_t number, int length = 12) {
    return u16(length) + u64(node.id()) + u32(number);
  };

  EXPECT_EQ(updatesAfter(u16(1) + entry(5)), 5U);
  EXPECT_EQ(updatesAfter(u16(1) + entry(2)), 5U);
  EXPECT_EQ(updatesAfter(u16(2) + entry(0x7FFFFFFF) + entry(0x7FFFFFFF)), 5U + 256);
  EXPECT_EQ(updatesAfter(u16(2) + entry(300) + entry(300, 13)), 5U + 256);
}

TEST_F(ClientConnection, UpdatesThatOneManagerNumberedAreNotAskedOfTheNext) {
  using harness::u16, harness::u32, harness::u64;
  Manager first(network[1]), standBy(network[2]);
  TestNode node({first.endpoint(), standBy.endpoint()});
  beatQuickly(node, 2000);
  node.connect();
  first.setFault(manager::GetMapUpdate, {Fault::drop});
  first.send(first.clients().at(0), answerTo(manager::Heartbeat), u16(1) + u16(12) + u64(node.id()) + u32(5));
  ASSERT_TRUE(eventually([&] { return first.arrivals(manager::GetMapUpdate) >= 5; }));
  first.setSilent(true);
  ASSERT_TRUE(standBy.waitFor(manager::ConnectNode));
  EXPECT_TRUE(eventually([&] { return node.hasNothingOutstanding(); }));
  EXPECT_EQ(standBy.arrivals(manager::GetMapUpdate), 0U);
}

TEST_F(ClientConnection, ATierNodeKeepsItsLeadershipUntilItIsWithdrawnOrGivenUp) {
  Manager first(network[1]), standBy(network[2]);
  TestNode node({first.endpoint(), standBy.endpoint()}, NodeType::tier);
  beatQuickly(node, 2000);
  const auto leads = [&] { return node.inside([](twbCMNode& own) { return own.leadership != 0; }); };
  node.connect();
  EXPECT_EQ(twbCMClientGiveUpLeadership(&node.handle, nullptr), VYR_SUCCESS);
  first.probeLeadership(node.id());
  ASSERT_TRUE(first.waitFor(manager::LeadershipRelease));
  ASSERT_TRUE(eventually([&] { return node.hasNothingOutstanding(); }));
  EXPECT_EQ(first.count(manager::LeadershipRelease), 1U);

  first.tellLeadership(node.id(), tierId + 1, true);
  ASSERT_TRUE(eventually([&] { return droppedMessages(node) == 1; }));
  EXPECT_FALSE(leads());
  first.tellLeadership(node.id(), tierId, true);
  first.tellLeadership(node.id(), tierId, false);
  first.tellLeadership(node.id(), tierId, true);
  ASSERT_TRUE(node.awaitCalls(2));
  ASSERT_TRUE(eventually(leads));

  first.setSilent(true);
  ASSERT_TRUE(node.awaitCalls(3));
  EXPECT_EQ(node.calls(), (Calls{"connected 2603", "leadership lost", "leadership 0"}));
  EXPECT_TRUE(standBy.node(manager::TierNode).leads);
  EXPECT_EQ(twbCMClientGiveUpLeadership(&node.handle, nullptr), VYR_SUCCESS);
  EXPECT_FALSE(leads());
  EXPECT_TRUE(eventually([&] { return !standBy.node(manager::TierNode).leads; }));
}

TEST_F(ClientConnection, ALeadershipThatIsNotConfirmedIsGoneAndABusyListenerIsToldAgain) {
  for (const auto& [fault, told] : {std::pair{Fault{.action = Fault::refuse, .status = 2}, "leadership 2"},
                                    {Fault{Fault::drop}, "leadership 9"}}) {
    Manager manager(network[1]);
    TestNode node({manager.endpoint()}, NodeType::tier);
    node.parameters.request_timeout_milli = fault.action == Fault::drop ? 100 : 60000;
    std::atomic<int> tries = 0;
    node.during = [&](const std::string&) { return ++tries % 3 == 0 ? 0 : VYR_BUSY; };
    node.connect();
    manager.setFault(manager::LeadershipRequest, fault);
    node.inside([](twbCMNode& own) {
      own.leadership = 1;
      twbcm_cli_send_message(own.client, {.type = TWBCM_MSG_TIER_LEADERSHIP_REQUEST, .node = &own});
    });
    ASSERT_TRUE(node.awaitCalls(2));
    EXPECT_EQ(node.calls().at(1), told);
    EXPECT_EQ(node.inside([](twbCMNode& own) { return own.leadership; }), 0);
  }
}

TEST_F(ClientConnection, OnlyATierNodeHasALeadership) {
  Manager manager(network[1]);
  TestNode node({manager.endpoint()});
  node.connect();
  manager.tellLeadership(node.id(), tierId, true);
  manager.probeLeadership(node.id());
  EXPECT_TRUE(eventually([&] { return droppedMessages(node) == 2; }));
  int error = 0;
  EXPECT_EQ(twbCMClientGiveUpLeadership(&node.handle, &error), VYR_FAILURE);
  EXPECT_EQ(error, VYR_ERR_FATAL);
}

}  // namespace
}  // namespace client_test
