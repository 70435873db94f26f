// The tier's structures and handles, the checks of its topics, and what they are told of their streams.
#include <sys/socket.h>

#include <cstring>
#include <future>

#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/receiver_topics.h"
#include "lib/twb/src/cluster/tier/statistics.h"
#include "lib/twb/src/cluster/tier/streams.h"
#include "lib/twb/src/cluster/tier/transmitter_topics.h"
#include "lib/twb/src/foundation/text.h"
#include "tests/twb/tier/tier_host.h"

namespace tiers {
namespace {

using kx::twb::copyText;

TEST(TierStructures, HaveTheirSizesAndDefaults) {
  // Keys are the structure types handed to vyrInitStructure, values their sizes in bytes. The two
  // tables after it map offsets to defaults and apply to type 8 alone; the other types must come
  // out as zeros behind their first eight bytes.
  const std::map<int, std::size_t> sizes{{8, 3692}, {11, 36}, {12, 28}, {13, 400}, {15, 160}, {16, 152}};
  const std::map<std::size_t, std::int32_t> numbers{
      {272, -1},     {280, 524284}, {284, 262144}, {288, 1},   {2752, 208},   {2756, 500},  {2760, 10000},
      {2764, 60000}, {2768, 1},     {2772, 256},   {2776, 64}, {2780, 30000}, {2784, 5000}, {2788, 30000},
      {2792, 1},     {2796, 4000},  {3376, 4051},  {3380, 5},  {3384, 60000}, {3388, 5}};
  const std::map<std::size_t, std::string> texts{
      {448, "CHAC"}, {1728, "libcZOK"}, {3056, "232.1.1.1"}, {3120, "PAXTControl"}};

  for (const auto& [type, size] : sizes) {
    Bytes memory(4096, 'x'), expected = memory;
    // The first size bytes are expected to be zero apart from an eight byte head: the version in
    // little-endian order, where c4090000 is 0x09c4 or 2500 as passed below, and then "UUUU". The
    // rest of the 4096 bytes keeps its 'x', so comparing the whole memory also catches a write
    // beyond the structure's end.
    expected.replace(0, size, size, '\0').replace(0, 8, fromHex("c4090000") + "UUUU");
    if (type == 8) {
      for (const auto& [offset, number] : numbers) std::memcpy(&expected[offset], &number, sizeof number);
      for (const auto& [offset, text] : texts) expected.replace(offset, text.size(), text);
    }
    ASSERT_EQ(vyrInitStructure(type, memory.data(), 2500, nullptr), 0) << type;
    EXPECT_TRUE(memory == expected) << type;
  }
  static_assert(sizeof(vyrTierTopicStatistics) == 312);
}

TEST(TierHandles, OfNoTierOrTopicOrOfAStoppingTierAreRefused) {
  TierHost host(asSingleton);
  TierInbox inbox(host, nullptr);
  TierOutlet outlet(host, nullptr);
  CapturedLog log;
  // Appends &error to the arguments and yields the error code only if the call returned
  // VYR_FAILURE. A 0 therefore means that the call did not fail, whatever it left in error.
  const auto errorOf = [](auto operation, auto&&... arguments) {
    int error = 0;
    return operation(arguments..., &error) == VYR_FAILURE ? error : 0;
  };

  EXPECT_EQ(errorOf(paxtTierChangeLogLevel, 1u, 5), 150);
  EXPECT_EQ(errorOf(paxtTierChangeLogLevel, 10u, 5), 150);
  EXPECT_EQ(errorOf(vyrTierResetStatistics, nullptr), 117);
  EXPECT_EQ(errorOf(vyrTierGetStatistics, &host.tier.index, nullptr), 117);
  // Neither index belongs to a topic of this host, whose inbox and outlet have their own. Two
  // rounds give two refusals for receivers and two for transmitters, which is what the message
  // counts below add up to.
  for (const std::uint32_t index : {7u, 4096u}) {
    PaxtReceiver receiver;
    PaxtTransmitter transmitter;
    receiver.topicIndex = transmitter.topicIndex = index;
    EXPECT_EQ(errorOf(paxtRxCloseTierTopic, receiver, false), 152);
    EXPECT_EQ(errorOf(paxtTxCloseTierTopic, transmitter, false), 152);
  }
  EXPECT_EQ(logged(log, 13501), 2);
  EXPECT_EQ(logged(log, 13475), 2);

  host.beginStop();
  EXPECT_EQ(errorOf(vyrTierResetStatistics, &host.tier.index), 151);
  EXPECT_EQ(errorOf(paxtRxCloseTierTopic, inbox.topic, false), 151);
  EXPECT_EQ(errorOf(paxtTxCloseTierTopic, outlet.topic, false), 151);
  EXPECT_EQ(paxtRxGetTierTopicStats(&inbox.topic), nullptr);
  // One message for each of the four calls refused since beginStop: the reset, the two closes and
  // the topic statistics, which report the refusal by a null pointer instead of an error code.
  EXPECT_EQ(logged(log, 18511), 4);
  // With true as the flag the same closes go through although the tier is stopping. They must also
  // undo the bookkeeping, so all four counters are back at 0 while inbox and outlet still exist.
  EXPECT_EQ(errorOf(paxtRxCloseTierTopic, inbox.topic, true), 0);
  EXPECT_EQ(errorOf(paxtTxCloseTierTopic, outlet.topic, true), 0);
  const PaxtTier& tier = host.tier;
  EXPECT_EQ((std::vector{tier.receiverCount, tier.activeReceivers, tier.transmitterCount,
                         tier.checkpointTransmitters}),
            (std::vector{0, 0, 0, 0}));
}

TEST(TierMutex, IsHadInTimeOnlyWhileNoOtherThreadHoldsIt) {
  const auto otherGetsIt = [] {
    // The attempt needs a thread of its own, since the question is whether a thread other than the
    // holder gets the mutex. The lock is a temporary that ends with the return statement, and
    // get() waits for that, so a successful attempt does not keep the mutex from the caller.
    return std::async(std::launch::async, [] { return paxt_mutex_timed_lock(0.05).owns_lock(); }).get();
  };
  EXPECT_TRUE(otherGetsIt());
  const kx::twb::ApiHold hold = paxt_mutex_lock();
  EXPECT_FALSE(otherGetsIt());
}

// ---- Checks ----

using Rx = vyrRxTopicParameters;
using Tx = vyrTxTopicParameters;

// Every case builds a fresh tier in which one receiver already holds TopicName, applies one change
// to otherwise acceptable parameters named "new", and runs the check. A refused case must log all
// its broken rules at once and leave parameters and counters as they were; an accepted one must
// register the receiver.
TEST(TierReceiverCheck, TellsEveryBrokenRuleAndLeavesTheParameters) {
  // Static, so that the captureless lambda below can take its address and the pointer stays valid
  // for as long as any copy of the parameters.
  static vyrMsgSelector selector{};
  const auto filters = [](Rx& p) {
    p.msg_selector = &selector;
    p.brisk_lane_mode = VYR_BKL_MODE_LABEL;
    p.enable_msg_properties = 1;
    p.filter_by_stream_mode = VYR_FILTER_BY_STREAM_ALL;
  };
  const auto onData = [](Rx& p) { p.on_message = nullptr, p.on_data = [](void*) {}; };
  const auto lossCallback = [](Rx& p) { p.on_tier_msg_loss = [](std::uint64_t, std::uint64_t, void*) {}; };
  const auto filtering = [](PaxtTier& tier) { asFollower(tier), tier.msg_filter_mode = 2; };
  const auto acknowledging = [](PaxtTier& tier) { asSingleton(tier), tier.applicationAcks = true; };
  // A follower that may filter and whose topic map already has "new" under id 5. The receiver
  // under check has the same name, so with total_order set it must take over that id instead of
  // staying at noTopicId.
  const auto mapped = [&](PaxtTier& tier) {
    filtering(tier), tier.topicIds[5] = {5, -1, false, false, "new"};
  };
  // An empty list of refusals means that the parameters are accepted. Several cases come in pairs
  // around a limit or a role: a name of 250 characters passes and one of 251 does not, on_data
  // passes in a plain singleton but not in a follower or where the application acknowledges, and
  // the four filter settings pass once msg_filter_mode is 2 or the tier is a singleton.
  const struct {
    TierChange kind;
    Change<Rx> change;
    std::vector<int> refusals;
  } cases[] = {
      {asFollower, [](Rx& p) { p.topic_name[0] = '\0', p.reliability_level = 3; }, {11013}},
      {asFollower, [](Rx& p) { copyText(p.topic_name, Bytes(251, 'n')); }, {11014}},
      {asFollower, [](Rx& p) { copyText(p.topic_name, Bytes(250, 'n')); }, {}},
      {asFollower, [](Rx& p) { copyText(p.topic_name, TopicName); }, {11015}},
      {asFollower, onData, {13504}},
      {acknowledging, onData, {13504}},
      {asSingleton, onData, {}},
      {asFollower, [](Rx& p) { p.on_message = nullptr, p.reliability_level = 11; }, {13505, 13511}},
      {asFollower, [](Rx& p) { p.on_packet = [](vyrPacket*, void*) {}; }, {13506}},
      {asFollower, filters, {13507, 13508, 13509, 13510}},
      {filtering, filters, {}},
      {asSingleton, filters, {}},
      {asFollower, [](Rx& p) { p.mslj_pos_size = 1; }, {11173}},
      {asSingleton, lossCallback, {11202}},
      {mapped, filters, {11027}},
      {mapped, lossCallback, {11027}},
      {mapped, [](Rx& p) { p.total_order = 1; }, {}},
  };
  for (const auto& [kind, change, refusals] : cases) {
    SCOPED_TRACE(&kind - &cases[0].kind);
    TierHost host(kind);
    const TierInbox other(host, nullptr);
    auto parameters = initialised<Rx>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
    copyText(parameters.topic_name, "new");
    parameters.reliability_level = VYR_RELIABLE_TIER;
    parameters.on_message = [](const vyrMessage*, void*) {};
    change(parameters);
    Rx given;
    // Taken after the change and before the check, because an accepted check rewrites the
    // parameters. It is a byte copy so that padding matches too; a plain assignment need not copy
    // padding, and the memcmp below could then differ without any field having changed.
    std::memcpy(&given, &parameters, sizeof given);

    CapturedLog log;
    ReceiverHandle handle{std::make_shared<PaxtReceiver>()};
    handle.record->topicIndex = 3;
    int error = 0;
    const int result = paxtRxCheckTierTopicParams(handle, parameters, &error);
    // Counts all messages whose numbers begin with 11 or 13, so a refusal that the case does not
    // list fails here. The loop after it then finds each listed one exactly once.
    EXPECT_EQ(log.count("Vyr.11") + log.count("Vyr.13"), std::ssize(refusals)) << log.text();
    for (const int number : refusals) EXPECT_EQ(logged(log, number), 1) << number;
    // The other inbox counts as 1, and only an accepted receiver makes it 2.
    EXPECT_EQ(host.tier.receiverCount, refusals.empty() ? 2 : 1);
    if (refusals.empty()) {
      EXPECT_EQ(result, 0);
      // VYR_RELIABLE_TIER is what the application asks for; the check replaces it by the level
      // that the receiver is really created with. The remaining expectations compare the handle
      // with the copy of what was asked.
      EXPECT_EQ(parameters.reliability_level, VYR_RELIABLE_FAILOVER);
      EXPECT_EQ(handle.keepsOnData, given.on_data != nullptr);
      EXPECT_EQ(handle.record->has_filter, given.enable_msg_properties != 0);
      EXPECT_EQ(handle.record->topicId, given.total_order != 0 ? 5 : noTopicId);
      EXPECT_EQ(host.tier.totalOrderReceivers, given.total_order);
    } else {
      EXPECT_EQ(std::pair(result, error), std::pair(-1, 117));
      EXPECT_EQ(std::memcmp(&parameters, &given, sizeof given), 0);
    }
  }
}

// A leader sends with reliability 5 and a follower with 7, unless the follower asks for the duplex
// kind, which gives 5 as well. Ordering needs a tier that is no singleton and has totalOrder.
// Where ordersOnlyWithLeaderState is set it needs leaderStateFlag too, and a topic with
// tier_filter orders only if msg_filter_mode is 2.
TEST(TierTransmitterCheck, ChoosesReliabilityAndOrderingByTheMembersPlace) {
  const auto filter = [](Tx& p) { p.tier_filter = 1; };
  const auto onlyWithState = [](PaxtTier& tier) { tier.ordersOnlyWithLeaderState = true; };
  const struct {
    TierChange kind, setup;
    Change<Tx> change;
    int reliability;
    bool orders;
  } cases[] = {
      {asLeader, nullptr, nullptr, 5, true},
      {asFollower, nullptr, nullptr, 7, true},
      {asFollower, nullptr, [](Tx& p) { p.reliability = VYR_RELIABLE_TIER_DUPLEX; }, 5, true},
      {asSingleton, [](PaxtTier& tier) { tier.totalOrder = true; }, nullptr, 5, false},
      {asLeader, [](PaxtTier& tier) { tier.totalOrder = false; }, nullptr, 5, false},
      {asLeader, onlyWithState, nullptr, 5, false},
      {asLeader, [&](PaxtTier& tier) { onlyWithState(tier), tier.leaderStateFlag = true; }, nullptr, 5, true},
      {asLeader, nullptr, filter, 5, false},
      {asLeader, [](PaxtTier& tier) { tier.msg_filter_mode = 2; }, filter, 5, true},
  };
  for (const auto& one : cases) {
    TierHost host(one.kind, one.setup);
    const TierOutlet outlet(host, nullptr, one.change);
    EXPECT_EQ(std::pair(outlet.reliability, outlet.topic.orders), std::pair(one.reliability, one.orders))
        << &one - cases;
  }
}

TEST(TierTransmitterCheck, RefusesOtherReliabilitiesAndTransportsAndATakenName) {
  TierHost host(asLeader);
  const TierOutlet first(host, nullptr);
  CapturedLog log;
  // The name differs from the first outlet's, so this attempt fails for its reliability and
  // transport alone. The attempt after it keeps the default name and fails for that. Hence each of
  // the three messages stands once, and neither attempt may be left behind in num_topics_t.
  const auto wrong = [](Tx& p) {
    copyText(p.topic_name, "other");
    p.reliability = VYR_RELIABLE;
    p.transport = VYR_TRANSPORT_MBU_LB;
  };
  EXPECT_THROW(TierOutlet(host, nullptr, wrong, 1), std::runtime_error);
  EXPECT_THROW(TierOutlet(host, nullptr, nullptr, 1), std::runtime_error);
  for (const int number : {13520, 11309, 11023}) EXPECT_EQ(logged(log, number), 1) << number;
  EXPECT_EQ(host.statistics().num_topics_t, 1u);
}

TEST(TierDestinations, OnlyAUnicastOneGetsTheControlTopicOfItsFamily) {
  TierHost host(asLeader, [](PaxtTier& tier) { tier.control.transmitters[0] = vyrTxTopicHandle{3, 1}; });
  const TierOutlet outlet(host, nullptr);
  auto destination = initialised<vyrTxDestination>(VYR_STRUCT_TX_DESTINATION);
  // The destination structure stays the same throughout; the family and the unicast flag passed
  // here decide about the slot.
  const auto update = [&](bool add, int family, bool unicast) {
    return paxtTierUpdateTxDestination(&outlet.topic, &destination, add, family, unicast);
  };
  CapturedLog log;
  EXPECT_EQ(update(true, AF_INET, true), unicastIpv4Slot);
  EXPECT_EQ(update(true, AF_INET, false), std::nullopt);
  EXPECT_EQ(update(true, AF_INET6, true), std::nullopt);
  EXPECT_EQ(update(true, AF_UNIX, true), std::nullopt);
  // Up to here just transmitters[0] was set, so the unicast IPv6 destination got no slot. With the
  // second entry filled the IPv6 request finds one, and a removal names the slot just as an
  // addition does.
  host.tier.control.transmitters[1] = vyrTxTopicHandle{4, 1};
  EXPECT_EQ(update(false, AF_INET6, true), unicastIpv6Slot);
  for (const auto& [number, times] :
       std::map<int, int>{{15526, 3}, {15527, 1}, {14519, 1}, {14520, 2}, {14521, 1}})
    EXPECT_EQ(logged(log, number), times) << number;
  EXPECT_EQ(log.count("is being removed from an MBU control topic (ctrl_type=ucast6)"), 1);
}

// ---- Streams ----

constexpr std::int32_t forEver = 2147483647;

// Captures by value because the returned change runs after this function has ended.
TierChange streamTimeout(std::int32_t milliseconds) {
  return [=](PaxtTier& tier) { tier.settings.PAXTStreamTimeoutMilli = milliseconds; };
}

// A topic pauses when its last stream is gone, and the next stream decides what follows. Within
// the timeout a stream known from before, 2, resumes the topic, while the unknown 9 restarts it.
// Stream 2 restarts it as well if its source had closed it or if the timeout is 0. With the
// timeout forEver even stream 9 resumes.
TEST(TierStreams, TheNextStreamResumesOrRestartsAPausedTopic) {
  const struct {
    std::int32_t timeout;
    bool closedBySource;
    std::uint64_t next;
    bool restarts;
  } cases[] = {
      {300000, false, 2, false}, {300000, false, 9, true},   {300000, true, 2, true},
      {0, false, 2, true},       {forEver, false, 9, false},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(&one - cases);
    TierHost host(asLeader, streamTimeout(one.timeout));
    TierInbox inbox(host, nullptr, {.topicId = 7});
    PaxtReceiver& topic = inbox.topic;
    for (const std::uint64_t stream : {1, 2, 3, 4}) inbox.raise(VYR_NEW_SOURCE, stream);
    topic.lastId = host.tier.leaderState->lastOrderedId[7] = 40;
    // One message short of lastId, 40. A restart would begin the numbering anew, so the check has
    // to turn the stream away until that message is processed; a resumption need not wait for it.
    topic.lastProcessedId = 39;
    if (one.closedBySource) inbox.raise(VYR_CLOSED_TRANS, 2);
    // Three of four streams time out and the topic stays active, also where stream 2 was closed by
    // its source before. Only the fourth timeout pauses it.
    for (const std::uint64_t stream : {1, 2, 3}) inbox.raise(VYR_HEARTBEAT_TIMEOUT, stream);
    EXPECT_EQ(topic.state, TopicState::active);
    inbox.raise(VYR_HEARTBEAT_TIMEOUT, 4);
    EXPECT_EQ(std::pair(topic.state, host.tier.activeReceivers), std::pair(TopicState::paused, 0));

    EXPECT_EQ(paxtRxNewStreamCheck(topic, one.next), !one.restarts);
    topic.lastProcessedId = 40;
    EXPECT_TRUE(paxtRxNewStreamCheck(topic, one.next));
    inbox.raise(VYR_NEW_SOURCE, one.next);
    EXPECT_EQ(topic.state, one.restarts ? TopicState::restarted : TopicState::active);
    // A restarted topic does not count among the active receivers yet, whereas a resumed one does.
    EXPECT_EQ(host.tier.activeReceivers, one.restarts ? 0 : 1);
    EXPECT_EQ(inbox.events.count(VYR_TIER_TOPIC_RESTARTED), one.restarts);
    // A restart sets both the topic's and the leader state's last number back to 0; a resumption
    // keeps 40 in each, which makes 80. The sum is unsigned, so 0 stands for both being reset.
    EXPECT_EQ(topic.lastId + host.tier.leaderState->lastOrderedId[7], one.restarts ? 0u : 80u);
    ASSERT_EQ(topic.streams.size(), 1u);
    EXPECT_EQ(topic.streams[0].id, one.next);
  }
}

TEST(TierStreams, EventsThatMakeNoSenseAreLoggedAndCountNothing) {
  TierHost host(asSingleton);
  TierInbox inbox(host, nullptr);
  CapturedLog log;
  inbox.raise(VYR_NEW_SOURCE, 1);
  inbox.raise(VYR_NEW_SOURCE, 1);
  // A stream that carries order is not taken up in this singleton tier. The later events about
  // stream 2 therefore concern a stream that the topic does not have.
  inbox.streamsCarryOrder = true;
  inbox.raise(VYR_NEW_SOURCE, 2);
  vyrEvent bare{};
  bare.type = VYR_NEW_SOURCE;
  inbox.topic.onEvent = {};
  onTopicEvent(&bare, &inbox.topic);
  inbox.raise(VYR_CLOSED_TRANS, 2);
  inbox.raise(VYR_HEARTBEAT_TIMEOUT, 2);
  // Of all the events so far just the first announcement of stream 1 has counted.
  EXPECT_EQ(std::pair(inbox.topic.activeStreams, inbox.topic.streams.size()), std::pair(1, std::size_t{1}));

  inbox.raise(VYR_HEARTBEAT_TIMEOUT, 1);
  inbox.raise(VYR_HEARTBEAT_TIMEOUT, 1);
  EXPECT_EQ(std::pair(inbox.topic.activeStreams, inbox.state()), std::pair(0, TopicState::paused));
  // Six events made no sense: the repeated announcement, the stream with order, the bare event,
  // the closing and the timeout of stream 2, and the second timeout of stream 1. The counts add up
  // to six, one message for each.
  for (const auto& [number, times] :
       std::map<int, int>{{14525, 1}, {13585, 1}, {13584, 1}, {14527, 2}, {14528, 1}})
    EXPECT_EQ(logged(log, number), times) << number;
}

// ---- Closing ----

TEST(TierClose, AFollowerIsReadyOnceTheLeaderHasClosedAndAllIsProcessed) {
  // While the topic is active a follower is not ready. Once it is closed at 5, a synchronised
  // member must also have processed up to 5, but one that is out of sync is ready without that.
  TierHost host(asFollower);
  TierInbox inbox(host, nullptr, {.topicId = 7});
  PaxtReceiver& topic = inbox.topic;
  EXPECT_FALSE(paxtRxIsTierTopicReady(topic));
  topic.state = TopicState::closed;
  topic.pauseOrCloseId = topic.lastId = 5;
  EXPECT_FALSE(paxtRxIsTierTopicReady(topic));
  host.tier.ownStatus() = MemberStatus::outOfSync;
  EXPECT_TRUE(paxtRxIsTierTopicReady(topic));
  host.tier.ownStatus() = MemberStatus::synchronised;
  topic.lastProcessedId = 5;
  EXPECT_TRUE(paxtRxIsTierTopicReady(topic));

  // Only the oldest order-information message can cover what was received.
  auto& records = host.tier.leaderState->records;
  // Two order-information messages are queued: the first covers topic 7 up to 4 and topic 8 up to
  // 9, the second topic 7 at 5. The topic has received up to 5, so it is not stopping until both
  // records of the first message are popped and the second is the oldest.
  for (const LeaderRecord& record : {LeaderRecord{{1}, 7, 1, 4}, {{1}, 8, 1, 9}, {{2}, 7, 5, 5}})
    ASSERT_TRUE(records.push(record));
  EXPECT_FALSE(paxtRxIsStopping(topic));
  records.pop(), records.pop();
  EXPECT_TRUE(paxtRxIsStopping(topic));
  // The records would now say true, but another thread holds the tier's section. The function must
  // give up and return false: if it waited for the section, get() would wait for it while holding
  // the section, and neither would go on.
  host.with([&] { EXPECT_FALSE(std::async(std::launch::async, paxtRxIsStopping, std::cref(topic)).get()); });
}

TEST(TierClose, ALeaderTellsTheOthersOnceAndWaitsForWhatItToldThem) {
  TierHost host(asLeader);
  TierInbox inbox(host, nullptr, {.topicId = 7, .change = [](Rx& p) { p.total_order = 1; }});
  inbox.topic.lastId = 5;
  // If the leader cannot tell the others, the topic must stay active so that the next close tries
  // again. Only after a successful send does it count as closed.
  host.link.fail(SendToAll, 3);
  EXPECT_EQ(inbox.close(), VYR_BUSY);
  EXPECT_EQ(inbox.state(), TopicState::active);
  host.link.fail(SendToAll, 0);
  EXPECT_EQ(inbox.close(), VYR_BUSY);
  EXPECT_EQ(inbox.state(), TopicState::closed);

  inbox.topic.lastProcessedId = 5;
  CapturedLog log;
  // Everything received is processed, yet the order processor may still be at work with the topic,
  // so closing has to wait for it as well.
  host.tier.orderProcessor.busy = true;
  EXPECT_EQ(inbox.close(), VYR_BUSY);
  EXPECT_EQ(logged(log, 13514), 1);
  host.tier.orderProcessor.busy = false;
  EXPECT_EQ(inbox.close(), VYR_SUCCESS);
  // The send that failed and the one that worked. The last two closes found the topic already
  // closed and told nobody again.
  EXPECT_EQ(host.link.take().size(), 2u);
  const PaxtTier& tier = host.tier;
  EXPECT_FALSE(tier.topicIds[7].inUse());
  EXPECT_EQ((std::vector{tier.receiverCount, tier.activeReceivers, tier.totalOrderReceivers}),
            (std::vector{0, 0, 0}));
}

// ---- The log level ----

TEST(TierLogLevel, GoesToTheLoggerAndToBothLibrariesOfAConnectedLink) {
  TierHost host(asLeader);
  // Yields the result, the error and the level that the logger then has for this tier's instance
  // name, since a failed call may still have changed the logger.
  const auto change = [&](std::int32_t level) {
    int error = 0;
    const int result = paxtTierChangeLogLevel(0, level, &error);
    kx::twb::VyrLogConfig configuration{.instanceName = host.tier.name};
    kx::twb::vyr_log_get_config(configuration);
    return std::vector{result, error, configuration.level};
  };
  const auto callsFor = [](int level) {
    return LinkCalls{{.slot = CoordinatorLogLevel, .number = level},
                     {.slot = UnicastLogLevel, .number = level}};
  };
  EXPECT_EQ(change(7), (std::vector{0, 0, 7}));
  EXPECT_EQ(change(10), (std::vector{-1, 117, 7}));
  // Holds the calls of both changes above. Level 10 was refused before it reached the logger or
  // the link, so just the two calls for 7 are there.
  EXPECT_EQ(host.link.take(), callsFor(7));
  // A failing slot makes the whole call fail with 102, but the logger already has level 3 and the
  // second library is still called.
  host.link.fail(CoordinatorLogLevel, 1);
  EXPECT_EQ(change(3), (std::vector{-1, 102, 3}));
  EXPECT_EQ(host.link.take(), callsFor(3));
  // Without a connected link the change is a matter of the logger alone and succeeds.
  host.tier.link.state = LinkState::terminated;
  EXPECT_EQ(change(9), (std::vector{0, 0, 9}));
  EXPECT_EQ(host.link.take(), LinkCalls{});
}

}  // namespace
}  // namespace tiers
