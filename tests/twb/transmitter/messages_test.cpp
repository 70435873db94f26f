// What is submitted is on the wire, unchanged, once and in order.
#include <gtest/gtest.h>

#include <bit>
#include <thread>

#include "lib/twb/src/transmitter/topic.h"
#include "lib/twb/src/transmitter/topic_changes.h"
#include "tests/twb/transmitter/rig.h"

namespace rig {
namespace {

namespace tx = kx::twb::tx;

// Of a plain multicast topic over IPv4: their length, the stream, the name.
constexpr std::size_t OptionsLength = 4 + 30 + 4 + 6;

// Sizes either side of each limit, many small ones, a large one, and one that is gathered.
std::vector<Bytes> submitSeries(const Topic& topic, std::size_t packetSize, std::size_t large = 1 << 20) {
  const std::size_t batched = packetSize - OptionsLength - 30, piece = packetSize - OptionsLength - 44;
  std::vector<std::size_t> sizes{1, batched, batched + 1, piece, piece + 1, 2 * piece, 2 * piece + 1};
  sizes.insert(sizes.end(), 257, 3);
  sizes.push_back(large);
  std::vector<Bytes> series;
  for (const std::size_t size : sizes)
    EXPECT_EQ(topic.submit(series.emplace_back(numberedMessage(series.size(), size))), 0);

  for (const std::size_t size : {std::size_t{30}, 3 * piece}) {
    const Bytes& whole = series.emplace_back(numberedMessage(series.size(), size));
    const void* const fragments[] = {&whole[0], &whole[1], &whole[size - 7]};
    const std::int32_t lengths[] = {1, static_cast<std::int32_t>(size - 8), 7};
    vyrTxMessage message = messageOf({});
    message.fragment_count = 3;
    message.fragments = fragments;
    message.fragment_lengths = lengths;
    EXPECT_EQ(topic.submit(message), 0);
  }
  return series;
}

void expectSeries(ScriptedPeer& peer, const std::vector<Bytes>& series) {
  const std::vector<Message>& messages = receive(peer, series.size());
  ASSERT_EQ(messages.size(), series.size());
  for (std::size_t i = 0; i < series.size(); ++i)
    ASSERT_TRUE(messages[i].data == series[i]) << "message " << i;
}

TEST(Messages, OfEverySizeFillTheirPacketsExactly) {
  const BridgedNetwork network(2, LargestMtu);
  for (const std::size_t packetSize : {300, 1400, 65000}) {
    SCOPED_TRACE(packetSize);
    ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
    vyrTConfig config = defaultConfig();
    config.PacketSizeBytes = static_cast<std::int32_t>(packetSize);
    Transmitter transmitter(network[0], config);
    vyrTxTopicParameters parameters = topicTo({Group, 5000});
    parameters.app_controlled_batch = 1;
    expectSeries(peer, submitSeries(transmitter.topic(parameters), packetSize));

    const Packet& first = peer.heard().front();
    EXPECT_TRUE(first.type == Type::spm && first.trail == 1 && first.lead == 0);
    std::size_t longestBatch = 0, longestPiece = 0, mostMessages = 0;
    for (const Packet& packet : peer.heard()) {
      if (!packet.isData()) continue;
      EXPECT_EQ(packet.checksum, 0);
      const Payload payload = payloadOf(packet);
      std::size_t& longest = payload.part == Part::batch ? longestBatch : longestPiece;
      longest = std::max(longest, encode(packet).size());
      mostMessages = std::max(mostMessages, payload.contents.size());
    }
    EXPECT_EQ(longestBatch, packetSize);
    EXPECT_EQ(longestPiece, packetSize - 2);
    EXPECT_EQ(mostMessages, std::min<std::size_t>((packetSize - OptionsLength - 28) / 5, 256));
  }
}

struct Road {
  const char* name;
  std::int32_t protocol;
  const char* address;
  bool direct = false;
};

class Roads : public testing::TestWithParam<Road> {};

TEST_P(Roads, CarryTheSeries) {
  const Road& road = GetParam();
  const BridgedNetwork network(2);
  const Endpoint where{road.address, 5000};
  ScriptedPeer peer(network[1], road.protocol == VYR_PGM_IP ? Carrier::rawIp : Carrier::udp, where);
  vyrTConfig config = defaultConfig();
  config.Protocol = road.protocol;
  config.IPVersion = where.isIpv6() ? VYR_IPver_IPv6 : VYR_IPver_IPv4;
  config.PacketSizeBytes = 1400;
  config.direct_send_sockets = road.direct;
  Transmitter transmitter(network[0], config);
  vyrTxTopicParameters parameters = topicTo(where);
  parameters.use_direct_send = road.direct;
  const Topic topic = transmitter.topic(parameters);
  const std::vector<Bytes> series = submitSeries(topic, 1400);
  if (road.direct) {
    EXPECT_EQ(topic.statistics().packets_sent, topic.inside().packer.lastSequence.load().value);
  }
  expectSeries(peer, series);
  EXPECT_EQ(streamInfoOf(peer.heard().front()).destination, road.address);
}

INSTANTIATE_TEST_SUITE_P(
    Messages, Roads,
    testing::Values(Road{"Multicast", VYR_PGM_UDP, Group}, Road{"MulticastIpv6", VYR_PGM_UDP, "ff15::1234"},
                    Road{"Unicast", VYR_PGM_UDP, "10.77.0.2"}, Road{"UnicastIpv6", VYR_PGM_UDP, "fd77::2"},
                    Road{"RawIp", VYR_PGM_IP, Group}, Road{"RawIpv6", VYR_PGM_IP, "ff15::1234"},
                    Road{"Direct", VYR_PGM_UDP, Group, true}),
    [](const auto& road) { return road.param.name; });

TEST(Messages, ReachEachMbuDestinationUnderItsOwnAddress) {
  const BridgedNetwork network(3);
  const Endpoint one{network[1].ipv4(), 5001}, other{Group, 5002};
  ScriptedPeer first(network[1], Carrier::udp, one), second(network[2], Carrier::udp, other);
  vyrTConfig config = defaultConfig();
  config.PacketSizeBytes = 1400;
  Transmitter transmitter(network[0], config);
  const Topic topic = transmitter.topic(topicTo({}));
  topic.addDestination(destinationAt(one));
  topic.addDestination(destinationAt(other));
  const std::vector<Bytes> series = submitSeries(topic, 1400);

  std::vector<std::uint16_t> identifiers;
  for (const auto& [peer, where] : {std::pair{&first, one}, std::pair{&second, other}}) {
    expectSeries(*peer, series);
    for (const Packet& packet : peer->heard()) {
      if (packet.type == Type::ncf) continue;
      const StreamInfo info = streamInfoOf(packet);
      ASSERT_TRUE(info.destination == where.address && info.dataPort == where.port &&
                  packet.destinationPort == where.port);
      ASSERT_EQ(packet.isData() ? sourceAddressOf(packet) : packet.source, network[0].ipv4());
    }
    identifiers.push_back(streamInfoOf(peer->heard().front()).destinationId.value());
  }
  EXPECT_NE(identifiers[0], identifiers[1]);
}

TEST(Messages, WaitForATcpPeerThatStalls) {
  const BridgedNetwork network(2);
  const Endpoint where{network[1].ipv4(), 5000};
  ScriptedPeer peer(network[1], Carrier::tcp, where, 4096);
  vyrTConfig config = defaultConfig();
  config.Protocol = VYR_TCP;
  config.PacketSizeBytes = 1400;
  Transmitter transmitter(network[0], config);
  const Topic topic = transmitter.topic(topicTo(where));
  ASSERT_TRUE(peer.next(Type::spm));

  const std::vector<Bytes> series = submitSeries(topic, 1400);
  ASSERT_TRUE(eventually([&] { return topic.inside().destinations.congested(); }));
  EXPECT_GT(topic.statistics().pending_packets, 0);
  expectSeries(peer, series);
  EXPECT_EQ(topic.statistics().naks_received, 0);
  EXPECT_EQ(transmitter.events.count(VYR_SEND_PACKET_FAILURE), 0);
}

TEST(Messages, AnSpmGreetsEachTcpConnection) {
  const BridgedNetwork network(2);
  const Endpoint where{network[1].ipv4(), 5000};
  ScriptedPeer peer(network[1], Carrier::tcp, where);
  vyrTConfig config = defaultConfig();
  config.Protocol = VYR_TCP;
  Transmitter transmitter(network[0], config);
  vyrTxTopicParameters silent = topicTo(where);
  silent.heartbeat_interval_milli = 0;
  transmitter.topic(silent);
  for (int connections = 0; connections < 3; ++connections) {
    ASSERT_TRUE(peer.next(Type::spm)) << connections;
    peer.hangUp();
  }
}

vyrMessageProperty propertyOf(std::int32_t type, const char* name, std::int16_t id = 0) {
  auto property = initialised<vyrMessageProperty>(VYR_STRUCT_MESSAGE_PROPERTY);
  property.type = type;
  property.name = name;
  property.name_length = static_cast<std::int16_t>(std::string_view(name).size());
  property.id = id;
  property.type_code = 9;
  return property;
}

TEST(Messages, KeepTheirTagsPropertiesAndNumbers) {
  const BridgedNetwork network(2);
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  const std::uint32_t label = 0x01020304;
  const Bytes bitmap(254, '\x81'), longName(2000, 'n'), longValue = numberedMessage(7, 700);
  auto outside = initialised<vyrBKLName>(VYR_STRUCT_BKL_NAME), inside = outside;
  outside.name = longName.data();
  outside.length = 2000;
  inside.offset = 2;
  inside.length = 6;

  vyrMessageProperty properties[] = {
      propertyOf(VYR_PROPERTY_INT32, "count"), propertyOf(VYR_PROPERTY_INT64, "", -100),
      propertyOf(VYR_PROPERTY_DOUBLE, "price"), propertyOf(VYR_PROPERTY_BYTES, "blob")};
  properties[0].value.int32 = -2;
  properties[1].value.int64 = 0x0102030405060708;
  properties[2].value.float64 = 2.5;
  properties[3].value.bytes = longValue.data();
  properties[3].value_length = 700;
  const std::vector<Property> expected{
      {Property::Kind::int32, "count", u32(-2), 9, 0},
      {Property::Kind::int64, "", u64(0x0102030405060708), 9, static_cast<std::uint16_t>(-100)},
      {Property::Kind::real, "price", u64(std::bit_cast<std::uint64_t>(2.5)), 9, 0},
      {Property::Kind::bytes, "blob", longValue, 9, 0}};

  std::uint16_t port = 5000;
  for (const std::int32_t mode :
       {VYR_BKL_MODE_DISABLED, VYR_BKL_MODE_LABEL, VYR_BKL_MODE_BITMAP, VYR_BKL_MODE_NAME}) {
    for (const bool withProperties : {false, true}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode << ", properties " << withProperties);
      ScriptedPeer peer(network[1], Carrier::udp, {Group, ++port});
      vyrTxTopicParameters parameters = topicTo({Group, port});
      parameters.brisk_lane_mode = mode;
      parameters.enable_msg_properties = withProperties;
      parameters.tx_message_number = VYR_TX_SQN_SEND;
      const Topic topic = transmitter.topic(parameters);

      // Small and large data behind short heads, and behind heads that are longer than a piece.
      for (std::uint64_t i = 0; i < 4; ++i) {
        const bool longHead = i >= 2;
        const Bytes data = numberedMessage(i, i % 2 == 0 ? 8 : 1000);
        vyrTxMessage message = messageOf(data);
        message.label = &label;
        message.bitmap = reinterpret_cast<const std::uint8_t*>(bitmap.data());
        message.bitmap_length = longHead ? 254 : 1;
        message.name = longHead ? &outside : &inside;
        message.properties = properties;
        message.property_count = longHead ? 4 : 3;
        ASSERT_EQ(topic.submit(message), 0);

        const Message got = receive(peer, i + 1).at(i);
        EXPECT_EQ(got.data, data);
        EXPECT_EQ(got.number, i + 1);
        EXPECT_EQ(got.lastSequence, message.packet_sqn);
        EXPECT_EQ(got.label, mode == VYR_BKL_MODE_LABEL ? label : 0);
        EXPECT_EQ(got.bitmap, bitmap.substr(0, mode == VYR_BKL_MODE_BITMAP ? message.bitmap_length : 0));
        EXPECT_EQ(got.name, mode != VYR_BKL_MODE_NAME ? "" : longHead ? longName : data.substr(2, 6));
        EXPECT_TRUE(
            got.properties ==
            std::vector(expected.begin(), expected.begin() + (withProperties ? message.property_count : 0)));
      }
    }
  }
}

TEST(Messages, ThatAreNotSoundAreRefusedAndTakeNoNumber) {
  const BridgedNetwork network(2);
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  vyrTxTopicParameters parameters = topicTo({Group, 5000});
  parameters.brisk_lane_mode = VYR_BKL_MODE_NAME;
  parameters.enable_msg_properties = 1;
  const Topic topic = transmitter.topic(parameters);

  const Bytes data = "abcd";
  const void* const fragments[] = {data.data(), data.data(), nullptr};
  const std::int32_t hugeLengths[] = {INT32_MAX, INT32_MAX, 1};
  const std::vector<vyrMessageProperty> many(65536, propertyOf(VYR_PROPERTY_INT32, "n"));
  struct Parts {
    vyrTxMessage message;
    vyrBKLName name;
    vyrMessageProperty property;
  };
  const auto gather = [&](Parts& p, std::int32_t count) {
    p.message.fragment_count = count;
    p.message.fragments = fragments;
    p.message.fragment_lengths = hugeLengths;
  };
  const std::pair<int, std::function<void(Parts&)>> cases[] = {
      {VYR_ERR_STRUCTURE_INIT, [](Parts& p) { p.message.header.marker = 0; }},
      {VYR_ERR_BAD_PARAMETER, [](Parts& p) { p.message.data = nullptr; }},
      {VYR_ERR_BAD_PARAMETER, [](Parts& p) { p.message.data_length = 0; }},
      {VYR_ERR_BAD_PARAMETER, [](Parts& p) { p.message.data_length = INT32_MAX; }},
      {VYR_ERR_BAD_PARAMETER, [](Parts& p) { p.message.fragment_count = 1; }},
      {VYR_ERR_BAD_PARAMETER, [&](Parts& p) { gather(p, 2); }},
      {VYR_ERR_BAD_PARAMETER, [&](Parts& p) { gather(p, 3); }},
      {VYR_ERR_BAD_PARAMETER, [](Parts& p) { p.message.name = nullptr; }},
      {VYR_ERR_BAD_PARAMETER, [](Parts& p) { p.name.offset = 1; }},
      {VYR_ERR_STRUCTURE_INIT, [](Parts& p) { p.name.header.marker = 0; }},
      {VYR_ERR_BAD_PROPERTY, [](Parts& p) { p.property.id = -150; }},
      {VYR_ERR_BAD_PROPERTY, [](Parts& p) { p.property.name = nullptr; }},
      {VYR_ERR_BAD_PROPERTY, [](Parts& p) { p.property.type = VYR_PROPERTY_BYTES; }},
      {VYR_ERR_BAD_PROPERTY,
       [&](Parts& p) { p.message.properties = many.data(), p.message.property_count = 65536; }},
      {0, [](Parts&) {}},
  };
  for (const auto& [error, spoil] : cases) {
    Parts parts{messageOf(data), initialised<vyrBKLName>(VYR_STRUCT_BKL_NAME), many[0]};
    parts.name.offset = 0;
    parts.name.length = 4;
    parts.message.name = &parts.name;
    parts.message.properties = &parts.property;
    parts.message.property_count = 1;
    spoil(parts);
    EXPECT_EQ(topic.submit(parts.message), error) << "case " << &spoil - &cases[0].second;
  }
  EXPECT_EQ(topic.submit(data), VYR_ERR_TOPIC_INVALID);
  EXPECT_EQ(topic.statistics().msg_sqn, 2u);
}

TEST(Messages, OfEightThreadsAreOnTheWireOnceUnderTheNumbersThatTheyWereTold) {
  constexpr std::uint64_t Threads = 8, Each = 500;
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  vyrTConfig config = defaultConfig();
  config.PacketSizeBytes = 1400;
  Transmitter transmitter(network[0], config, {"MAXPENDINGQUEUEKBYTES=16"});
  vyrTxTopicParameters parameters = topicTo({Group, 5000});
  parameters.tx_message_number = VYR_TX_SQN_SEND;
  const Topic topic = transmitter.topic(parameters);

  std::vector<std::uint64_t> told(Threads * Each);
  std::vector<std::jthread> threads;
  for (std::uint64_t thread = 0; thread < Threads; ++thread)
    threads.emplace_back([&, thread] {
      for (std::uint64_t id = thread * Each; id < (thread + 1) * Each; ++id) {
        const Bytes data = numberedMessage(id, id % 50 == 0 ? 4000 : 40);
        vyrTxMessage message = messageOf(data);
        message.msg_sqn = &told[id];
        ASSERT_EQ(topic.submit(message), 0);
      }
    });
  const std::vector<Message>& messages = receive(peer, told.size());
  threads.clear();
  ASSERT_EQ(messages.size(), told.size());
  for (std::size_t i = 0; i < messages.size(); ++i) {
    ASSERT_EQ(messages[i].number, i + 1);
    ASSERT_EQ(told.at(numberOf(messages[i].data).value()), i + 1);
  }
}

TEST(Messages, WhoseDirectSendFailsFailOnlyWhereNothingCanRepairThem) {
  const BridgedNetwork network(2);
  vyrTConfig config = smallConfig();
  config.direct_send_sockets = 1;
  Transmitter transmitter(network[0], config, {SmallPendingQueue, "SYNCEVENTLEVEL=2"});
  for (const std::int32_t reliability : {VYR_RELIABLE, VYR_UNRELIABLE}) {
    vyrTxTopicParameters parameters = topicTo({"10.77.0.255", 5000});  // no socket of ours may broadcast
    parameters.use_direct_send = 1;
    parameters.reliability = reliability;
    const Topic topic = transmitter.topic(parameters);
    const int failures = transmitter.events.count(VYR_SEND_PACKET_FAILURE);
    for (const char* data : {"one", "two"})
      EXPECT_EQ(topic.submit(data), reliability == VYR_RELIABLE ? 0 : VYR_ERR_PACKET_SEND);
    EXPECT_GE(transmitter.events.count(VYR_SEND_PACKET_FAILURE), failures + 2);
    EXPECT_EQ(topic.statistics().txw_lead, 2);
    EXPECT_EQ(topic.statistics().history_packets, reliability == VYR_RELIABLE ? 2 : 0);
  }
}

TEST(Messages, OfABackupLeaveOnlyAsRepairsUntilItBecomesPrimary) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  vyrTxTopicParameters parameters = topicTo({Group, 5000});
  parameters.reliability = VYR_RELIABLE_FAILOVER_BU_RPLY;
  parameters.heartbeat_interval_milli = 0;
  parameters.fast_ack_notification = 1;
  Topic topic = transmitter.topic(parameters);
  topic.sendPackets(300);
  const auto full = peer.next([](const Packet& packet) { return packet.lead == 300; });
  ASSERT_TRUE(full);
  const std::vector<Checkpoint> checkpoints = checkpointsOf(*full);
  ASSERT_EQ(checkpoints.size(), 6u);
  EXPECT_TRUE(checkpoints[1].sequence == 100 && checkpoints[1].nextMessage == 101);

