// Every way in which a receiver hands out messages.
#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "tests/twb/joint/remote.h"

namespace joint {
namespace {

struct Way {
  const char* name;
  Callback callback;
  const char* threads;
  int portPolicy;
  int reliability;
};
void PrintTo(const Way& way, std::ostream* stream) {
  *stream << way.name;
}

class WayOfDelivery : public testing::TestWithParam<Way> {};
constexpr int Shared = VYR_PORT_THREAD_SHARED, Dedicated = VYR_PORT_THREAD_DEDICATED;
constexpr int Ordered = VYR_RELIABLE_ORDERED, Unordered = VYR_RELIABLE_NOT_ORDERED;
INSTANTIATE_TEST_SUITE_P(
    Joint, WayOfDelivery,
    testing::Values(Way{"MessagesByAnnouncer", Callback::onMessage, "USENOMA=0", Shared, Ordered},
                    Way{"MessagesOnADedicatedPort", Callback::onMessage, "USENOMA=1", Dedicated, Ordered},
                    Way{"Packets", Callback::onPacket, "USENOMA=1", Shared, Ordered},
                    Way{"Queued", Callback::onData, "USENOMA=1", Shared, Ordered},
                    Way{"UnorderedMessages", Callback::onMessage, "USENOMA=1", Shared, Unordered},
                    Way{"UnorderedQueuedByAnnouncer", Callback::onData, "USENOMA=0", Dedicated, Unordered}),
    NameOfCase());

TEST_P(WayOfDelivery, HandsOutEachMessageOnce) {
  const Way& way = GetParam();
  Network network(2);
  // Set before either end exists, so the rule sees their first frames too.
  network.wire().setRule(roughWire(5));
  // The thread policy belongs to a port, so the receiver gets one of its own. It is declared out
  // here because the configuration holds only a pointer, which vyrRxInit reads after the lambda
  // has returned.
  auto port = initialised<vyrPort>(VYR_STRUCT_PORT);
  port.port_number = Port;
  port.port_thread_policy = way.portPolicy;
  Receiver receiver(&network[1], Multicast, {way.threads}, [&](vyrRConfig& config) {
    config.DataPort = 0;
    config.UdpPorts = &port;
    config.UdpPortsLength = 1;
  });
  const Inbox inbox(
      receiver, [&](vyrRxTopicParameters& topic) { topic.reliability_level = way.reliability; },
      way.callback);

  Transmitter transmitter(&network[0], Multicast);
  Series sent = mixed(2000);
  // The Outlet is gone after this statement but has no destructor that closes the topic, which
  // runs on until the transmitter stops.
  Outlet(transmitter).submit(sent);
  // This is satisfied by 2000 or more, so a duplicate shows only in the comparison after the stop.
  ASSERT_TRUE(inbox.waitFor(sent.size()));
  transmitter.stop();  // what would come twice has come by now

  Series arrived = inbox.data();
  // Without order both sides are sorted, which still exposes a missing or doubled message. The
  // check before that makes sure that the order did get mixed up, or the case would show nothing.
  if (way.reliability == Unordered) {
    EXPECT_FALSE(same(arrived, sent)) << "no message went ahead of a repair";
    std::ranges::sort(arrived);
    std::ranges::sort(sent);
  }
  EXPECT_TRUE(same(arrived, sent));
  EXPECT_EQ(inbox.statistics().packets_lost, 0);
}

// Submits a message with a tag that the filter of its mode lets through, or with one that it does not.
void submitTagged(Outlet& outlet, const Bytes& data, bool wanted,
                  std::span<const vyrMessageProperty> properties) {
  // The unwanted label has the bytes of the wanted one in reverse, so a filter that mixes up the
  // byte order fails the test.
  const std::uint32_t label = wanted ? 0x01020304 : 0x04030201;
  // Byte 253, the last, decides: 0x10 has the bit that setFilter asks for, while 0xEF has every
  // bit but that one. Byte 0 holds 0x10 in both cases, so a test at the wrong end would let
  // everything pass.
  std::uint8_t bitmap[254] = {0x10};
  bitmap[253] = wanted ? 0x10 : 0xEF;
  auto name = initialised<vyrBKLName>(VYR_STRUCT_BKL_NAME);
  name.name = wanted ? "shares.north" : "shares.south";
  name.length = static_cast<std::int16_t>(std::strlen(name.name));
  // All tags are set in every mode, and the topic's mode decides which counts. The message points
  // at locals of this function, which live until submit has made its call.
  outlet.submit(data, [&](vyrTxMessage& message) {
    message.label = &label;
    message.bitmap = bitmap;
    message.bitmap_length = sizeof bitmap;
    message.name = &name;
    message.properties = properties.data();
    message.property_count = static_cast<std::int32_t>(properties.size());
  });
}

// Needs the handle of a finished Inbox, and has to come before the first message is sent.
// VYR_BKL_MODE_DISABLED matches no line and adds no filter.
void setFilter(const Inbox& inbox, int mode) {
  if (mode == VYR_BKL_MODE_LABEL) CALL(rx_topic_add_label, &inbox.handle, 0x01020304);
  if (mode == VYR_BKL_MODE_BITMAP) CALL(rx_topic_add_bitmap_test, &inbox.handle, 253, 0x10);
  if (mode == VYR_BKL_MODE_NAME) CALL(rx_topic_add_flow_pattern, &inbox.handle, "%.nor_h");
}

// Must agree with propertiesFor in order, names and values. The names point at string literals, so
// they outlast the returned vector.
std::vector<vyrMessageProperty> recordsFor(int number) {
  std::vector<vyrMessageProperty> records(4, initialised<vyrMessageProperty>(VYR_STRUCT_MESSAGE_PROPERTY));
  const char* names[] = {"number", "large", "half", "colour"};
  for (int place = 0; place < 4; ++place) {
    records[place].type = place + 1;
    records[place].name = names[place];
    records[place].name_length = static_cast<std::int16_t>(std::strlen(names[place]));
  }
  records[0].value.int32 = number;
  // The low 32 bits of this value are all zero, so one cut to 32 bits would arrive as 0.
  records[1].value.int64 = -(std::int64_t{1} << 40);
  records[2].value.float64 = 0.5;
  records[3].value.bytes = "red";
  records[3].value_length = 3;
  return records;
}

std::vector<Property> propertiesFor(int number) {
  using Kind = Property::Kind;
  return {{Kind::int32, "number", u32(number)},
          {Kind::int64, "large", u64(-(std::int64_t{1} << 40))},
          {Kind::real, "half", u64(std::bit_cast<std::uint64_t>(0.5))},
          {Kind::bytes, "colour", "red"}};
}

// By the Brisklane mode, and whether messages have properties.
class Filter : public testing::TestWithParam<std::pair<int, bool>> {};
INSTANTIATE_TEST_SUITE_P(Joint, Filter,
                         testing::Values(std::pair(VYR_BKL_MODE_DISABLED, true),
                                         std::pair(VYR_BKL_MODE_LABEL, false),
                                         std::pair(VYR_BKL_MODE_BITMAP, false),
                                         std::pair(VYR_BKL_MODE_BITMAP, true),
                                         std::pair(VYR_BKL_MODE_NAME, true)));

TEST_P(Filter, TreatsWholeMessagesAndThoseInPiecesAlike) {
  const int mode = GetParam().first;
  const bool withProperties = GetParam().second;
  const auto configure = [&](auto& topic) {
    topic.brisk_lane_mode = mode;
    topic.enable_msg_properties = withProperties;
  };
  Network network(2);
  network.wire().setRule(roughWire(6));
  Receiver receiver(&network[1], Multicast);
  const Inbox inbox(receiver, configure);
  setFilter(inbox, mode);
  Transmitter transmitter(&network[0], Multicast);
  Outlet outlet(transmitter, configure);

  Series wanted;
  // Size goes by 2 and tag by 3, so each six numbers hold all four pairings: 0 is short and
  // wanted, 3 long and wanted, 1 long and unwanted, 2 short and unwanted. 5000 bytes need at least
  // four packets of 1400. The last number, 120, is wanted, so on this ordered topic anything let
  // through by mistake arrives before it.
  for (int number = 0; number <= 120; ++number) {
    const Bytes data = numberedMessage(number, number % 2 == 0 ? 100 : 5000);
    const bool passes = number % 3 == 0;
    submitTagged(outlet, data, passes,
                 withProperties ? recordsFor(number) : std::vector<vyrMessageProperty>());
    if (passes || mode == VYR_BKL_MODE_DISABLED) wanted.push_back(data);
  }
  ASSERT_TRUE(gets(inbox, wanted));
  for (const Delivery& delivery : inbox.deliveries()) {
    // Read from the data, because with a filter the place in the list is not the number: the
    // second delivery is number 3.
    const int number = static_cast<int>(numberOf(delivery.data).value());
    EXPECT_EQ(delivery.properties, withProperties ? propertiesFor(number) : std::vector<Property>())
        << number;
  }
}

// Their callback is reached only through the topic's own `user`.
void takeEveryStream(vyrRxTopicParameters& topic) {
  // The Inbox has already filled in TopicName when it calls this, so the name is cleared again;
  // the streams are taken by accept_stream instead.
  topic.topic_name[0] = '\0';
  topic.accept_stream = [](vyrStreamOffer*, void*) { return 1; };
}

TEST(JointRun, StreamsThatStartWhileEventsAreHeldUpAreAnnouncedBeforeTheyDeliver) {
  constexpr int streams = 200;
  Network network(2);
  Receiver receiver(&network[1], Multicast);
  Inbox inbox(receiver, takeEveryStream);
  inbox.events.gate.close();

  Transmitter transmitter(&network[0], Multicast);
  Series sent = ofOneSize(streams, 100);
  for (int stream = 0; stream < streams; ++stream) {
    Outlet(transmitter, [&](vyrTxTopicParameters& topic) {
      std::snprintf(topic.topic_name, sizeof topic.topic_name, "topic %d", stream);
      // At the usual 100 ms, 200 topics would send some 2000 heartbeats a second.
      topic.heartbeat_interval_milli = 1000;
    }).submit(sent[stream]);
  }
  // The second is a thread that found the event queue full.
  EXPECT_TRUE(eventually([&] { return inbox.events.gate.waiting() >= 2; }));
  EXPECT_EQ(inbox.count(), 0);
  inbox.events.gate.open();

  ASSERT_TRUE(inbox.waitFor(streams));
  // Separate streams have no common order. Only one side is sorted, so ofOneSize has to give its
  // messages in ascending order.
  Series arrived = inbox.data();
  std::ranges::sort(arrived);
  EXPECT_TRUE(same(arrived, sent));
  EXPECT_EQ(inbox.events.count(VYR_NEW_SOURCE), streams);
  EXPECT_TRUE(std::ranges::all_of(inbox.deliveries(), &Delivery::wasAnnounced));
}

// As while a switch learns that the receiver has joined the group.
TEST(JointRun, LateJoinerGetsAllOfATopicOfWhichItHearsTheEndFirst) {
  Network network(2);
  // Everything is dropped up to the first SPM with a FIN, which itself passes because `ended` is
  // set before it is tested. The capture keeps its value between calls, so from then on all pass.
  network.wire().setRule([ended = false](const Crossing& crossing) mutable {
    ended |= crossing.type == Type::spm && crossing.frame.packet().has(OptionType::fin);
    return ended ? Pass : Drop;
  });
  Receiver receiver(&network[1], Multicast);
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], Multicast);
  Outlet outlet(transmitter);
  const Series sent = ofOneSize(10);
  outlet.submit(sent);
  // The ten messages were dropped on the way and can only come as repairs, so the closed topic has
  // to linger to answer for them.
  outlet.close(60000);
  EXPECT_TRUE(gets(inbox, sent));
}

