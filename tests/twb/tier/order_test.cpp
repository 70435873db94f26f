// Order information, checkpoints and the delivery of ranges, on records alone.
#include <random>

#include "lib/twb/src/cluster/tier/acknowledgements.h"
#include "lib/twb/src/cluster/tier/checkpoint.h"
#include "lib/twb/src/cluster/tier/delivery.h"
#include "lib/twb/src/cluster/tier/order_info.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/receiver/topic.h"
#include "tests/twb/tier/tier_host.h"

namespace tiers {
namespace {

// An entry takes 14 bytes: 2 for the topic, 8 for the first number and 4 for the count. The
// lengths and memory sizes used further down rest on this.
Bytes entry(std::uint16_t topicId, std::uint64_t firstId, std::uint32_t count) {
  return u16(topicId) + u64(firstId) + u32(count);
}

// Twelve bytes come before the entries, and the last four of them give the length of the entries
// in bytes, not their number.
Bytes block(std::uint32_t sequence, std::uint32_t lastAck, const Bytes& entries = "") {
  return u32(sequence) + u32(lastAck) + u32(entries.size()) + entries;
}

// ASSERT_TRUE returns from the function it stands in, so a failed push ends this helper while the
// calling test goes on.
void order(TierHost& host, const std::vector<LeaderRecord>& records) {
  for (const LeaderRecord& record : records) ASSERT_TRUE(host.tier.leaderState->records.push(record));
}

// ---- Writing ----

TEST(OrderInfoWriter, JoinsConsecutiveRecordsAndWritesEachOnce) {
  // A block carries the number after the 8, hence 9, and the 5 as last acknowledgement. The 3
  // takes the place of the 5 once leaderStateFlag is set.
  TierHost host(asLeader, [](PaxtTier& tier) { tier.order = {{8}, {5}, {3}}; });
  TierOutlet outlet(host, nullptr);
  auto& records = host.tier.leaderState->records;
  EXPECT_EQ(outlet.orderInfo(), fromHex("00000009 00000005 00000000"));

  // Numbers 10, 11 to 13 and 14 follow on within one topic and sequence, so they become one entry
  // of five. The record for 19 brings its own count: 18 and 19 join, but the entry says 40 instead
  // of 2, and 20 starts a new entry although it follows on.
  order(host, {{{9}, 3, 10, 10},
               {{9}, 3, 11, 13},
               {{9}, 3, 14, 14},       // one entry
               {{9}, 3, 16, 16},       // a gap
               {{9}, 4, 17, 17},       // another topic
               {{10}, 4, 18, 18},      // another number
               {{10}, 4, 19, 19, 40},  // joins, and sets the count
               {{10}, 4, 20, 20}});
  EXPECT_EQ(
      outlet.orderInfo(),
      block(9, 5, entry(3, 10, 5) + entry(3, 16, 1) + entry(4, 17, 1) + entry(4, 18, 40) + entry(4, 20, 1)));
  // Only the end of what was written carries the mark. The oldest record went out as well and has
  // none, so the mark says where to go on, not which records were sent.
  EXPECT_TRUE(records.back().sent && !records.front().sent);
  EXPECT_EQ(outlet.orderInfo(), block(9, 5));

  // The leader lets go of records, written or not; an empty one ends the walk.
  order(host, {{{11}, 5, 1, 1}, {{11}, 6, 1, 2}, {}, {{11}, 7, 1, 1}});
  while (records.size() > 3) records.pop();
  // Twelve records have been cut to the newest three, so the marked one is gone and so is topic 5,
  // which was never written. As a follower the member writes no entries, but leaves the records
  // for later.
  host.tier.leaderStateFlag = true;
  host.tier.toLeaderStatus = LeaderStatus::follower;
  EXPECT_EQ(outlet.orderInfo(), block(9, 3));
  host.tier.toLeaderStatus = LeaderStatus::leader;
  // The walk starts at the oldest record left, takes topic 6 and stops at the empty record, so
  // topic 7 is not reached.
  EXPECT_EQ(outlet.orderInfo(), block(9, 3, entry(6, 1, 2)));
}

TEST(OrderInfoWriter, GrowsItsBufferAndKeepsWhatDoesNotFitForLater) {
  // Room for the twelve bytes in front and exactly 200 entries, while 201 records are about to be
  // pushed.
  TierHost host(asLeader, [](PaxtTier& tier) { tier.orderingMemory = 12 + 200 * 14; });
  TierOutlet outlet(host, nullptr);
  Bytes entries;
  for (std::uint16_t topic = 0; topic <= 200; ++topic) {
    // Each record has a topic of its own, so none can join another and each needs a full entry.
    order(host, {{{1}, topic, 1, 1}});
    if (topic > 0) entries += entry(topic, 1, 1);
  }
  CapturedLog log;
  // One entry too many leaves the block without any, rather than with the first 200, and nothing
  // is marked as sent.
  EXPECT_EQ(outlet.orderInfo(), block(1, 0));
  EXPECT_EQ(logged(log, 13582), 1);
  // With topic 0 gone the other 200 fit to the last byte, and all of them are still there to be
  // written.
  host.tier.leaderState->records.pop();
  EXPECT_EQ(outlet.orderInfo(), block(1, 0, entries));
}

// ---- Reading ----

// The data behind the block, or none when the message is refused. It lies in a block of exactly its size.
std::optional<Bytes> read(TierInbox& inbox, const Bytes& bytes) {
  // The copy has no spare bytes behind the message, so reading too far leaves the allocation,
  // where a memory checker can notice it.
  const std::vector<char> exact(bytes.begin(), bytes.end());
  vyrMessage message{};
  message.data = exact.data();
  message.length = static_cast<std::uint32_t>(exact.size());
  if (!paxt_process_msg_order_info(inbox.topic, message)) return std::nullopt;
  // On success the reader has moved data and length past the block, so both are taken from the
  // message and not from the input.
  return Bytes(static_cast<const char*>(message.data), message.length);
}

// Place 0 is the oldest entry still kept, so the list shows what was dropped as well as the order
// of the rest.
std::vector<std::uint64_t> firstIdsIn(const PaxtReceiver& topic) {
  std::vector<std::uint64_t> ids;
  for (std::size_t place = 0; place < topic.orderInfo.entries.size(); ++place)
    ids.push_back(topic.orderInfo.entries[place].firstId);
  return ids;
}
using Ids = std::vector<std::uint64_t>;

TEST(OrderInfoReader, KeepsEntriesUntilTheyAreAcknowledgedOrCrowdedOut) {
  // An entry is reckoned at 20 bytes in memory, against 14 in a message, so this gives a ring of
  // three.
  TierHost host(asFollower, [](PaxtTier& tier) { tier.orderingMemory = 3 * 20; });
  TierInbox inbox(host, nullptr);
  CapturedLog log;
  EXPECT_EQ(read(inbox, block(1, 0, entry(3, 10, 1) + entry(3, 11, 1))), "");
  // The ring holds 10 and 11, and two more make four: the oldest, 10, has to go.
  EXPECT_EQ(read(inbox, block(2, 0, entry(3, 12, 1) + entry(3, 13, 1)) + "data"), "data");
  EXPECT_EQ(firstIdsIn(inbox.topic), (Ids{11, 12, 13}));
  // Acknowledging block 1 drops 11, which came with it. Entries 12 and 13 came with block 2 and
  // stay.
  EXPECT_EQ(read(inbox, block(3, 1)), "");
  EXPECT_EQ(firstIdsIn(inbox.topic), (Ids{12, 13}));

  // Numbers that make no sense are only warned of.
  EXPECT_EQ(read(inbox, block(4, 0, entry(3, 14, 1))), "");
  // The block before took the acknowledgement back from 1 to 0, and this one takes the sequence
  // back from 4 to 2. Its acknowledgement of 2 still counts: 12 and 13 go, while 14, which came
  // with block 4, stays.
  EXPECT_EQ(read(inbox, block(2, 2)), "");
  EXPECT_EQ(firstIdsIn(inbox.topic), (Ids{14}));
  for (const int number : {14503, 14502, 14501}) EXPECT_EQ(logged(log, number), 1) << number;
  const vyrTierTopicStatistics report = inbox.statistics();
  EXPECT_EQ((std::vector{report.order_info_last_ack, report.order_info_size, report.order_info_max_size,
                         report.order_info_capacity, report.order_info_max_capacity}),
            (std::vector<std::uint32_t>{2, 1, 3, 3, 3}));
}

TEST(OrderInfoReader, RefusesDamagedBlocksAndSurvivesGarbage) {
  TierHost host(asFollower, [](PaxtTier& tier) { tier.orderingMemory = 1000; });
  TierInbox inbox(host, nullptr);
  // This is 12 + 2 * 14 = 40 bytes, so every length from 0 to 39 cuts off something that the block
  // announces.
  const Bytes good = block(1, 0, entry(3, 10, 1) + entry(3, 11, 1));
  for (std::size_t length = 0; length < good.size(); ++length)
    EXPECT_EQ(read(inbox, good.substr(0, length)), std::nullopt) << length;
  // 27 is no multiple of 14, and 42 is three entries where only two are present. 0xFFFFFFFC is a
  // multiple of 14, but adding 12 in 32 bits wraps round to 8, so a check of that sum alone would
  // let it through.
  for (const std::uint32_t length : {27u, 42u, 0xFFFFFFFCu})
    EXPECT_EQ(read(inbox, Bytes(good).replace(8, 4, u32(length))), std::nullopt) << length;
  // The whole block is checked before anything is kept: even the sound entries of a refused one
  // leave no trace.
  EXPECT_EQ(firstIdsIn(inbox.topic), Ids{});

  // The fixed seed gives the same bytes in each run, so a failing round can be repeated.
  std::mt19937 random(1);
  for (int round = 0; round < 20000; ++round) {
    Bytes bytes = good + "data";
    for (int changes = 0; changes < 3; ++changes)
      bytes[random() % bytes.size()] = static_cast<char>(random());
    // Up to seven bytes go. The first four are only the data, the next three cut into the last
    // entry.
    bytes.resize(bytes.size() - random() % 8);
    if (const auto data = read(inbox, bytes)) {
      // Whatever was accepted, the rest must be the untouched end of the input, behind twelve
      // bytes and a whole number of entries.
      ASSERT_TRUE(bytes.ends_with(*data) && (bytes.size() - data->size()) % 14 == 12);
    }
  }
}

// ---- Ranges ----

// Messages 1 to 6, of which the even ones are selected. It belongs to no receiver, so its return does
// nothing.
std::unique_ptr<kx::twb::rx::PacketRecord> sixMessages() {
  auto packet = std::make_unique<kx::twb::rx::PacketRecord>();
  for (vyrMessage& message : std::span(packet->messages, 6)) {
    message.msg_sqn = ++packet->msg_count;
    // The pointer is not null although the length stays zero.
    message.data = "";
    message.selected = message.msg_sqn % 2 == 0;
  }
  return packet;
}

void withFilter(vyrRxTopicParameters& parameters) {
  parameters.enable_msg_properties = 1;
}

TEST(TierDelivery, GivesEachRangeItsSelectedMessagesAndTheNumberToAcknowledge) {
  for (const Callback callback : {Callback::onMessage, Callback::onPacket}) {
    TierHost host(asFollower, [](PaxtTier& tier) {
      tier.msg_filter_mode = VYR_TIER_MSG_FILTER_ENABLE;
      tier.applicationAcks = true;
      // The first number handed out is the tail, so counting starts at 20 here.
      tier.acks.tail = {20};
    });
    TierInbox inbox(host, nullptr, {.callback = callback, .change = withFilter});
    const auto packet = sixMessages();
    const Selection thirdAndLast(0b100101);
    // Message 1 is not selected, so this range delivers nothing.
    deliverRange(inbox.topic, *packet, {1, 1});
    deliverRange(inbox.topic, *packet, {1, 2});
    // Message 3 is odd and so not marked as selected, yet it is delivered: a selection given with
    // the range decides in place of the marks.
    deliverRange(inbox.topic, *packet, {3, 3, &thirdAndLast});
    deliverRange(inbox.topic, *packet, {4, 6, nullptr, true, &inbox});

    EXPECT_EQ(inbox.numbers(), (Ids{2, 3, 4, 6}));
    Ids stamps;
    for (const TierDelivery& delivery : inbox.deliveries()) stamps.push_back(delivery.ack_sqn);
    EXPECT_EQ(stamps, (Ids{20, 21, 22, 23}));
    EXPECT_EQ(host.tier.acks.size, 3u);
    EXPECT_EQ(host.tier.acks.at({21}).packet, nullptr);
    // The entry keeps the context that came with the last range, which is how its owner can be
    // found again on acknowledgement.
    EXPECT_EQ(host.tier.acks.at({22}).context, &inbox);
    EXPECT_EQ(packet->flags & VYR_PACKET_NO_ACK, 0u);
    EXPECT_EQ(inbox.statistics().messages_delivered, 4u);
  }
}

TEST(TierDelivery, APacketIsQueuedOnceAndLosesWhatTheFilterDidNotSelect) {
  TierHost host(asFollower, [](PaxtTier& tier) { tier.msg_filter_mode = VYR_TIER_MSG_FILTER_ENABLE; });
  const auto packet = sixMessages();
  TierInbox inbox(host, nullptr, {.change = withFilter});
  // The second call has to notice that the packet is already waiting; a second place in the queue
  // would deliver its messages twice.
  queuePacket(*packet, inbox.topic);
  queuePacket(*packet, inbox.topic);
  EXPECT_EQ(host.queued(), 1u);
  // The processor starts only now, as it would otherwise empty the queue before the length could
  // be checked.
  host.startProcessor();
  ASSERT_TRUE(eventually([&] { return inbox.statistics().last_delivered_msg_id == 6; }));
  EXPECT_EQ(inbox.numbers(), (Ids{2, 4, 6}));
  // The packet itself shrinks from six messages to the three selected ones, unlike in the delivery
  // of ranges, where the marks are only consulted.
  EXPECT_EQ(packet->msg_count, 3);
  EXPECT_NE(packet->flags & VYR_PACKET_NO_ACK, 0u);
}

TEST(AckRing, KeepsEachEntryUnderItsNumberWhenItGrows) {
  // Number 6 lies at place 2 of a ring of four but at place 6 of a ring of eight, so growing must
  // move entries and not just append room. The other tail does the same and also wraps to 0 after
  // two numbers.
  for (const std::uint32_t tail : {6u, 0xFFFFFFFEu}) {
    TierHost host(asFollower, [&](PaxtTier& tier) {
      tier.acks.entries.resize(4);
      tier.acks.tail = {tail};
      tier.settings.PAXTMaxAppMsgAckEntries = 8;
    });
    const auto packet = sixMessages();
    SequenceNumber number;
    for (std::uint32_t id = 0; id < 8; ++id) {
      ASSERT_EQ(paxt_add_ack_entry(host.tier, 1, 100 + id, 0, packet.get(), nullptr, number), 0);
      EXPECT_EQ(number.value, tail + id);
    }
    // The sum may wrap at 32 bits without harm, because 8 divides that range evenly.
    for (std::uint32_t id = 0; id < 8; ++id)
      EXPECT_EQ(host.tier.acks.entries.at((tail + id) % 8).messageId, 100 + id);

    // Without total order a full ring does not hold the caller up: the ninth message gets no
    // entry, the call still returns 0, and number and size stay as the eighth left them.
    host.tier.totalOrder = false;
    EXPECT_EQ(paxt_add_ack_entry(host.tier, 1, 108, 0, nullptr, nullptr, number), 0);
    EXPECT_EQ(std::pair(number.value, host.tier.acks.size), std::pair(tail + 7, 8u));
  }
}

// ---- Checkpoints ----

TEST(Checkpoints, TheIntervalIsARoundNumberOfMessages) {
  // Rate times seconds is rounded and kept between 100 and 4000000000, which still fits 32 bits.
  // 474 and 475 lie on either side of the middle between 450 and 500. The steps widen with the
  // leading digit: 4949 becomes 4900, but 5499 becomes 5000.
  for (const auto& [rate, milliseconds, messages] : {std::tuple{1000.0, 10000, 10000u},
                                                     {37, 1000, 100},
                                                     {2.5, 100000, 250},
                                                     {123456, 1000, 120000},
                                                     {0, 0, 100},
                                                     {474, 1000, 450},
                                                     {475, 1000, 500},
                                                     {4949, 1000, 4900},
                                                     {5499, 1000, 5000},
                                                     {550000, 1000, 600000},
                                                     {1e12, 1000, 4000000000}})
    EXPECT_EQ(checkpointIntervalInMessages(rate, milliseconds), messages) << rate;
}

TEST(Checkpoints, SumUpTheSameRegionOfABufferAMessageOrItsFragments) {
  TierHost host(asFollower);
  TierOutlet outlet(host, nullptr);
  PaxtTransmitter& topic = outlet.topic;
  std::mt19937 random(1);
  Bytes data(10000, '\0');
  for (char& byte : data) byte = static_cast<char>(random());
  vyrTxMessage whole{}, inPieces{};
  whole.data = data.data();
  whole.data_length = 10000;
  // The pieces cover the same 10000 bytes without a gap, as 3 + 1998 = 2001. The odd first length
  // puts a pair of bytes across two pieces, which a sum over pairs has to cope with.
  const void* fragments[] = {&data[0], &data[3], &data[2001]};
  const std::int32_t lengths[] = {3, 1998, 7999};
  inPieces.fragment_count = 3;
  inPieces.fragments = fragments;
  inPieces.fragment_lengths = lengths;

  // A length of 0 stands for as much as there is, up to 4096: from 9000 only 1000 bytes remain,
  // from 10000 none. A length of 5000 is honoured in one buffer, while fragments stop at 4096.
  const struct {
    std::size_t start, length, summed, summedOfFragments;
  } cases[] = {{0, 0, 4096, 4096},    {5, 7, 7, 7},          {1999, 0, 4096, 4096},
               {9000, 0, 1000, 1000}, {1, 5000, 5000, 4096}, {10000, 0, 0, 0}};
  std::uint64_t id = 0;
  for (const auto& [start, length, summed, summedOfFragments] : cases) {
    topic.regionStart = start;
    topic.regionLength = length;
    const auto checksum = [&](const vyrTxMessage* message, const void* buffer) {
      // Each call needs a higher number than the last one, so the count runs on through all cases.
      // Six cases with three calls each make the 18 checkpoints expected at the end.
      EXPECT_EQ(paxtTierCheckpointTest(&topic, message, buffer, 10000, ++id), 0);
      return topic.local.checksum;
    };
    const auto expected = [&](std::size_t count) {
      return count == 0 ? 0 : kx::twb::inet_checksum(data.data() + topic.regionStart, count);
    };
    EXPECT_EQ(checksum(nullptr, data.data()), expected(summed)) << start;
    EXPECT_EQ(checksum(&whole, nullptr), expected(summed)) << start;
    EXPECT_EQ(checksum(&inPieces, nullptr), expected(summedOfFragments)) << start;
  }
  // The first call fails because its number is not a new one, the second because it has neither
  // message nor buffer. Neither adds to the checkpoints.
  EXPECT_EQ(paxtTierCheckpointTest(&topic, &whole, nullptr, 0, id - 1), -1);
  EXPECT_EQ(paxtTierCheckpointTest(&topic, nullptr, nullptr, 0, id + 1), -1);
  // The leader's checkpoint is of no message yet.
  EXPECT_EQ((std::vector{topic.checkpoints, topic.passed, topic.failed}),
            (std::vector<std::uint32_t>{18, 0, 0}));
}

}  // namespace
}  // namespace tiers
