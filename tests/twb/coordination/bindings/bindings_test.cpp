// What a transmitter or receiver tells the manager and takes from it, where the manager is old, slow or
// wrong.
#include <gtest/gtest.h>

#include "lib/twb/include/vyr_tier.h"
#include "lib/twb/src/coordination/binding.h"
#include "lib/twb/src/coordination/uploads.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/system.h"
#include "tests/twb/joint/ends.h"
#include "tests/twb/manager/manager.h"

namespace {

using namespace joint;
using namespace manager;
using namespace kx::twb;

const Mapping ToGroup{.group = "239.7.7.7", .port = 6000};

class Bindings : public ::testing::Test {
 protected:
  void SetUp() override { cm::periods.idleMonitoringMilli = 20; }
  void TearDown() override { cm::periods.connectTimeoutMilli = cm::Periods{}.connectTimeoutMilli.load(); }

  // Each end is made anew, and is connected when it is given.
  Manager& startManager(Settings settings = {}) {
    transmitter.reset();
    receiver.reset();
    manager.emplace(network[2], std::move(settings));
    copyText(address.ip_address, network[2].ipv4());
    address.port_number = manager->endpoint().port;
    parameters.twbcm_addrs = &address;
    parameters.twbcm_addrs_length = 1;
    return *manager;
  }
  Transmitter& startTransmitter(const Road& road = Multicast) {
    transmitter.emplace(&network[0], road, Keys{}, [&](vyrTConfig& c) { c.twbcm_params = &parameters; });
    EXPECT_TRUE(transmitter->events.waitFor(VYR_TWBCM_CONNECTED));
    return *transmitter;
  }
  Receiver& startReceiver(const Road& road = Multicast) {
    receiver.emplace(&network[1], road, Keys{}, [&](vyrRConfig& c) { c.twbcm_params = &parameters; });
    EXPECT_TRUE(receiver->events.waitFor(VYR_TWBCM_CONNECTED));
    return *receiver;
  }
  twbCMClient& receiversClient() { return *rx::findInstance(receiver->instance)->coordination; }

  // Messages leave in order, so all before this one have arrived.
  void drain() {
    const std::size_t before = manager->count(ResolveTxMap);
    const auto unknown = [](vyrTxTopicParameters& p) {
      copyText(p.topic_name, "unknown");
      p.tmap_level = TWBCM_TMAP_BASIC;
    };
    EXPECT_THROW(Outlet(*transmitter, unknown), std::runtime_error);
    EXPECT_EQ(manager->count(ResolveTxMap), before + 1);
  }

