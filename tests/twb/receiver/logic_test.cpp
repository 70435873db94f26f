// The receiver's parts that need no thread and no network.
#include <gtest/gtest.h>

#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/delivery_pass.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/interfaces.h"
#include "lib/twb/src/receiver/join_point.h"
#include "lib/twb/src/receiver/nak_element.h"
#include "lib/twb/src/receiver/port_entries.h"
#include "lib/twb/src/receiver/structure_defaults.h"
#include "tests/twb/harness/payload.h"
#include "tests/twb/harness/samples.h"

namespace kx::twb::rx {
namespace {

namespace h = harness;

Bytes bytesOf(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
std::string textOf(Bytes bytes) {
  return {bytes.begin(), bytes.end()};
}

// ---- Decoder ----

constexpr std::size_t optionsOfData = 24, totalOfOptions = 26, secondOption = 28;

h::Packet dataPacket(const std::vector<h::Option>& options) {
  return {.sourcePort = 0x0102,
          .destinationPort = 5000,
          .gsi = "abcdef",
          .sequence = 7,
          .trail = 3,
          .options = options,
          .payload = "payload"};
}

std::string changed(std::string bytes, std::size_t place, int value) {
  bytes.at(place) = static_cast<char>(value);
  return bytes;
}

TEST(ReceiverDecoder, ReadsBothFormsOfTheStreamsTerms) {
  h::StreamInfo info{.destination = "ff15::1",
                     .dataPort = 10,
                     .destinationRepairPort = 11,
                     .mode = 0x81,
                     .feedback = h::Feedback::ack,
                     .heartbeatTimeoutMilli = 12,
                     .ackRequest = 13,
                     .ackWindow = 14,
                     .ackIntervalMilli = 15,
                     .properties = true,
                     .extensions = {{1, "xy"}, {2, ""}},
                     .p2pId = "key"};
  for (const h::Option& option : {h::streamInfoOption(info), h::unicastInfoOption(info)}) {
    const std::string bytes =
        h::encode(dataPacket({{h::OptionType{0x55}, "unknown"}, option, h::topicNameOption("t")}));
    const ReceivedPacket packet = decodePacket(bytesOf(bytes), Framing::plain);
    ASSERT_EQ(packet.fault, PacketFault::none);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(&packet.streamId), 8), "abcdef\x01\x02");
    EXPECT_EQ(packet.options.topicName, "t");
    EXPECT_EQ(textOf(packet.payload), "payload");
    const StreamTerms& terms = packet.options.terms.value();
    EXPECT_EQ(textOf(terms.destination), h::addressBytes("ff15::1"));
    EXPECT_EQ((std::vector<int>{terms.dataPort, terms.repairPort, *terms.heartbeatTimeout, *terms.ackRequest,
                                terms.ackWindow, *terms.ackInterval, *terms.mode, *terms.feedbackMode}),
              (std::vector{10, 11, 12, 13, 14, 15, 0x81, 1}));
    // The two flags change places between the forms.
    EXPECT_TRUE(terms.properties && !terms.orderInformation && !terms.mbuProbe);
    EXPECT_EQ(textOf(terms.p2pId), terms.unicast ? "key" : "");
  }
}

TEST(ReceiverDecoder, NamesWhatIsWrong) {
  const auto with = [](h::OptionType type, const std::string& data) {
    return h::encode(dataPacket({{type, data}}));
  };
  const std::string good = with(h::OptionType::topicName, "topic");
  const std::string spm =
      h::encode({.type = h::Type::spm, .source = "10.0.0.1", .options = {h::finOption()}});
  const auto unknownOptions = [](std::size_t count) {
    return h::encode(dataPacket({count, {h::OptionType{0x55}}}));
  };
  const std::pair<std::string, PacketFault> cases[] = {
      {good.substr(0, 15), PacketFault::tooShort},
      {good.substr(0, 23), PacketFault::tooShort},
      {spm.substr(0, 35), PacketFault::tooShort},
      {changed(good, 4, 2), PacketFault::type},
      {changed(spm, 29, 3), PacketFault::family},
      {changed(good, optionsOfData, 0x22), PacketFault::noLengthOption},
      {changed(good, totalOfOptions, 1), PacketFault::option},
      {changed(good, secondOption + 1, 3), PacketFault::option},
      {changed(good, secondOption + 1, 10), PacketFault::option},
      {unknownOptions(16), PacketFault::none},
      {unknownOptions(17), PacketFault::option},
      {with(h::OptionType::topicName, std::string(251, 'n')), PacketFault::topicNameLength},
      {with(h::OptionType::streamInfo, "\5abcde"), PacketFault::groupLength},
      {with(h::OptionType::streamInfo, "\4abc"), PacketFault::option},
      {with(h::OptionType::streamInfo, "\4abcd\1time\1\7\5xy"), PacketFault::option},
      {with(h::OptionType::unicastInfo, std::string(20, '\0') + "\5abcde"), PacketFault::destinationLength},
      {with(h::OptionType::checkpoints, "\2..." + std::string(23, 'c')), PacketFault::option},
      {with(h::OptionType::receiverControl, "12345678\2" + std::string(17, 'c')), PacketFault::option},
      {with(h::OptionType::messageInfo, std::string(16, 'm')), PacketFault::option},
      {good + "x", PacketFault::length},
      {good.substr(0, good.size() - 1), PacketFault::length},
  };
  for (const auto& [bytes, fault] : cases)
    EXPECT_EQ(decodePacket(bytesOf(bytes), Framing::plain).fault, fault)
        << "case " << &bytes - &cases[0].first;

  const std::string raw = h::encode(dataPacket({h::finOption()}), h::Carrier::rawIp);
  const std::string withIpHeader = "\x46" + std::string(23, '\0') + raw;
  EXPECT_EQ(decodePacket(bytesOf(withIpHeader), Framing::rawIpv4).fault, PacketFault::none);
  EXPECT_EQ(decodePacket(bytesOf(changed(withIpHeader, 0, 0x4F)), Framing::rawIpv4).fault,
            PacketFault::tooShort);
  EXPECT_EQ(decodePacket(bytesOf(changed(raw, 19, 8)), Framing::rawIpv6).fault, PacketFault::checksum);
}

TEST(ReceiverMessageReader, KeepsEveryPartWithinWhatHoldsIt) {
  const MessageLayout named{VYR_BKL_MODE_NAME, true}, plain{VYR_BKL_MODE_DISABLED, true};
  const std::string block = h::propertyBlock({{h::Property::Kind::int32, "n", h::u32(5)}});
  const std::string inside = h::nameInsideTag(3, 2) + block + "..abc";
  MessageParts parts;
  ASSERT_TRUE(readMessage(bytesOf(inside), named, parts));
  EXPECT_EQ(textOf(parts.flow), "abc");
  EXPECT_EQ(textOf(parts.data), "..abc");
  EXPECT_EQ(parts.headerLength, 4 + block.size());

  const std::pair<std::string, MessageLayout> broken[] = {
      {h::nameInsideTag(3, 3) + block + "..abc", named},
      {h::nameTag("abc").substr(0, 4), {VYR_BKL_MODE_NAME}},
      {"\xC8" + std::string(199, 'b'), {VYR_BKL_MODE_BITMAP}},
      {"abc", {VYR_BKL_MODE_LABEL}},
      {block.substr(0, block.size() - 1), plain},
      {h::u32(4) + "data", plain},
      {changed(block, 5, 2) + std::string(30, '\0'), plain},  // a second entry that only the data could hold
      {h::propertyBlock({{h::Property::Kind::int64, "n", h::u32(5)}}) + "data", plain},
  };
  for (const auto& [content, layout] : broken)
    EXPECT_FALSE(readMessage(bytesOf(content), layout, parts)) << "case " << &content - &broken[0].first;
}

// ---- Windows ----

TEST(ReceiverWindow, KeepsItsSlotsAcrossGrowthAndTheWrap) {
  const SequenceNumber start{0xFFFFFFF0};
  VyrSqnWindow<int> window(1000, start);
  EXPECT_EQ(window.slot(start - 1), nullptr);
  EXPECT_EQ(window.slot(start + 1000), nullptr);
  for (const int offset : {3, 20, 999}) *window.slot(start + offset) = offset;
  EXPECT_EQ(window.get(start + 20), 20);
  EXPECT_EQ(window.get(start + 20 + 1024), 0);
  EXPECT_EQ(window.emptyBefore(start + 2), 2u);
  EXPECT_EQ(window.emptyBefore(start + 500), 3u);

  std::vector<int> gone;
  window.advance(2000000000, [&](int value) { gone.push_back(value); });
  EXPECT_EQ(gone, (std::vector{3, 20, 999}));
  EXPECT_EQ(window.emptyBefore(window.first() + 2000000000), 2000000000u);
}

TEST(ReceiverWindow, GoesBackWithAllThatStillFits) {
  const SequenceNumber start{100};
  for (const std::uint32_t size : {300u, 1000u}) {
    VyrSqnWindow<int> window(size, start);
    for (const int offset : {0, 150, 250}) *window.slot(start + offset) = offset + 1;
    std::vector<int> gone;
    window.retreat(120, [&](int value) { gone.push_back(value); });
    EXPECT_EQ(window.first(), start - 120);
    EXPECT_EQ(window.emptyBefore(start + 1000), 120u);
    EXPECT_EQ(window.get(start + 150), 151);
    EXPECT_EQ(gone, size == 300 ? std::vector{251} : std::vector<int>{});
    EXPECT_EQ(window.get(start + 250), size == 300 ? 0 : 251);
    window.retreat(5000, [&](int value) { gone.push_back(value); });
    EXPECT_EQ(gone.size(), 3u);
    EXPECT_EQ(window.emptyBefore(start), 5120u);
  }
}

class ReceiverStream : public testing::Test {
 protected:
  ReceiverStream() {
    stream.topic = std::make_shared<vyrRxTopic>();
    stream.topic->parameters.reliability_level = VYR_RELIABLE_ORDERED;
    stream.trail = SequenceNumber{10};
    stream.lead = SequenceNumber{30};
    stream.repair.window.emplace(100, SequenceNumber{10});
    stream.repair.ncfTimeout.milli = settings.NackTimeoutNCF;
    stream.repair.dataTimeout.milli = settings.NackTimeoutData;
  }

