// Messages arrive unchanged, once and in order: on every road, and whatever the wire does.
#include <atomic>
#include <deque>
#include <thread>

#include "tests/twb/harness/sockets.h"
#include "tests/twb/joint/remote.h"

namespace joint {
namespace {

// A transmitter on host 0 and a receiver on host 1. An MBU topic has another on host 2.
void expectDelivery(const Road& road, const Series& series, const Rule& rule) {
  Network network(3);
  network.wire().stopRecording();
  // Nothing below looks at single packets, only at how many were dropped, so recording is stopped
  // before the first one is sent.
  network.wire().setRule(rule);
  const int receiverCount = road.transport == VYR_TRANSPORT_MBU ? 2 : 1;
  // A deque does not move its elements when it grows at the end, so the Receiver that an Inbox is
  // built from stays where it is. The inboxes are declared second and so are destroyed first.
  std::deque<Receiver> receivers;
  std::deque<Inbox> inboxes;
  for (int host = 1; host <= receiverCount; ++host)
    inboxes.emplace_back(receivers.emplace_back(&network[host], road));

  // The receivers exist before the transmitter does, so there is no early message that they could
  // have missed.
  Transmitter transmitter(&network[0], road);
  Outlet outlet(transmitter);
  if (road.transport == VYR_TRANSPORT_MBU) {
    // The destinations of an MBU topic must be known before the series is submitted, and these are
    // the hosts that have a receiver above.
    for (const int host : {1, 2}) outlet.addDestination(network[host]);
  }
  outlet.submit(series);
  for (const Inbox& inbox : inboxes) EXPECT_TRUE(gets(inbox, series));
  // An empty rule means an undisturbed wire, and then there is no loss to look for. With a rule,
  // at least three data packets must have been dropped, or the arrival of the series would prove
  // nothing about repairs.
  if (rule) {
    EXPECT_GT(network.wire().dropped(Type::odata, 1), 2);
  }
}

class EverySize : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(Joint, EverySize,
                         testing::Values(Multicast, Multicast6, Unicast, Unicast6, RawIp, RawIp6, Mbu, Tcp),
                         NameOfCase());

TEST_P(EverySize, Arrives) {
  expectDelivery(GetParam(), ofEverySize(), nullptr);
}

// Multicast and Tcp are not in this list: two transmitters send by Multicast over a rough wire
// further down, and Tcp has its connections cut instead.
class RoughWire : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(Joint, RoughWire, testing::Values(Multicast6, Unicast, Unicast6, RawIp, RawIp6, Mbu),
                         NameOfCase());

TEST_P(RoughWire, LosesNothing) {
  expectDelivery(GetParam(), mixed(2000), roughWire(1));
}

TEST(JointRun, OneHostHearsItsOwnGroupWithMulticastLoop) {
  Network network(1);
  Receiver receiver(&network[0], Multicast);
  const Inbox inbox(receiver);
  // Both ends are on host 0, so the group's packets must come back to the host that sent them. The
  // setting is made at the transmitter, and the receiver keeps its defaults.
  Transmitter transmitter(&network[0], Multicast, {}, [](vyrTConfig& config) { config.MulticastLoop = 1; });
  const Series series = ofEverySize();
  Outlet(transmitter).submit(series);
  EXPECT_TRUE(gets(inbox, series));
}

// The series of two transmitters, told apart by their numbers.
TEST(JointRun, TwoTransmittersReachThreeReceiversOverARoughWire) {
  constexpr int count = 2000 * Scale;
  // Must lie above every number of the first series, since a message is assigned to its
  // transmitter by this bound alone: 5 belongs to the first, 1000005 to the second.
  constexpr std::uint64_t secondBase = 1000000;
  Network network(5);
  network.wire().stopRecording();
  network.wire().setRule(roughWire(2));
  std::deque<Receiver> receivers;
  std::deque<Inbox> inboxes;
  for (const int host : {2, 3, 4}) inboxes.emplace_back(receivers.emplace_back(&network[host], Multicast));

  Series series[] = {mixed(count), mixed(count, secondBase)};
  Transmitter first(&network[0], Multicast), second(&network[1], Multicast);
  {
    // The thread is joined at the end of this block, so both series are fully submitted before
    // they are changed below.
    const std::jthread other([&] { Outlet(second).submit(series[1]); });
    Outlet(first).submit(series[0]);
  }

  for (Series& sent : series) sent.pop_back();  // the last messages are alike, and only counted
  for (const Inbox& inbox : inboxes) {
    EXPECT_TRUE(inbox.waitFor(2 * count));
    Series arrived[2];
    // The two series may be interleaved in any way, and order is promised only within each. So the
    // arrivals are parted first and then compared one by one.
    for (const Bytes& message : inbox.data()) {
      if (message != LastMessage) arrived[numberOf(message) >= secondBase].push_back(message);
    }
    EXPECT_TRUE(same(arrived[0], series[0]));
    EXPECT_TRUE(same(arrived[1], series[1]));
    // waitFor is content with enough messages, and this check finds one too many. The two last
    // messages, left out of the comparison, are counted here.
    EXPECT_EQ(inbox.count(), 2 * count);
    // Gaps that were repaired must not be reported as losses, neither in the statistics nor by an
    // event.
    EXPECT_EQ(inbox.statistics().packets_lost + inbox.events.packetsLost(), 0);
  }
}

class Wrap : public testing::TestWithParam<std::uint32_t> {};
// Adding 0x100 gives 0x80000000 for the first value, where a signed number would turn negative,
// and 0 for the second, where the 32 bits run over.
INSTANTIATE_TEST_SUITE_P(Joint, Wrap, testing::Values(0x7FFFFF00, 0xFFFFFF00));

TEST_P(Wrap, IsCrossedByAGapAndALargeMessage) {
  const std::uint32_t first = GetParam(), wrap = first + 0x100;
  Network network(2);
  // The gap lies across the wrap: for 0xFFFFFF00 the packets dropped once are 0xFFFFFFFE,
  // 0xFFFFFFFF, 0 and 1. The rough wire deals with the other packets.
  network.wire().setRule(dropOnce(Type::odata, {wrap - 2, wrap - 1, wrap, wrap + 1}, roughWire(3, first)));
  Receiver receiver(&network[1], Multicast);
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], Multicast);
  // Has to come before the Outlet, which makes the topic that is to start at this number.
  transmitter.startTopicsAt(first);

