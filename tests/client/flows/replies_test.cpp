// Replies that come in pieces, break off, or say what cannot be.
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <random>

#include "tests/client/flows/sample_client.h"

using raw::Bytes;

namespace {

// Plays altered replies to the client and checks how each verb ends. Every sample verb is first
// run against the queue manager, and its reply and result are kept. Most tests then cut, shorten
// or change a copy of such a reply and let a Replay hand it out segment by segment; others have
// the queue manager falsify its own answer. A reply that cannot be understood has to end in a
// broken connection, never in a success.
constexpr std::size_t segmentLengthPlace = 4;
constexpr std::size_t flagsPlace = 10;

// The length is sent with its highest byte first, hence the swap. Call this after each change of
// size, or the header contradicts the segment.
void setLength(Bytes& segment) {
  raw::set(segment, segmentLengthPlace, static_cast<std::int32_t>(__builtin_bswap32(segment.size())));
}

// The same reply in segments that carry `piece` bytes each behind their header.
std::vector<Bytes> inPieces(const Bytes& reply, std::size_t first, std::size_t piece) {
  std::vector<Bytes> segments;
  // The first part must at least hold the header, and a piece must not be 0, or the loop would
  // never end. A reply of 100 bytes with first 44 and piece 20 is cut at 44, 64 and 84.
  for (std::size_t at = 0; at < reply.size();) {
    const std::size_t end = std::min(at + (at == 0 ? first : piece), reply.size());
    // The first part already begins with the header of the reply; the later ones get a copy of it.
    Bytes segment(reply.begin(), reply.begin() + (at == 0 ? 0 : kx::tshLength));
    segment.insert(segment.end(), reply.begin() + at, reply.begin() + end);
    // Replaces all the flags of the original. A reply that fits into one segment is both first and
    // last, and one in the middle is neither.
    segment[flagsPlace] = (at == 0 ? kx::flowFirst : 0) | (end == reply.size() ? kx::flowLast : 0);
    setLength(segment);
    segments.push_back(segment);
    at = end;
  }
  return segments;
}

// A partner that answers a verb with prepared segments and is gone afterwards.
struct Replay {
  explicit Replay(std::vector<Bytes> replies) : replies_(replies.begin(), replies.end()) {
    // Nobody negotiates with a Replay, so what connecting and opening would have set up is put in
    // place by hand.
    session.session.CapabilityFlags3 = kx::capability3Sharing;
    session.session.CapabilityFlags = 1;
    handles = {addObject(kx::ObjectKind::opened), addObject(kx::ObjectKind::subscription)};
  }

  std::int32_t addObject(kx::ObjectKind kind) {
    kx::RMOH* object = kx::newObjectHandle();
    object->Kind = kind;
    // The offset gives the two kinds of handle different numbers on the server's side.
    object->ServerHandle = 1000 + static_cast<std::int32_t>(kind);
    kx::rccAddObjectHandle(&session.connection, object, &session.compCode, &session.reason);
    return object->ClientHandle;
  }

  Bytes next() {
    // An empty segment tells the session that the partner is gone.
    if (replies_.empty()) return {};
    Bytes reply = replies_.front();
    replies_.pop_front();
    return reply;
  }

