/*
 * Follows conversations as they join a shared socket, are refused, end, or lose the socket under
 * them. Calls that wait for the partner run in a thread of their own, while the test reads the
 * request and sends the answer that lets them go on. Conversations take odd numbers, beginning
 * with 1 for the one that opened the socket. A join that returns 0 but leaves no conversation
 * means that this socket takes no more and the caller needs another. Counts of threads and
 * descriptors before and after show whether a socket was given back.
 */
#include <dirent.h>

#include <atomic>
#include <chrono>
#include <vector>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/conversation_locks.h"
#include "tests/client/sharing/longest_news.h"
#include "tests/client/sharing/shared_socket.h"

namespace {

using kx::conversationBroken;

// The count includes the entries "." and ".." and, for descriptors, the one that opendir itself
// holds, so only the difference between two counts means something.
int entriesIn(const char* directory) {
  DIR* entries = opendir(directory);
  int count = 0;
  while (readdir(entries) != nullptr) ++count;
  closedir(entries);
  return count;
}
int descriptors() {
  return entriesIn("/proc/self/fd");
}
int threads() {
  return entriesIn("/proc/self/task");
}
// The system goes on showing a thread for a moment after its end.
bool reachesThreads(int expected) {
  // Ten thousand tries of a millisecond each allow at least ten seconds.
  for (int tries = 0; tries < 10000 && threads() != expected; ++tries) kx::sleepMilliseconds(1);
  return threads() == expected;
}

class JoiningAndEnding : public SharedSocket {
 protected:
  // What the partner says to the next conversation that joins the first one's socket.
  std::int32_t joinAnswered(Member& member, const Member& first,
                            const std::function<std::string(std::uint32_t)>& answer) {
    std::int32_t result = -1;
    // The join blocks until it is answered. Its result may be read only after joining.join().
    std::thread joining([&] { result = member.join(first.conversation()); });
    const auto start = arrivalAt(partner);
    // A failed check must not leave the function here: destroying a thread that has not been
    // joined ends the process. EXPECT goes on, and ASSERT would not compile in a function that
    // returns a value.
    EXPECT_EQ(actionStart, start.action());
    lastId = start.actionConversation();
    EXPECT_TRUE(partner.send(answer(lastId)));
    joining.join();
    return result;
  }
  static std::string accept(std::uint32_t id) {
    return memberSegment(id, 0, actionBody(actionStarted, id), kx::segmentSocketAction);
  }
  static std::string refuse(std::uint32_t id) {
    auto status = memberSegment(id, 0, "", kx::segmentStatus);
    // The header of a member segment has 8 more bytes ahead of its flags than the plain one that
    // the offset is made for.
    status[8 + kx::tshFlags1] = kx::flowError;
    return status;
  }

  // As a partner sends it whose numbers begin with the highest byte.
  static std::string turned(std::string action) {
    action[kx::tshByteOrder] = kx::byteOrderBigEndian;
    // Only the words behind the header are turned. The body must consist of whole words of four
    // bytes, or the loop would step past its end.
    for (auto word = action.begin() + kx::tshLength; word != action.end(); word += 4)
      std::reverse(word, word + 4);
    return action;
  }

