// Segments of the library against the coder of the queue manager that tests talk to.
#include "lib/client/compression/segment_compression.h"

#include <gtest/gtest.h>

#include <random>

#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "tests/queuemanager/compression.h"
#include "tests/queuemanager/raw_session.h"

using raw::Bytes;

namespace {

constexpr std::uint32_t largestSegment = 32758;

struct Choices {
  std::uint8_t header = KXCOMPRESS_NONE;
  std::uint8_t message = KXCOMPRESS_NONE;
  bool isShared = false;
};

std::vector<Choices> everyChoice() {
  std::vector<Choices> all;
  for (const int header : {KXCOMPRESS_NONE, KXCOMPRESS_SYSTEM}) {
    for (const int message : {KXCOMPRESS_NONE, KXCOMPRESS_RLE, KXCOMPRESS_ZLIB_FAST, KXCOMPRESS_ZLIB_HIGH}) {
      for (const bool isShared : {false, true})
        all.push_back({static_cast<std::uint8_t>(header), static_cast<std::uint8_t>(message), isShared});
    }
  }
  return all;
}

void setLength(Bytes& segment) {
  raw::set(segment, 4,
           static_cast<std::int32_t>(__builtin_bswap32(static_cast<std::uint32_t>(segment.size()))));
}

// What may differ: the marks, and the length, which the sender fills in.
Bytes withoutMarks(Bytes segment) {
  segment[kx::tshFlags2] = 0;
  setLength(segment);
  return segment;
}

// Both ends of a session, as far as compression goes.
class Ends {
 public:
  explicit Ends(const Choices& choices)
      : partner(choices.header, choices.message, largestSegment, choices.isShared) {
    kx::xcsInitialize(kx::initialiseBlockOnly, 0, 0, nullptr, nullptr);
    session.Flags = kx::sessionLaterVersions;
    session.StatusEntry = &status;
    session.MaxSize = largestSegment;
    session.ConvPerSocket = choices.isShared ? 10 : 0;
    session.Compression[0] = {choices.header, choices.message};
    work.pSess = &session;
  }
  ~Ends() { kx::freeCompression(&session); }

  // The result; the segment is changed.
  std::int32_t compress(Bytes& segment) {
    auto length = static_cast<std::uint32_t>(segment.size());
    const auto code = kx::rcmCompressSegment(&work, reinterpret_cast<char*>(segment.data()), &length);
    segment.resize(length);
    return code;
  }
  std::int32_t decompress(Bytes& segment) {
    // A block of just its length, so that no byte behind it is read unnoticed.
    auto received = std::make_unique<char[]>(segment.size());
    std::ranges::copy(segment, received.get());
    char* data = received.get();
    auto length = static_cast<std::uint32_t>(segment.size());
    const auto code = kx::rcmDecompressSegment(&work, &data, &length);
    if (code == 0) segment.assign(data, data + length);
    return code;
  }

  kx::Work work;
  kx::RSES session;
  kx::RSTE status;
  standin::SegmentCoder partner;
};

std::string message(int variant) {
  std::string text(3000, ' ');
  for (std::size_t i = 0; i < text.size(); i += 7) text[i] = static_cast<char>('a' + (i / 7 + variant) % 26);
  return text + std::string(200, '-') + "\xAB\xAB";
}

Bytes filled(Bytes segment, bool isShared) {
  if (isShared) segment.resize((segment.size() + 3) / 4 * 4);
  setLength(segment);
  return segment;
}

}  // namespace

TEST(SegmentCompression, IsUndoneByThePartner) {
  for (const Choices& choices : everyChoice()) {
    SCOPED_TRACE(testing::Message() << int{choices.header} << ' ' << int{choices.message}
                                    << choices.isShared);
    Ends ends(choices);
    const bool isCoded = choices.header != KXCOMPRESS_NONE || choices.message != KXCOMPRESS_NONE;
    for (int round = 0; round < 3; ++round) {
      const Bytes requests[] = {raw::putRequest(7, message(round)), raw::getRequest(7, round),
                                raw::connectRequest(), raw::openRequest("Q", round)};
      for (const Bytes& request : requests) {
        const Bytes plain = filled(request, choices.isShared);
        Bytes coded = plain;
        ASSERT_EQ(0, ends.compress(coded));
        if (isCoded && &request == &requests[0]) {
          EXPECT_LT(coded.size(), plain.size() - 100);
        }
        setLength(coded);
        const auto back = ends.partner.decompress(coded);
        raw::expectBytes(withoutMarks({back.begin(), back.end()}), plain);
      }
    }
  }
}

