// What the manager learns of a running transmitter and receiver.
#include <bit>
#include <sstream>

#include "tests/twb/captured_log.h"
#include "tests/twb/coordination/joint/managed_ends.h"

namespace coordinated {
namespace {

// With a run every 20 ms, a test can wait for several of them in little time.
Settings watching(int level) {
  return {.monitoringLevel = level, .monitoringIntervalMilli = 20};
}

// The upload behind the next one was gathered after this call.
Record fresh(const Manager& manager, int type) {
  manager.next(type);
  // The first upload is thrown away, as it may have been gathered too early. If the second does
  // not come, value() throws.
  return manager.next(type).value().fields;
}

// Throws when no upload of the type has come, so a caller must know that there is one or check the
// count first.
Record latest(const Manager& manager, int type) {
  return manager.latest(type).value().fields;
}

// Receiver statistics serve as the clock, since they are uploaded from level 1 on. With 7 counted,
// three runs have passed at 10.
bool runsPass(const Manager& manager, int runs) {
  return manager.waitFor(RxStatistics, manager.count(RxStatistics) + runs);
}

TEST(Monitoring, EachLevelUploadsItsTypes) {
  // Maps each type to the lowest level that uploads it. RxTierStatistics needs level 4, which is
  // not run here, so it must be absent in all three rounds.
  const std::map<int, int> lowestLevel{{TxStatistics, 1},    {TxConfig, 1},           {RxStatistics, 1},
                                       {RxConfig, 1},        {TxStreamStatistics, 2}, {TxAckStatistics, 2},
                                       {TxTopicConfig, 2},   {RxStreamStatistics, 2}, {RxTopicStatistics, 2},
                                       {RxTopicConfig, 2},   {TxLatency, 3},          {RxLatency, 3},
                                       {TxLatencyConfig, 3}, {RxLatencyConfig, 3},    {RxTierStatistics, 4}};
  for (const int level : {1, 2, 3}) {
    WatchedPair pair(watching(level));
    pair.monitorLatency(1);
    for (const auto& [type, lowest] : lowestLevel) {
      // Waits only for types that are due: at level 2, TxLatency with its lowest level 3 is
      // skipped.
      EXPECT_TRUE(level < lowest || pair.manager.waitFor(type)) << type << " at level " << level;
    }
    // Gives a type that does not belong to this level time to turn up before the counts are
    // checked in both directions.
    ASSERT_TRUE(runsPass(pair.manager, 3));
    for (const auto& [type, lowest] : lowestLevel) {
      EXPECT_EQ(pair.manager.count(type) > 0, level >= lowest) << type << " at level " << level;
    }
  }
}

TEST(Monitoring, SnapshotsShowTheNodeOfEachEnd) {
  Network network(2);
  const Manager manager(network[1], {.table = {{TopicName, {MappedGroup, MappedPort}}}});
  // Captured before the ends are created, so that the receiver's port settings, logged once, are
  // not missed.
  kx::twb::CapturedLog log;
  ManagedTransmitter transmitter(&network[0], {{manager.endpoint()}}, {"SNAPSHOTCYCLE=20"});
  ManagedReceiver receiver(&network[0], {{manager.endpoint()}});
  const char* often = "SNAPSHOTCYCLE=20";
  // ManagedReceiver takes no keys, so its cycle is changed on the running instance.
  CALL(vyrRxChangeConfigurationParameters, &receiver.instance, 1, &often);
  const Outlet outlet(transmitter, mappedOutlet(TopicName));
  for (const NodeType type : {TransmitterNode, ReceiverNode}) {
    std::ostringstream line;
    line << "nodeID=0x" << std::hex << std::uppercase << manager.node(type).id << ",";
    // More than one line for the node shows that the snapshot is repeated.
    EXPECT_TRUE(eventually([&] { return log.count(line.str()) > 1; })) << line.str();
  }
  // Two nodes in one snapshot: both ends share a client, which holds a single map record for the
  // topic.
  EXPECT_TRUE(eventually([&] { return log.count("numNodes=2, numTmapRecs=1") > 0; }));
  EXPECT_EQ(log.count("port_number=0 port_range_low=20000 port_range_high=29999"), 1);
}

TEST(Monitoring, UploadsSayWhatTheStatisticsCallsSay) {
  constexpr int Count = 500;
  WatchedPair pair(watching(3));
  const Manager& manager = pair.manager;
  pair.monitorLatency(3);
  pair.exchange(Count);
  // The statistics may lag behind the inbox. Once they have caught up no more messages are sent,
  // so the direct calls and later uploads can be compared for equality.
  ASSERT_TRUE(eventually([&] { return pair.inbox.statistics().messages_delivered == Count; }));

  vyrTxStatistics sending{};
  CALL(vyrTxGetStatistics, &pair.transmitter.instance, &sending, 0);
  const Record transmitter = fresh(manager, TxStatistics);
  EXPECT_EQ(transmitter["msgs_sent"], Count);
  EXPECT_EQ(transmitter["total_msgs_sent"], sending.total_msgs_sent);
  EXPECT_EQ(transmitter["bytes_sent"], sending.bytes_sent);
  // A record holds signed 64-bit integers, so the unsigned id is compared bit by bit.
  EXPECT_EQ(transmitter["global_id"], std::bit_cast<std::int64_t>(sending.global_id));
  EXPECT_EQ(transmitter.texts.at("local_address"), pair.network[0].ipv4());
  EXPECT_EQ(transmitter["twbcm_client_status"], sending.twbcm_client_status);

  const vyrTxTopicStatistics outlet = pair.outlet.statistics();
  const Record sentStream = fresh(manager, TxStreamStatistics);
  EXPECT_EQ(sentStream["messages_sent"], Count);
  EXPECT_EQ(sentStream["total_messages_sent"], outlet.total_messages_sent);
  EXPECT_EQ(sentStream["packets_sent"], outlet.packets_sent);
  // The outlet was created with an empty destination, so this group can only have come from the
  // manager's table.
  EXPECT_EQ(sentStream.texts.at("dest_addr"), MappedGroup);
  EXPECT_EQ(sentStream.texts.at("topic_name"), TopicName);
  EXPECT_EQ(fresh(manager, TxAckStatistics)["txw_lead"], outlet.txw_lead);

  const vyrRxStatistics receiving = pair.receiver.statistics();
  const Record receiver = fresh(manager, RxStatistics);
  EXPECT_EQ(receiver["msgs_received"], Count);
  EXPECT_EQ(receiver["total_msgs_received"], receiving.total_msgs_received);
  EXPECT_EQ(receiver["bytes_received"], receiving.bytes_received);
  EXPECT_EQ(receiver["num_topics"], 1);

  const Record inbox = fresh(manager, RxTopicStatistics), receivedStream = fresh(manager, RxStreamStatistics);
  EXPECT_EQ(inbox["messages_received"], pair.inbox.statistics().messages_received);
  EXPECT_EQ(inbox["messages_delivered"], Count);
  EXPECT_EQ(receivedStream["streams"], 1);
  // The same stream id at both ends shows that the two records speak of one stream.
  EXPECT_EQ(receivedStream["stream_id"], sentStream["stream_id"]);
  EXPECT_EQ(receivedStream["total_messages_delivered"], Count);

  const Record latency = fresh(manager, TxLatency);
  ASSERT_EQ(latency["hist_msgQ"], 1);
  // Doubles travel as the bits of an integer and have to be cast back; a plain conversion would
  // give a meaningless number.
  EXPECT_GE(std::bit_cast<double>(latency["hist_msgQ.average"]), 1.0);
  EXPECT_GT(std::bit_cast<double>(latency["hist_msgQ.duration"]), 0.0);

  // Configurations stop coming once they are acknowledged, so waiting for a fresh one could be in
  // vain; the latest is read instead.
  EXPECT_EQ(latest(manager, TxConfig)["PacketSizeBytes"], PacketSize);
  EXPECT_EQ(latest(manager, RxConfig)["NackTimeoutData"], 30);
  EXPECT_EQ(latest(manager, TxTopicConfig)["heartbeat_timeout_milli"], 120000);
  EXPECT_EQ(latest(manager, RxTopicConfig)["tmap_level"], TWBCM_TMAP_BASIC);
}

// It has its record before the topic is announced.
TEST(Monitoring, ADurableTopicIsReportedUnderItsOwnHandle) {
  const EmptyStore store;
  Settings settings = watching(2);
  settings.table["ledger"] = {.group = "239.9.8.6", .port = MappedPort, .store = store.location("ledger")};
  WatchedPair pair(settings);
  const auto visit = pair.network[0].enter();
  const Inbox durable(pair.receiver, durableInbox("ledger", "<the books>"));
  // If the handles were equal, the check below could not tell the two topics apart.
  ASSERT_NE(durable.handle.topic, pair.inbox.handle.topic);

  std::optional<Received> upload;
  ASSERT_TRUE(eventually([&] {
    for (const Received& message : pair.manager.received(RxTopicConfig)) {
      // The pair's own inbox uploads this type too, so the object name picks out the durable
      // topic.
      if (message.object == "<the books>") upload = message;
    }
    return upload.has_value();
  }));
  EXPECT_EQ(upload->topicHandle, durable.handle.topic);
  EXPECT_EQ(upload->fields["durable"], VYR_DURABLE | VYR_DURABLE_MAY_START_ANEW);
}

// Configurations are uploaded on a change and repeated until answered, unlike statistics, which
// come with every run. The tests therefore wait for the counts to stand still, cause a change and
// watch the counts again.
class Configuration : public testing::Test {
 protected:
  static constexpr int Types[] = {TxConfig,      RxConfig,        TxTopicConfig,
                                  RxTopicConfig, TxLatencyConfig, RxLatencyConfig};

