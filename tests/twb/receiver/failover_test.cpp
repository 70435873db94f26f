// Failover topics against a primary and a backup that are played by hand: they pack, drop and fall silent.
#include <algorithm>

#include "tests/twb/receiver/receiving.h"

namespace receiving {
namespace {

using namespace std::chrono_literals;

// One topic with two streams that carry the same messages. The members are made in the order in
// which they stand: the receiver is started and the topic subscribed before there are any senders.
class Failover : public Receiving {
 protected:
  // Changes only what the stream will say about itself; the receiver learns of it by the next SPM
  // or data. Message numbers that the stream has already reached are kept.
  static void setRole(ScriptedSender& stream, std::uint8_t role) {
    stream.info.mode = role;
    stream.messageInfo = stream.messageInfo.value_or(MessageInfo{});
    stream.messageInfo->reliability = role;
  }

  // The next messages of the stream, each named after its number.
  static std::vector<Packet> pack(ScriptedSender& stream, int messages, int inPacket = 1) {
    // The packets are made but not sent. A test that ignores the result gets a stream that has
    // moved on and can repair these messages, though the topic never saw them. With pack(stream,
    // 60, 10) there are six packets, the first with messages 1 to 10; an uneven number is rounded
    // up to full packets.
    std::vector<Packet> packets;
    for (; messages > 0; messages -= inPacket) {
      std::vector<Bytes> contents;
      for (int index = 0; index < inPacket; ++index)
        contents.push_back(std::to_string(stream.messageInfo->first + index));
      packets.push_back(stream.batch(contents));
    }
    return packets;
  }

  // The stream repairs what is asked of it until the topic has that many messages, or is told of a loss.
  Texts repairUntil(ScriptedSender& stream, std::size_t count) {
    // Each round answers all requests that are waiting before it looks at the inbox. A loss ends
    // the wait too, as the count might then never be reached; the caller sees it by comparing the
    // texts.
    eventually([&] {
      while (const auto request = stream.next([](const Packet& p) { return !p.requested().empty(); }, 1ms))
        stream.repair(*request);
      return inbox.messages().size() >= count || !inbox.events(VYR_MESSAGE_LOSS).empty();
    });
    return inbox.messages();
  }

  // The stream falls silent. Returns when the receiver has noticed that.
  void timeOut(ScriptedSender& stream) {
    // The SPM carries the new timeout of 1 ms, and nothing follows it, so the stream is soon
    // overdue.
    stream.info.heartbeatTimeoutMilli = 1;
    stream.send(stream.spm());
    // The streams are looked at in their order, so it was noticed before this one's.
    Inbox& other = subscribe("other");
    ScriptedSender last = sender("other");
    last.info.heartbeatTimeoutMilli = 1;
    sendPackets(last, 1);
    other.event(VYR_HEARTBEAT_TIMEOUT);
  }

  // The same texts that pack() gives to messages 1 to count, for comparing with a whole inbox.
  static Texts numbered(int count) {
    Texts all;
    for (int number = 1; number <= count; ++number) all.push_back(std::to_string(number));
    return all;
  }

  Inbox& begin() {
    start();
    return subscribe("t", failover);
  }

  Inbox& inbox = begin();
  ScriptedSender primary = sender("t"), backup = sender("t");
};

TEST_F(Failover, BackupReplaysWhatThePrimaryLeftUnsent) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::BackupWithReplay);
  backup.info.feedback = Feedback::ack;
  backup.info.ackWindow = 1000;
  // Makes the backup known before the primary delivers anything.
  backup.send(backup.spm());
  sendPackets(primary, 3);
  ASSERT_EQ(inbox.messages(3).size(), 3u);

  // It may forget the packets whose messages have come by the primary.
  sendPackets(backup, 5, {1, 2, 3, 4, 5});
  Packet spm = backup.spm();
  // Each pair is a packet and the first message after it. Having messages 1 to 3, the topic can
  // match {3, 4}, so packets up to 3 are done with and the acknowledgement names 4.
  spm.set(checkpointsOption({{2, 3}, {3, 4}, {4, 5}}));
  backup.send(spm);
  EXPECT_TRUE(acknowledges(backup, 4));

