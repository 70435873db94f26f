/*
 * Checks that the trace of network segments leaves out passwords and that its ring buffer keeps
 * the latest records intact. Small builders make segments byte by byte. One test asks tracedLength
 * where the secret begins; the others write through cciCommsTrace and read the ring back with
 * recordsOf. The ring hangs on the work area and appears with the first record once the
 * conversation has a buffer size.
 */
#include "platform/channel/communications_trace_buffer.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

namespace {

struct Traced {
  int direction;
  std::string data;
  int sequence;
  bool operator==(const Traced&) const = default;
};

// Reads the ring as the writer of the trace file does.
std::vector<Traced> recordsOf(const kx::CommsTraceBuffer& buffer) {
  std::vector<Traced> records;
  std::uint32_t at = buffer.Oldest;
  // Oldest and NextFree can be equal in a full ring, so one record is read before they are
  // compared. A failed check ends the loop, since a bad length might never lead back to NextFree.
  do {
    kx::CommsTraceRecord record;
    EXPECT_LE(at + sizeof record, buffer.Size);
    std::memcpy(&record, buffer.ring() + at, sizeof record);
    EXPECT_NE(0U, record.DataLength);
    EXPECT_GE(record.Length, sizeof record + record.DataLength);
    std::string data;
    // The data may run over the end of the ring, unlike the header, which must be in one piece.
    for (std::uint32_t i = 0; i < record.DataLength; ++i)
      data += buffer.ring()[(at + sizeof record + i) % buffer.Size];
    records.push_back({static_cast<int>(record.Direction), data, record.Sequence});
    at = (at + record.Length) % buffer.Size;
  } while (at != buffer.NextFree && !testing::Test::HasFailure());
  return records;
}

std::string number(std::uint32_t value, bool littleEndian) {
  std::string bytes;
  for (int i = 0; i < 4; ++i) bytes += static_cast<char>(value >> 8 * (littleEndian ? i : 3 - i));
  return bytes;
}

// The header takes 4 + 4 + 1 + 1 + 18 = 28 bytes, or 36 with the identifiers, which are left out
// for the two spellings of TSH with a blank. The length is written high byte first, whatever the
// byte order of the body.
std::string segment(const std::string& eyeCatcher, bool littleEndian, int type, const std::string& body) {
  const std::string identifiers(eyeCatcher == "TSH " || eyeCatcher == "\xE3\xE2\xC8\x40" ? 0 : 8, '\0');
  const auto length = static_cast<std::uint32_t>(28 + identifiers.size() + body.size());
  return eyeCatcher + number(length, false) + identifiers + static_cast<char>(littleEndian ? 2 : 1) +
         static_cast<char>(type) + std::string(18, '\0') + body;
}

std::string authentication(const std::string& user, const std::string& password, bool littleEndian = true,
                           const std::string& eyeCatcher = "CAUT") {
  return eyeCatcher + std::string(12, '\0') + number(static_cast<std::uint32_t>(user.size()), littleEndian) +
         number(static_cast<std::uint32_t>(password.size()), littleEndian) + user + password;
}

constexpr int conauth = 10;

TEST(TracedLength, EndsInFrontOfTheFirstSecret) {
  using namespace std::literals;
  const std::string secret = "secret";
  const std::string longUser(5000, 'u');
  const std::string heartbeat = segment("TSH ", true, 9, "");
  // The password starts 24 bytes plus the user's length into the body: 28 + 24 + 8 = 60 for
  // eightchr, or 68 with identifiers. Of the long user 1024 characters are shown, 28 + 24 + 1024 =
  // 1076. With an unknown eye-catcher in the body, a sent segment still ends at 56, while a
  // received one is shown in full.
  struct {
    const char* what;
    std::string bytes;
    std::size_t sent;
    std::size_t received;
  } cases[] = {
      {"plain", segment("TSH ", true, conauth, authentication("eightchr", secret)), 60, 60},
      {"shared", segment("TSHM", true, conauth, authentication("eightchr", secret)), 68, 68},
      {"big-endian", segment("TSH ", false, conauth, authentication("user", secret, false)), 56, 56},
      {"EBCDIC",
       segment("\xE3\xE2\xC8\xD4", true, conauth, authentication("user", secret, true, "\xC3\xC1\xE4\xE3")),
       64, 64},
      {"long user", segment("TSH ", true, conauth, authentication(longUser, secret)), 1076, 1076},
      {"no user and a short password", segment("TSH ", true, conauth, authentication("", "pw")), 52, 52},
      {"behind another segment", heartbeat + segment("TSH ", true, conauth, authentication("u", secret)), 81,
       81},
      {"no authentication data", segment("TSH ", true, conauth, authentication("user", secret, true, "????")),
       56, 62},
      {"security message", segment("TSH ", true, 6, number(6, true) + secret), 32, 32},
      {"other type", segment("TSH ", true, 8, authentication("user", secret)), 62, 62},
      {"no header", std::string(100, 'x'), 100, 100},
      {"length 0", "TSH \0\0\0\0"s + std::string(50, '\0'), 58, 58},
      {"nothing", "", 0, 0},
  };
  for (const auto& [what, bytes, sent, received] : cases) {
    const auto length = static_cast<std::uint32_t>(bytes.size());
    EXPECT_EQ(sent, kx::tracedLength(kx::segmentSent, bytes.data(), length)) << what;
    EXPECT_EQ(received, kx::tracedLength(kx::segmentReceived, bytes.data(), length)) << what;
  }
}

class CommunicationsTrace : public testing::Test {
 protected:
  ~CommunicationsTrace() override { kx::freeCommsTrace(&work_); }