  std::uint32_t lastId = 0;
};

TEST_F(JoiningAndEnding, ARefusedConversationLeavesTheSocketAsItWas) {
  Member first, other;
  share(first);
  EXPECT_EQ(kx::conversationRefused, joinAnswered(other, first, refuse));
  EXPECT_EQ(nullptr, other.conversation());
  // An action other than a start, and below a segment of another type, are no valid answers to a
  // join.
  EXPECT_EQ(kx::stateNotAllowed, joinAnswered(other, first, [](std::uint32_t id) {
              return memberSegment(id, 0, actionBody(6, id), kx::segmentSocketAction);
            }));
  EXPECT_EQ(kx::stateNotAllowed, joinAnswered(other, first, [](std::uint32_t id) {
              return memberSegment(id, 0, "", kx::segmentPing);
            }));
  EXPECT_EQ(0, joinAnswered(other, first, accept));
  // The three failed tries used up 3, 5 and 7: a number is not given out again at once.
  EXPECT_EQ(9U, lastId);
  // The failed tries must not be counted, or the socket would seem full too early.
  EXPECT_EQ(2U, first.conversation()->pPrimaryConv->NumCurrentConvs);
  partner.end();
}

// Its socket would otherwise stay open for ever.
TEST_F(JoiningAndEnding, ARefusedConversationMayBeTheLastOnItsSocket) {
  const int before = descriptors();
  Member first, other;
  share(first);
  // This runs between the request and its answer: the first conversation leaves while the other is
  // still joining, so the refusal finds that one the last on the socket.
  EXPECT_EQ(kx::conversationRefused, joinAnswered(other, first, [&](std::uint32_t id) {
              first.leave();
              EXPECT_EQ(actionEnd, arrivalAt(partner).action());
              return refuse(id);
            }));
  // Unlike after an ordinary refusal, the conversation stays with the member, whose leave() then
  // has to close the socket.
  ASSERT_NE(nullptr, other.conversation());
  // Leaving waits for the partner, which ends its side meanwhile.
  std::thread leaving([&] { other.leave(); });
  partner.end();
  leaving.join();
  EXPECT_EQ(before, descriptors());
}

TEST_F(JoiningAndEnding, AFullSocketSendsNewConversationsToAnother) {
  Member first, second, joined, homeless;
  share(first);
  kx::ccxSetMaxConvs(first.conversation(), 1);
  EXPECT_EQ(0, homeless.join(first.conversation()));
  EXPECT_EQ(nullptr, homeless.conversation());

  // Sharing the second socket assigns a new partner, so the first one is moved aside to keep its
  // end open.
  const LoopbackPartner firstPartner(std::move(partner));
  share(second);
  // The first socket is full and the second is now of another class than the 1 that share() sets,
  // so neither fits.
  kx::ccxSetConvClass(second.work, second.conversation(), 2);
  EXPECT_EQ(0, homeless.join(first.conversation()));
  EXPECT_EQ(nullptr, homeless.conversation());
  kx::ccxSetConvClass(second.work, second.conversation(), 1);
  // The join names the first conversation, but its request must arrive at the partner of the
  // second socket.
  EXPECT_EQ(0, joinAnswered(joined, first, accept));
  EXPECT_EQ(second.conversation()->pPrimaryConv, joined.conversation()->pPrimaryConv);

  // The partner has room for these two, and wants no more.
  ASSERT_TRUE(partner.send(actionSegment(actionNoMore, 0, 2) + actionSegment(actionNoMore) +
                           memberSegment(1, 0, "")));
  std::string body;
  // The data came behind both announcements, so they have taken effect once it is received.
  ASSERT_EQ(0, second.receive(&body));
  EXPECT_EQ(0, homeless.join(second.conversation()));
  EXPECT_EQ(nullptr, homeless.conversation());
  partner.end();
  shutdown(first.conversation()->Socket, SHUT_RDWR);
}

TEST_F(JoiningAndEnding, IdsServeAgainOnceTheyHaveRunOut) {
  Member first;
  share(first);
  // The echo answers by itself, so the joins below need no thread.
  EchoPartner echo(std::move(partner));
  // Numbers go up by two: the next is 0xFFFFFFFF, then the count wraps to 1, which the first
  // conversation still has, so 3 follows.
  first.conversation()->pPrimaryConv->ConversationId = 0xFFFFFFFD;
  Member last, again;
  ASSERT_EQ(0, last.join(first.conversation()));
  EXPECT_EQ(0xFFFFFFFF, last.conversation()->ConversationId);
  ASSERT_EQ(0, again.join(first.conversation()));
  EXPECT_EQ(3U, again.conversation()->ConversationId);
}

TEST_F(JoiningAndEnding, ThePartnerAcknowledgesAnEndOrMakesOne) {
  Member first, third;
  share(first);
  ASSERT_EQ(0, joinAnswered(third, first, accept));
  // The call returns only when the partner has answered the end, which this thread does below.
  std::thread ending([&] { EXPECT_EQ(0, kx::ccxEndConversationWait(third.work, third.conversation())); });
  const auto end = arrivalAt(partner);
  EXPECT_EQ(actionEnd, end.action());
  EXPECT_EQ(kx::flowAnswerExpected, end.flags);
  ASSERT_TRUE(partner.send(actionSegment(actionEnd, 3)));
  ending.join();
  third.leave();  // says it no second time

  std::string body;
  std::thread receiving([&] { EXPECT_EQ(conversationBroken, first.receive(&body)); });
  // Now the partner makes the end, with its numbers in the other byte order, so the receive breaks
  // only if they are turned back correctly.
  ASSERT_TRUE(partner.send(turned(actionSegment(actionEnd, 1, 0, kx::flowAnswerExpected))));
  receiving.join();
  EXPECT_EQ(conversationBroken, first.send(""));
  EXPECT_EQ(0, third.join(first.conversation()));
  EXPECT_EQ(nullptr, third.conversation()) << "the partner may close the socket now";
  std::thread leaving([&] { first.leave(); });
  // Leaving still sends a segment that names conversation 1, although the partner ended it.
  EXPECT_EQ(1U, arrivalAt(partner).actionConversation());
  partner.end();
  leaving.join();
}

// The socket ends with it: the exit may have kept something that the others need.
TEST_F(JoiningAndEnding, AnExitThatClosesItsChannelTellsThePartnerFirst) {
  static std::atomic<bool> hasTriedToJoin;
  // The callback has to be set before share(), which passes it on. It holds back the end of the
  // socket until the join below has been tried, so that the join meets a socket that is already
  // ending. It captures nothing, which is why the flag is static.
  onEvent = [](kx::Work*, kx::CONV*, kx::SocketEvent) {
    hasTriedToJoin.wait(false);
    return 0;
  };
  Member first, third, homeless;
  share(first);
  ASSERT_EQ(0, joinAnswered(third, first, accept));
  // This is what the data callback returns for data that no verb is waiting for, here for the
  // third conversation.
  answerToData = kx::closedByExit;
  ASSERT_TRUE(partner.send(memberSegment(3, 1, "unasked")));
  const auto end = arrivalAt(partner);
  EXPECT_EQ(actionEnd, end.action());
  EXPECT_EQ(3U, end.actionConversation());
  EXPECT_EQ(kx::flowAnswerExpected, end.flags);
  EXPECT_EQ(0, homeless.join(first.conversation()));
  EXPECT_EQ(nullptr, homeless.conversation());
  hasTriedToJoin = true;
  // A waiting thread wakes up only when it is notified; the store alone is not enough.
  hasTriedToJoin.notify_all();
  std::string body;
  EXPECT_EQ(conversationBroken, first.receive(&body));
  EXPECT_EQ("", partner.receive(1));
  // The value is static and would reach the tests that follow.
  answerToData = 0;
  partner.end();
}

TEST_F(JoiningAndEnding, AnEndIsNewsOnlyToAConnectionThatDidNotAskForIt) {
  static std::atomic<int> events;
  onEvent = [](kx::Work*, kx::CONV*, kx::SocketEvent) { return ++events; };
  Member first, third;
  share(first);
  ASSERT_EQ(0, joinAnswered(third, first, accept));
  third.leave();
  EXPECT_EQ(actionEnd, arrivalAt(partner).action());
  // The third conversation asked for its end itself, so there is no news yet.
  EXPECT_EQ(0, events);
  partner.end();
  while (events == 0) std::this_thread::yield();
  first.leave();
  // The loss of the socket was the one event; leaving afterwards must not add another.
  EXPECT_EQ(1, events);
}

TEST_F(JoiningAndEnding, TheLossOfTheSocketReachesEveryoneAtOnce) {
  std::thread([] {}).join();  // the first one may bring others, of a sanitizer
  const int threadsBefore = threads();
  const int descriptorsBefore = descriptors();
  std::vector<std::unique_ptr<Member>> members;
  for (std::uint32_t i = 0; i < mostConversations; ++i) members.push_back(std::make_unique<Member>());
  share(*members[0]);
  for (std::size_t i = 1; i < members.size(); ++i)
    ASSERT_EQ(0, joinAnswered(*members[i], *members[0], accept));

  std::vector<std::thread> waiting;
  for (std::size_t i = 0; i < members.size(); ++i)
    waiting.emplace_back([&, i] {
      std::string body;
      EXPECT_EQ(conversationBroken,
                i % 2 == 0 ? members[i]->receive(&body) : members[i]->exchange("", &body));
    });
  // The odd members exchange, so five segments arrive. Reading them makes sure that these members
  // have sent before the socket is lost.
  for (std::size_t i = 0; i < members.size() / 2; ++i) EXPECT_EQ("TSHM", arrivalAt(partner).form);
  const auto lost = std::chrono::steady_clock::now();
  partner.end();
  for (auto& thread : waiting) thread.join();
  EXPECT_LT(std::chrono::steady_clock::now() - lost, longestNews);
  // The members have to be gone before counting, since the socket and its thread last as long as
  // they use it.
  members.clear();
  EXPECT_TRUE(reachesThreads(threadsBefore));
  EXPECT_EQ(descriptorsBefore, descriptors());
}

// It is there, as its heartbeats show, but other connects wait meanwhile. The minute is cut to a second.
TEST_F(JoiningAndEnding, AStartThatIsNotAnsweredIsGivenUpAndEnded) {
  Member first, other;
  share(first, 300);
  std::thread joining([&] { EXPECT_EQ(kx::receiveTimedOut, other.join(first.conversation())); });
  const auto id = arrivalAt(partner).actionConversation();
  // The request has arrived, so the conversation exists. The loop then waits until the joining
  // thread has set its limit, which would otherwise overwrite the shorter one.
  kx::CONV* member = other.conversation();
  while (kx::sharedWord(member->LongestWait).load() == 0) std::this_thread::yield();
  {
    // The limit is changed and the event posted under the mutex of the slot, so that the waiting
    // thread wakes up and goes on with the new limit instead of sleeping out the old one.
    const kx::MutexHold hold(member->SlotMutex);
    EXPECT_EQ(60, kx::sharedWord(member->LongestWait).exchange(1));
    kx::xcsPostThreadEvent(member->ReadyEvent);
  }
  const auto end = arrivalAt(partner);
  joining.join();
  EXPECT_EQ(actionEnd, end.action());
  // The partner may still be working on the start, so the end has to name the same conversation.
  EXPECT_EQ(id, end.actionConversation());
  EXPECT_EQ(nullptr, other.conversation());
  partner.end();
}

TEST_F(JoiningAndEnding, APartnerThatStaysSilentIsNotWaitedForWithoutLimit) {
  Member first;
  share(first);
  EXPECT_EQ(60, kx::sharedWord(first.conversation()->pPrimaryConv->LongestWait).exchange(1));
  first.leave();
  EXPECT_EQ(actionEnd, arrivalAt(partner).action());
  // The end gets no answer, so after the shortened wait the socket is closed all the same.
  EXPECT_TRUE(arrivalAt(partner).ended());
}

}  // namespace