  std::deque<Bytes> replies_;
  std::vector<Bytes> sent;
  // Both functions reach into the members above, which therefore have to be declared, and so
  // constructed, before the session.
  FlowSession session{{[this](const Bytes& segment) { sent.push_back(segment); }, [this] { return next(); }}};
  SampleHandles handles;
};

struct Recorded {
  const VerbSample* sample;
  Bytes reply;
  std::string result;
};

// What the queue manager answers to every sample.
const std::vector<Recorded>& recordedReplies() {
  // Recorded at the first use and then shared by all the tests, which must change copies only.
  static const std::vector<Recorded> all = [] {
    SampleQueueManager queueManager;
    std::vector<Recorded> recorded;
    for (const VerbSample& sample : verbSamples()) {
      // A client of its own for each sample, so that no verb depends on what an earlier one left
      // open.
      SampleClient client(queueManager);
      const SampleHandles handles = client.prepareFor(sample.step);
      std::string result = sample.call(client.session, handles);
      EXPECT_NE(client.session.compCode, KXCC_FAILED) << sample.name << ": " << client.session.reason;
      recorded.push_back({&sample, client.lastReply, std::move(result)});
    }
    EXPECT_EQ(queueManager.problems(), "");
    return recorded;
  }();
  return all;
}

const Recorded& recordedReply(const std::string& sample) {
  // The name has to be that of a sample, since the result of the search is used directly.
  return *std::ranges::find(recordedReplies(), sample, [](const Recorded& r) { return r.sample->name; });
}

TEST(Replies, MayComeInAnyPieces) {
  for (const Recorded& recorded : recordedReplies()) {
    SCOPED_TRACE(recorded.sample->name);
    for (const std::size_t first : {44, 48, 60, 400}) {
      for (const std::size_t piece : {4, 20, 104}) {
        Replay replay(inPieces(recorded.reply, first, piece));
        EXPECT_EQ(recorded.sample->call(replay.session, replay.handles), recorded.result)
            << first << ' ' << piece;
        EXPECT_NE(replay.session.compCode, KXCC_FAILED);
        // The last segment has been read too, so the session is ready for another verb.
        EXPECT_EQ(replay.session.session.ReceivedLast, 1U);
      }
    }
  }
}

// The fill behind a text counts from the start of its segment, which may end in front of it.
TEST(Replies, MayComeInSegmentsThatAreNoMultipleOfFour) {
  SampleQueueManager queueManager;
  SampleClient client(queueManager);
  const SampleHandles handles = client.prepareFor(standin::Step::open);
  const VerbSample& open = *std::ranges::find(verbSamples(), "open", &VerbSample::name);
  const std::string result = open.call(client.session, handles);
  // The size grows by one byte a hundred times, so the cut between segments moves across the text
  // and the fill behind it.
  constexpr std::size_t inFrontOfTheText = kx::verbHeaderLength + 400;
  for (std::size_t size = inFrontOfTheText; size < inFrontOfTheText + 100; ++size) {
    // Applies to one reply only and is therefore asked for again in every round.
    queueManager.failNext(standin::Step::open, {.segmentSize = size});
    ASSERT_EQ(open.call(client.session, handles), result) << size;
  }
}

TEST(Replies, ThatBreakOffAreNoSuccess) {
  for (const Recorded& recorded : recordedReplies()) {
    SCOPED_TRACE(recorded.sample->name);
    for (std::size_t length = 0; length < recorded.reply.size(); ++length) {
      Bytes part(recorded.reply.begin(), recorded.reply.begin() + length);
      // Without this flag the client has to wait for more, and the Replay has nothing more to
      // give. Up to a length of 10 the part has no flag byte.
      if (length > flagsPlace) part[flagsPlace] &= ~kx::flowLast;
      // The partner claims success, so a failure can only come from the missing rest.
      if (length >= kx::verbHeaderLength) raw::set(part, kx::apiCompCode, length % 2);  // OK or a warning
      Replay replay({part});
      recorded.sample->call(replay.session, replay.handles);
      ASSERT_EQ(replay.session.compCode, KXCC_FAILED) << length;
      ASSERT_EQ(replay.session.reason, KXRC_CONNECTION_BROKEN) << length;
      ASSERT_TRUE(replay.session.isBroken());
    }
  }
}

TEST(Replies, ThatEndTooEarlyAreNoSuccess) {
  for (const Recorded& recorded : recordedReplies()) {
    SCOPED_TRACE(recorded.sample->name);
    std::size_t shortest = recorded.reply.size();
    for (std::size_t length = recorded.reply.size(); length >= kx::tshLength; --length) {
      Bytes part(recorded.reply.begin(), recorded.reply.begin() + length);
      // Unlike in the test before, the header agrees with the shortened segment, which still
      // claims to be complete.
      setLength(part);
      Replay replay({part});
      recorded.sample->call(replay.session, replay.handles);
      if (replay.session.compCode != KXCC_FAILED) {
        // The lengths that succeed must follow each other without a gap, from the full one
        // downwards. If 100 and 99 succeed and 98 fails, a success at 97 is caught, as 99 is not
        // 98.
        ASSERT_EQ(shortest, length == recorded.reply.size() ? length : length + 1);
        shortest = length;
      }
    }
    // Each sample says how many bytes at its end the client can do without.
    EXPECT_EQ(recorded.reply.size() - shortest, recorded.sample->dispensable);
  }
}

// Counts and lengths that the partner makes up. What fits is taken; what cannot be breaks the exchange off.
TEST(Replies, WithWrongNumbersAreTakenAsFarAsTheyFit) {
  using standin::Field;
  // A reason of 0 means that the client copes with the number. So a character length of 900 is
  // accepted, while -1 breaks the connection.
  const struct {
    const char* sample;
    Field field;
    std::int32_t number;
    std::int32_t reason;
  } cases[] = {
      {"inquire", Field::selectorCount, 9, 0},
      {"inquire", Field::integerCount, 9, 0},
      {"inquire", Field::characterLength, 900, 0},
      {"inquire", Field::characterLength, -1, 2009},
      {"get", Field::dataLength, 10, 2009},
      {"get", Field::dataLength, -1, 2009},
      {"open", Field::multicastLength, 20, 2563},  // it ends before the group address
      {"open", Field::multicastLength, 0x7FFFFFFF, 2009},
      {"open", Field::multicastLength, -1, 2009},
      {"open", Field::resolvedTextOffset, 100000, 0},
      {"open", Field::resolvedTextLength, 100000, 0},
      {"open", Field::returnedTextOffset, 100000, 0},
      {"open", Field::returnedTextLength, -1, 0},
      {"service provider", Field::userBlockLength, 1000, 0},
      {"service provider", Field::outputBlockLength, 1000, 0},
      {"service provider", Field::outputBlockLength, -1, 2009},
      {"recover", Field::branchCount, 100, 0},
      {"recover", Field::branchCount, -1, 2009},
  };
  SampleQueueManager queueManager;
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.sample) + " " + std::to_string(static_cast<int>(c.field)) + " " +
                 std::to_string(c.number));
    const auto sample = std::ranges::find(verbSamples(), c.sample, &VerbSample::name);
    SampleClient client(queueManager);
    const SampleHandles handles = client.prepareFor(sample->step);
    // Set only after the preparation, so that it meets the sample itself and not a verb that leads
    // up to it.
    queueManager.failNext(sample->step, {.numbers = {{c.field, c.number}}});
    sample->call(client.session, handles);
    EXPECT_EQ(client.session.reason, c.reason);
    // Reason 2563 fails the verb alone; the connection survives it.
    EXPECT_EQ(client.session.isBroken(), c.reason == 2009);
  }
}