  setRole(backup, mode::Primary);
  backup.send(backup.spm());
  const Packet request = backup.next([](const Packet& ack) { return ack.has(OptionType::nakList); }).value();
  // The request begins at 3, whose message the topic already has. It is repaired as well and must
  // still come out just once.
  EXPECT_EQ(request.requested(), (Numbers{3, 4, 5}));
  backup.repair(request);
  EXPECT_EQ(inbox.messages(5), (Texts{"1", "2", "3", "4", "5"}));
  const Event changed = inbox.event(VYR_RELIABILITY_CHANGED);
  EXPECT_EQ(changed.text, "Stream became primary.");
  EXPECT_EQ(changed.word(), VYR_RELIABLE_FAILOVER_PRIM);
  EXPECT_TRUE(inbox.events(VYR_MESSAGE_LOSS).empty());
}

TEST_F(Failover, BackupWithoutReplayTakesOverByItsFirstDataAndTheGapIsTold) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  backup.send(backup.spm());
  sendPackets(primary, 2);
  ASSERT_EQ(inbox.messages(2).size(), 2u);
  // Keeps the receiver from asking for long, so that the gap is given up and told within the test.
  const char* const askOnce[] = {"NACKRETRIESNCF=0"};
  ASSERT_EQ(vyrRxChangeConfigurationParameters(&instance, 1, askOnce, nullptr), 0);
  // Packets 1 to 4 are held back and 5 comes. The backup's role is unchanged, so it is the data
  // alone that makes it primary.
  sendPackets(backup, 5, {1, 2, 3, 4});
  EXPECT_EQ(inbox.messages(3), (Texts{"1", "2", "5"}));
  EXPECT_EQ(inbox.numbers(), (std::vector<std::uint64_t>{1, 2, 5}));
  EXPECT_EQ(inbox.event(VYR_RELIABILITY_CHANGED).text, "Stream is now primary.");
  // Messages 3 and 4 are the ones that neither stream delivered.
  EXPECT_EQ(inbox.event(VYR_MESSAGE_LOSS).word(), 2);
}

TEST_F(Failover, TwoPrimariesDeliverEachMessageOnceHoweverTheyPackIt) {
  ScriptedSender &one = primary, &two = backup;
  setRole(one, mode::Primary);
  setRole(two, mode::Primary);
  const std::vector<Packet> ofOne = one.pieces("in pieces", 4), ofTwo = two.pieces("in pieces", 5);
  // The second stream is left in the middle of a message that the first then delivers whole.
  two.send(ofTwo[0]);
  one.send(ofOne);
  one.send(one.batch({"b"}));
  ASSERT_EQ(inbox.messages(2).size(), 2u);
  // The rest of a message already delivered, and a packet of which one message is old and one new.
  // Only "c" may come out, so duplicates have to be dropped by message and not by packet.
  two.send({ofTwo[1], two.batch({"b", "c"})});
  EXPECT_EQ(inbox.messages(3), (Texts{"in pieces", "b", "c"}));
  EXPECT_EQ(inbox.numbers(), (std::vector<std::uint64_t>{1, 2, 3}));
}

TEST_F(Failover, TopicWithAGoBackTimeDeliversDuplicatesToo) {
  Inbox& goesBack = subscribe("back", [](auto& topic) { failover(topic), topic.goback_time_milli = 100; });
  ScriptedSender one = sender("back"), two = sender("back");
  for (ScriptedSender* from : {&one, &two}) {
    setRole(*from, mode::Primary);
    sendPackets(*from, 2);
    // Waits for the first stream's messages before the second one sends, which fixes the order
    // that is compared below.
    goesBack.messages(from == &one ? 2 : 4);
  }
  EXPECT_EQ(goesBack.numbers(), (std::vector<std::uint64_t>{1, 2, 1, 2}));
}

// ---- Nothing is lost that somebody still has ----