  Network network{3};
  twbCMServerAddress address = initialised<twbCMServerAddress>(VYR_STRUCT_CM_SERVER_ADDRESS);
  twbCMParameters parameters = initialised<twbCMParameters>(VYR_STRUCT_CM_PARAMETERS);
  std::optional<Manager> manager;
  std::optional<Transmitter> transmitter;
  std::optional<Receiver> receiver;
};

void mapped(vyrTxTopicParameters& parameters) {
  parameters.tmap_level = TWBCM_TMAP_BASIC;
}

TEST_F(Bindings, TheManagersLevelsAndVersionDecideWhatItIsTold) {
  struct Case {
    int version, notification, monitoring;
    std::size_t topics, destinations;
  };
  for (const Case& c : {Case{2603, 0, 0, 0, 0}, Case{2603, 1, 0, 1, 1}, Case{2603, 0, 1, 0, 0},
                        Case{2603, 0, 2, 1, 0}, Case{2400, 3, 3, 0, 0}}) {
    SCOPED_TRACE(testing::Message() << c.version << " " << c.notification << " " << c.monitoring);
    Manager& m = startManager(
        {.version = c.version, .notificationLevel = c.notification, .monitoringLevel = c.monitoring});
    Outlet(startTransmitter()).close();
    drain();
    EXPECT_TRUE(m.count(TxTopicCreated) == c.topics && m.count(TxTopicClosed) == c.topics);
    EXPECT_TRUE(m.count(TxDestAdded) == c.destinations && m.count(TxDestRemoved) == c.destinations);
  }
}

TEST_F(Bindings, ALateAcknowledgementDoesNotSettleALaterChange) {
  parameters.request_timeout_milli = 60000;
  Manager& m = startManager({.monitoringLevel = 1, .monitoringIntervalMilli = 10});
  m.setFault(answerTo(TxConfig), {Fault::drop});
  startTransmitter();
  ASSERT_TRUE(m.waitFor(TxConfig));
  {
    // No upload is made meanwhile, so all that is acknowledged is older than the change.
    const ApiHold api = vyr_tx_api_lock();
    CALL(vyrTxChangeLogLevel, &transmitter->instance, 7);
    const std::size_t sent = m.sent(answerTo(TxConfig));
    m.clearFaults();
    ASSERT_TRUE(eventually([&] { return m.sent(answerTo(TxConfig)) > sent; }));
    drain();
  }
  EXPECT_TRUE(eventually([&] { return m.received(TxConfig).back().fields["LogLevel"] == 7; }));
}

TEST_F(Bindings, AnOlderManagerOverridesOnlyWhatItKnows) {
  Mapping mapping = ToGroup;
  mapping.forReceivers.numbers = {{"reliability", VYR_RELIABLE_NOT_ORDERED}, {"msg_sqn_policy", 0}};
  for (const int version : {100, 2400, 2500}) {
    SCOPED_TRACE(version);
    startManager({.version = version, .table = {{TopicName, mapping}}});
    const auto visit = network[1].enter();
    const Inbox inbox(startReceiver(), [](vyrRxTopicParameters& p) {
      p.tmap_level = TWBCM_TMAP_FULL;
      p.reliability_level = VYR_RELIABLE_ORDERED;
      p.msg_sqn_policy = 1;
      p.position_update_interval_packets = 17;
      p.logging_control = 1;
    });
    const vyrRxTopicParameters& taken = *inbox.statistics().topic_params;
    EXPECT_EQ(taken.reliability_level, version == 100 ? VYR_RELIABLE_ORDERED : VYR_RELIABLE_NOT_ORDERED);
    EXPECT_EQ(taken.msg_sqn_policy, version == 100 ? 1 : 0);
    EXPECT_TRUE(taken.position_update_interval_packets == 17 && taken.logging_control == 1);
    EXPECT_STREQ(taken.topic_name, TopicName);
  }
}

TEST_F(Bindings, TheManagerMayRenameATopicAndLeadItThroughSharedMemory) {
  Mapping mapping;
  mapping.forTransmitters = {{{"transport", VYR_TRANSPORT_SHM}}, {{"topic_name", "renamed"}}};
  mapping.forReceivers.texts = mapping.forTransmitters.texts;
  mapping.destinations = {
      {.kind = SharedMemoryKind, .sharedMemory = manager::SharedMemory{.size = 1 << 20, .name = "mapped"}}};
  startManager({.table = {{TopicName, mapping}}});
  const auto full = [](auto& p) { p.tmap_level = TWBCM_TMAP_FULL; };
  Outlet outlet(startTransmitter(), full);
  const auto visit = network[1].enter();
  const Inbox inbox(startReceiver(), full);
  EXPECT_STREQ(inbox.statistics().topic_name, "renamed");
  outlet.submit("through memory");
  EXPECT_TRUE(inbox.waitFor(1));
}

TEST_F(Bindings, AnAnswerThatIsCutOrAboutAnotherMapLeavesTheRequestOutstanding) {
  Manager& m = startManager({.table = {{TopicName, ToGroup}}});
  startTransmitter();
  m.before(ResolveTxMap, [&](const Received& request) {
    Map wrong = request.map;
    wrong.destinations = {{.address = "239.6.6.6", .port = 6666, .kind = MulticastKind}};
    const std::string head = u32(request.sequence) + u16(Success);
    const auto body = [&](std::uint32_t slot) {
      return head + mapBody(answerTo(ResolveTxMap), NewestVersion, request.node, slot, wrong);
    };
    const std::string whole = body(request.slot);
    for (const std::string& bad : {body(request.slot + 1), body(4352), whole.substr(0, whole.size() - 1)})
      m.send(request.client, answerTo(ResolveTxMap), bad);
  });
  EXPECT_STREQ(Outlet(*transmitter, mapped).statistics().dest_addr, "239.7.7.7");
}

TEST_F(Bindings, ACreationThatFailsAfterItsMapRemovesTheMap) {
  Mapping invalid = ToGroup;
  invalid.forTransmitters.numbers = {{"feedback_mode", 9}};
  Manager& m = startManager({.table = {{TopicName, {}}}});
  startTransmitter();
  EXPECT_THROW(Outlet(*transmitter, mapped), std::runtime_error);  // a multicast topic without a group
  m.setMapping(TopicName, invalid);
  EXPECT_THROW(Outlet(*transmitter, [](auto& p) { p.tmap_level = TWBCM_TMAP_FULL; }), std::runtime_error);
  ASSERT_TRUE(m.waitFor(RemoveMap, 2));
  EXPECT_TRUE(m.node(TransmitterNode).maps.empty());
}

TEST_F(Bindings, WhatAUnicastTopicSentBeforeItHadAReceiverIsRepaired) {
  startManager({.table = {{TopicName, {}}}});
  Outlet outlet(startTransmitter(Unicast), mapped);
  outlet.submit("early");
  ASSERT_TRUE(eventually([&] { return outlet.statistics().packets_sent == 1; }));

  copyText(parameters.local_unicast_addr, network[1].ipv4());
  const auto visit = network[1].enter();
  const Inbox inbox(startReceiver(Unicast), [](auto& p) { p.tmap_level = TWBCM_TMAP_BASIC; });
  ASSERT_TRUE(transmitter->events.waitFor(VYR_HANDSHAKE_ESTABLISH_SUCCESS));
  outlet.submit("late");
  ASSERT_TRUE(inbox.waitFor(2));
  EXPECT_EQ(inbox.data(), (std::vector<std::string>{"early", "late"}));
}

TEST_F(Bindings, APositionThatCannotBeLearntIsAnErrorAndNeverNothingStored) {
  parameters.heartbeat_interval_milli = 50;
  parameters.heartbeat_timeout_milli = 1500;
  parameters.request_timeout_milli = 60000;
  Manager& m = startManager();
  m.setPositions({.object = "mine"}, {{.stream = 5, .sequence = 41}});
  startReceiver();
  const auto ask = [](const twbCMDSHandle& handle) {
    std::vector<vyrStorePosition> positions(3);
    int error = -1;
    const int result = twb_cm_ds_get_position(handle, positions, &error);
    EXPECT_EQ(result, error == 0 ? 0 : -1);
    EXPECT_EQ(positions.size(), error == 0 ? 1u : 0u);
    return positions.empty() ? error : static_cast<int>(positions[0].sequence);
  };
  const auto handle = twb_cm_ds_add_topic(receiversClient(), "mine", TopicName, 7, 100, 0);
  EXPECT_EQ(ask(*handle), 41);
  EXPECT_EQ(ask(*twb_cm_ds_add_topic(receiversClient(), "", TopicName, 7, 100, 0)), VYR_ERR_INTERNAL);
  m.setFault(GetPosition, {.action = Fault::refuse, .times = 1, .status = 100});
  EXPECT_EQ(ask(*handle), TWBCM_ERR_REQUEST_FAILED);
  m.setSilent(true);
  EXPECT_EQ(ask(*handle), TWBCM_ERR_NO_ANSWER);

  // The handle does not act on whoever has the node's slot next.
  receiver.reset();
  m.setSilent(false);
  startReceiver();
  const auto successor = twb_cm_ds_add_topic(receiversClient(), "mine", TopicName, 7, 100, 0);
  EXPECT_EQ(twb_cm_ds_store_position(*handle, {}), -1);
  twb_cm_ds_del_topic(*handle);
  EXPECT_EQ(ask(*successor), 41);
}

TEST_F(Bindings, ATopicThatTheManagerMadeUnicastTakesLaterDestinations) {
  Mapping mapping;
  mapping.forTransmitters.numbers = {{"transport", VYR_TRANSPORT_MBU}};
  Manager& m = startManager({.table = {{TopicName, mapping}}});
  const Outlet outlet(startTransmitter(), [](auto& p) { p.tmap_level = TWBCM_TMAP_FULL; });
  ASSERT_EQ(m.push(TopicName, {network[1].ipv4(), 7001, 7001}), 1);
  EXPECT_TRUE(eventually([&] { return outlet.statistics().num_destinations == 1; }));
}

TEST_F(Bindings, TheNextManagerIsToldThePositionsAlsoThoseOfTheOutage) {
  cm::periods.connectTimeoutMilli = 500;
  parameters.heartbeat_interval_milli = 50;
  parameters.heartbeat_timeout_milli = 1500;
  startManager();
  startReceiver();
  const auto store = [](const twbCMDSHandle& handle, std::int64_t sequence) {
    vyrStorePosition position{};
    position.sequence = sequence;
    twb_cm_ds_store_position(handle, position);
  };
  const auto holds = [&](const char* object, std::int64_t sequence) {
    return eventually([&] {
      const std::vector<Position> positions = manager->positions(object);
      return positions.size() == 1 && std::cmp_equal(positions[0].sequence, sequence);
    });
  };
  const auto quiet = twb_cm_ds_add_topic(receiversClient(), "quiet", TopicName, 7, 10, 0);
  const auto busy = twb_cm_ds_add_topic(receiversClient(), "busy", TopicName, 7, 10, 0);
  store(*quiet, 5);
  store(*busy, 6);
  ASSERT_TRUE(holds("quiet", 5) && holds("busy", 6));

  manager.reset();
  ASSERT_TRUE(receiver->events.waitFor(VYR_TWBCM_DISCONNECTED));
  store(*busy, 7);
  manager.emplace(network[2]);
  EXPECT_TRUE(holds("quiet", 5));
  EXPECT_TRUE(holds("busy", 7));
}

TEST_F(Bindings, ASubscriptionThatComesBackAtOnceDoesNotOvertakeItsLastPosition) {
  parameters.request_timeout_milli = 60000;
  Manager& m = startManager();
  startReceiver();
  const auto subscribe = [&] {
    return twb_cm_ds_add_topic(receiversClient(), "mine", TopicName, 7, 600000, 0);
  };
  const auto first = subscribe();
  m.setFault(PositionUpdate, {Fault::drop});
  m.setFault(DeleteDurable, {.action = Fault::drop, .times = 1});
  vyrStorePosition position{};
  position.sequence = 9;
  ASSERT_EQ(twb_cm_ds_store_position(*first, position), 0);
  twb_cm_ds_del_topic(*first);

  std::vector<vyrStorePosition> positions;
  ASSERT_EQ(twb_cm_ds_get_position(*subscribe(), positions, nullptr), 0);
  ASSERT_EQ(positions.size(), 1u);
  EXPECT_EQ(positions[0].sequence, 9);
  EXPECT_EQ(m.node(ReceiverNode).durables.size(), 1u);
}

TEST_F(Bindings, TierStatisticsAreUploadedOnlyWhereATopicHasThem) {
  Manager& m = startManager();
  startReceiver();
  const cm::MonitoringJob job{receiversClient().context, TopicName, "object", 3};
  vyrRxTopicStatistics statistics{};
  EXPECT_EQ(cm::sendTierStatistics(job, statistics), -1);

  vyrTierTopicStatistics tier{1ull << 40, 2, 3, 4, 5, 6, 7, 8, 9, 10, {}};
  statistics.tier_statistics = &tier;
  ASSERT_EQ(cm::sendTierStatistics(job, statistics), 0);
  ASSERT_TRUE(m.waitFor(RxTierStatistics));
  const Received upload = m.received(RxTierStatistics).front();
  EXPECT_TRUE(upload.object == "object" && upload.topicHandle == 3);
  EXPECT_EQ(upload.fields["first_msg_id"], 1ll << 40);
  EXPECT_EQ(upload.fields["order_info_max_capacity"], 10);
}

}  // namespace
