// The receiver against a sender that is played by hand: the bytes that it answers, and what our own
// transmitter never sends.
#include <algorithm>

#include "tests/twb/receiver/receiving.h"

namespace receiving {
namespace {

using Scripted = Receiving;
using Action = ReceiverControl::Action;

PacketTest isAckOf(std::uint32_t number) {
  return [=](const Packet& packet) { return packet.type == Type::ack && packet.sequence == number; };
}

// ---- What the receiver sends ----

TEST_F(Scripted, GetsANakAndANakListByteForByte) {
  start({"NACKRETRYINTERVALMILLI=2000"});
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  const Bytes addresses = fromHex("0001 0000 0a4d0001  0001 0000 ef010203");
  sendPackets(from, 3, {2});
  from.repair(from.next(Type::nak).value());
  EXPECT_EQ(from.lastBytes(),
            fromHex("8627 1b59 08 00 0024") + from.gsi + fromHex("0000 00000002") + addresses);

  sendPackets(from, 4, {4, 5, 6});
  from.repair(from.next([](const Packet& nak) { return nak.sequence == 4; }).value());
  EXPECT_EQ(from.lastBytes(), fromHex("8627 1b59 08 03 0034") + from.gsi + fromHex("0000 00000004") +
                                  addresses + fromHex("00 04 0010  82 0c 0000 00000005 00000006"));
  EXPECT_EQ(inbox.messages(7), (Texts{"1", "2", "3", "4", "5", "6", "7"}));
}

TEST_F(Scripted, IsAskedForALostTailInListsOf62OnRawIp) {
  config.Protocol = VYR_PGM_IP;
  start({"NACKRETRYINTERVALMILLI=2000"});
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t", Group, Carrier::rawIp),
                 other = sender("t", {Group.address, 1}, Carrier::rawIp);
  // Neither a stream to another port nor a NAK may ban the host.
  other.send({other.batch({"elsewhere"}), other.foreignNak({1})});
  sendPackets(from, 1);
  for (int count = 0; count < 70; ++count) from.batch({"lost"});
  from.send(from.spm());

  const Packet first = from.next(Type::nak).value(), second = from.next(Type::nak).value();
  EXPECT_EQ(first.requested().size(), 62u);
  EXPECT_EQ(second.requested(), (Numbers{64, 65, 66, 67, 68, 69, 70, 71}));
  from.repair(second);
  from.repair(first);
  EXPECT_EQ(inbox.messages(71).size(), 71u);
}

TEST_F(Scripted, GetsAcksWithTheirListAndTheReceiversReport) {
  start({"NACKRETRYINTERVALMILLI=2000"});
  subscribe("t", [](auto& topic) { topic.mandatory_acker = 1; });
  ScriptedSender from = sender("t");
  from.info.feedback = Feedback::waitForOneAck;
  from.info.ackWindow = 1000;
  from.info.destinationId = 0x0708;
  const Bytes head = from.gsi + fromHex("0000 00000002  0001 0708 0a4d0001  0001 0000 ef010203");
  const Bytes report = fromHex("b1 0e 0000") + receiverId() + fromHex("00 01");
  sendPackets(from, 1);
  ASSERT_TRUE(acknowledges(from, 2));
  EXPECT_EQ(from.lastBytes(), fromHex("8627 1b59 0b 03 0036") + head + fromHex("00 04 0012") + report);

  sendPackets(from, 2, {2});
  from.repair(from.next([](const Packet& ack) { return ack.has(OptionType::nakList); }).value());
  EXPECT_EQ(from.lastBytes(),
            fromHex("8627 1b59 0b 03 003e") + head + fromHex("00 04 001a  02 08 0000 00000002") + report);
}

TEST_F(Scripted, GetsReportsInNaksOnceItKeepsRecordsOfReceivers) {
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  from.info.receiverRecords = true;
  from.info.extensions = {{1, "unknown"}, {2, ""}};
  sendPackets(from, 3, {2});
  const Packet nak = from.next(Type::nak).value();
  EXPECT_EQ(nak.optionTypes(), std::vector{OptionType::receiverReport});
  EXPECT_EQ(receiverReportOf(nak).receiver, receiverId());
  from.repair(nak);
  EXPECT_EQ(inbox.messages(3), (Texts{"1", "2", "3"}));
}

TEST_F(Scripted, GetsItsHandshakeAcceptedOnceAndRejectedThreeTimes) {
  listenForUnicast();
  config.p2pId = "key";
  config.p2pId_length = 3;
  start();
  Inbox& inbox = subscribe("t");
  const auto response = [](const ScriptedSender& from, const char* status, const char* receiver) {
    return fromHex("1388 1b59 0b 03 0045") + from.gsi +
           fromHex("0000 00000001  0001 0000 0a4d0001  0001 0000") + fromHex(receiver) +
           fromHex("00 04 0021  a8 1d 0000") + fromHex(status) + Bytes(19, '\0') + fromHex("04") +
           fromHex(receiver);
  };
  const auto expectRejection = [&](ScriptedSender& from, const char* receiver = "0a4d0002") {
    for (int copy = 0; copy < 3; ++copy) {
      ASSERT_TRUE(from.next(Type::ack));
      EXPECT_EQ(from.lastBytes(), response(from, "02", receiver));
    }
  };
  ScriptedSender welcome = sender("t", ownAddress());
  welcome.info.p2pId = "key";
  sendPackets(welcome, 1);
  ASSERT_TRUE(welcome.next(Type::ack));
  EXPECT_EQ(welcome.lastBytes(), response(welcome, "03", "0a4d0002"));

  ScriptedSender unasked = sender("other", ownAddress()), stranger = sender("t", ownAddress()),
                 old = sender("t", ownAddress());
  stranger.info.p2pId = "kez";
  old.info.status = Handshake::accepted;  // by a receiver that was here before
  unasked.send(unasked.spm());
  expectRejection(unasked);
  stranger.send(stranger.spm());
  expectRejection(stranger);
  Packet bare = old.batch({"x"});
  bare.set(joinOption(1));
  old.send(bare);
  expectRejection(old, "00000000");

  EXPECT_EQ(inbox.messages(1), Texts{"1"});
  close(inbox);
  expectRejection(welcome);
}

TEST_F(Scripted, IsAnsweredAtItsLinkLocalAddress) {
  config.IPVersion = VYR_IPver_BOTH;
  start();
  ASSERT_EQ(vyrRxJoinGroup(&instance, "ff12::7", nullptr), 0);
  subscribe("t");
  ScriptedSender from = sender("t", {"ff12::7", Group.port});
  sendPackets(from, 3, {2});
  EXPECT_EQ(from.next(Type::nak).value().source, network[0].linkLocal());
}

TEST_F(Scripted, IsAnsweredByTheProtocolOfTheInterfaceThatItUses) {
  vyrNetworkIf interfaces[] = {{{VYR_API_VERSION, VYR_STRUCT_MARKER}, 7, VYR_TCP, HostInterface, 0},
                               {{VYR_API_VERSION, VYR_STRUCT_MARKER}, 8, VYR_PGM_UDP, HostInterface, 0}};
  config.networkInterfaces = interfaces;
  config.networkInterfacesLength = 2;
  listenForUnicast(VYR_MULTI_PROTOCOL);
  ports.push_back(defaults<vyrPort>(VYR_STRUCT_PORT));
  ports[0].primary_if_id = 7;
  ports[1].primary_if_id = 8;
  ports[1].port_number = Group.port;
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender overTcp = sender("t", ownAddress(), Carrier::tcp), overUdp = sender("t");
  for (ScriptedSender* from : {&overTcp, &overUdp}) {
    sendPackets(*from, 3, {2});
    from->repair(from->next(Type::nak).value());
  }
  EXPECT_EQ(inbox.messages(6).size(), 6u);
}

// ---- Holding NAKs back ----

TEST_F(Scripted, IsAskedNoFasterThanTheLimitAndTheRateRaisesItsAlert) {
  // The timer's cycle is longer than the limiter's, as it also is on a busy machine.
  start({"MAXREPAIRREQUESTRATE=200", "NACKALERTRATEHIGH=50", "NACKALERTRATELOW=10",
         "NACKRETRYINTERVALMILLI=2000", "TASKTIMERCYCLE=20"});
  subscribe("t");
  ScriptedSender from = sender("t");
  sendPackets(from, 1);
  for (int count = 0; count < 400; ++count) from.batch({"lost"});
  const std::uint64_t begun = statistics().timestamp;
  from.send(from.spm());
  ASSERT_TRUE(from.next([&](const Packet& nak) { return nak.requested().back() == from.lead; }));
  EXPECT_GT(statistics().timestamp - begun, 1500u);
  EXPECT_GT(instanceEvents.event(VYR_NACK_ALERT_ON).word(), 50);
  from.trail = from.lead + 1;
  from.send(from.spm());
  EXPECT_LT(instanceEvents.event(VYR_NACK_ALERT_OFF).word(), 10);
}

TEST_F(Scripted, IsNotAskedForWhatAnNcfOrAnotherReceiverHasNamed) {
  start({"NACKRETRYINTERVALMILLI=2000"});
  subscribe("t");
  ScriptedSender from = sender("t");
  sendPackets(from, 1);
  from.send({from.ncf({2, 4}), from.foreignNak({3, 6})});
  sendPackets(from, 6, {2, 3, 4, 5, 6});
  EXPECT_EQ(from.next(Type::nak).value().requested(), Numbers{5});
  // Only for a while.
  EXPECT_TRUE(from.next([](const Packet& nak) { return std::ranges::count(nak.requested(), 2u) > 0; }));
}

TEST_F(Scripted, GroupHearsTheNaksTooWithMulticastNaks) {
  start({"ENABLEMULTICASTNACKS=1"});
  subscribe("t");
  DatagramSocket neighbour(network[0], Carrier::udp, {"0.0.0.0", Group.port});
  neighbour.join(Group.address);
  ScriptedSender from = sender("t");
  sendPackets(from, 3, {2});
  ASSERT_TRUE(from.next(Type::nak));
  EXPECT_EQ(neighbour.receive().value().bytes, from.lastBytes());
}

TEST_F(Scripted, SuspendsTheNaksOfOneReceiverAndExpelsIt) {
  start();
  settle();
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  const auto control = [&](std::uint32_t sequence, std::uint32_t milli, Action action) {
    Packet spm = from.spm();
    spm.set(receiverControlOption({sequence, milli, {{Action::expel, "somebody"}, {action, receiverId()}}}));
    from.send(spm);
  };
  sendPackets(from, 1);
  control(0xFFFFFFFF, 2000, Action::suspendNaks);
  sendPackets(from, 2, {2});
  const Event suspended = inbox.event(VYR_STREAM_SUSPEND_NACK);
  EXPECT_EQ(suspended.parameters.substr(0, 8), receiverId());
  EXPECT_EQ(suspended.word(2), 2000);
  EXPECT_EQ(inbox.event(VYR_PACKET_LOSS_NACK_EXPIRE).word(), 1);

  EXPECT_EQ(inbox.event(VYR_STREAM_RESUME_NACK).parameters, receiverId());
  control(0xFFFFFFFF, 0, Action::expel);  // no news
  sendPackets(from, 2, {4});
  const Packet nak = from.next(Type::nak).value();
  EXPECT_EQ(nak.requested(), Numbers{4});
  from.repair(nak);
  EXPECT_EQ(inbox.messages(4), (Texts{"1", "3", "4", "5"}));

  control(0, 0, Action::expel);
  EXPECT_EQ(inbox.event(VYR_STREAM_EXPELLED).parameters, receiverId());
  EXPECT_TRUE(eventually([&] { return statistics().num_rejected == 1; }));
  sendPackets(from, 1);
  settle();
  EXPECT_EQ(inbox.messages().size(), 4u);
  EXPECT_EQ(inbox.events(VYR_NEW_SOURCE).size(), 1u);
}

// ---- Streams that are refused or ended ----

TEST_F(Scripted, StreamThatDoesNotSuitItsTopicIsRefusedWithTheReason) {
  start();
  const struct {
    const char* reason;
    void (*ofStream)(StreamInfo&);
    void (*ofTopic)(vyrRxTopicParameters&) = [](vyrRxTopicParameters&) {};
  } cases[] = {
      {"Order info enabled for stream received by the non-tier topic.",
       [](StreamInfo& s) { s.orderInformation = true; }},
      {"PropertiesEnabled stream was received by non-PropertiesEnabled topic.",
       [](StreamInfo& s) { s.properties = true; }},
      {"Brisklane stream was received by non-Brisklane topic.", [](StreamInfo& s) { s.mode |= mode::Label; }},
      {"non-NameBrisklane stream was received by NameBrisklane topic.",
       [](StreamInfo& s) { s.mode |= mode::Bitmap; },
       [](vyrRxTopicParameters& t) { t.brisk_lane_mode = VYR_BKL_MODE_NAME; }},
      {"Received stream with reliability below the required.",
       [](StreamInfo& s) { s.mode = mode::Unreliable; }},
      {"Unreliable stream that requires acks.", [](StreamInfo& s) { s.feedback = Feedback::ack; },
       [](vyrRxTopicParameters& t) { t.reliability_level = VYR_UNRELIABLE; }},
      {"Stream without VYR_OPT_MSG_INFO was received by VYR_RELIABLE_FAILOVER topic.",
       [](StreamInfo& s) { s.mode = mode::Primary; }, failover},
  };
  for (const auto& one : cases) {
    Inbox& inbox = subscribe("t", one.ofTopic);
    ScriptedSender from = sender("t");
    one.ofStream(from.info);
    sendPackets(from, 1);
    EXPECT_EQ(inbox.event(VYR_RELIABILITY).text, one.reason);
    EXPECT_EQ(statistics().num_streams, 0);
    close(inbox);
  }
}

TEST_F(Scripted, OneMalformedPacketEndsItsStreamForGood) {
  start({"RECVPACKETSIZE=1024"});
  settle();
  const std::pair<const char*, Bytes (*)(ScriptedSender&)> cases[] = {
      {"Bad Packet; Wrong packet length.",
       [](ScriptedSender& from) { return encode(from.batch({Bytes(1024, 'x')})); }},
      {"Bad Packet; No PGM_OPT_LENGTH option found for Data packet.",
       [](ScriptedSender& from) { return encode(from.batch({"x"})).replace(24, 1, "\x22"); }},
      {"Bad SPM Packet was received.",
       [](ScriptedSender& from) { return encode(from.spm()).replace(29, 1, "\3"); }},
  };
  for (const auto& [reason, spoil] : cases) {
    Inbox& inbox = subscribe("t");
    ScriptedSender from = sender("t");
    sendPackets(from, 1);
    ASSERT_EQ(inbox.messages(1).size(), 1u);
    // These two are only dropped.
    from.sendBytes(encode(from.spm()).substr(0, 30));
    from.sendBytes(encode(from.ncf({5})).replace(21, 1, "\3"));
    from.sendBytes(spoil(from));
    EXPECT_EQ(inbox.event(VYR_STREAM_ERROR).text, reason);
    EXPECT_TRUE(eventually([&] { return statistics().num_rejected == 1; }));
    sendPackets(from, 1);
    settle();
    EXPECT_EQ(inbox.messages().size(), 1u);
    close(inbox);
  }
}

TEST_F(Scripted, RejectedStreamGetsANewChanceWithANewTopicOrGroup) {
  start();
  ScriptedSender from = sender("t");
  sendPackets(from, 1);
  ASSERT_TRUE(eventually([&] { return statistics().num_rejected == 1; }));
  Inbox& inbox = subscribe("t");
  sendPackets(from, 1);
  EXPECT_EQ(inbox.messages(1), Texts{"2"});

  // It comes by a group that is joined, and names another.
  ScriptedSender misnamed = sender("t");
  misnamed.info.destination = "239.9.9.9";
  sendPackets(misnamed, 1);
  ASSERT_TRUE(eventually([&] { return statistics().num_rejected == 1; }));
  ASSERT_EQ(vyrRxJoinGroup(&instance, "239.9.9.9", nullptr), 0);
  sendPackets(misnamed, 1);
  EXPECT_EQ(inbox.messages(2), (Texts{"2", "2"}));
  ASSERT_EQ(vyrRxLeaveGroup(&instance, "239.9.9.9", nullptr), 0);
  sendPackets(misnamed, 1);
  sendPackets(from, 1);
  settle();
  EXPECT_EQ(inbox.messages(3), (Texts{"2", "2", "3"}));
}

// ---- Loss ----

TEST_F(Scripted, NothingBeforeTheFirstDataPacketIsOwed) {
  start();
  Inbox& inbox = subscribe("t", [](auto& topic) { topic.reliability_level = VYR_UNRELIABLE; });
  ScriptedSender from = sender("t");
  from.info.mode = mode::Unreliable;
  from.send(from.spm());
  sendPackets(from, 4, {1, 2, 3, 4});
  from.send(from.spm());
  sendPackets(from, 4, {6, 8});
  from.send(from.spm());
  EXPECT_EQ(inbox.messages(2), (Texts{"5", "7"}));
  EXPECT_TRUE(inbox.lost(2));
}

TEST_F(Scripted, StreamThatBeginsWithItsEndIsTakenForWhatALateJoinCanStillGet) {
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender withoutJoin = sender("t"), withoutData = sender("t"), whole = sender("t");
  withoutData.join = whole.join = 1;
  for (ScriptedSender* from : {&withoutJoin, &whole}) from->batch({"1"});
  for (ScriptedSender* from : {&withoutJoin, &withoutData, &whole}) from->send(from->spm(true));
  whole.repair(whole.next(Type::nak).value());
  EXPECT_EQ(inbox.messages(1), Texts{"1"});
  EXPECT_EQ(inbox.events(VYR_CLOSED_TRANS).size(), 1u);
  EXPECT_EQ(inbox.events(VYR_NEW_SOURCE).size(), 1u);
}

TEST_F(Scripted, TimeOutDeliversWhatLiesBehindAGapAndTellsTheLossFirst) {
  start({"SYNCEVENTLEVEL=0", "REPAIRDELAYEVENTTIMEMILLI=1"});
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  sendPackets(from, 5, {2, 3, 5});
  EXPECT_GE(inbox.event(VYR_REPAIR_DELAY).word(1), 1);
  from.info.heartbeatTimeoutMilli = 1;
  from.send(from.spm(true));
  inbox.event(VYR_HEARTBEAT_TIMEOUT);
  EXPECT_EQ(inbox.messages(), (Texts{"1", "4"}));
  EXPECT_EQ(inbox.lost(), 3);
  EXPECT_EQ(inbox.events(VYR_CLOSED_TRANS).size(), 1u);
  EXPECT_EQ(statistics().total_packets_lost, 3u);
}

TEST_F(Scripted, TimesOutThoughOtherReceiversStillAskForRepairs) {
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  from.info.heartbeatTimeoutMilli = 200;
  sendPackets(from, 3, {2});
  EXPECT_TRUE(eventually([&] {
    from.send(from.foreignNak({2}));
    return !inbox.events(VYR_HEARTBEAT_TIMEOUT).empty();
  }));
}

TEST_F(Scripted, PacketThatBreaksALimitIsLostWhole) {
  start();
  Inbox& inbox = subscribe("t", [](auto& topic) { topic.enable_msg_properties = 1; });
  ScriptedSender from = sender("t");
  from.info.properties = true;
  from.format = Format::withProperties;
  const Bytes good = propertyBlock({}), bad = propertyBlock({{Property::Kind::int64, "n", "short"}});
  from.send(from.batch({good + "first"}));
  from.send(from.batch({good + "before the bad one", bad}));
  from.send(from.batch(std::vector<Bytes>(257, good)));
  from.send(from.pieces(bad + "in pieces", 20));
  from.send(from.odata({from.format, Part::first, {good}, from.lead + 1, 0xFFFFFFFF, 0}));
  from.send(from.batch({good + "last"}));
  EXPECT_EQ(inbox.messages(2), (Texts{"first", "last"}));
  EXPECT_TRUE(inbox.lost(4));
}

TEST_F(Scripted, LeapOfTwoThousandMillionIsOneLossAndHoldsUpNobody) {
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender leaping = sender("t"), steady = sender("t");
  sendPackets(leaping, 1);
  ASSERT_EQ(inbox.messages(1).size(), 1u);
  leaping.lead = 2000000001;
  leaping.trail = leaping.lead + 1;
  leaping.send(leaping.spm());
  EXPECT_EQ(inbox.event(VYR_PACKET_LOSS).word(), 2000000000);
  for (ScriptedSender* from : {&steady, &leaping}) {
    sendPackets(*from, 3, {from->lead + 2});
    from->repair(from->next(Type::nak).value());
  }
  EXPECT_EQ(inbox.messages(7).size(), 7u);
  EXPECT_EQ(inbox.lost(), 2000000000);
}

TEST_F(Scripted, GetsItsRepairsWhileAnotherAnswersNoNak) {
  start({"NACKRETRYINTERVALMILLI=2000"});
  subscribe("silent");
  Inbox& inbox = subscribe("t");
  ScriptedSender silent = sender("silent"), from = sender("t");
  sendPackets(silent, 1);
  silent.lead = 5000;  // more holes than an instance asks for at once
  silent.send(silent.spm());
  ASSERT_TRUE(silent.next([](const Packet& nak) { return nak.requested().back() >= 2000; }));

  constexpr int packets = 400;  // also more than a stream may always ask for
  Numbers lost;
  for (std::uint32_t number = 2; number < packets; number += 2) lost.push_back(number);
  sendPackets(from, packets, lost);
  EXPECT_TRUE(eventually(
      [&] {
        if (const auto nak = from.next(Type::nak, std::chrono::milliseconds(10))) from.repair(*nak);
        return inbox.messages().size() == packets;
      },
      std::chrono::seconds(10)));
}

TEST_F(Scripted, RepairGetsIntoAFullPool) {
  config.MaxMemoryAllowedKBytes = 4096;
  start({"RECVPACKETSIZE=512", "MEMORYALERTPCTHIGH=90", "NACKRETRIESNCF=5000"});
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  sendPackets(from, 2, {2});
  // Of the 8,208 buffers two are kept back. Packets that wait at the port count too, so the last come singly.
  while (statistics().packets_dropped == 0) {
    sendPackets(from, from.lead < 8000 ? 100 : 1);
    ASSERT_TRUE(eventually([&] {
      const vyrRxStatistics now = statistics();
      return now.packets_processed + now.packets_dropped == static_cast<int>(from.lead) - 1;
    }));
  }
  EXPECT_GE(instanceEvents.event(VYR_MEMORY_ALERT_ON).word(), 90);
  from.send(from.rdata(2));
  EXPECT_GE(inbox.messages(8200).size(), 8200u);
  instanceEvents.event(VYR_MEMORY_ALERT_OFF);
}

// ---- Acknowledgement by the application ----

TEST_F(Scripted, UnorderedTopicAcknowledgesNoHoleAndNeverGoesBack) {
  start();
  Inbox& inbox = subscribe("t", [](auto& topic) {
    topic.reliability_level = VYR_RELIABLE_NOT_ORDERED;
    topic.app_level_ack = 1;
  });
  ScriptedSender from = sender("t");
  from.info.feedback = Feedback::ack;
  sendPackets(from, 4, {2});
  ASSERT_EQ(inbox.messages(3), (Texts{"1", "3", "4"}));
  EXPECT_TRUE(acknowledges(from, 2));
  from.send(from.rdata(2));
  EXPECT_TRUE(acknowledges(from, 5));
}

TEST_F(Scripted, FastAckWaitsForThePacketsReturn) {
  start();
  Inbox& inbox = subscribe("t", [](auto& topic) {
    topic.on_message = nullptr;
    topic.on_data = [](void*) {};
    topic.app_level_ack = 1;
  });
  ScriptedSender from = sender("t");
  from.info.feedback = Feedback::ack;
  from.info.ackWindow = 1000;
  for (Packet packet : from.pieces("three pieces", 4)) {
    packet.set(fastAckOption(packet.sequence == 3));
    from.send(packet);
  }
  vyrPacket* packet = nullptr;
  ASSERT_EQ(rx_topic_take_packet(&inbox.handle, &packet, 60000, nullptr), 0);
  ASSERT_NE(packet, nullptr);
  EXPECT_EQ(packet->last_sqn, 3u);
  EXPECT_TRUE(acknowledges(from, 1));
  EXPECT_EQ(vyrRxReturnPacket(packet, nullptr), 0);
  EXPECT_TRUE(from.next(isAckOf(4)));
}

}  // namespace
}  // namespace receiving