  // The bytes start at the beginning of the segment even for a later piece; the new part runs from
  // "from" up to "end".
  void record(int direction, const std::string& bytes, std::size_t end, std::size_t from = 0) {
    kx::cciCommsTrace(&work_, &conversation_, direction, bytes.data(), static_cast<std::uint32_t>(end),
                      static_cast<std::uint32_t>(from));
  }

  kx::Work work_;
  kx::ConversationMemory conversation_;
};

TEST_F(CommunicationsTrace, NoPieceOfASegmentBringsThePasswordIntoTheRing) {
  record(kx::segmentSent, "not asked for", 13);
  EXPECT_EQ(nullptr, work_.CommsTrace);

  conversation_.CommsTraceBufferSize = 10000;
  // The first 36 + 24 + 4 = 64 bytes may be shown. The 18 behind them, password and trailing text,
  // must come back as blanks, whatever the size of the pieces.
  const std::string whole = segment("TSHM", true, conauth, authentication("user", "secret")) + "more secrets";
  for (std::size_t piece = 1; piece <= whole.size(); ++piece) {
    kx::freeCommsTrace(&work_);
    for (std::size_t from = 0; from < whole.size(); from += piece)
      record(kx::segmentSent, whole, std::min(from + piece, whole.size()), from);
    std::string recorded;
    for (const auto& traced : recordsOf(*work_.CommsTrace)) recorded += traced.data;
    EXPECT_EQ(whole.substr(0, 64) + std::string(whole.size() - 64, ' '), recorded) << piece;
  }
}

TEST_F(CommunicationsTrace, TheRingHoldsTheLastRecordsWhole) {
  for (const std::uint32_t size : {1U, 100U, 333U, 1024U}) {
    kx::freeCommsTrace(&work_);
    conversation_.CommsTraceBufferSize = static_cast<std::int32_t>(size);
    std::vector<Traced> written;
    std::minstd_rand random(size);
    for (int i = 0; i < 2000; ++i) {
      const auto length = random() % (i % 10 == 0 ? 2000 : 60) + 1;
      const std::string data(length, static_cast<char>('a' + i % 26));
      const int direction = i % 3 == 0 ? kx::segmentSent : kx::segmentReceived;
      record(direction, data, data.size());
      // Data that is too long for the ring is cut to what fits behind one header.
      const std::size_t room = work_.CommsTrace->Size - sizeof(kx::CommsTraceRecord);
      written.push_back({direction, data.substr(0, room), i});

      const auto records = recordsOf(*work_.CommsTrace);
      ASSERT_LE(records.size(), written.size());
      // Compared from the newest backwards: older records may be gone, but without a gap. The size
      // check before it keeps the comparison inside the written records.
      ASSERT_TRUE(std::equal(records.rbegin(), records.rend(), written.rbegin())) << size << ' ' << i;
      std::size_t bytes = 0;
      // Data is counted in steps of 16 bytes, so 17 bytes take up 32.
      for (const auto& traced : records)
        bytes += sizeof(kx::CommsTraceRecord) + (traced.data.size() + 15) / 16 * 16;
      ASSERT_LE(bytes, work_.CommsTrace->Size);
    }
    EXPECT_GE(work_.CommsTrace->Size, size);
  }
}

}  // namespace