TEST_F(Failover, BackupDropsNoPacketThatTheTopicLacks) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::BackupWithReplay);
  backup.info.feedback = Feedback::ack;
  backup.info.ackWindow = 1000;
  primary.send(pack(primary, 60, 10));
  ASSERT_EQ(inbox.messages(60).size(), 60u);

  // The same history as the primary's and 40 messages more, none of it sent: ten packets of ten
  // messages.
  pack(backup, 100, 10);
  backup.info.ackRequest = 1;
  std::uint32_t acknowledged = 1;
  do {
    // Behaves like a sender that drops whatever is acknowledged and then asks again, until an
    // acknowledgement frees nothing more.
    backup.forgetBefore(acknowledged);
    Packet spm = backup.spm();
    spm.set(checkpointsOption({{3, 31}, {6, 61}, {8, 81}}));
    backup.send(spm);
    acknowledged = backup.next(Type::ack).value().sequence;
  } while (acknowledged != backup.trail);
  // The topic has 60 messages, which matches the checkpoint {6, 61}. Packets 7 to 10 with messages
  // 61 to 100 must be kept, and the takeover below needs them.
  EXPECT_EQ(acknowledged, 7u);

  setRole(backup, mode::Primary);
  backup.send(backup.spm());
  EXPECT_EQ(repairUntil(backup, 100), numbered(100));
}

struct Takeover {
  const char* name;
  // Sequence numbers that the stream counts as sent but that do not reach the receiver.
  Numbers lostByPrimary, lostByBackup;
  bool toldByData;  // else by an SPM
};

// Lets a failed test print the name of the case instead of its bytes.
void PrintTo(const Takeover& one, std::ostream* stream) {
  *stream << one.name;
}

// Two questions crossed: whether the takeover is told by data or by an SPM, and whether the hole
// lies at the start of the backup's own data or in what the primary sent.
class PlainBackup : public Failover, public testing::WithParamInterface<Takeover> {};
INSTANTIATE_TEST_SUITE_P(Taking, PlainBackup,
                         testing::Values(Takeover{"OverByData", {}, {61, 62, 63, 64}, true},
                                         Takeover{"OverBySpm", {}, {61, 62, 63, 64}, false},
                                         Takeover{"OverByDataBehindAHole", {41}, {}, true},
                                         Takeover{"OverBySpmBehindAHole", {41}, {}, false}),
                         [](const auto& one) { return one.param.name; });

TEST_P(PlainBackup, RepairsWhatTheTopicLacks) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  backup.send(backup.spm());
  sendPackets(primary, 60, GetParam().lostByPrimary);
  // With 41 lost, just 40 messages can be delivered and 42 to 60 wait behind the hole.
  ASSERT_GE(inbox.messages(GetParam().lostByPrimary.empty() ? 60 : 40).size(), 40u);

  // Gives the backup messages 1 to 60 to repair from, without sending them.
  pack(backup, 60);
  backup.send(backup.spm());
  // When data is to tell it, the role stays that of a backup and the packets below have to be
  // enough.
  if (!GetParam().toldByData) {
    setRole(backup, mode::Primary);
    backup.send(backup.spm());
  }
  // Messages 61 to 100. Where the first four are held back, the data that is heard begins at 65.
  sendPackets(backup, 40, GetParam().lostByBackup);
  EXPECT_EQ(repairUntil(backup, 100), numbered(100));
}

TEST_F(Failover, BackupThatHadAllBeforeItWasHeardRepairsWhatTheTopicLacks) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  // Packed before the first SPM, so the receiver first hears of this stream when it is already at
  // message 10, ahead of the 8 that the primary will bring.
  pack(backup, 10);
  backup.send(backup.spm());
  sendPackets(primary, 8);
  ASSERT_EQ(inbox.messages(8).size(), 8u);
  setRole(backup, mode::Primary);
  backup.send(backup.spm());
  EXPECT_EQ(repairUntil(backup, 10), numbered(10));
}

// Its primary was gone before the topic came.
class OnlyABackup : public Failover, public testing::WithParamInterface<bool> {};
INSTANTIATE_TEST_SUITE_P(TakesOver, OnlyABackup, testing::Bool(),
                         [](const auto& byData) { return byData.param ? "ByData" : "BySpm"; });