  // Steps the element of packet 12 in every millisecond. Gives the times of its NAKs, and -time when it ends.
  std::vector<int> life(int until, const std::function<void(int now, vyrNakElement&)>& meanwhile = nullptr) {
    vyrNakElement element = makeNakElement({12}, 0, stream, {settings, 0});
    std::vector<int> times;
    for (int now = 0; now <= until && (times.empty() || times.back() >= 0); ++now) {
      if (meanwhile) meanwhile(now, element);
      const NakStep step = check_nak_element(element, stream, {settings, static_cast<std::uint64_t>(now)});
      if (step != NakStep::wait) times.push_back(step == NakStep::sendNak ? now : -now);
    }
    return times;
  }

  static auto overhear(int when, std::uint8_t what) {
    return [=](int now, vyrNakElement& element) {
      if (now != when) return;
      element.seen = what;
      element.seenTime = now;
    };
  }

  RxAdvanced settings;
  vyrRxStream stream{100, {10}};
  vyrRxPacket packet;
};

TEST_F(ReceiverStream, TellsHolesBehindTheTrailFromThoseGivenUp) {
  EXPECT_FALSE(lostAtHead(stream).any());
  stream.trail = SequenceNumber{13};
  stream.repair.window->advance(8);
  EXPECT_EQ(lostAtHead(stream).unrecoverable, 3u);
  EXPECT_EQ(lostAtHead(stream).expired, 5u);
  *stream.window.slot({15}) = &packet;
  EXPECT_EQ(lostAtHead(stream).expired, 2u);

  stream.window.advance(6);
  stream.trail = SequenceNumber{5000};  // what nobody has sent yet is not lost
  EXPECT_EQ(lostAtHead(stream).unrecoverable, 15u);
}

// ---- NAK elements ----

TEST_F(ReceiverStream, AsksAgainAfterEachTimeOutUnlessSomebodyElseWasHeard) {
  EXPECT_EQ(life(400), (std::vector{0, 151, 302}));
  EXPECT_EQ(life(400, overhear(10, seenNcf)), (std::vector{0, 211, 362}));
  EXPECT_EQ(life(400, overhear(100, seenNak)), (std::vector{0, 251}));
  EXPECT_EQ(life(200, overhear(0, seenNak)), (std::vector{151}));
  settings.NackRetryInterval = 40;
  EXPECT_EQ(life(100, overhear(10, seenNcf)), (std::vector{0, 51, 92}));
}

TEST_F(ReceiverStream, GivesUpAtEachLimit) {
  settings.NackRetriesNCF = 0;
  EXPECT_EQ(life(500), (std::vector{0, 151, -301}));
  stream.ack.level = AckLevel::onReceipt;
  EXPECT_EQ(life(500), (std::vector{0, 151, 302, 453}));
  settings.MaxNackRetries = 3;
  EXPECT_EQ(life(500), (std::vector{0, 151, 302, -452}));
  settings.MaxNackTime = 200;
  EXPECT_EQ(life(500), (std::vector{0, 151, -201}));
  settings.MaxNackGap = 18;
  EXPECT_EQ(life(500, [&](int now, auto&) { stream.lead = SequenceNumber{now < 50 ? 30u : 31u}; }),
            (std::vector{0, -50}));
}

TEST_F(ReceiverStream, OfAFailoverTopicGivesNothingUpWhileItsTransmitterMayHaveDied) {
  const std::vector givenUp{0, 151, -301}, keptOpen{0, 151, 302, 453, 604};
  settings.NackRetriesNCF = 0;
  stream.heartbeatTimeout = 1000;
  EXPECT_EQ(life(700), givenUp);
  stream.topic->parameters.reliability_level = VYR_RELIABLE_FAILOVER;
  EXPECT_EQ(life(700), keptOpen);
  EXPECT_EQ(life(700, [&](int now, auto&) { stream.lastActivity = now / 100 * 100; }), givenUp);
  stream.lastActivity = 0;
  stream.heartbeatTimeout = 0;
  EXPECT_EQ(life(700), givenUp);
}

TEST_F(ReceiverStream, DoesNotAskForWhatHasComeOrIsGone) {
  EXPECT_EQ(life(400, [&](int now, auto&) { stream.trail = SequenceNumber{now < 50 ? 12u : 13u}; }),
            (std::vector{0, -151}));
  stream.trail = SequenceNumber{10};
  EXPECT_EQ(life(400, [&](int now, auto&) { *stream.window.slot({12}) = now < 50 ? nullptr : &packet; }),
            (std::vector{0, -151}));
}

TEST_F(ReceiverStream, AdaptsItsTimeOutsWithinAQuarterAndFourTimes) {
  const auto adaptTo = [&](std::uint64_t time, int rounds) {
    for (; rounds > 0; --rounds) {
      for (int count = 0; count < 501; ++count) stream.repair.dataTimeout.sample(time);
      adaptTimeouts(stream, {settings, 0});
    }
    return stream.repair.dataTimeout.milli.get();
  };
  EXPECT_EQ(adaptTo(100, 1), 215);
  EXPECT_EQ(adaptTo(0, 50), 50);
  EXPECT_EQ(adaptTo(100000, 1), 800);
}

// ---- Acknowledgements ----

TEST_F(ReceiverStream, AcknowledgesAfterAWindowOrAnInterval) {
  stream.unicast = true;
  stream.ack.level = AckLevel::onReceipt;
  stream.ack.window = 5;
  stream.ack.intervalMilli = 100;
  const auto due = [&](std::uint32_t position, std::uint64_t now, bool spoken = false) {
    stream.ack.requested = false;
    stream.ack.position = SequenceNumber{position};
    return ack_due(stream, spoken, now);
  };
  EXPECT_FALSE(due(5, 99));
  EXPECT_TRUE(due(6, 99));
  EXPECT_TRUE(due(0, 100));
  EXPECT_FALSE(due(6, 100, true));
  stream.ack.withheld = true;
  EXPECT_FALSE(due(6, 100));
}

TEST_F(ReceiverStream, KeepsABoundedListOfPointsUntilTheTopicHasTheirMessages) {
  VyrRxInstance instance;
  stream.ack.level = AckLevel::byApplication;
  for (std::uint32_t number = 1; number <= 2000; ++number) {
    note_failover_ack_point(instance, stream, {{number}, 10 * number});
    ASSERT_LE(stream.ack.points.size(), 256u);
  }
  EXPECT_EQ(stream.ack.position.get().value, 0u);
  stream.topic->nextMessage = 1005;
  release_failover_ack_points(instance, stream);
  EXPECT_EQ(stream.ack.position.get().value, 101u);
}

// ---- Join point ----

TEST(ReceiverJoinPoint, FollowsTheStreamAndTheTopic) {
  constexpr int nak = VYR_FEEDBACK_NAK, ack = VYR_FEEDBACK_ACK, wait1 = VYR_FEEDBACK_WAIT1_ACK;
  constexpr PacketType spm = PacketType::spm, odata = PacketType::odata;
  const struct {
    PacketType type;
    std::uint32_t trail, lead, mark;  // 0: no late join
    int feedback;
    JoinWishes wishes;
    std::uint32_t expected;
    bool fails = false;
  } cases[] = {
      {odata, 100, 500, 0, nak, {}, 500},
      {spm, 1, 0, 0, nak, {}, 1},
      {odata, 501, 500, 1, nak, {}, 500},  // unreliable
      {odata, 100, 500, 0, ack, {}, 100},
      {odata, 100, 500, 0, nak, {.backtrack = 30}, 470},
      {odata, 490, 500, 0, nak, {.backtrack = 30}, 490},
      {odata, 100, 500, 0, nak, {.backtrack = 450}, 100, true},
      {odata, 100, 500, 200, nak, {}, 200},
      {odata, 100, 500, 1, nak, {}, 100, true},
      {odata, 100, 500, 480, wait1, {.backtrack = 30}, 470},
      {spm, 100, 500, 0, nak, {.failover = true}, 501},
      // The transmitter holds the messages 1000 to 5000.
      {odata, 100, 500, 0, nak, {true, 5001}, 500},
      {odata, 100, 500, 0, nak, {true, 3000}, 236},
      {odata, 100, 500, 0, nak, {true, 1100}, 100},
  };
  for (const auto& one : cases) {
    ReceivedPacket packet;
    packet.header.type = one.type;
    packet.trail = {one.trail};
    packet.sequence = packet.lead = {one.lead};
    packet.options.numbers = {1000, 5000};
    if (one.mark != 0) packet.options.join = {one.mark};
    const JoinPoint point = chooseJoinPoint(packet, one.feedback, one.wishes);
    EXPECT_EQ(point.sequence.value, one.expected) << "case " << &one - cases;
    EXPECT_EQ(point.missed.has_value(), one.fails) << "case " << &one - cases;
  }
}

// ---- Reassembly ----

TEST(ReceiverReassembly, TakesPiecesInAnyOrderButEachByteOnce) {
  const std::string whole = "0123456789";
  const auto piece = [&](std::uint32_t offset, std::size_t length, std::uint32_t total = 10) {
    return Piece{{7}, total, offset, bytesOf(whole).subspan(offset, length)};
  };
  std::array<std::uint32_t, 5> offsets{0, 2, 4, 6, 8};
  do {
    FragmentQueue queue;
    PieceResult result;
    for (const std::uint32_t offset : offsets) {
      ASSERT_FALSE(result.completed);
      result = addPiece(queue, piece(offset, 2), 0, 0);
      ASSERT_EQ(result.outcome, PieceResult::stored);
      if (result.completed) break;
      ASSERT_EQ(addPiece(queue, piece(offset + 1, 1), 0, 0).outcome, PieceResult::refused);
      ASSERT_EQ(addPiece(queue, piece(offset > 0 ? offset - 1 : 0, 2), 0, 0).outcome, PieceResult::refused);
      ASSERT_EQ(addPiece(queue, piece(offsets.back(), 2, 11), 0, 0).outcome, PieceResult::refused);
    }
    ASSERT_EQ(textOf({result.completed.value().buffer->area(), 10}), whole);
    ASSERT_TRUE(queue.empty());
  } while (std::ranges::next_permutation(offsets).found);

  const auto isSound = [](std::uint32_t total, std::uint32_t offset, const std::string& bytes) {
    return readPiece(bytesOf(h::u32(1) + h::u32(total) + h::u32(offset) + h::u16(bytes.size()) + bytes))
        .has_value();
  };
  EXPECT_TRUE(isSound(0x7FFFFFFF, 0x7FFFFFFD, "ab"));
  EXPECT_FALSE(isSound(0x80000000, 0, "ab"));
  EXPECT_FALSE(isSound(10, 0xFFFFFFFF, "ab"));
  EXPECT_FALSE(isSound(10, 0, ""));
}

// ---- Brisklane ----

TEST(ReceiverBrisklane, PatternsMatch) {
  const struct {
    const char *pattern, *name;
    bool matches;
  } cases[] = {
      {"ab%", "ab", true},     {"ab%", "abc", true},   {"a_c", "abc", true},   {"a_c", "ac", false},
      {"ab_", "ab", true},     {"%ab", "aab", true},   {"a%b", "abb", true},   {"a%b", "abc", false},
      {"%a%b", "xaxab", true}, {"a%_b", "ab", true},   {"a\\%b", "a%b", true}, {"a\\%b", "axb", false},
      {"a\\_", "ab", false},   {"a\\b", "a\\b", true}, {"%\\\\", "x\\", true}, {"", "a", false},
      {"%", "", true},         {"abc", "ABC", false},  {"a\\%", "a", false}};
  for (const auto& one : cases)
    EXPECT_EQ(flow_like_match(one.name, one.pattern), one.matches) << one.pattern << " " << one.name;
}

TEST(ReceiverBrisklane, RemembersNamesButNotPastANewPatternOrTheirLifetime) {
  VyrFlowFilter filter;
  EXPECT_FALSE(flow_filter_lookup(filter, "a1", 0));
  addFlowPattern(filter, "a%");
  for (int round = 0; round < 2; ++round) {
    for (int number = 0; number < 1000; ++number) {
      ASSERT_TRUE(flow_filter_lookup(filter, "a" + std::to_string(number), 0));
      ASSERT_FALSE(flow_filter_lookup(filter, "b" + std::to_string(number), 0));
    }
  }
  EXPECT_EQ(filter.accepted.entries, 1000);
  EXPECT_GT(filter.accepted.bucketCount, 256);
  addFlowPattern(filter, "b_");
  EXPECT_TRUE(flow_filter_lookup(filter, "b1", 50000));
  EXPECT_EQ(flow_table_purge(filter.accepted, 60001), 1000);
  EXPECT_EQ(filter.accepted.bucketsInUse, 1);
}

TEST(ReceiverBrisklane, FindsLabelsSortedOrNotAndTestsBitmapsWithinTheirLength) {
  LabelList list;
  for (const std::uint32_t label : {7u, 0x100u, 7u, 0xFF000000u}) addLabel(list, label);
  sort_label_list(list);
  addLabel(list, 5);
  EXPECT_EQ(list.count, 4);
  for (const std::uint32_t label : {5u, 0x100u, 7u, 7u, 0xFF000000u}) EXPECT_TRUE(acceptsLabel(list, label));
  EXPECT_FALSE(acceptsLabel(list, 6));

  EXPECT_TRUE(acceptsBitmap({{0, 2}, {1, 6}}, bytesOf("\1\4")));
  EXPECT_FALSE(acceptsBitmap({{0, 2}, {2, 0xFF}}, bytesOf("\1\4")));
  EXPECT_TRUE(acceptsBitmap(std::vector<BitmapTest>(256, {9, 0}), bytesOf("\1")));
}

// ---- Settings ----

TEST(ReceiverSettings, AreReadAndThenClamped) {
  using A = RxAdvanced;
  const struct {
    const char* line;
    Setting A::*field;
    int expected;
  } cases[] = {{" maxTopicsPerInstance = 5000 ", &A::MaxTopicsPerInstance, 4096},
               {"MAXTOPICSPERINSTANCE=0", &A::MaxTopicsPerInstance, 1},
               {"EVNTQSIZE=-1", &A::evntQsize, 65536},
               {"MEMORYALERTPCTLOW=45", &A::MemoryAlertPctLo, 40},
               {"HEARTBEATTIMEOUTSEC=2.5", &A::HeartbeatTimeout, 2500},
               {"HEARTBEATTIMEOUTSEC=1e300", &A::HeartbeatTimeout, 3600000},
               {"BASEWAITMILI=4000", &A::BaseWaitNano, 30000000},
               {"REPAIRDELAYEVENTTIMEMILLI=0", &A::NackTimeoutEvent, largestValue},
               {"DEFAULTLOGLEVEL=basic", &A::LogLevel, 6}};
  for (const auto& one : cases) {
    RxAdvanced advanced;
    advanced.MemoryAlertPctHi = 50;
    EXPECT_TRUE(vyr_rx_parse_config_line(KeySet::atCreation, advanced, one.line));
    clampAdvancedConfiguration(advanced, nullptr);
    EXPECT_EQ(advanced.*one.field, one.expected) << one.line;
  }
  RxAdvanced advanced;
  for (const std::string line : {"", "# comment", "RECVQSIZE=1", "PAXTMAXAPPMSGACKENTRIES=100"})
    EXPECT_TRUE(vyr_rx_parse_config_line(KeySet::atCreation, advanced, line)) << line;
  EXPECT_EQ(advanced.tier.PAXTMaxAppMsgAckEntries, 65536);
  for (const std::string& line :
       std::vector<std::string>{" ", "word", "=1", "LOGFILE=" + std::string(1024, 'x')})
    EXPECT_FALSE(vyr_rx_parse_config_line(KeySet::atCreation, advanced, line)) << line;
}

TEST(ReceiverSettings, ChangeAtRunTimeOnlyWhereTheyMayAndWithinTheirRanges) {
  RxAdvanced advanced;
  const char* texts[] = {"NUMEXTHREADS=2", "MAXNACKSPERCYCLE=0", "PAXTLOGLEVEL=3", nullptr,
                         "NACKTIMEOUTNCF=33"};
  EXPECT_FALSE(changeAtRunTime(advanced, texts, 5, nullptr));
  EXPECT_EQ(advanced.NumExthreads, 0);
  EXPECT_EQ(advanced.MaxNacksPerCycle, 100);
  EXPECT_EQ(advanced.NackTimeoutNCF, 33);
}

TEST(ReceiverSettings, BasicOnesAreChecked) {
  static vyrShmInfo segment{0, 0, "name", 0, {}, 0};
  using Change = void (*)(vyrRConfig&, vyrPort*);
  const std::pair<bool, Change> cases[] = {
      {true, [](auto&, vyrPort*) {}},
      {false, [](auto& c, vyrPort*) { c.Protocol = VYR_PGM_IB; }},
      {false, [](auto& c, vyrPort*) { c.Protocol = VYR_MULTI_PROTOCOL; }},
      {false, [](auto& c, vyrPort*) { c.Protocol = VYR_PGM_IP; }},
      {false, [](auto& c, vyrPort*) { c.Protocol = VYR_TCP; }},
      {false, [](auto& c, vyrPort*) { c.SocketBufferSizeKBytes = 10; }},
      {false, [](auto& c, vyrPort*) { c.Nparams = 1; }},
      {false, [](auto& c, vyrPort*) { copyText(c.AdvanceConfigFile, " NONE"); }},
      {false, [](auto& c, vyrPort*) { copyText(c.AdvanceConfigFile, "/"); }},
      {false, [](auto& c, vyrPort*) { c.UdpPorts = nullptr; }},
      {false, [](auto& c, vyrPort*) { c.UdpPortsLength = 101; }},
      {false, [](auto& c, vyrPort* p) { p[0].port_number = c.DataPort; }},
      {false, [](auto&, vyrPort* p) { p[1].port_number = p[0].port_number; }},
      {true, [](auto&, vyrPort* p) { copyText(p[1].networkInterface, "all"); }},
      {false, [](auto&, vyrPort* p) { copyText(p[1].networkInterface, "host"); }},
      {false, [](auto&, vyrPort* p) { p[1].port_range_low = (p[1].port_range_high = 6000) + 1; }},
      {false, [](auto&, vyrPort* p) { p[1].poll_policy = 3; }},
      {true, [](auto&, vyrPort* p) { p[1].poll_policy = 3, p[1].header.api_version = 2600; }},
      {false, [](auto&, vyrPort* p) { p[1].type = VYR_PORT_TYPE_SHM; }},
      {true, [](auto&, vyrPort* p) { p[1].type = VYR_PORT_TYPE_SHM, p[1].shm_info = &segment; }},
      {false,
       [](auto&, vyrPort* p) { p[1].type = VYR_PORT_TYPE_SHM, p[1].shm_info = &segment, p[0] = p[1]; }},
  };
  for (const auto& one : cases) {
    vyrRConfig given;
    rx_init_structure(VYR_STRUCT_RX_CONFIG, &given, VYR_API_VERSION, nullptr);
    vyrPort ports[] = {defaultPort(), defaultPort()};
    ports[0].port_number = 4000;
    ports[1].type = VYR_PORT_TYPE_UNICAST;
    given.UdpPorts = ports;
    given.UdpPortsLength = 2;
    one.second(given, ports);
    RxConfig config = copyConfiguration(given);
    EXPECT_EQ(build_config_net_ifs(config, nullptr) == 0 && checkBasicConfiguration(config, nullptr),
              one.first)
        << "case " << &one - cases;
  }
}

}  // namespace
}  // namespace kx::twb::rx
