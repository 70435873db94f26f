// The harness judges the library, so it is tried by itself first.
#include <gtest/gtest.h>
#include <signal.h>
#include <unistd.h>

#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/scripted_sender.h"

namespace harness {
namespace {

using namespace std::chrono_literals;
using Numbers = std::vector<std::uint32_t>;

const Endpoint Group{"239.1.2.3", 5000};
const Endpoint Group6{"ff15::123", 5000};

// Sends data packets from host 0, and an SPM behind them. Gives those that reach host 1 before it.
Numbers carried(const Rule& rule, int count) {
  Network network(2);
  // The rule never sees the SPM, which marks the end: once the peer has it, what came before it
  // can be counted.
  network.wire().setRule(
      [&](const Crossing& crossing) { return crossing.type == Type::spm ? Pass : rule(crossing); });
  ScriptedPeer peer(network[1], Carrier::udp, Group);
  ScriptedSender sender(network[0], Carrier::udp, Group, "prices");
  for (int sent = 0; sent < count; ++sent) sender.send(sender.batch({"message"}));
  sender.send(sender.spm());

  EXPECT_TRUE(peer.next(Type::spm));
  // The wire counts what was sent, dropped packets included, so this stays the same under a rule
  // that loses some.
  EXPECT_EQ(network.wire().count(Type::odata), count);
  EXPECT_EQ(network.wire().overruns(), 0);
  Numbers numbers;
  for (const Packet& packet : peer.heard()) {
    if (packet.isData()) numbers.push_back(packet.sequence);
  }
  return numbers;
}

TEST(Isolation, TestsAndHostsHaveNetworksOfTheirOwn) {
  const ino_t own = networkOfThread(gettid());
  EXPECT_NE(outerNetwork(), 0);
  EXPECT_NE(own, outerNetwork());

  const Network network(2);
  const auto networkOf = [](const Host& host) { return host.run([] { return networkOfThread(gettid()); }); };
  EXPECT_NE(networkOf(network[0]), own);
  EXPECT_NE(networkOf(network[0]), networkOf(network[1]));
  // Running on a host must not leave the calling thread in that host's network.
  EXPECT_EQ(networkOfThread(gettid()), own);
}

TEST(Wire, FixedRuleDropsDoublesAndReorders) {
  const Rule rule = [](const Crossing& crossing) {
    switch (crossing.sequence) {
      case 2: return Drop;
      case 3: return Double;
      case 4: return holdBehind(2);
      default: return Pass;
    }
  };
  // Packet 4 lets two others pass, so it comes behind 5 and 6.
  EXPECT_EQ(carried(rule, 7), (Numbers{1, 3, 3, 5, 6, 4, 7}));
}

TEST(Wire, RandomRuleRepeatsItselfWithOneSeed) {
  const Numbers first = carried(randomFaults({.loss = 20}, 1), 200);
  // A loss of 20 percent leaves 160 of 200, and the standard deviation of such a draw is under 6,
  // so 20 is ample.
  EXPECT_NEAR(first.size(), 160, 20);
  EXPECT_EQ(carried(randomFaults({.loss = 20}, 1), 200), first);
  EXPECT_NE(carried(randomFaults({.loss = 20}, 2), 200), first);
}

TEST(Wire, RuleIsAskedForEachHostAndKnowsWhatCameBefore) {
  Network network(3);
  network.wire().setRule([](const Crossing& crossing) {
    if (crossing.to == 2) return holdFor(50ms);
    return crossing.seenBefore == 0 ? Drop : Pass;
  });
  ScriptedPeer near(network[1], Carrier::udp, Group), far(network[2], Carrier::udp, Group);
  ScriptedSender sender(network[0], Carrier::udp, Group, "prices");

  Packet packet = sender.batch({"first"});
  const auto start = Clock::now();
  sender.send(packet);
  // The same sequence number goes out with other contents, so the text tells which of the two
  // copies a host got first.
  packet.payload = encode(Payload{.contents = {"again"}});
  sender.send(packet);

  EXPECT_EQ(far.messages(1).at(0).data, "first");
  EXPECT_GE(Clock::now() - start, 50ms);
  EXPECT_EQ(near.messages(1).at(0).data, "again");
  EXPECT_EQ(network.wire().dropped(Type::odata, 1), 1);
  EXPECT_EQ(network.wire().dropped(Type::odata, 2), 0);
}

TEST(Wire, HostThatIsCutOffHearsNothing) {
  Network network(2);
  ScriptedPeer peer(network[1], Carrier::udp, Group);
  ScriptedSender sender(network[0], Carrier::udp, Group, "prices");
  for (const int host : {0, 1}) {
    network.wire().cutOff(host);
    sender.send(sender.spm());
    network.wire().cutOff(host, false);
  }
  // The first SPM is lost as its sender is cut off, the second as its receiver is, so the third is
  // the first to be heard.
  sender.send(sender.spm());
  EXPECT_EQ(peer.next(Type::spm).value().sequence, 3);
}

TEST(ScriptedEnds, RepairALostPieceOverEveryCarrier) {
  Network network(2);
  const std::pair<Carrier, Endpoint> roads[] = {
      {Carrier::udp, Group},
      {Carrier::udp, Group6},
      {Carrier::udp, {network[1].ipv4(), 5000}},
      {Carrier::udp, {network[1].ipv6(), 5000}},
      {Carrier::rawIp, Group},
      {Carrier::rawIp, Group6},
      {Carrier::tcp, {network[1].ipv4(), 5000}},
  };
  for (const auto& [carrier, to] : roads) {
    SCOPED_TRACE(to.address + " by carrier " + std::to_string(static_cast<int>(carrier)));
    ScriptedPeer peer(network[1], carrier, to);
    ScriptedSender sender(network[0], carrier, to, "prices");
    sender.info.mode |= mode::Label;
    sender.format = Format::withProperties;
    const std::vector<Property> properties{{Property::Kind::bytes, "colour", "red"}};
    const Bytes data = numberedMessage(7, 150000);

    // 150000 bytes and a little in front of them make three pieces of at most 65000, with the
    // sequence numbers 1 to 3. The middle one is held back.
    const std::vector<Packet> pieces = sender.pieces(labelTag(9) + propertyBlock(properties) + data, 65000);
    sender.send({pieces.at(0), pieces.at(2)});
    // The peer must have seen 3 before it asks for 2, and the sender repairs only what the NAK it
    // received names, so the request has to cross the network too.
    ASSERT_TRUE(peer.next(Type::odata, 3));
    peer.send(peer.nak({2}));
    sender.repair(sender.next(Type::nak).value());

    const Message message = peer.messages(1).at(0);
    EXPECT_EQ(numberOf(message.data), 7);
    EXPECT_EQ(message.label, 9);
    EXPECT_EQ(message.properties, properties);
  }
}

TEST(Packets, HaveTheBytesOfTheProtocol) {
  const Packet nak{.sourcePort = 5000,
                   .destinationPort = 7,
                   .type = Type::nak,
                   .gsi = fromHex("0a4d0001 1f90"),
                   .sequence = 5,
                   .source = "10.77.0.1",
                   .group = "239.1.2.3",
                   .options = {nakListOption({6, 9})}};
  const Bytes bytes = fromHex(
      "1388 0007 08 03 0034 0a4d00011f90 0000  00000005  0001 0000 0a4d0001  0001 0000 ef010203"
      "0004 0010  820c 0000 00000006 00000009");
  EXPECT_EQ(encode(nak), bytes);
  // The packet's own sequence number comes first, then those of the list option: 5, then 6 and 9.
  EXPECT_EQ(decode(bytes).requested(), (Numbers{5, 6, 9}));
  // The lengths in the packet must account for each byte, so one more or one fewer is refused.
  EXPECT_THROW(decode(bytes + "x"), Malformed);
  EXPECT_THROW(decode(bytes.substr(0, bytes.size() - 1)), Malformed);
  EXPECT_THROW(decodeChecked(bytes, Carrier::rawIp), Malformed);
}

TEST(Samples, AnyChangeSpoilsANumberedMessage) {
  const Bytes message = numberedMessage(3, 100);
  EXPECT_EQ(numberOf(message), 3);
  Garbage garbage(1);
  for (int round = 0; round < 200; ++round) {
    const Bytes changed = garbage.mutated(message);
    // A number may still be read in two cases: the mutation changed nothing, or its result is just
    // 8 bytes long.
    EXPECT_EQ(numberOf(changed).has_value(), changed == message || changed.size() == 8);
  }
}

const Role echo("echo", [](const Arguments& arguments) {
  // The first line tells the test where the process runs. At the end of its input hear gives
  // nothing, the loop ends and 3 becomes the exit status.
  say(std::to_string(networkOfThread(gettid())));
  while (const std::optional<std::string> line = hear()) say(arguments.at(0) + *line);
  return 3;
});

TEST(Processes, RunOnTheirHostAndCanBePausedAndKilled) {
  const Network network(1);
  Process process(network[0], echo({"heard "}));
  EXPECT_EQ(process.readLine(), std::to_string(network[0].run([] { return networkOfThread(gettid()); })));
  process.pause();
  process.writeLine("this");
  // The line is kept while the process is paused and answered after resume, so a pause loses no
  // input.
  EXPECT_EQ(process.readLine(20ms), std::nullopt);
  process.resume();
  EXPECT_EQ(process.readLine(), "heard this");
  EXPECT_EQ(process.wait(), 3);

  Process victim(echo({""}));
  victim.kill();
  // A process killed by a signal counts as 128 plus the signal's number, as in a shell: 137 here.
  EXPECT_EQ(victim.wait(), 128 + SIGKILL);
}

TEST(Bridge, CarriesGroupsAndLosesOnDemand) {
  const BridgedNetwork network(2);
  ScriptedPeer peer(network[1], Carrier::udp, Group);
  ScriptedSender sender(network[0], Carrier::udp, Group, "prices");
  network.loseTowards(1, 500);
  for (int sent = 0; sent < 200; ++sent) sender.send(sender.batch({"message"}));
  // 500 loses half of the packets, so about 100 of 200 arrive. The loss ends before the SPM, as
  // the test would wait for it in vain if it were dropped.
  network.loseTowards(1, 0);
  sender.send(sender.spm());
  ASSERT_TRUE(peer.next(Type::spm));
  EXPECT_NEAR(peer.heard().size(), 100, 50);
}

}  // namespace
}  // namespace harness
