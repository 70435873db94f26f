// What the manager can make a running transmitter and receiver do.
#include "tests/twb/coordination/joint/managed_ends.h"

namespace coordinated {
namespace {

class Requests : public testing::Test {
 protected:
  // Picks the topic handle by node: the outlet's slot for the transmitter's number, the inbox's
  // handle for every other number, even one that nobody has. Tests can so address a wrong node and
  // still name a topic that exists.
  std::optional<int> ask(int type, std::uint64_t node, const std::string& text = "") {
    const int topic = node == pair.txNode ? pair.outlet.handle.slot : pair.inbox.handle.topic;
    return manager.ask({.type = type, .node = node, .topicHandle = topic, .topic = TopicName, .text = text});
  }
  // Requests are worked off in order, so what went before this one is over.
  void awaitEarlierRequests() { ASSERT_EQ(ask(SetRxConfig, pair.rxNode), VYR_ERR_BAD_PARAMETER); }

  // Reads the receiver's own figures directly, so a change is visible here as soon as its request
  // has been answered.
  vyrRConfigStatistics rxConfig() const {
    vyrRConfigStatistics config{};
    CALL(vyr_RxGetConfigurationStatistics, &pair.receiver.instance, &config);
    return config;
  }
  // The transmitter's configuration is seen through the TxConfig records that reach the manager,
  // so a new value shows only with the next one and has to be waited for. The count is checked
  // first because there is no latest record to read before one has come.
  bool txConfigComesToSay(const std::string& field, int value) const {
    return eventually(
        [&] { return manager.count(TxConfig) > 0 && manager.latest(TxConfig)->fields[field] == value; });
  }
  vyrTxStatistics txStatistics() const {
    vyrTxStatistics report{};
    CALL(vyrTxGetStatistics, &pair.transmitter.instance, &report, 0);
    return report;
  }
  // Waits until both ends have counted exactly this many messages. Without that, a count arriving
  // late could land after a reset and spoil the zero that the tests look for. The comparison is
  // with the total, so it fits a pair that has exchanged nothing yet.
  void exchangeAndSettle(std::uint64_t messages) {
    pair.exchange(messages);
    ASSERT_TRUE(eventually([&] {
      return pair.inbox.statistics().messages_delivered == messages && txStatistics().msgs_sent == messages;
    }));
  }

