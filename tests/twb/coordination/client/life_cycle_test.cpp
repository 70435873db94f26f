// Configuration, instances and nodes, and their stop.
#include <future>

#include "lib/twb/src/coordination/client_creation.h"
#include "lib/twb/src/foundation/text.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/coordination/client/test_node.h"

namespace client_test {
namespace {

using ClientLifeCycle = ClientTest;

// The tests start no manager at this endpoint, so nodes that know only this one are started with
// start(); connect() would wait for a callback that needs a manager.
const harness::Endpoint nobody{"10.77.0.2", 7600};

twbCMPort localPort(std::int32_t number, std::int32_t low = 0, std::int32_t high = 0) {
  return {{VYR_API_VERSION, VYR_STRUCT_MARKER}, number, low, high, 0};
}

// Each case spoils one otherwise valid node just before its start, then checks the error, the
// untouched handle and the exact set of logged messages.
TEST_F(ClientLifeCycle, EachFaultOfTheConfigurationIsLoggedAndLeavesNothingBehind) {
  // The parameters hold only a pointer to the port, so it must outlive the lambda that sets it.
  // Each use of withPort copies its own value in first, which also clears what an earlier case
  // left.
  static twbCMPort port;
  const auto withPort = [](twbCMPort given) {
    return [given](TestNode& n) { n.parameters.local_unicast_port = &(port = given); };
  };
  // A case lists every message it expects, and its error is VYR_ERR_BAD_PARAMETER unless it names
  // another. Cases that fill a text with 'a' leave it without a terminating zero.
  const struct {
    std::function<void(TestNode&)> spoil;
    std::vector<int> messages;
    int error = VYR_ERR_BAD_PARAMETER;
  } cases[] = {
      {[](TestNode& n) { n.parameters.header.marker = 0; }, {65018}, VYR_ERR_STRUCTURE_INIT},
      {[](TestNode& n) { n.parameters.ip_version = 5; }, {65019}},
      {[](TestNode& n) { std::ranges::fill(n.parameters.application_id, 'a'); }, {65020}},
      {[](TestNode& n) { std::ranges::fill(n.parameters.client_id, 'a'); }, {65125}},
      {[](TestNode& n) { n.parameters.twbcm_addrs_length = 0; }, {65021}},
      {[](TestNode& n) { n.parameters.twbcm_addrs = nullptr; }, {65022}},
      {[](TestNode& n) {
         // Two faults in one address: the text is empty and 65536 is one above the highest port.
         // Both messages are expected, so the check has to go on after the first fault.
         n.addresses[0] = {{}, "", 65536};
       },
       {65023, 65025}},
      {[](TestNode& n) { n.parameters.ip_version = VYR_IPver_IPv6; }, {65024}},
      {[](TestNode& n) {
         // The timeout is one below the interval, and this pair of values has to bring three
         // messages, not just one.
         n.parameters.heartbeat_interval_milli = 24, n.parameters.heartbeat_timeout_milli = 23;
       },
       {65026, 65027, 65028}},
      {[](TestNode& n) { n.listener.on_dest_added = nullptr; }, {65029}},
      {[](TestNode& n) { n.service = tierService, n.listener.on_leadership = nullptr; }, {65029}},
      {[](TestNode& n) { n.node.node_type = {}, n.node.receiver_ports_length = -1; }, {65030, 65031}},
      {[](TestNode& n) { n.node.receiver_ports_length = 1; }, {65032}},
      {[](TestNode& n) { std::ranges::fill(n.node.local_unicast_addr, 'a'); }, {65033}},
      {withPort({}), {65018}, VYR_ERR_STRUCTURE_INIT},
      {withPort(localPort(65536, 9, 8)), {65030, 65462}},
      {withPort(localPort(5000)), {65055}, EADDRINUSE},
  };
  // Holds UDP port 5000 for the whole loop, which is what makes the last case end with EADDRINUSE.
  const harness::DatagramSocket occupant(harness::Carrier::udp, {"0.0.0.0", 5000});
  CapturedLog{};  // the trace's own descriptors are not counted
  // Counted after the occupant has opened its socket, so that socket is in both the earlier and
  // the later figure.
  const int descriptors = harness::openDescriptors(), threads = harness::runningThreads();
  for (const auto& [spoil, messages, error] : cases) {
    SCOPED_TRACE(messages[0]);
    CapturedLog log;
    TestNode node({nobody});
    spoil(node);
    EXPECT_EQ(node.start(), error);
    // The destructor of TestNode stops a node only if this number is not negative, so -1 also
    // keeps it from stopping what never started.
    EXPECT_EQ(node.handle.node, -1);
    for (const int number : messages) EXPECT_EQ(log.count("Vyr." + std::to_string(number)), 1) << log.text();
    // The prefix matches all numbers used in the table. With the single counts above it shows that
    // nothing else in that range was logged: for 65030 and 65031 the total must be 2.
    EXPECT_EQ(log.count("Vyr.65"), std::ssize(messages)) << log.text();
  }
  EXPECT_EQ(harness::openDescriptors(), descriptors);
  EXPECT_EQ(harness::runningThreads(), threads);
}

TEST_F(ClientLifeCycle, TheLocalPortIsTheChosenOne) {
  const struct {
    twbCMPort port;
    // The bounds are for the port that the Connect message names; equal bounds, as with 5000, ask
    // for exactly that port.
    int version, low, high;
  } cases[] = {{localPort(5000, 7000, 7010), 2601, 5000, 5000},
               {localPort(0, 7000, 7010), 2603, 7000, 7010},
               {localPort(0), 2603, 30000, 60000},
               {localPort(-1), 2600, 30000, 60000}};
  // Bound by value and not by const reference, because the start writes bound_port into the port
  // it is given.
  for (auto [port, version, low, high] : cases) {
    Manager manager(network[1]);
    TestNode node({manager.endpoint()});
    node.parameters.header.api_version = version;
    node.parameters.local_unicast_port = &port;
    node.connect();
    const std::int64_t named = manager.received(manager::Connect).at(0).fields["port"];
    EXPECT_TRUE(named >= low && named <= high) << named;
    // The port is written back only for callers with a version above 2600. The case with 2600
    // still gets a port between 30000 and 60000, but its bound_port must stay 0.
    EXPECT_EQ(port.bound_port, version > 2600 ? named : 0);
  }
}

TEST_F(ClientLifeCycle, NodesWithTheSameSettingsShareAConnectionUntilTheLastOneStops) {
  Manager manager(network[1]);
  TestNode first({manager.endpoint()}), second({manager.endpoint()}), apart({manager.endpoint()});
  // One differing setting is enough to keep this node off the connection that the other two share,
  // hence two clients for three nodes.
  apart.parameters.heartbeat_interval_milli = 4000;
  for (TestNode* node : {&first, &second, &apart}) node->connect();
  EXPECT_EQ(first.handle.client, second.handle.client);
  EXPECT_EQ(manager.clients().size(), 2U);

  // Copied before the stop, so that the old handle can be tried once its place belongs to another
  // node.
  const twbCMClientHandle stale = first.handle;
  ASSERT_EQ(first.stop(), VYR_SUCCESS);
  ASSERT_TRUE(manager.waitFor(manager::DisconnectNode));
  // The manager hears that one node has gone, but the connection stays because the second node
  // still uses it.
  EXPECT_EQ(manager.clients().size(), 2U);

  TestNode successor({manager.endpoint()});
  successor.connect();
  // Without the same node number the next check would prove nothing: a stale handle is only
  // dangerous when its place is taken again.
  ASSERT_EQ(successor.handle.node, stale.node);
  twbCMClientHandle again = stale;
  int error = 0;
  // The old handle has to be refused although its number is in use, or it would stop the
  // successor.
  EXPECT_EQ(twbCMClientStop(&again, 0, &error), VYR_FAILURE);
  EXPECT_EQ(error, VYR_ERR_INSTANCE_INVALID);

  ASSERT_EQ(second.stop(), VYR_SUCCESS);
  ASSERT_EQ(successor.stop(), VYR_SUCCESS);
  // The client that is left is the one of the apart node. The single Disconnect shows that the
  // shared connection ended once, with its last node.
  EXPECT_TRUE(eventually([&] { return manager.clients().size() == 1; }));
  EXPECT_EQ(manager.count(manager::Disconnect), 1U);
}

TEST_F(ClientLifeCycle, AProcessHasThirtyNodes) {
  // A deque leaves its elements where they are as it grows. That matters because a TestNode hands
  // out pointers to itself and to its members.
  std::deque<TestNode> nodes;
  for (int i = 0; i < 30; ++i) ASSERT_EQ(nodes.emplace_back(std::vector{nobody}).start(), 0);
  TestNode tooMany({nobody, nobody});
  EXPECT_EQ(tooMany.start(), VYR_ERR_TOO_MANY_INSTANCES);
  // The destructor stops the node, which frees the one place that the refused node then takes.
  nodes.pop_front();
  EXPECT_EQ(tooMany.start(), 0);
}

TEST_F(ClientLifeCycle, AStopWaitsForACallbackWithoutHoldingUpOthersAndCanBeRepeated) {
  Manager manager(network[1], withPrices());
  std::promise<void> entered, released;
  TestNode node({manager.endpoint()});
  // Blocks the resolving callback until the test releases it. The promise can be set only once, so
  // this node may get just one "map 0".
  node.during = [&](const std::string& call) {
    if (call == "map 0") entered.set_value(), released.get_future().wait();
    return 0;
  };
  node.connect();
  ASSERT_EQ(node.resolve(receiverTopic("prices")), 0);
  entered.get_future().wait();
  // The time runs out while the callback is still blocked. The node is already closed to new work,
  // though, as the refused map on the next line shows.
  EXPECT_EQ(node.stop(50), VYR_BUSY);
  EXPECT_EQ(node.resolve(receiverTopic("prices")), VYR_ERR_FATAL);

  auto stopping = std::async(std::launch::async, [&] { return node.stop(); });
  // Connecting a second node while the first stop waits shows that the wait does not block the
  // rest of the client.
  TestNode other({manager.endpoint(), nobody});
  other.connect();
  EXPECT_EQ(stopping.wait_for(0s), std::future_status::timeout);
  // Must come before get(), since the stop cannot end until the callback has returned.
  released.set_value();
  EXPECT_EQ(stopping.get(), VYR_SUCCESS);
}

TEST_F(ClientLifeCycle, AStopSendsTheLastPositionsAndSeesARemovalThrough) {
  Manager manager(network[1]);
  TestNode node({manager.endpoint()});
  node.connect();
  const vyrStorePosition last{
      .start_position = 1, .starttime = 0, .endtime = 0, .stream_id = {7}, .sequence = 42, .reserved = {}};
  node.inside([&](twbCMNode& own) {
    ReceiverTopicRecord& topic = own.topics.receivers["open"];
    topic.topic_name = "prices", topic.object_name = "open", topic.positions.change(last);
    DurableRecord& record = own.topics.durables["open"];
    record.object_name = "open", record.qualifier = 7;
    // With no time limit the position does not become due by its age, so it is the stop that has
    // to send it.
    record.interval_milli = withoutTimeLimit;
    positionChanged(own.client, record);
  });
  // Only the first removal message is lost, so the removal succeeds if it is sent again. Lifting
  // the limit on the next line keeps the stop from giving up before that.
  manager.setFault(manager::DeleteDurable, {Fault::drop, 1});
  periods.lastRemovalsMilli = withoutTimeLimit;
  ASSERT_TRUE(node.notify(
      TWBCM_MSG_DS_DEL_TOPIC,
      {.topic_name = "prices", .object_name = "closed", .qualifier = 7, .positions = {&last, 1}}));

  ASSERT_EQ(node.stop(), VYR_SUCCESS);
  ASSERT_TRUE(manager.waitFor(manager::Disconnect));
  // "open" gets its position from the stop and "closed" from the removal message that carried it.
  for (const char* object : {"open", "closed"})
    EXPECT_EQ(manager.positions(object).at(0).sequence, 42) << object;
}

TEST(ClientIdentifier, HoldsIndexPortAndAddress) {
  // Clears the top byte, which changes with time, and keeps the lower 56 bits.
  constexpr std::uint64_t withoutTime = ~std::uint64_t{0} >> 8;
  VyrIfInfo interface;
  // An interface without an address gives 0 instead of an identifier.
  EXPECT_EQ(twbcm_make_global_id(3, interface, 30000), 0U);
  interface.global = string_to_addr(AF_INET6, "fd77::1");
  // From the top: index 3, then port 30000, which is 0x7530 with its bytes swapped to 0x3075, then
  // 32 bits derived from the IPv6 address.
  EXPECT_EQ(twbcm_make_global_id(3, interface, 30000) & withoutTime, 0x03'3075'0A62BEE9U);
  interface.ipv4 = string_to_addr(AF_INET, "10.1.2.3");
  EXPECT_EQ(twbcm_make_global_id(3, interface, 30000) & withoutTime, 0x03'3075'0302010AU);
}

TEST(MapReasons, HaveTheirTextsCutToTheBuffer) {
  char text[256];
  EXPECT_EQ(twbcm_map_error_string(1, text, sizeof text), VYR_SUCCESS);
  EXPECT_STREQ(text, " error_code=1 : Client is not connected to an TWB-CM server");
  // A buffer of 20 holds 19 characters and the terminating zero. The text is cut but still
  // terminated, and the cut is reported as a failure.
  EXPECT_EQ(twbcm_map_error_string(5, text, 20), VYR_FAILURE);
  EXPECT_STREQ(text, " error_code=5 : Unr");
  // Reason 0 has an empty text, so a buffer with room for the zero alone is enough.
  EXPECT_EQ(twbcm_map_error_string(0, text, 1), VYR_SUCCESS);
  EXPECT_STREQ(text, "");
}

}  // namespace
}  // namespace client_test
