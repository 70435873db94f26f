// Instances and topics come and go, and tell what they have done.
#include <gtest/gtest.h>

#include <cstring>
#include <future>
#include <list>
#include <set>
#include <thread>

#include "lib/twb/src/transmitter/statistics.h"
#include "lib/twb/src/transmitter/topic.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/transmitter/rig.h"

namespace rig {
namespace {

namespace tx = kx::twb::tx;
using kx::twb::copyText;

vyrTConfig slowConfig() {
  vyrTConfig config = smallConfig();
  config.LimitTransRate = VYR_RATE_STATIC;
  config.TransRateLimitKbps = 8;
  return config;
}

// Gives the error that ends it.
std::future<int> submitUntilRefused(const Topic& topic, std::size_t size) {
  return std::async(std::launch::async, [&topic, data = Bytes(size, 'm')] {
    for (;;)
      if (const int error = topic.submit(data)) return error;
  });
}

TEST(Closing, SendsWhatWasAcceptedAndThenTheFinalLead) {
  const BridgedNetwork network(2);
  for (const bool byStop : {false, true}) {
    ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
    Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
    vyrTxTopicParameters parameters = topicTo({Group, 5000});
    parameters.app_controlled_batch = 1;
    parameters.heartbeat_interval_milli = 0;
    Topic topic = transmitter.topic(parameters);
    topic.submitPackets(50);
    ASSERT_EQ(topic.submit("in the open batch"), 0);
    ASSERT_EQ(byStop ? transmitter.stop(2000) : topic.close(60000), 0);

    EXPECT_EQ(peer.messages(51).at(50).data, "in the open batch");
    const Packet last = peer.next(Type::spm).value();
    EXPECT_TRUE(last.has(OptionType::fin) && last.lead == 51);
    for (const Packet& packet : peer.heard())
      EXPECT_TRUE(!packet.has(OptionType::fin) || packet.lead == 51) << "FIN with lead " << packet.lead;
    EXPECT_EQ(topic.submit("too late"), byStop ? VYR_ERR_INSTANCE_INVALID : VYR_ERR_TOPIC_INVALID);
    EXPECT_EQ(topic.close(), byStop ? VYR_ERR_TOPIC_INVALID : VYR_ERR_TOPIC_CLOSED);
  }
}

TEST(Closing, BeforeTheFirstPassDoesNotBeginTheStreamWithItsEnd) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  {
    // The FireOut thread is held up at another topic.
    tx::Sender& other = transmitter.topic(topicTo({Group, 5001})).inside().sender;
    const std::lock_guard hold(other.lock);
    ASSERT_TRUE(eventually([&] { return other.fireOutWaits.load(); }));
    const Topic topic = transmitter.topic(topicTo({Group, 5000}));
    ASSERT_EQ(topic.submit("the only one"), 0);
    ASSERT_EQ(topic.close(60000), 0);
  }
  EXPECT_EQ(peer.next([](const Packet& packet) { return packet.has(OptionType::fin); }).value().lead, 1u);
  EXPECT_EQ(peer.messages(1).at(0).data, "the only one");
}

TEST(Closing, BeforeTheConnectionIsMadeDoesNotBeginTheStreamWithItsEnd) {
  const BridgedNetwork network(2);
  const Endpoint where{network[1].ipv4(), 5000};
  vyrTConfig config = defaultConfig();
  config.Protocol = VYR_TCP;
  Transmitter transmitter(network[0], config);
  for (const bool isMbu : {false, true}) {
    vyrTxTopicParameters parameters = topicTo(isMbu ? Endpoint{} : where);
    parameters.is_late_join = 1;
    parameters.heartbeat_interval_milli = 0;
    Topic topic = transmitter.topic(parameters);
    if (isMbu) topic.addDestination(destinationAt(where));
    topic.sendPackets(1);
    ASSERT_EQ(topic.close(60000), 0);
    ASSERT_TRUE(eventually([&] { return topic.statistics().spm_sqn >= 2; }));

    ScriptedPeer peer(network[1], Carrier::tcp, where);
    const Packet first = peer.next(Type::spm).value();
    EXPECT_FALSE(first.has(OptionType::fin)) << isMbu;
    EXPECT_EQ(first.lead, 1u);
    peer.send(peer.nak({1}));
    EXPECT_EQ(peer.messages(1).size(), 1u);
    if (!isMbu) peer.send(peer.response(Handshake::accepted, 2));
    const auto isLast = [](const Packet& packet) { return packet.has(OptionType::fin); };
    const auto heard = std::ranges::find_if(peer.heard(), isLast);
    EXPECT_EQ(heard != peer.heard().end() ? heard->lead : peer.next(isLast).value().lead, 1u);
  }
}

TEST(Closing, TellsOfTheEndOnlyWhenNobodySubmitsAnyMore) {
  const BridgedNetwork network(2);
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  for (std::uint16_t port = 5000; port < 5100; ++port) {
    ScriptedPeer peer(network[1], Carrier::udp, {Group, port});
    const Topic topic = transmitter.topic(topicTo({Group, port}));
    std::atomic<std::size_t> accepted{0};
    std::vector<std::jthread> submitters;
    for (int i = 0; i < 8; ++i)
      submitters.emplace_back([&] {
        const Bytes inPieces(2000, 'm');
        int error = 0;
        for (; (error = topic.submit(inPieces)) == 0; std::this_thread::sleep_for(100us)) ++accepted;
        EXPECT_EQ(error, VYR_ERR_TOPIC_INVALID);
      });
    ASSERT_TRUE(eventually([&] { return accepted > 8; }));
    ASSERT_EQ(topic.close(60000), 0);
    submitters.clear();

    const auto end = peer.next([](const Packet& packet) { return packet.has(OptionType::fin); });
    ASSERT_TRUE(end);
    ASSERT_EQ(receive(peer, accepted).size(), accepted) << port;
    ASSERT_EQ(end->lead, static_cast<std::uint32_t>(topic.statistics().txw_lead)) << port;
  }
}

TEST(Destinations, ThatHangUpAtOnceAreAskedAgainWithPausesOnly) {
  const BridgedNetwork network(2);
  const Endpoint where{network[1].ipv4(), 5000};
  vyrTConfig config = defaultConfig();
  config.Protocol = VYR_TCP;
  Transmitter transmitter(network[0], config);
  Listener listener(network[1], where);
  transmitter.topic(topicTo(where));
  const auto start = Clock::now();
  for (int connections = 0; connections < 6; ++connections) ASSERT_TRUE(listener.accept());
  EXPECT_GE(Clock::now() - start, 500ms);
}

TEST(Closing, EndsTheWaitForRoomWhichOthersNeedNotShare) {
  const BridgedNetwork network(2);
  Transmitter transmitter(network[0], slowConfig(), {SmallPendingQueue});
  const Topic topic = transmitter.topic(topicTo({Group, 5000}));
  const Bytes small(200, 's'), large(1000000, 'l');
  const auto submitWithoutWaiting = [&](const Bytes& data) {
    vyrTxMessage message = messageOf(data);
    message.non_blocking = 1;
    return topic.submit(message);
  };
  EXPECT_EQ(submitWithoutWaiting(large), VYR_ERR_MESSAGE_TOO_LARGE);
  int error = 0;
  std::uint64_t accepted = 0;
  while ((error = submitWithoutWaiting(small)) == 0) ++accepted;
  EXPECT_EQ(error, VYR_ERR_WOULD_BLOCK);
  EXPECT_EQ(topic.statistics().msg_sqn, accepted + 1);

  tx::PendingQueue& pending = topic.inside().pending;
  for (const bool byClose : {false, true}) {
    std::future<int> waiting = submitUntilRefused(topic, 200);
    ASSERT_TRUE(eventually([&] { return pending.submitterWaits.load(); }));
    EXPECT_EQ(submitWithoutWaiting(small), VYR_ERR_WOULD_BLOCK);
    if (byClose)
      EXPECT_EQ(topic.close(), 0);
    else
      tx::wakeup_tx_topic(topic.inside());
    EXPECT_EQ(waiting.get(), VYR_ERR_INTERRUPTED);
  }
  EXPECT_TRUE(eventually([&] { return topic.close() == VYR_ERR_TOPIC_INVALID; }));
  EXPECT_TRUE(eventually([&] { return transmitter.statistics().buffers_in_use == 0; }));
}

TEST(Closing, OfTheInstanceFailsADirectSubmitThatWaitsForTokens) {
  const BridgedNetwork network(2);
  vyrTConfig config = defaultConfig();
  config.PacketSizeBytes = 65000;
  config.LimitTransRate = VYR_RATE_STATIC;
  config.TransRateLimitKbps = 8;
  config.direct_send_sockets = 1;
  Transmitter transmitter(network[0], config);
  vyrTxTopicParameters parameters = topicTo({Group, 5000});
  parameters.use_direct_send = 1;
  const Topic topic = transmitter.topic(parameters);
  std::future<int> waiting = submitUntilRefused(topic, 60000);
  ASSERT_TRUE(eventually([&] { return topic.statistics().txw_lead == 2; }));
  EXPECT_EQ(transmitter.stop(), 0);
  EXPECT_EQ(waiting.get(), VYR_ERR_INTERRUPTED);
}

// Counts from after a first instance, with which a process gets what it keeps for good.
class Leftovers {
 public:
  explicit Leftovers(const Host& host) {
    refusalOf(host, defaultConfig());
    descriptors_ = openDescriptors();
    threads_ = runningThreads();
  }
  bool none() const {
    return eventually([&] { return openDescriptors() == descriptors_ && runningThreads() <= threads_; });
  }