// Nothing was delivered before the takeover, so the topic has no message number to go on from and
// must begin at the backup's first.
TEST_P(OnlyABackup, GivesALateJoinItsWholeHistory) {
  setRole(backup, mode::Backup);
  backup.join = 1;
  pack(backup, 100);
  backup.send(backup.spm());
  settle();
  setRole(backup, mode::Primary);
  if (GetParam())
    sendPackets(backup, 1);
  else
    backup.send(backup.spm());
  // There is one message in each packet, so lead is also the number of messages: 101 when data
  // told of the takeover, 100 when the SPM did.
  EXPECT_EQ(repairUntil(backup, backup.lead), numbered(static_cast<int>(backup.lead)));
}

TEST_F(Failover, PlainBackupRepairsTheMessageInWhichItsPrimaryFailed) {
  const Bytes large = "in twenty pieces, and one is lost";
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  backup.send(backup.spm());
  std::vector<Packet> pieces = primary.pieces(large, 2);
  // The sixth piece is lost, so neither this message nor the one behind it can be delivered from
  // the primary.
  pieces.erase(pieces.begin() + 5);
  primary.send(pieces);
  primary.send(primary.batch({"behind it"}));
  timeOut(primary);

  pieces = backup.pieces(large, 2);
  // The first ten pieces are not sent, the lost one among them, and have to be asked of the
  // backup.
  backup.send({pieces.begin() + 10, pieces.end()});
  backup.send(backup.batch({"behind it"}));
  EXPECT_EQ(repairUntil(backup, 2), (Texts{large, "behind it"}));
}

TEST_F(Failover, FormerPrimaryRepairsWhatItsSuccessorHasLost) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  backup.send(backup.spm());
  sendPackets(primary, 10);
  ASSERT_EQ(inbox.messages(10).size(), 10u);
  // The backup knows the first ten messages without sending them, so that its own data goes on
  // from 11.
  pack(backup, 10);
  setRole(primary, mode::Backup);
  setRole(backup, mode::Primary);
  primary.send(primary.spm());
  backup.send(backup.spm());
  // Of messages 11 to 20 the packet with 15 is lost, so delivery stops at 14 and the backup is
  // never made to repair it.
  sendPackets(backup, 10, {15});
  ASSERT_EQ(inbox.messages(14).size(), 14u);

  // The former primary catches up to 20 unsent. As repairs come from this stream alone, 15 has to
  // be fetched from it.
  pack(primary, 10);
  primary.send(primary.spm());
  setRole(primary, mode::Primary);
  primary.send(primary.spm());
  sendPackets(primary, 5);
  EXPECT_EQ(repairUntil(primary, 25), numbered(25));
}

// It has nothing to repair from, but the receiver holds all but one of the messages that it did not deliver.
TEST_F(Failover, WhatThePrimaryHasBroughtComesBeforeABackupThatDroppedIt) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  backup.send(backup.spm());
  sendPackets(primary, 60, {41});
  ASSERT_EQ(inbox.messages(40).size(), 40u);
  pack(backup, 60);
  // Drops all 60, so what the backup can still send begins with message 61.
  backup.forgetBefore(61);
  sendPackets(backup, 10);
  Texts allButOne = numbered(70);
  // Index 40 is the text "41", the message that no stream can give any more.
  allButOne.erase(allButOne.begin() + 40);
  EXPECT_EQ(inbox.messages(69), allButOne);
  EXPECT_EQ(inbox.event(VYR_MESSAGE_LOSS).word(), 1);
}

// Stands between the topic and its inbox. While a test holds busy, the callback blocks and
// messages pile up in the receiver.
struct SlowReader {
  static void onMessage(const vyrMessage* message, void* reader) {
    auto& self = *static_cast<SlowReader*>(reader);
    const std::lock_guard waiting(self.busy);
    Inbox::onMessage(message, self.inbox);
  }
  std::mutex busy;
  void* inbox = nullptr;
};