  // The counts follow the order of Types, so two results can be compared directly.
  std::vector<std::size_t> counts() const {
    std::vector<std::size_t> all;
    for (const int type : Types) all.push_back(manager.count(type));
    return all;
  }
  bool settles() const {
    return eventually([&] {
      const std::vector<std::size_t> before = counts();
      // Settled means that five more runs brought no new configuration of any of the six types. A
      // single new upload makes the comparison fail, and eventually tries again with new counts.
      return runsPass(manager, 5) && counts() == before;
    });
  }
  bool comesToSay(int type, const std::string& field, std::int64_t value) const {
    // The count is checked first because latest throws when there is nothing yet.
    return eventually([&] { return manager.count(type) > 0 && latest(manager, type)[field] == value; });
  }

  // Level 3 is the lowest at which all six types are uploaded. The reference below is bound to the
  // pair's manager and so must be declared after it.
  WatchedPair pair{watching(3)};
  Manager& manager = pair.manager;
};

TEST_F(Configuration, IsUploadedUntilItIsAcknowledged) {
  // Uploads from the start must be over, or they would be mistaken for the effect of what follows.
  ASSERT_TRUE(settles());
  // The uploads still arrive and are counted; only the answers are lost, so the client has to
  // repeat them.
  for (const int type : Types) manager.setFault(answerTo(type), {Fault::drop});
  const auto visit = pair.network[0].enter();
  manager.setMapping("quotes", {MappedGroup, MappedPort});
  const Inbox inbox(pair.receiver, mappedInbox("quotes"));
  const Outlet outlet(pair.transmitter, mappedOutlet("quotes"));
  CALL(vyrTxChangeLogLevel, &pair.transmitter.instance, 3);
  CALL(vyrRxChangeLogLevel, &pair.receiver.instance, 3);
  // Five more of each type are asked for, so that a single upload per change is not enough to
  // pass.
  for (const int type : Types) EXPECT_TRUE(manager.waitFor(type, manager.count(type) + 5)) << type;

  // With answers coming through again, the repetition has to end.
  manager.clearFaults();
  EXPECT_TRUE(settles());
}

TEST_F(Configuration, IsUploadedAgainAfterAChange) {
  ASSERT_TRUE(settles());
  const char* const forTransmitter = "PACKETSPERROUND=77";
  // 88 differs from the 30 that a receiver reports without this change, so an old upload cannot
  // satisfy the check.
  const char* const forReceiver = "NACKTIMEOUTDATA=88";
  CALL(vyrTxChangeConfigurationParameters, &pair.transmitter.instance, 1, &forTransmitter);
  CALL(vyrRxChangeConfigurationParameters, &pair.receiver.instance, 1, &forReceiver);
  pair.monitorLatency(2);
  EXPECT_TRUE(comesToSay(TxConfig, "PacketsPerRound", 77));
  EXPECT_TRUE(comesToSay(RxConfig, "NackTimeoutData", 88));
  EXPECT_TRUE(comesToSay(TxLatencyConfig, "monitor_level", 2));
  EXPECT_TRUE(comesToSay(RxLatencyConfig, "monitor_level", 2));
  EXPECT_EQ(latest(manager, RxLatencyConfig)["latency_histogram_unit"], 1) << "in microseconds";
  // The changed configurations are acknowledged as well, after which the uploads cease.
  EXPECT_TRUE(settles());
}

}  // namespace
}  // namespace coordinated
