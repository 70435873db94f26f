// Segments on their way between the socket and its conversations.
#include "tests/client/sharing/shared_socket.h"

#include <malloc.h>

#include <mutex>
#include <random>
#include <vector>

#include "lib/client/sharing/members.h"

namespace {

using kx::conversationBroken;

// One segment and the first five bytes of the next are handed to share, and the partner sends the
// rest. Both must come out whole and in order, so bytes left over from before the sharing must not
// be lost or read twice.
TEST_F(SharedSocket, BeginsWithWhatHasArrivedAlready) {
  Member first;
  const auto whole = memberSegment(1, 0, "whole");
  const auto begun = memberSegment(1, 0, "begun");
  // Five bytes hold the four letters of the form and one byte of the length, so the length itself
  // has to be put together from both parts.
  share(first, 0, whole + begun.substr(0, 5));
  ASSERT_TRUE(partner.send(begun.substr(5)));
  std::string body;
  EXPECT_EQ(0, first.receive(&body));
  EXPECT_EQ("whole", body);
  EXPECT_EQ(0, first.receive(&body));
  EXPECT_EQ("begun", body);
  partner.end();
}

TEST_F(SharedSocket, StaysUnsharedWhenForeignDataFollowTheAnswer) {
  Member first;
  open(first);
  // One send carries both, so the foreign bytes follow the answer in the stream without a gap.
  ASSERT_TRUE(partner.send(makeSegment("answer") + "foreign data"));
  EXPECT_EQ(kx::badDataReceived, startSharing(first));
  // A refused start must leave the conversation as it was, without a primary conversation and
  // without the option.
  EXPECT_EQ(nullptr, first.conversation()->pPrimaryConv);
  EXPECT_FALSE(kx::hasOption(first.conversation(), kx::convShared));
}

TEST_F(SharedSocket, SegmentsGoToWhoeverIsMeant) {
  std::mutex lock;
  std::string unawaited;
  // Collects what reaches the callback as "conversation,request:body". The lock keeps appends
  // apart if calls come from different threads.
  onData = [&](const kx::CONV* member, std::uint32_t request, std::string_view body) {
    const std::lock_guard hold(lock);
    unawaited += std::to_string(member->ConversationId) + "," + std::to_string(request) + ":" +
                 std::string(body) + " ";
  };
  Member first, third;
  share(first);
  // The join waits for the partner's answer, which this thread has to send, so it runs on a thread
  // of its own. A failed ASSERT in the lambda leaves just the lambda.
  std::thread joining([&] { ASSERT_EQ(0, third.join(first.conversation())); });
  const auto start = arrivalAt(partner);
  EXPECT_EQ("TSHC", start.form);
  EXPECT_EQ(actionStart, start.action());
  EXPECT_EQ(3U, start.actionConversation());
  ASSERT_TRUE(
      partner.send(memberSegment(3, 0, actionBody(actionStarted, 3, 70, 80), kx::segmentSocketAction)));
  joining.join();
  // The two parameters of the started action, 70 and 80, must end up here.
  EXPECT_EQ(70U, third.session->PartnerThreadId);
  EXPECT_EQ(80U, third.session->PartnerTraceId);

  std::string reply;
  std::thread asking([&] { EXPECT_EQ(0, third.exchange("question", &reply)); });
  const auto question = arrivalAt(partner);
  EXPECT_EQ("TSHM", question.form);
  EXPECT_EQ(3U, question.conversation);
  // The answer below has to carry this number, 3, to find the waiting exchange.
  EXPECT_EQ(3U, question.request);

  auto ebcdic = memberSegment(3, 0, "slot");
  // These four bytes spell TSHM in EBCDIC. The form must be recognised in either character set.
  ebcdic.replace(0, 4, "\xE3\xE2\xC8\xD4");
  // Of the seven segments, "one" and "two" go to the callback and "answer" to the exchange waiting
  // with request 3. Request 0 fills a slot: "slot" that of conversation 3, and "plain", which
  // names no conversation, that of the first. "nobody's" and "unknown" must vanish without harm.
  ASSERT_TRUE(partner.send(memberSegment(3, 1, "one") + memberSegment(1, 2, "two") +
                           memberSegment(3, 5, "nobody's") + memberSegment(5, 0, "unknown") +
                           memberSegment(3, 3, "answer") + ebcdic + makeSegment("plain")));
  asking.join();
  EXPECT_EQ("answer", reply);
  EXPECT_EQ(0, third.receive(&reply));
  EXPECT_EQ("slot", reply);
  EXPECT_EQ(0, first.receive(&reply));
  EXPECT_EQ("plain", reply);
  // The string is read without the lock. That relies on "plain" having been sent last: once it is
  // received, the segments before it have been dealt with.
  EXPECT_EQ("3,1:one 1,2:two ", unawaited);
  // The callback refers to locals of this test, so it is taken away before they go.
  onData = nullptr;
  partner.end();
}

TEST_F(SharedSocket, ADataCallbackTakesOnlyWhatFollowsForItsRequest) {
  takesFollowers = true;
  std::string taken;
  onData = [&](const kx::CONV*, std::uint32_t request, std::string_view body) {
    taken += std::to_string(request) + std::string(body) + " ";
  };
  Member first;
  share(first);
  const std::string large(30000, 'x');  // so that a segment is cut by the end of a read
  constexpr int rounds = 20, segments = 7;
  callsWithData = 0;
  for (int i = 0; i < rounds; ++i) {
    taken.clear();
    // Requests 2 and 4, an unknown conversation and the replies for request 0 interrupt each other
    // here. A callback that takes what follows must stop where another request or conversation
    // begins, or the order in the string below would change.
    ASSERT_TRUE(partner.send(memberSegment(1, 2, "a") + memberSegment(1, 2, "b") + memberSegment(1, 4, "c") +
                             memberSegment(1, 2, "d") + memberSegment(9, 2, "unknown") +
                             memberSegment(1, 0, "reply") + memberSegment(1, 2, "e") +
                             memberSegment(1, 2, large) + memberSegment(1, 2, "f") +
                             memberSegment(1, 0, "end")));
    std::string reply;
    ASSERT_EQ(0, first.receive(&reply));
    EXPECT_EQ("reply", reply);
    ASSERT_EQ(0, first.receive(&reply));
    EXPECT_EQ("end", reply);
    EXPECT_EQ("2a 2b 4c 2d 2e 2" + large + " 2f ", taken);
  }
  // Seven segments of each round are meant for the callback, so 20 rounds would make 140 calls if
  // each came alone. Fewer calls show that some were taken together; how many depends on how the
  // reads fall, hence no exact number.
  EXPECT_LT(callsWithData, rounds * segments);
  onData = nullptr;
  takesFollowers = false;
  partner.end();
}

// What nobody reads any more makes room for what comes.
TEST_F(SharedSocket, SegmentsLeaveNoMemoryBehind) {
  takesFollowers = true;
  Member first;
  share(first);
  const std::string body(30000, 'x');
  // Each pass sends six bodies that nobody reads, 180000 bytes in all, and then one that is
  // received. Its arrival shows that the six before it have been handled.
  const auto pass = [&] {
    for (const std::uint32_t conversation : {1, 9})  // the second one does not exist
      for (const std::uint32_t request : {1, 2, 5})
        ASSERT_TRUE(partner.send(memberSegment(conversation, request, body)));
    ASSERT_TRUE(partner.send(socketSegment(200) + memberSegment(1, 0, body)));
    std::string received;
    ASSERT_EQ(0, first.receive(&received));
  };
  // Buffers may grow to their lasting size during these passes, before the memory is measured.
  for (int i = 0; i < 10; ++i) pass();
  const auto before = mallinfo2().uordblks;
  for (int i = 0; i < 100; ++i) pass();
  // If one body of 30000 bytes stayed behind in each pass, 100 passes would add 3000000 bytes, far
  // above the 200000 allowed.
  EXPECT_LT(mallinfo2().uordblks, before + 200000);
  takesFollowers = false;
  partner.end();
}

TEST_F(SharedSocket, AFullSlotHoldsTheOthersBackUntilItsMemberEnds) {
  Member first, third;
  share(first);
  // The echo takes the socket over, so the fixture's partner is not used again in this test.
  EchoPartner echo(std::move(partner));
  ASSERT_EQ(0, third.join(first.conversation()));
  ASSERT_EQ(0, third.send("1"));
  // The third member receives nothing, so the first echo fills its slot and the second finds it
  // full. The echo of "mine" comes behind them in the same stream and is held back.
  ASSERT_EQ(0, third.send("2"));
  ASSERT_EQ(0, first.send("mine"));
  while (!kx::hasOption(third.conversation(), kx::convWaitingForSlot)) std::this_thread::yield();
  // Leaving has to release the wait for the slot; otherwise the receive below would never get its
  // message.
  third.leave();
  std::string body;
  EXPECT_EQ(0, first.receive(&body));
  EXPECT_EQ("mine", body);
  first.leave();
}

// The partner may still send to a conversation whose end it has not noticed.
TEST_F(SharedSocket, LateSegmentsHarmNobody) {
  Member first, third;
  share(first);
  std::thread joining([&] { ASSERT_EQ(0, third.join(first.conversation())); });
  EXPECT_EQ(actionStart, arrivalAt(partner).action());
  ASSERT_TRUE(partner.send(memberSegment(3, 0, "", kx::segmentStatus)));  // accepts, too
  joining.join();
  third.leave();
  const auto end = arrivalAt(partner);
  EXPECT_EQ(actionEnd, end.action());
  EXPECT_EQ(3U, end.actionConversation());

  // Conversation 3 has gone on this side, yet data for it arrive, and then an end that asks for an
  // answer. Both must be passed over so that "mine" still reaches the first member.
  ASSERT_TRUE(partner.send(memberSegment(3, 0, "late") +
                           actionSegment(actionEnd, 3, 0, kx::flowAnswerExpected) +
                           memberSegment(1, 0, "mine")));
  std::string body;
  EXPECT_EQ(0, first.receive(&body));
  EXPECT_EQ("mine", body);
  partner.end();
}

TEST_F(SharedSocket, WhatMakesNoSenseEndsTheSocket) {
  // An action takes 20 bytes, five words, and this body has ten.
  const std::string cut = socketSegment(kx::segmentSocketAction, 0, "0123456789");
  auto tooLong = memberSegment(1, 0, "");
  // The length of the whole segment stands at offset 4; this one claims nearly 2 GB.
  tooLong.replace(4, 4, bigEndian(0x7FFFFFFF));
  for (const auto& nonsense :
       {std::string("GET / HTTP"), cut, tooLong, actionSegment(0), actionSegment(actionStart, 5),
        actionSegment(actionStarted, 1), actionSegment(10)}) {
    SCOPED_TRACE(nonsense);
    // Every case ends its socket, so each starts with a new member and shares anew.
    Member first;
    share(first);
    // Behind a sound segment, so that this one is found by the receive thread and not by the transport.
    ASSERT_TRUE(partner.send(socketSegment(200) + nonsense));
    std::string body;
    // The receive learns of the end, and a later send must fail the same way instead of waiting or
    // writing. The partner then reads nothing, because the socket has been closed.
    EXPECT_EQ(conversationBroken, first.receive(&body));
    EXPECT_EQ(conversationBroken, first.send("more"));
    EXPECT_EQ("", partner.receive(1)) << "the socket is still open";
    partner.end();
  }
}

// Sound segments in any order, with anything in them: the socket goes on or ends, and nobody waits for ever.
TEST_F(SharedSocket, SurvivesWhateverThePartnerSays) {
  static std::mt19937 random(20240101);  // a repeated test goes on with other segments
  const auto below = [](std::uint32_t limit) { return static_cast<std::uint32_t>(random() % limit); };
  const auto anySegment = [&] {
    constexpr std::uint8_t types[] = {kx::segmentStatus,       kx::segmentHeartbeat,
                                      kx::segmentSocketAction, kx::segmentAsyncMessage,
                                      kx::segmentNotify,       kx::replyTo(kx::requestGet)};
    // With 20 to 119 bytes there is always room for the action body that may replace the first 20.
    std::string body(20 + below(100), '\0');
    // The first factor is 0 or 1, so about half of the bytes are zero.
    for (char& byte : body) byte = static_cast<char>(below(2) * below(256));
    // Half of the bodies begin as a well-formed action with a code from 0 to 10 and a conversation
    // from 0 to 3, so that codes in use and others both occur.
    if (below(2) == 0) body.replace(0, 20, actionBody(below(11), below(4), below(3)));
    const auto type = types[below(std::size(types))];
    // One segment in three belongs to the socket, the others to conversation 1, 3 or 5, of which
    // only 1 has a member here.
    auto segment = below(3) == 0 ? socketSegment(type, static_cast<std::uint8_t>(below(4)), body)
                                 : memberSegment(1 + 2 * below(3), below(6), body, type);
    if (below(8) == 0) segment.replace(0, 4, "\xE3\xE2\xC8\xD4");
    return segment;
  };
  for (int round = 0; round < 100; ++round) {
    Member first;
    share(first);
    std::string segments = socketSegment(200);
    for (auto count = below(10); count > 0; --count) segments += anySegment();
    // "last" ends the receive loop below if the socket has survived; if not, the failing receive
    // ends it.
    ASSERT_TRUE(partner.send(segments + memberSegment(1, 0, "last")));
    std::string reply, body;
    std::thread asking([&] {
      while (first.exchange("question", &reply) == 0) continue;
    });
    while (body != "last" && first.receive(&body) == 0) continue;
    // Comes before the join, because the asking thread stops only when an exchange fails.
    partner.end();
    asking.join();
  }
}

}  // namespace
