// What programs that nobody here wrote make of the transmitter's packets.
#include "tests/temporary_directory.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/harness/scripted_peer.h"
#include "tests/twb/joint/series.h"

namespace joint {
namespace {

using std::to_string;

// By whether the packets carry times.
class Libpgm : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(Joint, Libpgm, testing::Bool());

TEST_P(Libpgm, GetsItsLostPacketsRepaired) {
  constexpr std::uint32_t packets = 2000;
  Network network(2);
  const Rule random = dropOnce(Type::odata, {1, packets}, randomFaults({.loss = 10}, 9));
  network.wire().setRule(
      [&](const Crossing& crossing) { return crossing.type == Type::odata ? random(crossing) : Pass; });
  Process receiver(network[1], {KX_BUILD_DIRECTORY "/pgm_receiver", HostInterface, RawIp.group(),
                                to_string(Port), to_string(packets)});
  ASSERT_EQ(receiver.readLine(), "ready");

  Transmitter transmitter(&network[0], RawIp, {"LATENCYMONSAMPLERATE=1000000"});
  Outlet outlet(transmitter, [](vyrTxTopicParameters& topic) { topic.is_late_join = 0; });
  if (GetParam()) {
    auto monitoring = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
    monitoring.monitor_level = 3;
    monitoring.deliver_timestamp = 1;
    CALL(vyrTxSetLatencyMonitoringParams, &outlet.handle, &monitoring);
  }
  ASSERT_TRUE(network.wire().waitFor([](const Frame& frame) { return frame.is(Type::spm); }));

  // Messages alone in their packets, and between them a hundred of three pieces.
  Series series;
  for (int number = 0; number < 1800; ++number) {
    series.push_back(numberedMessage(number, number % 18 == 5 ? 3500 : AloneInAPacket));
  }
  // In step with the sending: a packet is timed only when one before it has left.
  for (std::size_t place = 0; place < series.size(); ++place) {
    const std::uint32_t last = outlet.submit(series[place], [](vyrTxMessage& each) { each.fast_ack = 1; });
    if (place % 10 == 0) {
      ASSERT_TRUE(
          eventually([&] { return outlet.statistics().txw_lead == static_cast<std::int32_t>(last); }));
    }
  }

  Assembler assembler;
  for (std::uint32_t sequence = 1; sequence <= packets; ++sequence) {
    const std::optional<std::string> payload = receiver.readLine();
    ASSERT_TRUE(payload) << "packet " << sequence;
    assembler.add({.sequence = sequence, .payload = fromHex(*payload)});
  }
  EXPECT_EQ(receiver.wait(), 0);
  Series arrived;
  for (const Message& message : assembler.messages()) arrived.push_back(message.data);
  EXPECT_TRUE(same(arrived, series));

  EXPECT_EQ(network.wire().count(Type::odata), packets);
  EXPECT_NEAR(network.wire().dropped(Type::odata, 1), packets / 10, packets / 40);
  int repairsWithTimes = 0;
  for (const Packet& repair : network.wire().packets(Type::rdata)) {
    repairsWithTimes += (repair.optionsByte.value() & OptionsCarryTimes) != 0;
  }
  EXPECT_EQ(repairsWithTimes > 0, GetParam());
  network.wire().setRule(nullptr);
}

// One line for the frame.
std::string asTcpdumpReads(const Frame& frame) {
  const TemporaryDirectory directory;
  writeCapture({frame}, directory.file("capture"));
  // Where it is not the machine's root it fails to change its user, unless it is nobody at all.
  const std::string read = "tcpdump -n -v -t -T pgm -r - <\"$0\"";
  Process tcpdump(
      {"sh", "-c", "exec 2>/dev/null; " + read + " || unshare -U " + read, directory.file("capture")});
  std::string text;
  while (const std::optional<std::string> line = tcpdump.readLine()) text += *line;
  EXPECT_EQ(tcpdump.wait(), 0);
  return text;
}

class Tcpdump : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(Joint, Tcpdump, testing::Values(Multicast, RawIp), NameOfCase());

// It loses its place at the first option that the protocol's standard does not have. The standard ones come
// before those.
TEST_P(Tcpdump, ReadsTheStandardFields) {
  const Road& road = GetParam();
  Network network(2);
  ScriptedPeer peer(network[1], road.protocol == VYR_PGM_IP ? Carrier::rawIp : Carrier::udp,
                    {road.group(), Port});
  Transmitter transmitter(&network[0], road);
  Outlet outlet(transmitter);
  outlet.submit(ofOneSize(3));
  ASSERT_TRUE(peer.next(Type::odata, 3));
  peer.send(peer.nak({2}));
  ASSERT_TRUE(peer.next(Type::rdata));
  const vyrTxTopicStatistics topic = outlet.statistics();
  outlet.close();

  const auto expectPieces = [&](const FrameTest& wanted, std::vector<std::string> pieces) {
    const std::string text = asTcpdumpReads(network.wire().waitFor(wanted).value());
    const std::string id = topic.stream_id_str;
    const std::string sourcePort = to_string(std::stoi(id.substr(12), nullptr, 16));
    pieces.push_back(sourcePort + " > " + (road.protocol == VYR_PGM_IP ? road.group() + "." : "") +
                     to_string(Port) + ": PGM");
    pieces.push_back("0x" + id.substr(0, 12));
    for (const std::string& piece : pieces) EXPECT_NE(text.find(piece), text.npos) << piece << " in " << text;
  };
  // The options: their length 4, JOIN 8, the stream 30, the topic's name 10; FIN 4.
  const std::string length = "length " + to_string(AloneInAPacket + 6);
  expectPieces([](const Frame& frame) { return frame.is(Type::spm); },
               {"length 0", "SPM seq 1 trail 1 lead 0 nla 10.77.0.1 OPTS LEN 52 JOIN 1"});
  expectPieces([](const Frame& frame) { return frame.is(Type::odata) && frame.sequence == 3; },
               {length, "ODATA trail 1 seq 3 OPTS LEN 52 JOIN 1"});
  expectPieces([](const Frame& frame) { return frame.is(Type::rdata); },
               {length, "RDATA trail 1 seq 2 OPTS LEN 52 JOIN 1"});
  expectPieces([](const Frame& frame) { return frame.is(Type::spm) && frame.packet().has(OptionType::fin); },
               {"trail 1 lead 3 nla 10.77.0.1 OPTS LEN 56 JOIN 1 FIN"});
}

}  // namespace
}  // namespace joint
