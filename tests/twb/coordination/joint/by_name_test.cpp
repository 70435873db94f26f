// A transmitter and a receiver that know only a topic's name and where the manager is.
#include "tests/twb/coordination/joint/managed_ends.h"

namespace coordinated {
namespace {

using std::to_string;

struct Meeting {
  const char* name;
  int version;
  bool ipv6 = false;
  bool rough = false;
};
void PrintTo(const Meeting& meeting, std::ostream* stream) {
  *stream << meeting.name;
}

using ByName = testing::TestWithParam<Meeting>;

TEST_P(ByName, TwoProcessesFindEachOther) {
  constexpr int Count = 1000 * Scale;
  const Meeting& meeting = GetParam();
  const std::string group = meeting.ipv6 ? "ff15::987" : MappedGroup;
  Network network(3);
  Manager manager(network[2], {.version = meeting.version, .table = {{TopicName, {group, MappedPort}}}},
                  meeting.ipv6);
  if (meeting.rough)
    manager.setCopies([](std::uint64_t number) { return number % 3 == 0 ? 0 : 1 + number % 2; });

  Subscriber subscriber(network[1], manager, TopicName);
  ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}});
  Outlet outlet(transmitter, mappedOutlet(TopicName));
  outlet.submit(mixed(Count));
  EXPECT_EQ(subscriber.verdict(Count), "all");

  const Frame data = network.wire().waitFor([](const Frame& frame) { return frame.is(Type::odata); }).value();
  EXPECT_EQ(data.destination, group);
  EXPECT_EQ(data.destinationPort, MappedPort);
  for (const manager::Port& port : manager.node(ReceiverNode).identity.ports)
    EXPECT_NE(port.number, MappedPort);
  EXPECT_EQ(transmitter.events.count(VYR_TWBCM_CONNECTED), 1);

  EXPECT_EQ(subscriber.wait(), 0);
  outlet.close();
  EXPECT_TRUE(eventually([&] { return manager.nodes().size() == 1 && manager.nodes()[0].maps.empty(); }));
  transmitter.stop();
  EXPECT_TRUE(eventually([&] { return manager.clients().empty(); }));
}

INSTANTIATE_TEST_SUITE_P(Managers, ByName,
                         testing::Values(Meeting{"Version100", 100}, Meeting{"Version2400", 2400},
                                         Meeting{"Version2500", 2500}, Meeting{"Version2603", 2603},
                                         Meeting{"Ipv6", 2603, true},
                                         Meeting{"DroppedAndDoubled", 2603, false, true}),
                         NameOfCase());

TEST(FullMapping, TakesOverTheParametersThatTheManagersVersionHas) {
  const Mapping mapping{
      .group = MappedGroup,
      .port = MappedPort,
      .forTransmitters = {{{"heartbeat_timeout_milli", 77000}, {"logging_control", 1}},
                          {{"topic_name", "quotes"}}},
      .forReceivers = {{{"stream_join_backtrack", 55}, {"logging_control", 1}}, {{"topic_name", "quotes"}}}};
  for (const auto& [version, level] :
       {std::pair(2603, TWBCM_TMAP_FULL), {2400, TWBCM_TMAP_FULL}, {2603, TWBCM_TMAP_BASIC}}) {
    SCOPED_TRACE(to_string(version) + " " + to_string(level));
    Network network(2);
    Manager manager(network[1], {.version = version, .table = {{TopicName, mapping}}});
    const auto visit = network[0].enter();
    ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}});
    ManagedReceiver receiver(&network[0], {{manager.endpoint()}});
    const Inbox inbox(receiver, [&](vyrRxTopicParameters& topic) {
      mappedInbox(TopicName, level)(topic);
      topic.stream_join_backtrack = 11;
      topic.position_update_interval_packets = 33;
    });
    Outlet outlet(transmitter, [&](vyrTxTopicParameters& topic) {
      mappedOutlet(TopicName, VYR_TRANSPORT_MULTICAST, level)(topic);
      topic.unacked_data_kbytes = 4444;
    });

    const bool isFull = level == TWBCM_TMAP_FULL;
    const vyrTxTopicParameters& sending = *outlet.statistics().topic_params;
    const vyrRxTopicParameters& receiving = *inbox.statistics().topic_params;
    EXPECT_STREQ(sending.topic_name, isFull ? "quotes" : TopicName);
    EXPECT_STREQ(receiving.topic_name, sending.topic_name);
    EXPECT_EQ(sending.heartbeat_timeout_milli, isFull ? 77000 : 120000);
    EXPECT_EQ(receiving.stream_join_backtrack, isFull ? 55 : 11);
    EXPECT_EQ(sending.logging_control, isFull && version == 2603);
    EXPECT_EQ(receiving.logging_control, isFull && version == 2603);
    EXPECT_EQ(sending.unacked_data_kbytes, 4444);
    EXPECT_EQ(receiving.position_update_interval_packets, 33);
    outlet.submit(mixed(100));
    EXPECT_TRUE(gets(inbox, mixed(100)));
  }
}

struct Latecomer {
  const char* name;
  int transport;
  bool pushIsLost;
};
void PrintTo(const Latecomer& latecomer, std::ostream* stream) {
  *stream << latecomer.name;
}

using LaterReceiver = testing::TestWithParam<Latecomer>;

