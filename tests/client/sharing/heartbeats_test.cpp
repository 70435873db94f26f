/*
 * Checks how a shared socket notices that its partner is gone, and that it doesn't give up one
 * that still answers. The test plays the partner by hand: it reads what arrives, and answers or
 * stays silent. The interval given to share() decides who watches: with 1 the heartbeats come soon
 * enough for a test, and with 0 there are none, so that LongestWait limits a wait instead. Tests
 * cut that limit from 60 seconds to one.
 */
#include "tests/client/sharing/shared_socket.h"

#include "platform/common/text.h"
#include "platform/sockets/send_progress.h"

namespace {

using Heartbeats = SharedSocket;

TEST_F(Heartbeats, TheirFlagMeansTheOppositeAtLevelNine) {
  for (const int level : {9, 10, 13}) {
    SCOPED_TRACE(level);
    const std::uint8_t request = level == 9 ? 0 : 1;
    const std::uint8_t answer = level == 9 ? 1 : 0;
    Member first;
    first.session->ProtocolLevel = static_cast<std::uint8_t>(level);
    share(first);
    // Answers are not answered.
    ASSERT_TRUE(partner.send(socketSegment(kx::segmentHeartbeat, answer) +
                             socketSegment(kx::segmentHeartbeat, request) + memberSegment(1, 0, "")));
    std::string body;
    // This segment came behind both heartbeats, so they have been read by now. Exactly one answer
    // must then arrive ahead of "next"; a second one would take its place.
    ASSERT_EQ(0, first.receive(&body));
    ASSERT_EQ(0, first.send("next"));
    const auto heartbeat = arrivalAt(partner);
    EXPECT_EQ("TSHC", heartbeat.form);
    EXPECT_EQ(kx::segmentHeartbeat, heartbeat.type);
    EXPECT_EQ(answer, heartbeat.flags);
    EXPECT_EQ("next", arrivalAt(partner).body);
    partner.end();
  }
}

TEST_F(Heartbeats, APartnerThatStopsAnsweringIsGivenUp) {
  Member first;
  share(first, 1);
  std::string body;
  // The call blocks until the socket is given up, so it needs a thread while this one plays the
  // partner.
  std::thread waiting([&] { EXPECT_EQ(kx::conversationBroken, first.receive(&body)); });
  EXPECT_EQ(kx::segmentHeartbeat, arrivalAt(partner).type);
  ASSERT_TRUE(partner.send(socketSegment(200)));  // whatever comes is as good as an answer
  // A second heartbeat instead of the end shows that the segment of type 200 counted. This one
  // gets no answer, and the wait breaks.
  EXPECT_EQ(kx::segmentHeartbeat, arrivalAt(partner).type);
  waiting.join();
  EXPECT_TRUE(arrivalAt(partner).ended());
}

TEST_F(Heartbeats, ASenderThatThePartnerKeepsWaitingDoesNotHideThatItIsGone) {
  Member first;
  // The name has to be set before share(), which hands it to the conversation when it opens the
  // socket.
  kx::setField(definition.Cd.ChannelName, "STUCK");
  share(first, 1);
  // The limit is shared with other threads, hence the atomic exchange, which also checks the old
  // value.
  EXPECT_EQ(60, kx::sharedWord(first.conversation()->pPrimaryConv->LongestWait).exchange(1));
  // The partner reads nothing, so sending succeeds until the buffers are full and then has to
  // fail.
  std::int32_t result = 0;
  while (result == 0) result = first.send(std::string(30000, 'x'));
  // The end of the socket may come between two segments of a slow sender.
  EXPECT_TRUE(result == kx::sendFailed || result == kx::conversationBroken) << result;
  first.leave();
  EXPECT_NE(std::string::npos,
            dataDirectory().read("errors/error.log").find("Channel STUCK heard nothing from 127.0.0.1"));
}

// Without heartbeats nothing else would show that the partner is gone.
TEST_F(Heartbeats, ALeavingConversationWaitsForItsPartnerOnlyWhereTheyWatch) {
  Member watched, first, second;
  share(watched, 300);
  // With heartbeats agreed, the call must leave the conversation without a limit of its own.
  kx::cccLimitWaitsForEnd(watched.conversation());
  EXPECT_EQ(0, watched.conversation()->LongestWait);
  partner.end();

  for (Member* member : {&first, &second}) {
    share(*member);
    kx::cccLimitWaitsForEnd(member->conversation());
    EXPECT_EQ(60, std::exchange(member->conversation()->LongestWait, 1));
    std::string body;
    // The first member only receives and the second only sends, so that the limit is tried in both
    // directions.
    std::int32_t result = member == &first ? member->receive(&body) : 0;
    while (result == 0) result = member->send(std::string(30000, 'x'));
    EXPECT_EQ(member == &first ? kx::receiveTimedOut : kx::sendFailed, result);
    partner.end();
  }
}

TEST_F(Heartbeats, APartnerThatTakesNothingOfAFullBufferIsGivenUpWithinSeconds) {
  Member first;
  share(first, 1);
  const auto start = std::chrono::steady_clock::now();
  // Sends until at least 200000 are waiting, none of which the partner takes. Each send still has
  // to succeed, so the loss must show in the receive.
  const int socket = first.conversation()->Socket;
  while (kx::sendProgressOf(socket).Waiting < 200000) ASSERT_EQ(0, first.send(std::string(30000, 'x')));
  std::string body;
  EXPECT_EQ(kx::conversationBroken, first.receive(&body));
  // The bound is far above the interval of one second, to leave room for a slow machine.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
}

}  // namespace