// They lie in front of the message, and their block tells how long it is.
TEST(Replies, MayHavePropertiesThatNobodyAskedFor) {
  constexpr std::size_t headerLength = 12;
  constexpr std::size_t options =
      kx::verbHeaderLength + offsetof(KXMD, GroupId);  // behind a short descriptor
  const Recorded& get = recordedReply("get");
  // The length claimed, the bytes really there, and whether the two go together. A claim of 11 is
  // less than the block's own header, and 1000 is more than the 500 present.
  const std::tuple<std::int32_t, std::size_t, bool> cases[] = {
      {12, 12, true}, {20, 20, true},  {1000, 1000, true},       {1000, 500, false},      {11, 12, false},
      {0, 12, false}, {-1, 12, false}, {-0x7FFFFFFF, 12, false}, {0x7FFFFFFF, 12, false},
  };
  for (const auto& [length, there, isRight] : cases) {
    SCOPED_TRACE(std::to_string(length) + " of " + std::to_string(there));
    Bytes properties(there);
    raw::set(properties, 0, "MPH ");
    // The length is the last number in the header of the block, at offset 8.
    raw::set(properties, headerLength - sizeof length, length);
    Bytes reply = get.reply;
    // A message handle that is not zero announces the properties.
    reply[options + offsetof(KXGMO, MsgHandle)] |= 1;
    reply.insert(reply.begin() + options + sizeof(KXGMO), properties.begin(), properties.end());
    setLength(reply);
    Replay replay({reply});
    const std::string result = get.sample->call(replay.session, replay.handles);
    EXPECT_EQ(replay.session.reason, isRight ? KXRC_NONE : KXRC_CONNECTION_BROKEN);
    if (isRight) {
      // The properties are passed over, and the message behind them arrives unchanged.
      EXPECT_EQ(result, get.result);
    }
  }
}