  Series series = ofOneSize(200);
  // With one packet for each of the 200 messages before it, this one takes up about packets 200 to
  // 300 of the topic. Packet 0x100, that is 256, then lies well inside it.
  series.push_back(numberedMessage(200, 100 * PacketSize));
  for (const Bytes& message : mixed(2000, 201)) series.push_back(message);
  Outlet(transmitter).submit(series);
  EXPECT_TRUE(gets(inbox, series));
  // Proves that the large message did lie across the wrap. If the sizes change and it no longer
  // does, this fails though everything arrived. It needs the wire's recording, which is therefore
  // left on in this test.
  EXPECT_EQ(payloadOf(network.wire().waitFor(Type::odata, wrap).value().packet()).part, Part::middle);
}

// Passes a transmitter's connections on to a receiver, and cuts the first few in the middle of a packet.
class CuttingRelay {
 public:
  static constexpr int Cuts = 3;

  CuttingRelay(const Host& host, const Host& receiver)
      : listener_(host, {"0.0.0.0", Port}), thread_([&](std::stop_token stop) {
          while (!stop.stop_requested()) {
            // The short time-out lets the loop look at the stop request. After a cut the next
            // connection is accepted here and gets a new one to the receiver.
            if (std::optional<Connection> near = listener_.accept(10ms)) {
              relay(*near, Connection(host, {receiver.ipv4(), Port}), stop);
            }
          }
        }) {}

  int cuts() const { return cuts_; }