  // The short interval keeps the waits in txConfigComesToSay brief.
  WatchedPair pair{{.monitoringLevel = 1, .monitoringIntervalMilli = 20}};
  Manager& manager = pair.manager;
};

TEST_F(Requests, ChangeLogLevels) {
  EXPECT_EQ(manager.ask({SetRxLogLevel, pair.rxNode, 7}), 0);
  EXPECT_EQ(manager.ask({SetTxLogLevel, pair.txNode, 8}), 0);
  // A level of 10 is refused, and the checks below show that the 7 and 8 set before it stay in
  // force.
  EXPECT_EQ(manager.ask({SetRxLogLevel, pair.rxNode, 10}), VYR_ERR_BAD_PARAMETER);
  EXPECT_EQ(manager.ask({SetTxLogLevel, pair.txNode, 10}), VYR_ERR_BAD_PARAMETER);
  EXPECT_EQ(rxConfig().LogLevel, 7);
  EXPECT_TRUE(txConfigComesToSay("LogLevel", 8));
}

TEST_F(Requests, ChangeConfigurations) {
  // The empty entry between the two commas and the comma at the end are passed over, and the
  // settings on both sides of them take effect.
  EXPECT_EQ(ask(SetRxConfig, pair.rxNode, "NACKTIMEOUTDATA=88,,NACKTIMEOUTNCF=44,"), 0);
  EXPECT_EQ(rxConfig().NackTimeoutData, 88);
  EXPECT_EQ(rxConfig().NackTimeoutNCF, 44);
  // A key that is not known has an error of its own, different from the one for a text that is
  // empty, as in the last line of this test.
  EXPECT_EQ(ask(SetRxConfig, pair.rxNode, "NOSUCHKEY=1"), VYR_ERR_CONFIG_ENTRY);

  EXPECT_EQ(ask(SetTxConfig, pair.txNode, "PACKETSPERROUND=77,RDATASENDPERCENT=33"), 0);
  EXPECT_TRUE(txConfigComesToSay("PacketsPerRound", 77));
  EXPECT_TRUE(txConfigComesToSay("RdataSendPercent", 33));
  EXPECT_EQ(ask(SetTxConfig, pair.txNode, ""), VYR_ERR_BAD_PARAMETER);
}

TEST_F(Requests, ChangeLatencyMonitoringAndResetWhatItMeasured) {
  EXPECT_EQ(ask(ResetTxLatency, pair.txNode), 0) << "also while it is off";
  EXPECT_EQ(ask(ResetRxLatency, pair.rxNode), 0);

  // Blanks around the value 3 do no harm. The entry for queue_histogram_size, which follows a
  // blank, leaves the default as it was, and the unknown key is ignored. Neither makes the request
  // fail, so an answer of 0 does not mean that every entry was applied.
  const std::string text = "monitor_level= 3 ,latency_histogram_unit=0.001, queue_histogram_size=7,other=1";
  EXPECT_EQ(ask(SetTxLatency, pair.txNode, text), 0);
  EXPECT_EQ(ask(SetRxLatency, pair.rxNode, text), 0);
  const auto defaults = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  vyrLatencyMonParams sending = defaults, receiving = defaults;
  CALL(vyrTxGetLatencyMonitoringParams, &pair.outlet.handle, &sending);
  CALL(vyrRxGetLatencyMonitoringParams, &pair.inbox.handle, &receiving);
  for (const vyrLatencyMonParams& set : {sending, receiving}) {
    EXPECT_EQ(set.monitor_level, 3);
    EXPECT_EQ(set.latency_histogram_unit, 0.001);
    EXPECT_EQ(set.queue_histogram_size, defaults.queue_histogram_size);
  }

  // Tells for the outlet and the inbox, in this order, whether anything has been measured. Samples
  // out of range count as well, since a slow machine may produce latencies beyond the last bucket.
  const auto measured = [&] {
    VyrLatencyReport ofOutlet{}, ofInbox{};
    vyrTxLatencyInfo txInfo{&ofOutlet, nullptr, nullptr, nullptr};
    vyrRxLatencyInfo rxInfo{nullptr, &ofInbox, nullptr, nullptr};
    CALL(vyrTxGetLatencyInfo, &pair.outlet.handle, &txInfo);
    CALL(vyrRxGetLatencyInfo, &pair.inbox.handle, &rxInfo);
    return std::pair(ofOutlet.samples + ofOutlet.out_of_range > 0,
                     ofInbox.samples + ofInbox.out_of_range > 0);
  };
  // Each try sends one more message, until both ends have a measurement that a reset can remove.
  ASSERT_TRUE(eventually([&] {
    pair.exchange(1);
    return measured() == std::pair(true, true);
  }));
  // The last packet may be measured after its message was seen.
  const auto isResetTo = [&](int type, std::uint64_t node, std::pair<bool, bool> left) {
    // Every try sends the reset again before it looks, so a sample that slips in after one reset
    // is removed by the next.
    return eventually([&] { return ask(type, node) == 0 && measured() == left; });
  };
  // The transmitter goes first: its reset must leave the inbox's measurements, which only the
  // second request clears.
  EXPECT_TRUE(isResetTo(ResetTxLatency, pair.txNode, {false, true}));
  EXPECT_TRUE(isResetTo(ResetRxLatency, pair.rxNode, {false, false}));
}

TEST_F(Requests, ResetTheStatisticsOfTopics) {
  exchangeAndSettle(50);
  // A reset reaches one end only, so the inbox still has its 50 messages until its own request
  // comes.
  EXPECT_EQ(ask(ResetTxTopicStatistics, pair.txNode), 0);
  EXPECT_EQ(pair.outlet.statistics().messages_sent, 0u);
  EXPECT_EQ(pair.inbox.statistics().messages_delivered, 50u);
  EXPECT_EQ(ask(ResetRxTopicStatistics, pair.rxNode), 0);
  EXPECT_EQ(pair.inbox.statistics().messages_delivered, 0u);
  // The node is right but has no topic with handle 99, and this is answered with an error, whereas
  // a topic request for a wrong node gets no answer at all.
  EXPECT_EQ(manager.ask({.type = ResetRxTopicStatistics, .node = pair.rxNode, .topicHandle = 99}),
            VYR_ERR_TOPIC_INVALID);
}

TEST_F(Requests, ResetTheStatisticsOfInstances) {
  exchangeAndSettle(50);
  EXPECT_EQ(ask(ResetTxStatistics, pair.txNode), 0);
  EXPECT_EQ(txStatistics().msgs_sent, 0u);
  EXPECT_EQ(pair.receiver.statistics().msgs_received, 50u);
  EXPECT_EQ(ask(ResetRxStatistics, pair.rxNode), 0);
  EXPECT_EQ(pair.receiver.statistics().msgs_received, 0u);
}

TEST_F(Requests, ForATierOrAWrongNodeAreRefusedOrIgnored) {
  // Tier requests are answered with an error whatever their node number is, 0 included.
  for (const int type : {SetTierLogLevel, ResetTierStatistics}) {
    for (const std::uint64_t tier : {0, 42}) EXPECT_EQ(manager.ask({type, tier}), VYR_ERR_INTERNAL);
  }
  // Both instances have the same number.
  ASSERT_EQ(pair.transmitter.instance, pair.receiver.instance);
  const int level = rxConfig().LogLevel;
  // One number belongs to the other end and one to nobody. As both instances have the same handle,
  // only the node number can tell them apart.
  for (const std::uint64_t node : {pair.txNode, std::uint64_t{4711}}) {
    for (const int type : {SetRxLogLevel, SetRxConfig, ResetRxStatistics})
      EXPECT_EQ(ask(type, node), VYR_ERR_INTERNAL);
    // These requests stay unanswered, so they are sent without waiting. The answered request after
    // them proves that they have been worked off, and only then does a count of zero mean
    // something.
    for (const int type : {SetRxLatency, ResetRxTopicStatistics, ResetRxLatency}) {
      manager.send({type, node});
      awaitEarlierRequests();
      EXPECT_EQ(manager.count(answerTo(type)), 0u);
    }
  }
  EXPECT_EQ(ask(SetTxLogLevel, pair.rxNode), VYR_ERR_INTERNAL);
  EXPECT_EQ(rxConfig().LogLevel, level);
}

TEST_F(Requests, CannotSwitchAMonitorLibraryOn) {
  const std::string text = "EXTERNALMONITORLIBRARY=" KX_BUILD_DIRECTORY "/recording_monitor.so";
  // The result is an optional, so this asserts that an answer came, whatever code it carries. What
  // counts is below: topics can still be created and messages still flow.
  ASSERT_TRUE(ask(SetTxConfig, pair.txNode, text));
  ASSERT_TRUE(ask(SetRxConfig, pair.rxNode, text));
  const auto visit = pair.network[0].enter();
  manager.setMapping("quotes", {MappedGroup, MappedPort});
  EXPECT_EQ(errorOfOutlet(pair.transmitter, mappedOutlet("quotes")), 0);
  EXPECT_EQ(errorOfInbox(pair.receiver, mappedInbox("quotes")), 0);
  pair.exchange(10);
}

TEST_F(Requests, FromAnotherAddressHaveNoEffectAndNoAnswer) {
  // The request asks for one level more than the present one, so any effect would show.
  const int level = rxConfig().LogLevel;
  const Request request{SetRxLogLevel, pair.rxNode, level + 1};
  manager.setFault(SetRxLogLevel, {.action = Fault::fromElsewhere, .times = 1, .host = &pair.network[2]});
  manager.send(request);
  // Waits for the packet from host 2 to be on the wire. Otherwise the unchanged level could merely
  // mean that the request had not been sent yet.
  ASSERT_TRUE(pair.network.wire().waitFor(
      [](const Frame& frame) { return frame.from == 2 && frame.sourcePort != 0; }));
  awaitEarlierRequests();
  EXPECT_EQ(rxConfig().LogLevel, level);
  EXPECT_EQ(manager.count(answerTo(SetRxLogLevel)), 0u);

  // It is the address that counts, not the port.
  manager.setFault(SetRxLogLevel, {.action = Fault::fromElsewhere, .host = &pair.network[1]});
  // The same request now comes from host 1 and is both answered and obeyed.
  EXPECT_EQ(manager.ask(request), 0);
  EXPECT_EQ(rxConfig().LogLevel, level + 1);
}

}  // namespace
}  // namespace coordinated
