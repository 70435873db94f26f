#include "lib/remote/inbound_conversation.h"

#include <pthread.h>
#include <atomic>

#include "lib/client/conversation/conversation_totals.h"
#include "tests/comms/tcp/listening_conversation.h"

namespace {

// Sends the first segment back.
std::int32_t echo(kx::Work* work, const char* qmName, kx::CONV* conversation) {
  EXPECT_EQ("QM1", std::string(qmName));
  std::uint32_t length = 0;
  char* segment = nullptr;
  std::uint32_t transferState = 0;
  EXPECT_EQ(0, kx::cccReceive(work, conversation, &length, &segment, &transferState));
  EXPECT_EQ(0, kx::cccSend(work, conversation, length, segment, 0, &transferState));
  kx::ccxFreeMem(&conversation->Memory, segment);
  kx::cccFreeMem(work, conversation, kx::sessionEndFreeOptions);
  return 0;
}

class InboundConversation : public ListeningConversation {
 protected:
  InboundConversation() {
    // One of the client's settings is wrong where a test writes the file.
    setenv("KXCLNTCF", dataDirectory().file("client.ini").c_str(), 1);
    std::memcpy(config.QMgrName, "QM1", 4);
    listenOn("127.0.0.1");
  }

  ~InboundConversation() override { awaitResponders(); }

  static void awaitResponders() {
    const auto count = [](void* threads, const kx::ThreadControlBlock& thread) {
      *static_cast<int*>(threads) += &thread != kx::xihQueryThreadEntry2() ? 1 : 0;
    };
    for (int threads = 1; threads > 0;) {
      kx::sleepMilliseconds(1);
      threads = 0;
      if (!kx::tryVisitThreads(count, &threads)) threads = 1;
    }
  }

  // The next partner is there, and its thread begins.
  std::int32_t respond() {
    EXPECT_EQ(0, listen()) << errorText();
    const auto result = conversation->Transport.StartResponder(&work, conversation, &config);
    EXPECT_EQ(kx::noSocket, config.AcceptedHandle);
    return result;
  }
};

TEST_F(InboundConversation, IsAnsweredOnAThreadOfItsOwn) {
  kx::registerResponderStep(echo);
  const auto before = openDescriptors();
  ASSERT_EQ(0, respond());
  const auto segment = makeSegment("hello");
  EXPECT_TRUE(partner.send(segment));
  EXPECT_EQ(segment, partner.receive(segment.size()));
  EXPECT_EQ("", partner.receive(1));

  awaitResponders();
  partner.end();
  endListening();
  EXPECT_EQ(before, openDescriptors());
}

TEST_F(InboundConversation, EndsWhereNobodyAnswers) {
  ASSERT_EQ(0, respond());
  EXPECT_EQ("", partner.receive(1));
}

TEST_F(InboundConversation, EndsWithoutAConfiguration) {
  kx::registerResponderStep(echo);
  dataDirectory().write("client.ini", "Security:\nNoSuchKey=1\n");
  ASSERT_EQ(0, respond());
  EXPECT_EQ("", partner.receive(1));
}

TEST_F(InboundConversation, EndsWithoutAThread) {
  pthread_attr_t usual;
  pthread_attr_t enormous;
  pthread_getattr_default_np(&usual);
  pthread_getattr_default_np(&enormous);
  pthread_attr_setstacksize(&enormous, std::size_t{1} << 50);
  pthread_setattr_default_np(&enormous);
  EXPECT_EQ(kx::threadNotStarted, respond());
  pthread_setattr_default_np(&usual);
  EXPECT_EQ(0U, errorText().find("20009233 ")) << errorText();
  EXPECT_NE(std::string::npos, errorText().find("[TCP/IP Responder]"));
  EXPECT_EQ("", partner.receive(1));
}

TEST_F(InboundConversation, HasItsListenersMarksAndLeavesTheTransportToTheProcess) {
  static std::atomic<bool> listens;
  static std::uint32_t flags;
  kx::registerResponderStep([](kx::Work* responder, const char*, kx::CONV* accepted) {
    flags = responder->Flags;
    listens.wait(true);
    return kx::cccFreeMem(responder, accepted, kx::sessionEndFreeOptions);
  });
  listens = true;
  work.Flags |= kx::workListenerOption | kx::workKeepsAlternatePool;
  kx::xcsInitialize(kx::initialiseThread, 0, 0, "", &config.AlternatePool);
  ASSERT_EQ(0, respond());
  const auto conversations = [] {
    const std::lock_guard hold(kx::ConversationCountMutex);
    return kx::conversationTotals.ConversationCount;
  };
  while (conversations() < 2) kx::sleepMilliseconds(1);
  endListening();
  kx::cccFreeMem(&work, std::exchange(conversation, nullptr), kx::sessionEndFreeOptions);
  listens = false;
  listens.notify_one();
  awaitResponders();

  EXPECT_EQ(0, conversations());
  EXPECT_NE(nullptr, kx::conversationTotals.TransportEndHook);
  EXPECT_NE(0U, flags & kx::workListenerOption);
  EXPECT_NE(0U, flags & kx::workKeepsAlternatePool);
}

}  // namespace
