// Requests: how they are sent and sent again, and that each way to end gives back what they took.
#include <future>

#include "lib/twb/src/foundation/text.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/coordination/client/test_node.h"

namespace client_test {
namespace {

using manager::answerTo;

// The node is created but not connected, so that a test can change its parameters first. It is
// declared after the manager because it needs the endpoint, and is therefore destroyed first,
// while the manager can still answer its stop.
class ClientRequests : public ClientTest {
 protected:
  // Blocks until the request has ended. The error starts at -1, so a call that leaves it unset
  // does not pass for a success.
  int locateStore(const std::string& name) {
    const twbCMTmapEntry entry = receiverTopic(name);
    int error = -1;
    twbCMClientResolveStoreLocation(&node.handle, &location, &entry, &error);
    return error;
  }
  // Waits until requests, maps, notification slots and pool buffers have all been given back; the
  // ways a request can end are checked against this.
  bool settles() {
    return eventually([&] { return node.hasNothingOutstanding(); });
  }

  Manager manager{network[1], withPrices()};
  TestNode node{{manager.endpoint()}};
  twbCMStoreLocation location;
};

TEST_F(ClientRequests, AMapIsRefusedResolvedAndRemoved) {
  node.connect();
  // Refused at once are an empty name, one of 250 characters, a topic type of 3 and a transport of
  // 6.
  twbCMTmapEntry untyped = receiverTopic("prices");
  untyped.topic_type = 3;
  for (const auto& entry :
       {receiverTopic(""), receiverTopic(std::string(250, 'n')), untyped, transmitterTopic("prices", 6)})
    EXPECT_EQ(node.resolve(entry), VYR_ERR_FATAL) << entry.topic_name;

  twbCMMapHandle unknown, known;
  // 249 characters is the longest name accepted. The manager has no such topic and answers with
  // reason 3; waiting for that callback lets the next map take the freed slot.
  ASSERT_EQ(node.resolve(receiverTopic(std::string(249, 'n')), &unknown), 0);
  ASSERT_TRUE(node.awaitCalls(2));
  ASSERT_EQ(node.resolve(receiverTopic("prices"), &known), 0);
  ASSERT_TRUE(node.awaitCalls(3));
  EXPECT_EQ(node.calls(), (Calls{"connected 2603", "map 3", "map 0"}));

  // Both handles name the same slot, so a removal has to tell them apart by more than the slot
  // number.
  ASSERT_EQ(unknown.slot, known.slot);
  EXPECT_EQ(twbCMClientRemoveMap(&unknown, nullptr), VYR_FAILURE);  // it must not take its successor's
  EXPECT_EQ(twbCMClientRemoveMap(&known, nullptr), VYR_SUCCESS);
  EXPECT_TRUE(settles());
  EXPECT_TRUE(manager.node(manager::ReceiverNode).maps.empty());
}

TEST_F(ClientRequests, AnUnansweredOneIsSentAgainEverMoreSlowlyAndTimesOut) {
  node.parameters.request_timeout_milli = 2400;
  node.connect();
  // The requests arrive but their answers are spoiled, so the manager enters the map while the
  // node keeps asking.
  manager.setFault(answerTo(manager::ResolveRxMap), {Fault::cut});
  ASSERT_EQ(node.resolve(receiverTopic("prices")), 0);
  ASSERT_TRUE(node.awaitCalls(2));
  EXPECT_EQ(node.calls().at(1), "map 9");
  EXPECT_TRUE(settles());
  // Two arrivals show that the request was repeated, and at most seven within the 2400 ms show
  // that the repeats are spaced out.
  EXPECT_GE(manager.arrivals(manager::ResolveRxMap), 2U);
  EXPECT_LE(manager.arrivals(manager::ResolveRxMap), 7U);
  EXPECT_TRUE(manager.node(manager::ReceiverNode).maps.empty());  // it had entered the map
}

TEST_F(ClientRequests, AMapThatIsRemovedBeforeItsAnswerIsNotAskedForAgain) {
  node.connect();
  manager.setFault(manager::ResolveRxMap, {Fault::drop});
  twbCMMapHandle map;
  ASSERT_EQ(node.resolve(receiverTopic("prices"), &map), 0);
  ASSERT_EQ(twbCMClientRemoveMap(&map, nullptr), VYR_SUCCESS);
  // The request timeout is 60 s, so ending within 30 s has to come from the removal. The only call
  // stays "connected", as a removed map gets no callback.
  EXPECT_TRUE(eventually([&] { return node.hasNothingOutstanding(); }, 30s));
  EXPECT_EQ(node.calls().size(), 1U);
}

TEST_F(ClientRequests, ARestoreEndsWithItsRefusalOrItsMapAndARemovalInAnyCase) {
  node.connect();
  // Changed only after the node has connected, so the connection itself still had the usual
  // period. The destructor of ClientTest puts it back.
  periods.connectTimeoutMilli = 100;
  twbCMMapHandle map;
  for (const Fault& fault : {Fault{.action = Fault::refuse, .status = 2}, Fault{Fault::drop}}) {
    // The calls of the first round remain in the list, so the second round has to wait for one
    // more than it finds.
    const std::size_t calls = node.calls().size();
    ASSERT_EQ(node.resolve(receiverTopic("prices"), &map), 0);
    ASSERT_TRUE(node.awaitCalls(calls + 1));

    manager.setFault(manager::RestoreRxMap, fault);
    const auto slot = static_cast<std::size_t>(map.slot);
    // Puts the resolved map into the state of a restore and sends the message for it, without
    // having to lose the connection.
    node.inside([&](twbCMNode& own) {
      own.maps[slot].status = MapStatus::restoring;
      twbcm_cli_send_message(own.client,
                             {TWBCM_MSG_RESTORE_RX_MAP, &own, map.slot, own.maps[slot].entry.get()});
    });
    // A refusal must bring the map back to resolved. In the round with drop no answer comes, so
    // the map is removed while its restore is still outstanding.
    EXPECT_TRUE(fault.action == Fault::drop || eventually([&] {
                  return node.inside(
                      [&](twbCMNode& own) { return own.maps[slot].status == MapStatus::resolved; });
                }));

    // The removal meets the same fault as the restore, and the map must be given up even if the
    // manager refuses or does not answer.
    manager.setFault(manager::RemoveMap, fault);
    ASSERT_EQ(twbCMClientRemoveMap(&map, nullptr), VYR_SUCCESS);
    EXPECT_TRUE(settles());
  }
}

TEST_F(ClientRequests, AStoreLocationIsAwaitedAndLeavesNoMap) {
  node.connect();
  ASSERT_EQ(locateStore("prices"), 0);
  // The three texts are those that withPrices puts in the manager's table.
  EXPECT_EQ(std::tie(location.version, location.connection, location.source, location.topic),
            std::tuple(2603, "file", "source", "topic"));

  manager.setFault(manager::RxStoreLocation, {.action = Fault::refuse, .status = 2});
  EXPECT_EQ(locateStore("prices"), TWBCM_ERR_NO_ANSWER);
  manager.setFault(manager::RxStoreLocation, {Fault::drop});
  // Lowered inside the running node, because it has already started with 60 s. A refusal and a
  // timeout have to give different errors.
  node.inside([](twbCMNode& own) { own.request_timeout_milli = 100; });
  EXPECT_EQ(locateStore("prices"), TWBCM_ERR_REQUEST_FAILED);
  EXPECT_TRUE(settles());
  // The manager enters no map for such a question, so there must be none to remove.
  EXPECT_EQ(manager.arrivals(manager::RemoveMap), 0U);
}

TEST_F(ClientRequests, AStopEndsAWaitThatHasNoLimit) {
  node.parameters.request_timeout_milli = 0;
  node.connect();
  manager.setFault(manager::RxStoreLocation, {Fault::drop});
  auto waiting = std::async(std::launch::async, [&] { return locateStore("prices"); });
  // The stop may come only after the request has reached the manager; otherwise it could run
  // before the wait it is meant to end.
  ASSERT_TRUE(eventually([&] { return manager.arrivals(manager::RxStoreLocation) > 0; }));
  // The waiting thread is using node.handle, so the stop works on a copy. The copy is put back
  // after that thread has ended, for the destructor to see what the stop left.
  twbCMClientHandle copy = node.handle;
  EXPECT_EQ(twbCMClientStop(&copy, withoutTimeLimit, nullptr), VYR_SUCCESS);
  EXPECT_EQ(waiting.get(), TWBCM_ERR_NO_ANSWER);
  node.handle = copy;
}

TEST_F(ClientRequests, TheOldestManagerGetsOneMessageAPacketAndNoQuestionForAStore) {
  Manager oldest(network[2], withPrices(100));
  TestNode old({oldest.endpoint()});
  old.connect();
  // Asked for in one burst, so that requests could be packed together if the version did not
  // forbid it. With "connected" the 50 answers make 51 calls.
  for (int i = 0; i < 50; ++i) ASSERT_EQ(old.resolve(receiverTopic("prices")), 0);
  EXPECT_TRUE(old.awaitCalls(51));
  const twbCMTmapEntry entry = receiverTopic("prices");
  int error = 0;
  EXPECT_EQ(twbCMClientResolveStoreLocation(&old.handle, &location, &entry, &error), VYR_FAILURE);
  EXPECT_EQ(error, TWBCM_ERR_MANAGER_TOO_OLD);
}

TEST_F(ClientRequests, NotificationsThatTimeOutGiveTheirSlotsBack) {
  node.parameters.request_timeout_milli = 100;
  node.connect();
  manager.setFault(manager::RxTopicCreated, {Fault::drop});
  // A notification cannot be sent while no slot is free, so each one is tried until an earlier one
  // has timed out and given its slot back.
  for (int sent = 0; sent < 5000; ++sent)
    ASSERT_TRUE(eventually([&] { return node.notify(TWBCM_MSG_NOTIFY_RX_TOPIC_CREATED); })) << sent;
  ASSERT_TRUE(settles());
  // The last notification has to reach the manager and must not time out after 100 ms like the
  // others.
  node.inside([](twbCMNode& own) { own.request_timeout_milli = 60000; });
  ASSERT_TRUE(node.notify(TWBCM_MSG_NOTIFY_RX_TOPIC_CLOSED));
  ASSERT_TRUE(manager.waitFor(manager::RxTopicClosed));
  // Slot 0 is handed out again once all are free.
  EXPECT_EQ(manager.received(manager::RxTopicClosed).at(0).slot, 0U);
}

TEST_F(ClientRequests, ALongMessageGoesWholeAndOneThatFitsNoPacketIsRefused) {
  node.connect();
  const std::string longName(30000, 'o');
  ASSERT_TRUE(
      node.notify(TWBCM_MSG_NOTIFY_RX_TOPIC_CREATED, {.topic_name = longName, .object_name = longName}));
  ASSERT_TRUE(manager.waitFor(manager::RxTopicCreated));
  // The topic name is cut to 250 characters, while the object name of 30000 arrives whole.
  EXPECT_EQ(manager.received(manager::RxTopicCreated).at(0).topic.size(), 250U);
  EXPECT_EQ(manager.received(manager::RxTopicCreated).at(0).object, longName);

  CapturedLog log;
  EXPECT_FALSE(node.notify(TWBCM_MSG_NOTIFY_RX_TOPIC_CREATED,
                           {.topic_name = "t", .object_name = std::string(70000, 'o')}));
  EXPECT_EQ(log.count("because it does not fit a packet."), 1);
  twbCMTmapEntry huge = transmitterTopic("prices");
  huge.marker = tmapMarkerFull;
  huge.params.authentication_message.resize(33000);
  // A map that is too long is refused at once. It must leave neither a map record nor a buffer
  // behind, and no callback follows.
  EXPECT_EQ(node.resolve(huge), VYR_ERR_FATAL);
  EXPECT_TRUE(settles());
  EXPECT_EQ(node.calls().size(), 1U);
}

TEST_F(ClientRequests, PortsAndRestoredDestinationsAreCutToTheBuffer) {
  vyrShmInfo segment{};
  std::fill_n(segment.name, 255, 's');
  vyrPort port{};
  port.type = VYR_PORT_TYPE_SHM, port.shm_info = &segment;
  // The 40 ports share one segment, whose name of 255 characters makes each of them long. 14 of
  // them take 3962 bytes; a 15th would bring that to 4245.
  const std::vector<vyrPort> ports(40, port);
  node.node.receiver_ports = ports.data(), node.node.receiver_ports_length = 40;
  copyText(node.node.local_unicast_addr, "10.77.0.1");
  node.connect();
  EXPECT_EQ(manager.node(manager::ReceiverNode).identity.ports.size(), 14U);  // of 283 bytes each

  twbCMMapHandle map;
  twbCMTmapEntry entry = receiverTopic("prices");
  ASSERT_EQ(node.resolve(entry, &map), 0);
  ASSERT_TRUE(node.awaitCalls(2));
  entry.params.dests.resize(128);
  for (int i = 0; i < 128; ++i) {
    twbCMTmapDest& dest = entry.params.dests[static_cast<std::size_t>(i)];
    // Entry 1 gets a port above 65535 and has to be left out, so the second destination the
    // manager sees is entry 2 with port 6002.
    dest.dest_address = "239.1.2.3", dest.port_number = i == 1 ? 65536 : 6000 + i;
    dest.has_2400_fields = 1, dest.kind = VYR_PORT_TYPE_MULTICAST;
  }
  node.inside([&](twbCMNode& own) {
    own.maps[static_cast<std::size_t>(map.slot)].status = MapStatus::restoring;
    // Sends the large local entry in place of the one the map holds. Of its 127 valid destinations
    // 79 go out, which is 3950 bytes.
    twbcm_cli_send_message(own.client, {TWBCM_MSG_RESTORE_RX_MAP, &own, map.slot, &entry});
  });
  ASSERT_TRUE(manager.waitFor(manager::RestoreRxMap));
  const auto told = manager.received(manager::RestoreRxMap).at(0).map.destinations;
  EXPECT_EQ(told.size(), 79U);  // of 50 bytes each
  EXPECT_EQ(told.at(1).port, 6002);
}

TEST_F(ClientRequests, APositionGoesOutWhenItsCountOrItsTimeIsReached) {
  node.connect();
  const auto store = [&](const char* object, std::int32_t intervalMilli, std::int64_t sequence) {
    node.inside([&](twbCMNode& own) {
      ReceiverTopicRecord& topic = own.topics.receivers[object];
      topic.topic_name = "prices", topic.object_name = object;
      vyrStorePosition position{};
      position.sequence = sequence;
      topic.positions.change(position);
      DurableRecord& record = own.topics.durables[object];
      // Only the first call for an object starts its clock; later ones must not push back the time
      // at which the position is due.
      if (record.object_name.empty()) record.last_update_milli = clientMilliseconds();
      record.object_name = object, record.qualifier = 7;
      record.interval_milli = intervalMilli, record.interval_positions = 3;
      // Counts towards interval_positions, so the third change makes the position due whatever its
      // time.
      ++record.changes;
      positionChanged(own.client, record);
    });
  };
  // One change is below the count of 3, so this position can go out only when its 700 ms have
  // passed.
  store("quiet", 700, 1);
  for (const int sequence : {1, 2, 3}) store("busy", withoutTimeLimit, sequence);
  ASSERT_TRUE(manager.waitFor(manager::PositionUpdate, 2));
  // The first update for "busy" already carries 3, so the changes to 1 and 2 were not sent by
  // themselves.
  EXPECT_EQ(manager.positions("busy").at(0).sequence, 3);
  EXPECT_EQ(manager.positions("quiet").at(0).sequence, 1);
  EXPECT_FALSE(node.inside([](twbCMNode& own) { return own.client.positions_pending; }));
}

}  // namespace
}  // namespace client_test