 private:
  int descriptors_, threads_;
};

TEST(LifeCycle, EverythingMayHappenWhileOthersSubmit) {
  const BridgedNetwork network(2);
  const Leftovers leftovers(network[0]);
  {
    vyrTConfig config = smallConfig();
    config.direct_send_sockets = 1;
    Transmitter transmitter(network[0], config,
                            {SmallPendingQueue, "MAXFIREOUTTHREADS=2", "SNAPSHOTCYCLEMILLI=20"});
    std::atomic<int> accepted{0}, newest{0};
    std::vector<std::jthread> submitters;
    for (const std::size_t size : {10, 100, 1000})
      submitters.emplace_back([&, size] {
        const Bytes data(size, 'm');
        for (int error = 0, turn = 0; error != VYR_ERR_INSTANCE_INVALID; std::this_thread::sleep_for(100us)) {
          Topic topic;
          topic.handle = {newest - turn++ % 3, transmitter.number};
          vyrTxTopicAckStatistics acks;
          vyrTxGetTopicAckStatistics(&topic.handle, &acks, nullptr);
          vyrTxTopicStatistics report{};
          vyrTxGetTopicStatistics(&topic.handle, &report, nullptr);
          vyrTxStatistics all{};
          all.topics = &report;
          all.topics_capacity = 1;
          vyrTxGetStatistics(&topic.handle.instance, &all, 1, nullptr);
          EXPECT_LE(all.msgs_sent, all.total_msgs_sent);
          error = topic.submit(data);
          accepted += error == 0;
          ASSERT_TRUE(error == 0 || error == VYR_ERR_INTERRUPTED || error == VYR_ERR_INSTANCE_INVALID ||
                      error == VYR_ERR_INSTANCE_CLOSED || error == VYR_ERR_TOPIC_INVALID)
              << error;
        }
      });

    const char* const settings[] = {"PACKETSPERROUND=3", "ADAPTIVEPACKETRATE=GLOBAL", "MAXFIREOUTTHREADS=5",
                                    "MAXFIREOUTQUEUES=1", "ADAPTIVEPACKETRATE=DISABLED"};
    auto monitoring = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
    monitoring.deliver_timestamp = 1;
    ASSERT_EQ(transmitter.change("LATENCYMONSAMPLERATE=100"), 0);
    Topic previous;
    for (int round = 0; round < 30 || transmitter.statistics().num_streams == round; ++round) {
      vyrTxTopicParameters parameters = topicTo({Group, 5000});
      parameters.use_direct_send = round % 2;
      const Topic topic = transmitter.topic(parameters);
      newest = topic.handle.slot;
      const int enough = accepted + 100;
      monitoring.monitor_level = round % 4;
      EXPECT_EQ(vyrTxSetLatencyMonitoringParams(&topic.handle, &monitoring, nullptr), 0);
      EXPECT_EQ(transmitter.change(settings[round % std::size(settings)]), 0);
      EXPECT_TRUE(eventually([&] { return accepted > enough; }));
      EXPECT_EQ(vyrTxResetStatistics(&transmitter.number, nullptr), 0);
      previous.close();
      previous = topic;
    }
    EXPECT_EQ(transmitter.change("MAXSTREAMSPERTRANSMITTER=1"), 0);
    EXPECT_EQ(previous.submit("still reachable"), 0);
    EXPECT_EQ(transmitter.stop(), 0);
  }
  EXPECT_TRUE(leftovers.none());
}

// A receiver remembers a closed stream for a while, and takes the beginning of one with its number for old.
TEST(LifeCycle, TopicsThatFollowEachOtherHaveStreamNumbersOfTheirOwn) {
  constexpr std::size_t Count = 1000;
  const BridgedNetwork network(2);
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  tx::TopicTable& table = transmitter.inside().topics;
  const auto allHaveGone = [&] {
    const std::lock_guard hold(table.lock);
    return table.slotOfPort.empty();
  };
  std::set<std::string> streams;
  for (std::size_t i = 1; i <= Count; ++i) {
    const Topic topic = transmitter.topic(topicTo({Group, 5000}));
    streams.insert(topic.statistics().stream_id_str);
    ASSERT_EQ(topic.close(), 0);
    // Until then their numbers are taken.
    if (i % (Count / 4) == 0) {
      ASSERT_TRUE(eventually(allHaveGone));
    }
  }
  EXPECT_EQ(streams.size(), Count);
}

TEST(LifeCycle, FailedCreationLeavesNothing) {
  const BridgedNetwork network(2);
  const Leftovers leftovers(network[0]);
  const auto manager = [] {
    static const twbCMServerAddress address{{}, "10.77.0.2", 4000};
    twbCMParameters parameters{};
    parameters.header = {VYR_API_VERSION, VYR_STRUCT_MARKER};
    parameters.ip_version = VYR_IPver_IPv4;
    parameters.twbcm_addrs = &address;
    parameters.twbcm_addrs_length = 1;
    return parameters;
  }();
  const struct {
    int error;
    std::function<void(vyrTConfig&)> spoil;
    std::vector<const char*> settings{};
  } cases[] = {
      {VYR_ERR_STRUCTURE_INIT, [](vyrTConfig& c) { c.header.marker = 0; }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrTConfig& c) { c.Protocol = VYR_PGM_IB; }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrTConfig& c) { c.PacketSizeBytes = 299; }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrTConfig& c) { c.MaxMemoryAllowedKBytes = 167999; }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrTConfig& c) { copyText(c.AdvanceConfigFile, "NONE.cfg"); }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrTConfig& c) { copyText(c.AdvanceConfigFile, "/"); }},
      {VYR_ERR_LOCAL_INTERFACE, [](vyrTConfig& c) { copyText(c.MulticastInterface, "eth7"); }},
      {VYR_ERR_SOCKET, [](vyrTConfig& c) { c.Protocol = VYR_TCP; }, {"FIXEDREPAIRPORT=4000"}},
      {VYR_ERR_LIBRARY_LOAD, [](vyrTConfig&) {}, {"EXTERNALMONITORLIBRARY=no_such_monitor"}},
      {163, [](vyrTConfig&) {}, {"STREAMIDMANAGEMENTPATH=/dev/shm/no/such/folder"}},
      {VYR_ERR_COORDINATION_CLIENT, [&](vyrTConfig& c) { c.twbcm_params = &manager; }},
  };
  {
    const DatagramSocket taken(network[0], Carrier::udp, {"0.0.0.0", 4000});
    for (const auto& refused : cases) {
      vyrTConfig config = defaultConfig();
      config.instanceName = "the same each time";
      refused.spoil(config);
      EXPECT_EQ(refusalOf(network[0], config, refused.settings), refused.error)
          << "case " << &refused - cases;
    }
    std::list<Transmitter> ten;
    while (ten.size() < 10) ten.emplace_back(network[0], defaultConfig());
    EXPECT_EQ(refusalOf(network[0], defaultConfig()), VYR_ERR_TOO_MANY_INSTANCES);
  }
  EXPECT_TRUE(leftovers.none());
}