  ASSERT_EQ(topic.submit("kept"), 0);
  ASSERT_TRUE(eventually([&] { return topic.statistics().packets_sent == 301; }));
  ASSERT_EQ(tx::request_tx_topic_reliability(topic.inside(), VYR_RELIABLE_FAILOVER_PRIM, nullptr), 0);
  const auto news = peer.next(Type::spm);
  ASSERT_TRUE(news);
  EXPECT_EQ(messageInfoOf(*news).reliability, mode::Primary);
  EXPECT_EQ(checkpointsOf(*news).at(0).nextMessage, 302u);

  ASSERT_EQ(topic.submit("sent"), 0);
  const auto data = peer.next(Type::odata);
  ASSERT_TRUE(data);
  EXPECT_TRUE(data->sequence == 302 && streamInfoOf(*data).mode == mode::Failover);
  peer.send(peer.nak({301}));
  EXPECT_EQ(payloadOf(peer.next(Type::rdata, 301).value()).contents.at(0), "kept");
}

// So that receivers acknowledge no piece of it before they have the whole.
TEST(Messages, OfABackupThatAreHalfOutCountAsBegunInItsSpms) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(), {SmallPendingQueue});
  vyrTxTopicParameters parameters = topicTo({Group, 5000});
  parameters.reliability = VYR_RELIABLE_FAILOVER_BU_RPLY;
  parameters.heartbeat_interval_milli = 0;
  Topic topic = transmitter.topic(parameters);
  constexpr std::size_t pieces = 310;
  ASSERT_EQ(topic.submit(Bytes(pieces * transmitter.inside().config.PacketSizeBytes, 'x')), 0);
  const auto full = peer.next([](const Packet& packet) { return packet.lead == 300; });
  ASSERT_TRUE(full);
  EXPECT_EQ(messageInfoOf(*full).first, 2u);
  for (const Checkpoint& checkpoint : checkpointsOf(*full)) EXPECT_EQ(checkpoint.nextMessage, 2u);
}