// The structures of a reply are coded against those of the request, and the other way round.
TEST(SegmentCompression, UndoesWhatThePartnerDid) {
  for (const Choices& choices : everyChoice()) {
    SCOPED_TRACE(testing::Message() << int{choices.header} << ' ' << int{choices.message}
                                    << choices.isShared);
    Ends ends(choices);
    for (int round = 0; round < 3; ++round) {
      Bytes put = raw::putRequest(7, message(round));
      Bytes putReply(put.begin(), put.begin() + 536);
      Bytes get = raw::getRequest(7, round, 4000);
      Bytes getReply = get;
      const std::string data = message(round);
      getReply.insert(getReply.end(), data.begin(), data.end());
      for (auto [request, reply] : {std::pair{put, putReply}, std::pair{get, getReply}}) {
        request = filled(request, choices.isShared);
        ASSERT_EQ(0, ends.compress(request));
        setLength(request);
        ends.partner.decompress(request);

        reply[kx::tshSegmentType] += 0x10;
        reply = filled(reply, choices.isShared);
        Bytes coded = ends.partner.compress(reply);
        if (coded[kx::tshFlags2] != 0) {
          ASSERT_EQ(0, ends.decompress(coded));
        }
        raw::expectBytes(withoutMarks(coded), reply);
      }
    }
  }
}

TEST(SegmentCompression, SamplesWhatItSaves) {
  Ends ends({KXCOMPRESS_NONE, KXCOMPRESS_ZLIB_FAST});
  ends.session.MonitoringSampleRate = 8;
  const auto& [shortTerm, longTerm] = ends.status.Compression.Rate;
  const auto saved = [&](const std::string& data) {
    Bytes segment = raw::putRequest(7, data);
    const std::size_t plain = segment.size();
    EXPECT_EQ(0, ends.compress(segment));
    return static_cast<std::uint32_t>((plain - segment.size()) * 100 / plain);
  };
  const std::uint32_t first = saved(message(0));
  EXPECT_GT(first, 50U);
  for (int i = 1; i < 8; ++i) EXPECT_EQ(saved("short"), 0U);
  EXPECT_EQ(shortTerm, first) << "the others are no samples";
  EXPECT_EQ(longTerm, first);
  saved("short");
  EXPECT_EQ(shortTerm, first * 7 / 8);
  EXPECT_EQ(longTerm, first * 8 / 9);
}

TEST(SegmentCompression, CodesTheMessageInLaterSegments) {
  for (const int code : {KXCOMPRESS_RLE, KXCOMPRESS_ZLIB_FAST, KXCOMPRESS_ZLIB_HIGH}) {
    Ends ends({KXCOMPRESS_SYSTEM, static_cast<std::uint8_t>(code), true});
    Bytes plain = raw::segment(kx::requestPut, 0, 28 + 3000);
    raw::set(plain, 28, message(1).substr(0, 3000));
    Bytes coded = plain;
    ASSERT_EQ(0, ends.compress(coded));
    EXPECT_EQ(kx::flowDataCompressed, coded[kx::tshFlags2]);
    const auto back = ends.partner.decompress(coded);
    raw::expectBytes(withoutMarks({back.begin(), back.end()}), plain);
    ASSERT_EQ(0, ends.decompress(coded));
    raw::expectBytes(withoutMarks(coded), plain);
  }
}

TEST(SegmentCompression, LeavesSegmentsAloneThatWouldNotGetShorter) {
  std::mt19937 random(1);
  Ends ends({KXCOMPRESS_NONE, KXCOMPRESS_ZLIB_HIGH});
  std::string noise(2000, '\0');
  std::ranges::generate(noise, [&] { return static_cast<char>(random()); });
  Bytes segment = raw::putRequest(7, noise);
  const Bytes before = segment;
  ASSERT_EQ(0, ends.compress(segment));
  raw::expectBytes(segment, before);
}

// The place where the message data begin is told in two bytes.
TEST(SegmentCompression, LeavesAHeaderAloneThatIsTooLong) {
  Ends ends({KXCOMPRESS_SYSTEM, KXCOMPRESS_NONE});
  ends.session.MaxSize = 100000;
  Bytes segment = raw::segment(kx::requestOpen, kx::flowSingle, 70000);
  for (std::size_t i = 44; i < 69000; ++i) segment[i] = static_cast<std::uint8_t>(i % 100);
  const Bytes before = segment;
  ASSERT_EQ(0, ends.compress(segment));
  raw::expectBytes(segment, before);
}

// The structures of a put to very many queues fill the first segment and go on in the next one.
TEST(SegmentCompression, SendsStructuresAsTheyAreThatGoOnInTheNextSegment) {
  for (const bool fillsSegment : {true, false}) {
    Ends ends({KXCOMPRESS_SYSTEM, KXCOMPRESS_RLE});
    Bytes first = raw::putRequest(7, message(0));
    ASSERT_EQ(0, ends.compress(first));
    setLength(first);
    ends.partner.decompress(first);

    Bytes plain = raw::segment(kx::requestPut, kx::flowFirst, largestSegment - (fillsSegment ? 0 : 2));
    const Bytes structures = raw::putRequest(7, "");
    raw::set(plain, 28, raw::text(structures, 28, structures.size() - 28));
    raw::set(plain, 412, 2);
    raw::set(plain, 408 + 128, 5000);
    raw::set(plain, 408 + 140, 152);
    Bytes coded = plain;
    ASSERT_EQ(0, ends.compress(coded));
    EXPECT_EQ(fillsSegment, (coded[kx::tshFlags2] & kx::flowHeaderCompressed) != 0);
    setLength(coded);
    const auto back = ends.partner.decompress(coded);
    raw::expectBytes(withoutMarks({back.begin(), back.end()}), plain);
  }
}