TEST(LifeCycle, UnsoundTopicsAreRefused) {
  const BridgedNetwork network(2);
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue, "MAXSTREAMSPERTRANSMITTER=2"});
  using P = vyrTxTopicParameters;
  const Bytes secret(250, 's');
  const auto nameOf = [](std::size_t length) {
    return [length](P& p) { copyText(p.topic_name, std::string(length, 'n')); };
  };
  const std::pair<int, std::function<void(P&)>> cases[] = {
      {VYR_ERR_STRUCTURE_INIT, [](P& p) { p.header.marker = 0; }},
      {VYR_ERR_BAD_PARAMETER, nameOf(0)},
      {VYR_ERR_BAD_PARAMETER, nameOf(251)},
      {VYR_ERR_BAD_PARAMETER, nameOf(198)},  // leaves a piece no byte
      {VYR_ERR_BAD_PARAMETER,
       [&](P& p) { p.authentication_message = secret.data(), p.authentication_message_length = 250; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.p2pId_length = 1; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.feedback_mode = VYR_FEEDBACK_ACK; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.reliability = VYR_UNRELIABLE, p.is_late_join = 1; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.transport = VYR_TRANSPORT_MBU_LB; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.transport = VYR_TRANSPORT_SHM; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.tmap_level = TWBCM_TMAP_BASIC; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.use_direct_send = 1; }},
      {VYR_ERR_BAD_PARAMETER, [](P& p) { p.dest_data_port = 70000; }},
      {VYR_ERR_BAD_PARAMETER,
       [](P& p) { p.history_cleaning_policy = VYR_HISTORY_MINIMAL_LIMIT, p.history_size_packets = 7877; }},
      {VYR_ERR_BAD_PARAMETER, [&](P& p) { nameOf(100)(p), p.unacked_data_kbytes = 1500; }},
      {VYR_ERR_BAD_ADDRESS, [](P& p) { p.transport = VYR_TRANSPORT_UDP_UNICAST; }},
      {VYR_ERR_BAD_ADDRESS, [](P& p) { p.network_interface = "eth7"; }},
      {VYR_ERR_SOCKET_CREATE, [](P& p) { copyText(p.dest_address, "ff15::1"); }},
      {0, nameOf(197)},
      {0, [](P& p) { p.network_interface = HostInterface; }},
      {VYR_ERR_TOO_MANY_STREAMS, [](P&) {}},
  };
  for (const auto& entry : cases) {
    P parameters = topicTo({Group, 5000});
    entry.second(parameters);
    EXPECT_EQ(transmitter.refusalOf(parameters), entry.first) << "case " << &entry - cases;
  }
}