TEST(Messages, WaitForTheirBatchTimeAndAreTimed) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, {Group, 5000});
  Transmitter transmitter(network[0], smallConfig(),
                          {SmallPendingQueue, "ADAPTIVEPACKETRATE=rx_smooth", "MINBATCHINGMICRO=1000",
                           "MAXBATCHINGMICRO=200000", "LATENCYMONSAMPLERATE=100"});
  const Topic topic = transmitter.topic(topicTo({Group, 5000}));
  auto monitoring = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  monitoring.monitor_level = 3;
  monitoring.deliver_timestamp = 1;
  ASSERT_EQ(vyrTxSetLatencyMonitoringParams(&topic.handle, &monitoring, nullptr), 0);

  const auto start = Clock::now();
  ASSERT_EQ(topic.submit("first"), 0);
  ASSERT_TRUE(peer.next(Type::odata, 1));
  ASSERT_EQ(topic.submit("second"), 0);
  const auto second = peer.next(Type::odata, 2);
  ASSERT_TRUE(second);
  EXPECT_GE(Clock::now() - start, 150ms);
  EXPECT_EQ(second->optionsByte, OptionsPresent | OptionsCarryTimes);
  const Timestamp times = timestampOf(*second);
  EXPECT_GT(times.sent, times.submitted);

  VyrLatencyReport messages{}, sent{}, packed{};
  vyrTxLatencyInfo info{&messages, nullptr, &sent, &packed};
  ASSERT_EQ(vyrTxGetLatencyInfo(&topic.handle, &info, nullptr), 0);
  EXPECT_TRUE(messages.samples == 2 && messages.mean == 1 && sent.samples == 1 && packed.samples == 1);
  EXPECT_NEAR(sent.maximum, times.sent - times.submitted, 1e-5);
}

}  // namespace
}  // namespace rig
