// The manager against bytes that are written out by hand.
#include "tests/twb/manager/manager.h"

#include <gtest/gtest.h>

#include "tests/twb/harness/network.h"

namespace manager {
namespace {

using harness::fromHex;
using harness::u16;
using harness::u32;
using harness::u64;

// Below, the node's type, three empty texts, no ports, no interfaces and two empty names with
// lengths of 4 bytes.
const Bytes NodeId = fromHex("0102030405060708");
// A transmitter without names, ports and interfaces.
const Bytes NodeOf2500 = NodeId + fromHex("02 0000 0000 0000 0000 00 00000000 00000000");

// Sends from one socket and names the port of the other when it connects, so answers must go to
// the named port. The manager ends the program over a violation that is left, so each test also
// checks that there is none.
class HandMadeClient : public testing::Test {
 protected:
  // One message in one packet. The packet's length counts the message's own length field: 19 bytes
  // of message make 23. The packet number stays 0, as the manager tells repetitions by the
  // message's number.
  void send(int type, std::uint32_t number, const Bytes& body, int version = 2500) {
    const Bytes message = u16(type) + u32(number) + fromHex("00") + body;
    sending.send(manager.endpoint(), fromHex("0A442081") + u32(version) + fromHex("000A 00000000000000C1") +
                                         u64(type == Connect ? 0 : manager.id()) + fromHex("00000000 0001") +
                                         u32(4 + message.size()) + u32(message.size()) + message);
  }
  // The answer, from its status on.
  Bytes ask(int type, std::uint32_t number, const Bytes& body, int version = 2500) {
    send(type, number, body, version);
    // Without an answer value() throws and the test fails.
    const Bytes answer = receiving.receive().value().bytes;
    EXPECT_EQ(answer.substr(0, 26), fromHex("0A442081 000009C4 000A") + u64(manager.id()) + u64(0xC1));
    // The packet's header takes 36 bytes and the message's length 4, so its type is at 40, its
    // body at 47 and the status at 51, behind the number of the request.
    EXPECT_EQ(answer.substr(40, 2), u16(type + 1));
    EXPECT_EQ(answer.substr(47, 4), u32(number));
    return answer.substr(51);
  }
  Bytes connect(std::uint32_t number, int timeoutMilli = 600000, int version = 2500) {
    return ask(Connect, number, u16(receiving.port()) + u32(timeoutMilli), version);
  }

  // The manager and the sockets stand on its hosts, so it comes before them and goes after them.
  harness::Network network{2};
  Manager manager{network[1], {.version = 2500, .monitoringLevel = 2, .monitoringIntervalMilli = 16}};
  harness::DatagramSocket sending{network[0], harness::Carrier::udp, {"0.0.0.0"}};
  harness::DatagramSocket receiving{network[0], harness::Carrier::udp, {"0.0.0.0"}};
};

TEST_F(HandMadeClient, IsConnectedListedAndForgotten) {
  EXPECT_EQ(connect(0, 600000, 2603), u16(VersionTooHigh));
  const Bytes levels = fromHex("0001 00000003 00000010 00000002");
  EXPECT_EQ(connect(1), fromHex("0000 0000") + levels);
  EXPECT_EQ(ask(RemoveMap, 2, NodeId + u32(0)), u16(UnknownNode));
  EXPECT_EQ(ask(ConnectNode, 3, NodeOf2500), u16(Success) + NodeId);
  // The same client again: its node is still listed, but its time-out is now 100 ms. It then says
  // nothing, and client and node must both go.
  EXPECT_EQ(connect(4, 100), fromHex("0000 0001 000C") + NodeId + u32(0) + levels);
  EXPECT_TRUE(harness::eventually([&] { return manager.clients().empty() && manager.nodes().empty(); }));
}

TEST_F(HandMadeClient, HasARepeatedRequestTakeEffectOnceAndItsPositionsKept) {
  connect(0);
  ask(ConnectNode, 1, NodeOf2500);
  const Bytes names = NodeId + shortText("prices") + u32(0) + shortText("ledger"), handles = u32(0);
  const auto at = [](int sequence) {
    return fromHex("0001 00000001") + u64(0) + u64(0) + u64(9) + u64(sequence);
  };
  EXPECT_EQ(ask(GetPosition, 2, names), u16(Success) + NodeId + u32(0) + u16(0));
  ask(DeleteDurable, 3, names + handles + at(5));
  ask(PositionUpdate, 4, names + at(6));
  // A late repetition of number 3. Taking effect again, it would put the position back from 6 to
  // 5.
  ask(DeleteDurable, 3, names + handles + at(5));
  // Number 2 is a repetition as well, yet its answer shows what is stored now, not what the first
  // one gave.
  EXPECT_EQ(ask(GetPosition, 2, names), u16(Success) + NodeId + u32(0) + at(6));
}

TEST_F(HandMadeClient, HasEveryStrayByteReported) {
  connect(0);
  const Bytes prefix = NodeId + shortText("prices") + u32(0) + shortText("prices#1") + u32(0);
  // In turn: four bytes too many, one too few, the first slot out of range, one byte too many, two
  // too few, an answer with a status, and a type that clients do not send.
  const std::pair<int, Bytes> strays[] = {{ConnectNode, NodeOf2500 + u32(0)},
                                          {ConnectNode, NodeOf2500.substr(0, NodeOf2500.size() - 1)},
                                          {RemoveMap, NodeId + u32(4352)},
                                          {TxAckStatistics, prefix + Bytes(25, '\0')},
                                          {TxLatency, prefix + Bytes(14, '\0')},
                                          {answerTo(SetRxLogLevel), u32(1) + u16(1) + NodeId + u32(0)},
                                          {MapUpdate, NodeId}};
  std::uint32_t number = 0;
  for (const auto& [type, body] : strays) {
    send(type, ++number, body);
    // The manager reads in order, so once this is answered the stray before it has been judged.
    connect(++number);
    EXPECT_EQ(manager.takeViolations().size(), 1u) << type;
  }
  // The same prefix with bodies of the right length. The node is not connected, but only the
  // decoding matters here.
  ask(TxAckStatistics, ++number, prefix + Bytes(24, '\0'));
  ask(TxLatency, ++number, prefix + Bytes(16, '\0'));
}

}  // namespace
}  // namespace manager