TEST(LifeCycle, TopicKeepsNothingOfTheCallers) {
  const BridgedNetwork network(2);
  const Endpoint where{network[1].ipv4(), 5000};
  ScriptedPeer peer(network[1], Carrier::udp, where);
  Transmitter transmitter(network[0], defaultConfig());
  Topic topic;
  {
    // An old caller's structure is shorter, and under the address sanitizer nothing may be read behind it.
    constexpr std::size_t OldSize = offsetof(vyrTxTopicParameters, unacked_data_kbytes);
    const auto block = std::make_unique<char[]>(OldSize);
    const auto destination = std::make_unique<vyrTxDestination>(destinationAt(where));
    Bytes secret(40, 's'), p2pId(40, 'p');
    vyrTxTopicParameters parameters = topicTo(where);
    parameters.header.api_version = 2100;
    parameters.destination_info = destination.get();
    parameters.authentication_message = secret.data();
    parameters.p2pId = p2pId.data();
    parameters.authentication_message_length = parameters.p2pId_length = 40;
    std::memcpy(block.get(), &parameters, OldSize);
    int error = 0;
    ASSERT_EQ(vyrTxCreateTopic(&transmitter.number, reinterpret_cast<vyrTxTopicParameters*>(block.get()),
                               &topic.handle, &error),
              0);
    EXPECT_EQ(error, VYR_ERR_API_VERSION);
    std::memset(block.get(), 'x', OldSize);
    secret.assign(40, 'x');
    p2pId.assign(40, 'x');
    *destination = {};
  }
  ASSERT_EQ(topic.close(60000), 0);
  const Packet last = peer.next([](const Packet& packet) { return packet.has(OptionType::fin); }).value();
  EXPECT_EQ(last.option(OptionType::authentication).data, Bytes(40, 's'));
  EXPECT_EQ(streamInfoOf(last).p2pId, Bytes(40, 'p'));
  EXPECT_EQ(topicNameOf(last), TopicName);
}