// Each of the two lengths could be right.
TEST(Replies, HoldNoTransactionIdentifierThatIsTooLong) {
  const Recorded& recover = recordedReply("recover");
  Bytes reply = recover.reply;
  // Room for the two numbers, the two length bytes and 200 bytes of identifier. With 100 for each
  // part nothing is missing, so only the sum can give the reply away.
  reply.resize(kx::verbHeaderLength + 2 * sizeof(std::int32_t) + 2 + 200);
  raw::set(reply, kx::verbHeaderLength, 1);
  reply[kx::verbHeaderLength + 8] = reply[kx::verbHeaderLength + 9] = 100;
  setLength(reply);
  Replay replay({reply});
  recover.sample->call(replay.session, {});
  EXPECT_EQ(replay.session.reason, KXRC_CONNECTION_BROKEN);
}

TEST(Replies, ThePartnerMayAskForSomethingInBetween) {
  const Bytes heartbeat = raw::segment(9, kx::flowAnswerExpected, 28);
  const Bytes keyReset = raw::segment(11, 0, 28);
  const Bytes status = raw::segment(5, kx::flowClose, 28);
  const Bytes unknown = raw::segment(12, 0, 28);
  const Recorded& commit = recordedReply("commit");

  Replay answered({heartbeat, keyReset, heartbeat, commit.reply});
  commit.sample->call(answered.session, {});
  EXPECT_EQ(answered.session.reason, 0);
  // The request itself and one answer to each of the three segments in between.
  ASSERT_EQ(answered.sent.size(), 4U);
  // The answer to a heartbeat does not ask for an answer in turn, or the two sides would never
  // stop.
  EXPECT_EQ(answered.sent[1], raw::segment(9, 0, 28));
  EXPECT_EQ(answered.sent[2], raw::segment(5, kx::flowKeyResetDone, 28));

  for (const Bytes& end : {status, unknown, recordedReply("close").reply}) {
    // The right reply waits behind the wrong segment, but the client must not go on to it.
    Replay ended({end, commit.reply});
    commit.sample->call(ended.session, {});
    EXPECT_EQ(ended.session.reason, KXRC_CONNECTION_BROKEN);
    // Only the close that the partner announces counts as orderly; the unknown segment and the
    // reply to another verb are failures of the exchange.
    EXPECT_EQ(ended.session.failure == 0, end == status);
    EXPECT_EQ(ended.session.session.ReceivedLast, 0U);
  }
}

// Whatever the bytes say, nothing is written or read outside the blocks, and every verb ends.
TEST(Replies, OfRandomBytesDoNoHarm) {
  // A fixed seed, so a round that fails can be repeated.
  std::mt19937 random(20240101);
  const auto upTo = [&](std::size_t limit) { return random() % limit; };
  for (const Recorded& recorded : recordedReplies()) {
    SCOPED_TRACE(recorded.sample->name);
    for (int round = 0; round < 1000; ++round) {
      Bytes reply = recorded.reply;
      for (std::size_t changes = 1 + upTo(4); changes > 0; --changes) {
        // The bytes in front of the flags stay as they are; the length among them is set again
        // below.
        const std::size_t at = flagsPlace + upTo(reply.size() - flagsPlace);
        static constexpr std::int32_t numbers[] = {-1, 0, 1, 2, 0x7FFFFFFF, 0x10000, -0x7FFFFFFF};
        if (upTo(2) == 0 && at + 4 <= reply.size()) {
          // Rounded down to a multiple of four, to hit a whole number: 30 becomes 28. The values
          // lie at the edges where sums and comparisons tend to go wrong.
          raw::set(reply, at & ~std::size_t{3}, numbers[upTo(std::size(numbers))]);
        } else {
          reply[at] = static_cast<std::uint8_t>(random());
        }
      }
      // One reply in four is also cut, but never to less than a header.
      if (upTo(4) == 0) reply.resize(kx::tshLength + upTo(reply.size() - kx::tshLength));
      setLength(reply);
      Replay replay(upTo(2) == 0 ? std::vector<Bytes>{reply}
                                 : inPieces(reply, 44 + upTo(400), 1 + upTo(100)));
      // No result is expected, because a changed reply may still be a valid one. What counts is
      // that the call returns.
      recorded.sample->call(replay.session, replay.handles);
    }
  }
}

}  // namespace