 private:
  void relay(Connection& transmitter, Connection receiver, const std::stop_token& stop) {
    int dataPackets = 0;
    while (!stop.stop_requested() && !transmitter.hasEnded() && !receiver.hasEnded()) {
      // One thread serves both directions: it does not wait for answers, and waits at most a
      // millisecond for a packet, so neither side holds up the other for long.
      if (const std::optional<Bytes> answer = receiver.receive(0ms)) transmitter.send(*answer);
      const std::optional<Bytes> packet = transmitter.receivePacket(1ms);
      if (!packet) continue;
      // The count starts anew with each connection, so a cut comes at its 40th data packet. After
      // three cuts nothing is counted any more and the fourth connection is left whole.
      if (cuts_ < Cuts && decode(*packet).isData() && ++dataPackets == 40) {
        receiver.send(packet->substr(0, packet->size() / 2));
        ++cuts_;
        // Returning destroys the connection to the receiver, and the caller then drops the
        // transmitter's, so both ends see the break after half a packet.
        return;
      }
      receiver.send(*packet);
    }
  }

  Listener listener_;
  std::atomic<int> cuts_ = 0;
  // Declared last, so that the thread starts when the listener and the counter exist, and is
  // stopped and joined before they are destroyed.
  std::jthread thread_;
};

TEST(JointRun, ConnectionThatIsCutInAPacketLosesNothing) {
  Network network(3);
  Receiver receiver(&network[2], Tcp);
  const Inbox inbox(receiver);
  // The relay takes host 1, where expectDelivery has its receiver, and the real receiver moves to
  // host 2.
  const CuttingRelay relay(network[1], network[2]);
  Transmitter transmitter(&network[0], Tcp);
  const Series series = mixed(2000);
  Outlet(transmitter).submit(series);
  EXPECT_TRUE(gets(inbox, series));
  // Without this the test would also pass if the connection had never been cut.
  EXPECT_EQ(relay.cuts(), CuttingRelay::Cuts);
}

class Segment : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(Joint, Segment, testing::Values(SharedMemory, SharedMemoryUnicast), NameOfCase());

TEST_P(Segment, CarriesEverySizeToItsReaders) {
  Network network(1);
  std::deque<RemoteReceiver> readers;
  for (int left = GetParam().singleReader ? 1 : 2; left > 0; --left)
    readers.emplace_back(network[0], GetParam());
  Transmitter transmitter(&network[0], GetParam());
  const Series series = ofEverySize();
  Outlet(transmitter).submit(series);
  for (RemoteReceiver& reader : readers) {
    EXPECT_TRUE(reader.gets(series));
    EXPECT_EQ(reader.wait(), 0);
  }
}

TEST(JointRun, ReaderThatTheWriterHasOverrunLosesNothing) {
  constexpr int DefaultRingSize = 4 << 20;
  Network network(1);
  RemoteReceiver reader(network[0], SharedMemory);
  Transmitter transmitter(&network[0], SharedMemory);
  Outlet outlet(transmitter);
  // The payload alone fills the ring once, and 500 more packets follow, so a reader that stands
  // still from the second message on is certain to be overrun.
  const Series series = ofOneSize(DefaultRingSize / AloneInAPacket + 500);
  outlet.submit(series[0]);
  // The reader must have joined before it is paused, and the delivery of the first message shows
  // that it has.
  ASSERT_EQ(reader.account(1).delivered, 1);

  reader.pause();
  outlet.submit(Series(series.begin() + 1, series.end()));
  // With one message to a packet, the leading packet number equals the length of the series once
  // everything is written. That it gets there shows that the writer does not wait for the paused
  // reader.
  EXPECT_TRUE(eventually([&] { return outlet.statistics().txw_lead == std::ssize(series); }));
  reader.resume();
  EXPECT_TRUE(reader.gets(series));
  // What was overwritten can have reached the reader only as repairs.
  EXPECT_GT(outlet.statistics().repair_packets, 0);
  EXPECT_EQ(reader.wait(), 0);
}

// By hand: --gtest_also_run_disabled_tests
TEST(JointRun, DISABLED_MessageOf100MegabytesArrives) {
  expectDelivery(Multicast, {numberedMessage(1, 100 << 20), LastMessage}, randomFaults({.loss = 1}, 4));
}

}  // namespace
}  // namespace joint