// Its callback runs on the FireOut thread, and does its work once the instance is being stopped.
struct DuringTheStop {
  Transmitter& stopping;
  Transmitter& other;
  std::promise<void> reached{};
  std::atomic<bool> called{false};
  std::atomic<int> newTopic{0}, secondStop{0};

  static void run(const vyrEvent* event, void* user) {
    auto& self = *static_cast<DuringTheStop*>(user);
    if (event->type != VYR_SEND_PACKET_FAILURE || self.called.exchange(true)) return;
    const tx::vyrTxTopic& topic = *tx::findTopicByPort(self.stopping.inside(), event->port);
    self.reached.set_value();
    ASSERT_TRUE(eventually([&] { return !topic.accepting; }));
    self.work();
  }

  void work() {
    newTopic = stopping.refusalOf(topicTo({Group, 5000}));
    secondStop = stopping.stop();
    stopping.statistics();
    EXPECT_EQ(vyrTxChangeLogLevel(&stopping.number, 5, nullptr), 0);
    const Topic topic = other.topic(topicTo({Group, 5001}));
    EXPECT_EQ(topic.submit("of a healthy instance"), 0);
    EXPECT_EQ(topic.close(60000), 0);
  }
};

TEST(LifeCycle, StopHoldsUpNoOtherOperationWhileItDrains) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000}),
      otherPeer(network[1], Carrier::udp, {Group, 5001});
  Transmitter other(network[0], defaultConfig());
  Transmitter transmitter(network[0], defaultConfig(), {"SYNCEVENTLEVEL=2"});
  const Topic topic = transmitter.topic(topicTo({Group, 5000}));
  DuringTheStop callback{transmitter, other};
  vyrTxTopicParameters failing = topicTo({"10.77.0.255", 5000});  // no socket of ours may broadcast
  failing.on_event = DuringTheStop::run;
  failing.event_user = &callback;
  transmitter.topic(failing);
  callback.reached.get_future().wait();

  constexpr int Count = 1000;
  for (int i = 1; i <= Count; ++i) ASSERT_EQ(topic.submit(numberedMessage(i, 100)), 0);
  EXPECT_EQ(transmitter.stop(), 0);
  EXPECT_EQ(peer.messages(Count).size(), Count);
  EXPECT_EQ(otherPeer.messages(1).size(), 1u);
  EXPECT_EQ(callback.newTopic, VYR_ERR_INSTANCE_CLOSED);
  EXPECT_EQ(callback.secondStop, VYR_ERR_THREADS_ACTIVE);
}