TEST_P(LaterReceiver, IsReached) {
  constexpr int Count = 200;
  const auto [name, transport, pushIsLost] = GetParam();
  Network network(3);
  Manager manager(network[2], {.table = {{TopicName, {}}}});
  if (pushIsLost) manager.setFault(MapUpdate, {Fault::drop});
  ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}});
  Outlet outlet(transmitter, mappedOutlet(TopicName, transport));

  // A unicast topic keeps its messages for its receiver. The others send to those that are there.
  if (transport == VYR_TRANSPORT_UDP_UNICAST) outlet.submit(mixed(Count));
  Subscriber subscriber(network[1], manager, TopicName);
  if (transport != VYR_TRANSPORT_UDP_UNICAST) {
    ASSERT_TRUE(transmitter.events.waitFor(VYR_MBU_DEST_ACTIVE));
    outlet.submit(mixed(Count));
  }
  EXPECT_EQ(subscriber.verdict(Count), "all");
  EXPECT_EQ(manager.sent(MapUpdate), 1u);
  EXPECT_EQ(manager.count(GetMapUpdate), pushIsLost ? 1u : 0u);
  EXPECT_EQ(subscriber.wait(), 0);
}

INSTANTIATE_TEST_SUITE_P(Topics, LaterReceiver,
                         testing::Values(Latecomer{"Unicast", VYR_TRANSPORT_UDP_UNICAST, false},
                                         Latecomer{"UnicastPushLost", VYR_TRANSPORT_UDP_UNICAST, true},
                                         Latecomer{"Mbu", VYR_TRANSPORT_MBU, false},
                                         Latecomer{"MbuPushLost", VYR_TRANSPORT_MBU, true},
                                         Latecomer{"Balanced", VYR_TRANSPORT_MBU_LB, false},
                                         Latecomer{"BalancedPushLost", VYR_TRANSPORT_MBU_LB, true}),
                         NameOfCase());

TEST(LostPush, IsAskedForUntilTheManagerAnswers) {
  Network network(2);
  Manager manager(network[1], {.table = {{TopicName, {}}}});
  ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}});
  const Outlet outlet(transmitter, mappedOutlet(TopicName, VYR_TRANSPORT_MBU));
  manager.setFault(MapUpdate, {Fault::drop});
  manager.setFault(answerTo(GetMapUpdate), {Fault::drop, 6});  // as often as it is sent in a second
  ASSERT_EQ(manager.push(TopicName, {network[1].ipv4(), 7001, 7001}), 1);
  EXPECT_TRUE(eventually([&] { return outlet.statistics().num_destinations == 1; }));
}

TEST(EarlierReceiver, IsInTheMapOfEachKindOfTopic) {
  constexpr int Count = 200;
  for (const int transport : {VYR_TRANSPORT_UDP_UNICAST, VYR_TRANSPORT_MBU, VYR_TRANSPORT_MBU_LB}) {
    SCOPED_TRACE(transport);
    Network network(3);
    // The load-balanced topic learns its partition from the manager, too.
    const Mapping orders{.balancing =
                             Balancing{1000, 0, 0, {{7, "orders.east", VYR_LB_PART_LOADBALANCED, 50}}}};
    const bool isBalanced = transport == VYR_TRANSPORT_MBU_LB;
    Manager manager(network[2],
                    {.table = {{"orders", isBalanced ? orders : Mapping()}, {"orders.east", {}}}});
    Subscriber subscriber(network[1], manager, isBalanced ? "orders.east" : "orders");
    ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}});
    Outlet outlet(transmitter, mappedOutlet("orders", transport, TWBCM_TMAP_FULL));
    if (transport != VYR_TRANSPORT_UDP_UNICAST) {
      ASSERT_TRUE(transmitter.events.waitFor(VYR_MBU_DEST_ACTIVE));
    }
    outlet.submit(mixed(Count));
    EXPECT_EQ(subscriber.verdict(Count), "all");
    EXPECT_EQ(manager.sent(MapUpdate), 0u);
    EXPECT_EQ(subscriber.wait(), 0);
  }
}

TEST(Unmapped, ANameThatIsUnknownOrNeverAnsweredFailsTheCreationAndLeavesNothing) {
  Network network(2);
  Manager manager(network[1], {.table = {{TopicName, {MappedGroup, MappedPort}}, {"no group", {}}}});
  const auto visit = network[0].enter();
  ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}});
  ManagedReceiver receiver(&network[0], {{manager.endpoint()}});

  EXPECT_EQ(errorOfOutlet(transmitter, mappedOutlet("unknown")), VYR_ERR_TOPIC_MAPPING);
  EXPECT_EQ(errorOfInbox(receiver, mappedInbox("unknown")), VYR_ERR_TOPIC_MAPPING);
  EXPECT_EQ(errorOfOutlet(transmitter, mappedOutlet("no group")), VYR_ERR_TOPIC_MAPPING);

  // An answer that cannot be read is no answer.
  const Link hasty{.managers = {manager.endpoint()}, .requestTimeoutMilli = 1500};
  ManagedTransmitter hastyTransmitter(&network[0], hasty);
  ManagedReceiver hastyReceiver(&network[0], hasty);
  manager.setFault(answerTo(ResolveTxMap), {Fault::drop});
  manager.setFault(answerTo(ResolveRxMap), {Fault::cut});
  EXPECT_EQ(errorOfOutlet(hastyTransmitter, mappedOutlet(TopicName)), VYR_ERR_TOPIC_MAPPING_TIMEOUT);
  EXPECT_EQ(errorOfInbox(hastyReceiver, mappedInbox(TopicName)), VYR_ERR_TOPIC_MAPPING_TIMEOUT);
  EXPECT_TRUE(eventually([&] { return manager.description().size() == 4; })) << "only the four nodes stay";

  manager.clearFaults();
  EXPECT_EQ(errorOfOutlet(transmitter, mappedOutlet(TopicName)), 0);
  EXPECT_EQ(errorOfInbox(receiver, mappedInbox(TopicName)), 0);
}

}  // namespace
}  // namespace coordinated
