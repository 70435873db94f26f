// The blocks of a topic map and the table-driven records, against bytes that are written out by hand.
#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "lib/twb/src/coordination/record_codec.h"
#include "lib/twb/src/coordination/topic_map_codec.h"
#include "lib/twb/src/foundation/text.h"
#include "tests/twb/harness/bytes.h"

namespace kx::twb::cm {
namespace {

using harness::fromHex;
using harness::u16;
using harness::u32;
using harness::u64;
using harness::u8;

PacketReader readerOf(const std::string& bytes) {
  return PacketReader({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
}

std::string written(const std::function<void(PacketWriter&)>& write) {
  std::array<std::uint8_t, 8192> buffer;
  PacketWriter out(buffer);
  write(out);
  EXPECT_TRUE(out.ok());
  return {out.written().begin(), out.written().end()};
}

std::string words(std::initializer_list<int> values) {
  std::string bytes;
  for (const int value : values) bytes += u32(static_cast<std::uint32_t>(value));
  return bytes;
}
std::string shortText(const std::string& text) {
  return u16(text.size()) + text;
}
std::string longText(const std::string& text) {
  return u32(text.size()) + text;
}

// ---- Topic maps ----

// Each of these two gives true when all blocks were sound and took exactly these bytes.
bool decode(const std::string& bytes, twbCMTmapEntry& entry) {
  PacketReader in = readerOf(bytes);
  return twbcm_get_tmap_base_fields(entry, in) && twbcm_get_2_4_tmap_entry_fields(entry, in, nullptr) &&
         twbcm_get_2_5_tmap_entry_fields(entry, in, nullptr) &&
         twbcm_get_2_6_tmap_entry_fields(entry, in, nullptr) && in.remaining() == 0;
}
bool decode(const std::string& bytes, twbCMTmapDest& dest) {
  PacketReader in = readerOf(bytes);
  return twbcm_get_2_4_dest_fields(dest, in, nullptr) && twbcm_get_2_6_dest_fields(dest, in, nullptr) &&
         in.remaining() == 0;
}

std::string encode(const twbCMTmapEntry& entry) {
  return written([&](PacketWriter& out) {
    twbcm_set_tmap_base_fields(entry, out);
    twbcm_set_2_4_tmap_entry_fields(entry, out, nullptr);
    twbcm_set_2_5_tmap_entry_fields(entry, out, nullptr);
    twbcm_set_2_6_tmap_entry_fields(entry, out, nullptr);
  });
}
std::string encode(const twbCMTmapDest& dest) {
  return written([&](PacketWriter& out) {
    twbcm_set_2_4_dest_fields(dest, out, nullptr);
    twbcm_set_2_6_dest_fields(dest, out, nullptr);
  });
}

twbCMTmapEntry entryOfType(std::int32_t type) {
  twbCMTmapEntry entry;
  entry.topic_type = type;
  return entry;
}

const std::string transmitterBase = fromHex("01 03 02 01 05 02 04");
const std::string transmitter2400 = words({2}) + u8(1) + words({11, 12, 13, 14, 15, 16, 17, 18, 19}) +
                                    u8(0xFF) + words({21, 22, 23, 24}) + shortText("secret") +
                                    shortText("id");
const std::string transmitter2603 = words({2, 1, 64});

std::string balancing(int partitions, const std::string& name = "part") {
  std::string bytes = u8(1) + words({1024, 8}) + u16(1) + u16(partitions);
  for (int id = 0; id < partitions; ++id) bytes += words({id}) + shortText(name) + u16(1) + words({50});
  return bytes;
}

std::string transmitterAnswer(const std::string& loadBalancing) {
  return transmitterBase + transmitter2400 + words({2, 7}) + loadBalancing + transmitter2603;
}

TEST(TopicMapCodec, AReceiversBlocksAreTheSameInBothDirections) {
  const std::string bytes = fromHex("01 04 03 01 09") + words({2, 11, 12, 13, 14, 15, 16, 17}) +
                            words({2, 3, 500, 20}) + words({2, 1});
  twbCMTmapEntry entry = entryOfType(tmapReceiverTopic);
  ASSERT_TRUE(decode(bytes, entry));
  const twbCMTmapParams& p = entry.params;
  EXPECT_EQ(
      (std::vector{entry.protocol, p.reliability, p.brisk_lane_mode, p.enable_msg_properties,
                   p.filter_by_stream_mode, p.goback_time_milli, p.stream_join_backtrack, p.app_level_ack,
                   p.ackFeedback, p.nackFeedback, p.mandatory_acker, p.msg_sqn_policy, p.durable,
                   p.position_update_interval_ms, p.position_update_interval_pckts, p.logging_control}),
      (std::vector{1, 4, 3, 1, 9, 11, 12, 13, 14, 15, 16, 17, 3, 500, 20, 1}));
  EXPECT_EQ(encode(entry), bytes);
}

TEST(TopicMapCodec, ATransmittersLoadBalancingChangesPlacesWithTheDirection) {
  twbCMTmapEntry entry = entryOfType(tmapTransmitterTopic);
  ASSERT_TRUE(decode(transmitterAnswer(balancing(2)), entry));
  const twbCMTmapParams& p = entry.params;
  EXPECT_EQ((std::vector{p.transport,
                         p.feedback_mode,
                         p.mbu_ipver,
                         p.is_late_join,
                         p.heartbeat_timeout_milli,
                         p.heartbeat_interval_milli,
                         p.ack_timeout_milli,
                         p.ack_interval_milli,
                         p.ack_probe_milli,
                         p.max_ack_retries,
                         p.history_size_packets,
                         p.history_time_milli,
                         p.handshake_timeout_milli,
                         p.single_source_tier_topic,
                         p.num_ackers,
                         p.num_mandatory_ackers,
                         p.fast_ack_notification,
                         p.tx_message_number,
                         p.use_direct_send,
                         p.logging_control,
                         p.unacked_data_kbytes}),
            (std::vector{5, 2, 4, 1, 11, 12, 13, 14, 15, 16, 17, 18, 19, -1, 21, 22, 23, 24, 7, 1, 64}));
  EXPECT_EQ(p.p2pId, (std::vector<std::uint8_t>{'i', 'd'}));
  ASSERT_TRUE(p.lb_params);
  EXPECT_EQ(p.lb_params->pending_qsize, 1024);
  EXPECT_EQ(p.lb_params->partitions.at(1).window_size, 50);
  EXPECT_EQ(encode(entry),
            transmitterBase + transmitter2400 + words({2}) + balancing(2) + words({7}) + transmitter2603);

  entry.marker = 1;
  entry.params.lb_params->partitions = {{std::string(255, 'n'), 0, 1, 50}};
  EXPECT_EQ(encode(entry),
            transmitterBase + words({1, 1}) + balancing(1, std::string(250, 'n')) + words({1}));
}

TEST(TopicMapCodec, AnEntryTellsWhichBlocksCameWithTheirFields) {
  twbCMTmapEntry entry = entryOfType(tmapReceiverTopic);
  ASSERT_TRUE(decode(fromHex("00 03 00 00 00") + words({1}) + words({2, 1, 0, 0}) + words({0}), entry));
  EXPECT_FALSE(entry.received.of2400);
  EXPECT_TRUE(entry.received.of2500);
  EXPECT_FALSE(entry.received.of2603);
  EXPECT_EQ(entry.protocol, VYR_MULTI_PROTOCOL);
}

TEST(TopicMapCodec, RefusesTooManyPartitionsALongNameAndEveryCut) {
  const auto sound = [](const std::string& bytes) {
    twbCMTmapEntry entry = entryOfType(tmapTransmitterTopic);
    return decode(bytes, entry);
  };
  EXPECT_TRUE(sound(transmitterAnswer(balancing(64))));
  EXPECT_FALSE(sound(transmitterAnswer(balancing(65))));
  EXPECT_TRUE(sound(transmitterAnswer(balancing(1, std::string(255, 'n')))));
  EXPECT_FALSE(sound(transmitterAnswer(balancing(1, std::string(256, 'n')))));
  const std::string whole = transmitterAnswer(balancing(2));
  for (std::size_t length = 0; length < whole.size(); ++length)
    EXPECT_FALSE(sound(whole.substr(0, length))) << length;
}

std::string destinationHead(int kind) {
  return u8(1) + words({1, kind}) + u8(1) + words({60000, 2});
}
std::string sharedMemoryDestination(const std::string& name) {
  return destinationHead(3) + u8(1) + u8(1) + words({4096}) + shortText(name) + u8(2) + fromHex("02 01 01");
}

TEST(TopicMapCodec, ADestinationComesBackInTheFormInWhichItCame) {
  const std::string interfaces = destinationHead(1) + u8(0) + words({5, 6}) + fromHex("02 01");
  for (const std::string& bytes : {u8(0), interfaces, sharedMemoryDestination("segment")}) {
    twbCMTmapDest dest;
    ASSERT_TRUE(decode(bytes, dest));
    EXPECT_EQ(encode(dest), bytes);
  }
  twbCMTmapDest dest;
  ASSERT_TRUE(decode(sharedMemoryDestination("segment"), dest));
  ASSERT_TRUE(dest.shm_info);
  EXPECT_STREQ(dest.shm_info->name, "segment");
  EXPECT_EQ(dest.shm_info->fault_detection_policy, 2);
  EXPECT_EQ(dest.shm_info->single_sender, 1);
  EXPECT_EQ(dest.poll_policy, 2);
  EXPECT_FALSE(decode(sharedMemoryDestination(std::string(256, 'n')), dest));
}

TEST(TopicMapCodec, SharedMemoryInTheInterfaceFormHasAThirdByteOnlyOnReceipt) {
  const std::string sent = destinationHead(3) + u8(0) + words({5, 6}) + fromHex("02 01");
  twbCMTmapDest dest;
  ASSERT_TRUE(decode(sent + u8(1), dest));
  EXPECT_FALSE(dest.shm_info);
  EXPECT_EQ(dest.backup_if_id, 6);
  EXPECT_EQ(encode(dest), sent);
}

TEST(TopicMapEntry, TheOldestManagersDestinationsGetTheirKindFromTheAddress) {
  for (const auto& [address, kind] :
       {std::pair{"239.1.1.1", 1}, {"ff05::1", 1}, {"10.0.0.1", 2}, {"host", 2}}) {
    twbCMTmapDest dest;
    dest.dest_address = address;
    applyDestinationDefaults(dest, 2603);
    EXPECT_EQ(dest.poll_policy, 0);
    applyDestinationDefaults(dest, 2400);
    EXPECT_EQ(std::pair(dest.kind, dest.poll_policy), std::pair(0, 1));
    applyDestinationDefaults(dest, 100);
    EXPECT_EQ(std::pair(dest.kind, dest.poll_micro), std::pair(kind, -1)) << address;
  }
}

// ---- Records ----

std::string encode(FieldTable table, const void* record, std::int32_t version = recordVersion) {
  return written([&](PacketWriter& out) { twbcm_encode_record(table, record, out, version); });
}

struct Report {
  std::int32_t count;
  const vyrTxDestination* destinations;
  VyrLatencyReport* histogram;
  double unit;
};

constexpr twbCMFieldDescriptor reportTable[] = {
    TWBCM_FIELD(Report, count), TWBCM_FIELD(Report, destinations), zeroField("missing"),
    TWBCM_FIELD(Report, unit).as(WireType::u32), TWBCM_FIELD(Report, histogram)};

std::string destinationBytes(const std::string& address, const std::string& sharedMemory) {
  return longText(address) + words({1, 2, 3, 4, 5, 6}) + longText("eth0") + sharedMemory + longText("a&b") +
         words({7, 8, 9, 10});
}

TEST(RecordCodec, APositionIsThirtySixBytesWithItsStreamAsALittleEndianNumber) {
  const std::string bytes =
      u32(1) + u64(1700000000123456789) + u64(~0ULL) + u64(0x0807060504030201) + u64(77);
  vyrStorePosition position{};
  PacketReader in = readerOf(bytes);
  DecodedPointees pointees;
  ASSERT_TRUE(twbcm_decode_record(positionTable, in, &position, pointees));
  EXPECT_EQ(position.endtime, -1);
  EXPECT_EQ(to_hex_string(position.stream_id, 8), "0102030405060708");
  EXPECT_EQ(position.sequence, 77);
  EXPECT_EQ(encode(positionTable, &position), bytes);
}

TEST(RecordCodec, NestsRecordsAndEscapesOnlyInlineTexts) {
  vyrShmInfo segment{1, 4096, "<seg>", 2, {}, 1};
  const vyrTxDestination destinations[] = {
      {{}, "a&b", 1, 2, 3, 4, 5, 6, "eth0", &segment, "a&b", 7, 8, 9, 10},
      {{}, "plain", 1, 2, 3, 4, 5, 6, "eth0", nullptr, "a&b", 7, 8, 9, 10}};
  VyrLatencyReport histogram{};
  histogram.elapsed = 2.0;
  histogram.mean = 0.5;
  Report report{2, destinations, &histogram, 0.000249};

  const std::string second = destinationBytes("plain", u8(0));
  const std::string first =
      destinationBytes("a&amp;b", fromHex("01 01") + u32(4096) + longText("&lt;seg&gt;") + fromHex("02 01"));
  EXPECT_EQ(encode(reportTable, &report), words({2, 2}) + first + second + words({0, 249}) + u16(1) +
                                              u64(0x4000000000000000) + u64(0x3FE0000000000000));
  EXPECT_EQ(encode(destinationTable, &destinations[1], 2500), second.substr(0, second.size() - 4));

  report.count = 0;
  report.histogram = nullptr;
  EXPECT_EQ(encode(reportTable, &report), words({0, 0, 0, 249, 0}));
}

TEST(RecordCodec, DecodesNestedRecordsAndSurvivesTheirMutations) {
  const std::string segment = fromHex("01 01") + u32(4096) + longText("seg") + fromHex("02 01");
  const auto reportWith = [&](const std::string& address) {
    return words({1, 1}) + destinationBytes(address, segment) + words({0, 249}) + u16(1) + u64(1) + u64(2);
  };
  const auto again = [](const std::string& bytes) -> std::optional<std::string> {
    Report report{};
    DecodedPointees pointees;
    PacketReader in = readerOf(bytes);
    if (!twbcm_decode_record(reportTable, in, &report, pointees)) return std::nullopt;
    report.count = std::min(report.count, 1);
    return encode(reportTable, &report);
  };
  const std::string whole = reportWith(std::string(255, 'a'));
  EXPECT_EQ(again(whole), whole);
  EXPECT_FALSE(again(reportWith(std::string(256, 'a'))));
  for (std::size_t length = 0; length < whole.size(); ++length) EXPECT_FALSE(again(whole.substr(0, length)));

  std::mt19937 random(1);
  int refused = 0;
  for (int round = 0; round < 5000; ++round) {
    std::string mutated = reportWith("host");
    mutated[random() % mutated.size()] = static_cast<char>(random());
    refused += !again(mutated);
  }
  EXPECT_GT(refused, 0);
}

TEST(RecordCodec, EscapesAndSplitsTexts) {
  const std::string plain(1023, 'a');
  EXPECT_EQ(twbcm_escape_text(plain), plain);
  EXPECT_EQ(twbcm_escape_text(std::string(990, 'a') + std::string(10, '&')), "*");
  EXPECT_EQ(twbcm_escape_text("\"'\t\xC3\xA9\xFF"), "&quot;&apos;&#x9;&#xE9;&#xFFFD;");
  EXPECT_EQ(twbcm_split_list(",a,,b c,"), (std::vector<std::string>{"a", "b c"}));
  EXPECT_TRUE(twbcm_split_list(",").empty());
}

}  // namespace
}  // namespace kx::twb::cm