TEST(LifeCycle, StopFailsWhileACallbackBlocksAndCanBeRepeated) {
  const BridgedNetwork network(2);
  struct Gate {
    std::promise<void> reached, opened;
  } gate;
  Transmitter transmitter(network[0], defaultConfig());
  vyrTxTopicParameters parameters = topicTo({network[1].ipv4(), 5000});
  parameters.handshake_timeout_milli = 1;
  parameters.event_user = &gate;
  parameters.on_event = [](const vyrEvent*, void* user) {
    static_cast<Gate*>(user)->reached.set_value();
    static_cast<Gate*>(user)->opened.get_future().wait();
  };
  const Topic topic = transmitter.topic(parameters);
  gate.reached.get_future().wait();
  EXPECT_EQ(transmitter.stop(), VYR_ERR_THREADS_ACTIVE);
  EXPECT_EQ(transmitter.refusalOf(parameters), VYR_ERR_INSTANCE_CLOSED);
  EXPECT_EQ(transmitter.change("PACKETSPERROUND=3"), VYR_ERR_INSTANCE_CLOSED);
  EXPECT_EQ(topic.submit("too late"), VYR_ERR_INSTANCE_CLOSED);
  EXPECT_EQ(topic.close(), VYR_ERR_INSTANCE_CLOSED);
  vyrTxTopicStatistics report{};
  int error = 0;
  EXPECT_EQ(vyrTxGetTopicStatistics(&topic.handle, &report, &error), VYR_FAILURE);
  EXPECT_EQ(error, VYR_ERR_INSTANCE_CLOSED);
  gate.opened.set_value();
  EXPECT_EQ(transmitter.stop(), 0);
}