TEST(SegmentCompression, RefusesStructuresThatPromiseMoreThanThereIs) {
  const struct {
    std::size_t place;
    std::int32_t value, code;
  } cases[]{{408 + 128, 100, kx::stateNotAllowed},
            {408 + 140, 20000, kx::stateNotAllowed},
            {48, 9, kx::badDataReceived}};
  for (const auto& [place, value, code] : cases) {
    Ends ends({KXCOMPRESS_SYSTEM, KXCOMPRESS_RLE});
    Bytes segment = raw::putRequest(7, std::string(100, 'x'));
    raw::set(segment, 412, 2);
    raw::set(segment, 408 + 128, 1);
    raw::set(segment, 408 + 140, 152);
    raw::set(segment, place, value);
    EXPECT_EQ(code, ends.compress(segment));
  }
}

TEST(SegmentCompression, RemovesABareHeaderBehindThePrefix) {
  const struct {
    std::uint8_t type;
    std::size_t prefix;
  } cases[]{{kx::replyTo(kx::requestGet), 44},
            {kx::segmentMessage, 48},
            {kx::segmentAsyncMessage, 52},
            {kx::replyTo(kx::requestCommit), 28}};
  for (const auto& [type, prefix] : cases) {
    Ends ends({KXCOMPRESS_SYSTEM, KXCOMPRESS_RLE});
    Bytes plain = raw::segment(type, kx::flowSingle, prefix + 20);
    for (std::size_t i = 28; i < plain.size(); ++i) plain[i] = static_cast<std::uint8_t>(i);
    Bytes received = plain;
    received[kx::tshFlags2] = kx::flowCompressionHeader;
    received.insert(received.begin() + static_cast<std::ptrdiff_t>(prefix), {0, 9, 9, 9});
    Bytes cut(received.begin(), received.begin() + static_cast<std::ptrdiff_t>(prefix) + 3);
    ASSERT_EQ(0, ends.decompress(received));
    raw::expectBytes(withoutMarks(received), plain);
    EXPECT_EQ(kx::stateNotAllowed, ends.decompress(cut));
  }
}

// A message that comes unasked is decoded while the application still reads its last reply.
TEST(SegmentCompression, KeepsTheReplyWhenTheReceiveThreadDecodes) {
  Ends ends({KXCOMPRESS_SYSTEM, KXCOMPRESS_RLE});
  kx::CONV primary{}, member{};
  member.pPrimaryConv = &primary;
  ends.session.Conversation = &member;
  auto decompress = [&](Bytes& coded) {
    char* data = reinterpret_cast<char*>(coded.data());
    auto length = static_cast<std::uint32_t>(coded.size());
    EXPECT_EQ(0, kx::rcmDecompressSegment(&ends.work, &data, &length));
    return std::string_view(data, length);
  };
  Bytes reply = raw::putRequest(7, std::string(100, 'x')),
        message = raw::putRequest(7, std::string(200, 'y'));
  reply = ends.partner.compress(reply);
  message = ends.partner.compress(message);
  const std::string_view held = decompress(reply);
  const std::string before(held);
  primary.ReceiveThread = kx::xihQueryThreadEntry2()->threadNumber;
  EXPECT_TRUE(decompress(message).ends_with(std::string(200, 'y')));
  EXPECT_TRUE(before == held);
  ends.session.Conversation = nullptr;
}

// Damage that changes a message is noticed where there is a checksum; any other at least does no harm.
TEST(SegmentCompression, NeverDeliversADamagedMessage) {
  std::mt19937 random(1);
  for (const Choices& choices : everyChoice()) {
    if (choices.header == KXCOMPRESS_NONE && choices.message == KXCOMPRESS_NONE) continue;
    const bool hasChecksum = choices.message >= KXCOMPRESS_ZLIB_FAST;
    Bytes plain = filled(raw::putRequest(7, message(0)), choices.isShared);
    plain[kx::tshSegmentType] = kx::replyTo(kx::requestPut);
    const Bytes coded = Ends(choices).partner.compress(plain);
    const std::size_t messageStart = coded[44] * 256U + coded[45];
    for (int i = 0; i < 200; ++i) {
      Bytes damaged = coded;
      damaged[messageStart + random() % (coded.size() - messageStart)] ^= 1 + random() % 255;
      if (hasChecksum && Ends(choices).decompress(damaged) == 0) {
        ASSERT_TRUE(withoutMarks(damaged) == plain);
      }

      damaged = coded;
      damaged.resize(28 + random() % (damaged.size() - 27));
      for (int n = 0; n < 3; ++n)
        damaged[9 + random() % (damaged.size() - 9)] = static_cast<std::uint8_t>(random());
      if (Ends(choices).decompress(damaged) == 0) {
        ASSERT_LE(damaged.size(), largestSegment + 100U);
      }
    }
  }
}
