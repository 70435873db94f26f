// How requests are cut into segments, and what is refused before anything is sent.
#include <gtest/gtest.h>

#include "tests/client/flows/sample_client.h"

using kx::VerbRequest;
using raw::Bytes;

namespace {

// The queue manager takes the segments apart with a reader of its own, and tells what is not where it
// belongs.
TEST(Requests, AreCutWhereTheQueueManagerExpectsIt) {
  SampleQueueManager queueManager;
  SampleClient client(queueManager);
  client.connect();
  // More than the largest segment below, which is 1090 bytes, so each put needs several segments.
  const std::string data(1500, 'd');
  const kx::PutBuffer buffer{data.data(), static_cast<std::int32_t>(data.size())};
  char topic[] = "/and/some/more";
  // Steps of 13 move the cuts through all remainders of four, so that they fall at ever different
  // places of the structures.
  for (std::uint32_t size = 440; size < 1100; size += 13) {
    SCOPED_TRACE(size);
    client.session.session.MaxSize = size;
    // Runs through 2, 0 and 1: 440 leaves 2, 453 leaves 0 and 466 leaves 1.
    client.session.session.ExitSpace = size % 3;
    // The structures are made anew for each size, so that nothing a reply wrote into them travels
    // with the next request.
    KXOD object = KXOD_DEFAULT;
    object.Version = 4;
    object.ObjectType = KXOT_TOPIC;
    std::strcpy(object.ObjectName, "NEWS");
    // The array has 15 bytes with its NUL, so the length takes values from 0 to 14, and what
    // follows the text moves with it. 440 gives 5 and 453 gives 3.
    object.ObjectString = {topic, 0, 0, static_cast<std::int32_t>(size % sizeof topic), KXCCSID_DEFAULT};
    KXMD descriptor = KXMD_DEFAULT;
    KXPMO options = KXPMO_DEFAULT;
    options.Version = 3;
    ASSERT_EQ(client.session.call({.Type = kx::requestPut1,
                                   .Od = &object,
                                   .Md = &descriptor,
                                   .Pmo = &options,
                                   .PutBuffers = &buffer,
                                   .PutBufferCount = 1}),
              0);
  }
  EXPECT_EQ(queueManager.problems(), "");
}

// A partner that only listens.
struct Listener {
  std::vector<Bytes> segments;
  // Sent segments are collected in order, and each receive gives an empty segment. A call that
  // gets as far as sending therefore finds no reply, and the tests look at the segments instead of
  // its result.
  FlowSession session{
      {[this](const Bytes& segment) { segments.push_back(segment); }, [] { return Bytes(); }}};
  KXOD object = KXOD_DEFAULT;
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  kx::PutBuffer buffer{"0123456789", 10};
  // Points to the members above, so a test alters the request by altering them. A copy of a
  // listener would still point into the first one.
  VerbRequest put{.Type = kx::requestPut1,
                  .Od = &object,
                  .Md = &descriptor,
                  .Pmo = &options,
                  .PutBuffers = &buffer,
                  .PutBufferCount = 1};
};

TEST(Requests, FillTheirSegmentsOnASharedSocket) {
  Listener listener;
  listener.session.session.ConvPerSocket = 10;
  // 590 less 11 for the exit leaves 579, and on a shared socket the segments are a multiple of
  // four long, which makes 576.
  listener.session.session.MaxSize = 590;
  listener.session.session.ExitSpace = 11;
  const std::string data(1001, 'd');
  listener.buffer = {data.data(), 1001};
  listener.session.call(listener.put);

  ASSERT_EQ(listener.segments.size(), 4U);
  std::string sent;
  for (const Bytes& segment : listener.segments) {
    EXPECT_EQ(segment.size() % 4, 0U);
    EXPECT_LE(segment.size(), 576U);
    // Each segment repeats the transmission header; without it the pieces join into the request as
    // it was before the cutting.
    sent += raw::text(segment, kx::tshLength, segment.size() - kx::tshLength);
  }
  EXPECT_EQ(listener.segments[0][kx::tshFlags1], kx::flowFirst);
  EXPECT_EQ(listener.segments[1][kx::tshFlags1], 0);
  EXPECT_EQ(listener.segments[3][kx::tshFlags1], kx::flowLast);
  // 1001 bytes are filled up with three NULs to 1004, the next multiple of four.
  EXPECT_TRUE(sent.ends_with(data + std::string(3, '\0')));
}

TEST(Requests, ThatCannotBeSentAreRefusedBeforehand) {
  // Each case starts with a new listener and a request that could be sent, so the reason comes
  // from the one change. No segment may have left by then, since a partner could not take back
  // half a request.
  const auto refusal = [](const std::function<void(Listener&)>& change) {
    Listener listener;
    change(listener);
    const std::int32_t reason = listener.session.call(listener.put);
    EXPECT_EQ(listener.session.compCode, KXCC_FAILED);
    EXPECT_TRUE(listener.segments.empty());
    return reason;
  };
  EXPECT_EQ(refusal([](Listener& l) { l.session.work.pSess = nullptr; }), KXRC_CONNECTION_BROKEN);
  EXPECT_EQ(refusal([](Listener& l) { l.session.session.MaxSize = 375; }), KXRC_BUFFER_LENGTH_INVALID);
  EXPECT_EQ(refusal([](Listener& l) {
              l.object.Version = 4;  // longer than the room in a segment
              l.session.session.MaxSize = 400;
            }),
            KXRC_BUFFER_LENGTH_INVALID);
  // The message has 10 bytes, one more than the channel now allows.
  EXPECT_EQ(refusal([](Listener& l) { l.session.definition.Cd.MaxMsgLength = 9; }), KXRC_DATA_LENGTH_INVALID);
  EXPECT_EQ(refusal([](Listener& l) { l.put.Pmo = nullptr; }), KXRC_PUT_OPTIONS_INVALID);
  EXPECT_EQ(refusal([](Listener& l) { l.put.Md = nullptr; }), KXRC_MESSAGE_DESCRIPTOR_INVALID);
  EXPECT_EQ(refusal([](Listener& l) { l.options.Options = KXPMO_MD_FOR_OUTPUT_ONLY; }),
            KXRC_MESSAGE_DESCRIPTOR_INVALID);
  // Two changes belong together here: it is the chance of a reconnection that makes the logical
  // order a ground for refusal.
  EXPECT_EQ(refusal([](Listener& l) {
              l.options.Options = KXPMO_LOGICAL_ORDER;
              l.session.connection.ReconnectStatus = kx::reconnectPossible;
            }),
            KXRC_OPTION_NOT_RECONNECTABLE);
  EXPECT_EQ(refusal([](Listener& l) {
              l.options.Version = 3;
              l.options.NewMsgHandle = 5;
            }),
            KXRC_MESSAGE_HANDLE_INVALID);
  // This session has opened nothing, so no handle 77 can be found.
  EXPECT_EQ(refusal([](Listener& l) {
              l.options.Options = KXPMO_PASS_ALL_CONTEXT;
              l.options.ContextHandle = 77;
            }),
            KXRC_CONTEXT_HANDLE_INVALID);
  // Lives outside the lambda because the request keeps only its address, which is read after the
  // change has returned.
  const std::string longInfo(256, 'x');
  EXPECT_EQ(refusal([&](Listener& l) { l.put = {.Type = kx::requestXaOpen, .XaInfo = longInfo.c_str()}; }),
            KXRC_NOT_SUPPORTED);
}

TEST(Requests, ADisconnectFromAnOldQueueManagerIsSilent) {
  Listener listener;
  // At this level the call succeeds without a segment, and so without waiting for a reply.
  listener.session.session.ProtocolLevel = 3;
  EXPECT_EQ(listener.session.call({.Type = kx::requestDisconnect}), 0);
  EXPECT_TRUE(listener.segments.empty());
}

TEST(Requests, ConnectsGrowWithTheProtocolLevel) {
  // Pairs of protocol level and length of the whole segment. From level 10 to 13 nothing is added.
  const std::pair<std::uint8_t, std::size_t> lengths[] = {{2, 156}, {7, 164}, {9, 304}, {10, 376}, {13, 376}};
  for (const auto& [level, length] : lengths) {
    Listener listener;
    listener.session.session.ProtocolLevel = level;
    const std::string name(48, ' ');
    listener.session.call(
        {.Type = kx::requestConnect, .QMgrName = name.c_str(), .ConnectOptions = 0x80 | 0x100});
    ASSERT_EQ(listener.segments.size(), 1U);
    EXPECT_EQ(listener.segments[0].size(), length);
    // The segment of level 2 ends at 156, before this field. Of the two options given only 0x100
    // arrives in it; 0x80 is left out.
    if (level >= 3) {
      EXPECT_EQ(raw::number(listener.segments[0], 160), 0x100);
    }
  }
}

}  // namespace