TEST(JointRun, FailoverDeliversEachNumberOnceThoughAPrimaryIsKilled) {
  constexpr int count = 600;
  Network network(3);
  network.wire().setRule(roughWire(7));
  Receiver receiver(&network[2], Multicast);
  const Inbox inbox(receiver,
                    [](vyrRxTopicParameters& topic) { topic.reliability_level = VYR_RELIABLE_FAILOVER; });
  RemoteTransmitter doomed(network[0], VYR_RELIABLE_FAILOVER_PRIM),
      other(network[1], VYR_RELIABLE_FAILOVER_PRIM);

  // Each is ahead for a while.
  doomed.submit(0, 150);
  other.submit(0, 300);
  ASSERT_TRUE(inbox.waitFor(300));
  doomed.submit(150, 450);
  ASSERT_TRUE(inbox.waitFor(350));
  // At least 350 have arrived, and those from 300 on can only be from the doomed one.
  doomed.kill();
  // Starts again at 300, so numbers that the doomed one delivered come a second time and have to
  // be discarded.
  other.submit(300, count);
  ASSERT_TRUE(inbox.waitFor(count));
  ASSERT_TRUE(inbox.events.waitFor(VYR_HEARTBEAT_TIMEOUT));

  const std::vector<Delivery> deliveries = inbox.deliveries();
  ASSERT_EQ(deliveries.size(), count);
  for (int number = 0; number < count; ++number) {
    ASSERT_TRUE(deliveries[number].data == remoteMessage(number)) << number;
    // Numbers handed out start at 1: message 0 has 1 and message 599 has 600, whichever primary it
    // came from.
    ASSERT_EQ(deliveries[number].number, number + 1);
  }
  EXPECT_EQ(inbox.events.count(VYR_MESSAGE_LOSS), 0);
}

}  // namespace
}  // namespace joint