TEST(Statistics, AndSnapshotAgreeWithTheWire) {
  Network network(2);
  kx::twb::CapturedLog log;
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue, "SNAPSHOTCYCLEMILLI=100"});
  vyrTxTopicParameters parameters = topicTo({Group, 5000});
  parameters.authentication_message = "never shown";
  parameters.authentication_message_length = 11;
  const Topic topic = transmitter.topic(parameters);
  for (int i = 0; i < 40; ++i) ASSERT_EQ(topic.submit(numberedMessage(i, i % 10 == 0 ? 700 : 30)), 0);
  ASSERT_EQ(peer.messages(40).size(), 40u);
  peer.send(peer.nak({1, 2, 9999}));
  ASSERT_TRUE(eventually(
      [&] { return topic.statistics().repair_packets == 2 && topic.statistics().naks_received == 3; }));

  std::uint64_t packets = 0, bytes = 0, repairBytes = 0;
  for (const Frame& frame : network.wire().frames()) {
    packets += frame.is(Type::odata);
    bytes += frame.is(Type::odata) ? frame.payload().size() : 0;
    repairBytes += frame.is(Type::rdata) ? frame.payload().size() : 0;
  }
  ASSERT_EQ(network.wire().overruns(), 0u);
  ASSERT_TRUE(eventually([&] { return topic.statistics().repair_bytes == repairBytes; }));
  vyrTxTopicStatistics listed[2]{};
  vyrTxStatistics instance{};
  instance.topics = listed;
  instance.topics_capacity = 2;
  ASSERT_EQ(vyrTxGetStatistics(&transmitter.number, &instance, 1, nullptr), 0);
  ASSERT_EQ(instance.topics_copied, 1);
  EXPECT_TRUE(listed[0].messages_sent == 40 && listed[0].packets_sent == packets &&
              listed[0].bytes_sent == bytes);
  EXPECT_TRUE(instance.msgs_sent == 40 && instance.total_packets_sent == packets &&
              instance.bytes_sent == bytes && instance.repair_packets == 2);
  const Packet& heard = peer.heard().back();
  EXPECT_EQ(Bytes(listed[0].stream_id, listed[0].stream_id + 8), heard.gsi + u16(heard.sourcePort));
  EXPECT_EQ(heard.gsi, addressBytes(network[0].ipv4()) + u16(instance.nak_port));

  const std::string totals = "Messages sent: 40, Bytes sent: " + std::to_string(bytes) +
                             ", Packets sent: " + std::to_string(packets) + ", Repair packets 2, Acks 0";
  EXPECT_TRUE(
      eventually([&] { return log.count(totals) > 0 && log.count("Naks: [Received: 3 Filtered: 1]") > 0; }));
  EXPECT_EQ(log.count("authentication_message_length=11, authentication_message=0x"), 1);
  EXPECT_EQ(log.count("never shown") + log.count("*UNKNOWN*"), 0);

  tx::TopicDestinationInfo destinations[2];
  tx::TopicInfo info{destinations};
  ASSERT_EQ(tx::get_tx_topic_info(info, transmitter.number * 65536 + topic.handle.slot + 1), 0);
  EXPECT_TRUE(info.destinations.size() == 1 && std::string(destinations[0].address) == Group &&
              destinations[0].repairPort == 5000);
  vyrTConfigStatistics configuration{};
  ASSERT_EQ(tx::vyr_TxGetConfigurationStatistics(&transmitter.number, &configuration, nullptr), 0);
  EXPECT_TRUE(configuration.PacketSizeBytes == 300 && configuration.MaxPendingQueueKBytes == 500);

  // A reset and the topic's end leave the totals as they are.
  ASSERT_EQ(vyrTxResetStatistics(&transmitter.number, nullptr), 0);
  EXPECT_TRUE(topic.statistics().bytes_sent == 0 && topic.statistics().total_bytes_sent == bytes);
  ASSERT_EQ(topic.close(), 0);
  ASSERT_TRUE(eventually([&] { return transmitter.statistics().num_streams == 0; }));
  EXPECT_TRUE(transmitter.statistics().bytes_sent == 0 && transmitter.statistics().total_bytes_sent == bytes);
}

}  // namespace
}  // namespace rig