TEST_F(Failover, MessagesThatWaitForASlowReaderComeBeforeABackupThatDroppedThem) {
  SlowReader reader;
  Inbox& slow = subscribe("slow", [&](vyrRxTopicParameters& topic) {
    failover(topic);
    // The topic's user pointer belongs to the inbox; it is kept here for onMessage to pass on.
    reader.inbox = std::exchange(topic.user, &reader);
    topic.on_message = SlowReader::onMessage;
  });
  ScriptedSender first = sender("slow"), second = sender("slow");
  setRole(first, mode::Primary);
  setRole(second, mode::Backup);
  {
    const std::lock_guard busy(reader.busy);
    second.send(second.spm());
    sendPackets(first, 200);
    pack(second, 200);
    // The only copies of the first 200 messages are now those that wait in the receiver, which
    // must not be thrown away when the second stream takes over at 201.
    second.forgetBefore(201);
    sendPackets(second, 10);
    settle();
  }
  EXPECT_EQ(slow.messages(210), numbered(210));
  // The reader is a local of this test, while the receiver lives on in the fixture, so the topic
  // is closed before the reader goes.
  close(slow);
}

TEST_F(Failover, NewPrimaryBeginsInTimeHoweverItsHistoryIsPacked) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Primary);
  primary.send(pack(primary, 1300, 10));
  ASSERT_EQ(inbox.messages(1300).size(), 1300u);
  // The history is 150 packets of ten messages and then 150 of one. The topic needs message 1301,
  // which is in packet 131. The average of 5.5 messages a packet would place it near 237, far too
  // late.
  pack(backup, 1500, 10);
  pack(backup, 150);
  backup.send(backup.spm());
  EXPECT_EQ(repairUntil(backup, 1650), numbered(1650));
}

TEST_F(Failover, LastPrimaryLeavesWhatLiesBehindAHoleAndTheGapIsTold) {
  setRole(primary, mode::Primary);
  sendPackets(primary, 20, {11});
  primary.info.heartbeatTimeoutMilli = 1;
  primary.send(primary.spm());
  inbox.event(VYR_HEARTBEAT_TIMEOUT);
  Texts allButOne = numbered(20);
  allButOne.erase(allButOne.begin() + 10);
  // Read without waiting for a number, so messages 12 to 20 must be out by the time the timeout is
  // told.
  EXPECT_EQ(inbox.messages(), allButOne);
  EXPECT_EQ(inbox.event(VYR_MESSAGE_LOSS).word(), 1);
}

TEST_F(Failover, SilentPrimaryLeavesItsRestOnceABackupHasFilledTheHole) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  backup.send(backup.spm());
  sendPackets(primary, 20, {11});
  timeOut(primary);

  pack(backup, 20);
  sendPackets(backup, 1);
  // Sending repairs before the request would not show that the receiver asks the backup for the
  // hole.
  const PacketTest asksFor11 = [](const Packet& packet) {
    return std::ranges::count(packet.requested(), 11u) != 0;
  };
  ASSERT_TRUE(backup.next(asksFor11));
  // Repairs stop at 11, so 12 to 20 can only be the ones that the silent primary had brought.
  for (std::uint32_t sequence = 1; sequence <= 11; ++sequence) backup.send(backup.rdata(sequence));
  EXPECT_EQ(inbox.messages(20), numbered(20));
  EXPECT_EQ(repairUntil(backup, 21), numbered(21));
  inbox.event(VYR_HEARTBEAT_TIMEOUT);
}

// The parameter is the first packet that the backup still has: with 15 it keeps 15 to 20, with 21
// nothing. Neither has the missing 11.
class BackupThatKeeps : public Failover, public testing::WithParamInterface<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(Failover, BackupThatKeeps, testing::Values(15, 21),
                         [](const auto& from) { return from.param == 21 ? "Nothing" : "TheLast"; });

TEST_P(BackupThatKeeps, DoesNotHoldUpWhatASilentPrimaryHasBrought) {
  setRole(primary, mode::Primary);
  setRole(backup, mode::Backup);
  pack(backup, 20);
  backup.forgetBefore(GetParam());
  if (GetParam() == 21) backup.messageInfo->oldest = 1;  // a history that is emptied at once leaves it
  backup.send(backup.spm());
  sendPackets(primary, 20, {11});
  timeOut(primary);
  // All but 11 must come although no repair is ever sent: 1 to 10 at once, and 12 to 20 when the
  // hole is given up.
  EXPECT_EQ(inbox.messages(19).size(), 19u);
  EXPECT_EQ(inbox.event(VYR_MESSAGE_LOSS).word(), 1);
}

}  // namespace
}  // namespace receiving
