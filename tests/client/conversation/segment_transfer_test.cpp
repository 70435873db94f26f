/*
 * Sends segments through cccSend and checks what reaches the partner or the functions put in place
 * of the transport. The first tests use a conversation with a socket of its own. The shared ones
 * call share, which makes it the primary with the mutexes and the event, and then derive members
 * that send over the same socket. Key resets build on that with a limit on the bytes under one
 * key. The rest checks the trace line for a segment and a sender that is about to be killed.
 */
#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <thread>
#include <vector>

#include "lib/client/conversation/key_reset.h"
#include "lib/client/conversation/segment_trace.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/session_record.h"
#include "platform/common/trace.h"
#include "tests/comms/tcp/tcp_conversation.h"

namespace {

using SegmentTransfer = TcpConversation;

TEST_F(SegmentTransfer, ASegmentMayFillTheLargestSize) {
  connect();
  // The header counts towards the size, so the body is shorter by its length.
  const auto full = makeSegment(std::string(conversation->MaxSize - kx::tshLength, 'x'));
  EXPECT_EQ(0, send(full));
  EXPECT_TRUE(full == partner.receive(full.size()));

  EXPECT_EQ(kx::internalError, send(full + "y"));
  EXPECT_EQ("20809700 32757 0 [Length][][]", errorText());
  // The refusal has broken the conversation, so even a segment of the right size no longer goes
  // out.
  EXPECT_EQ(kx::conversationBroken, send(makeSegment("")));

  kx::CONV noConversation{};
  std::uint32_t length = 0;
  char* segment = nullptr;
  EXPECT_EQ(kx::internalError, kx::cccReceive(&work, &noConversation, &length, &segment, &transferState));
  EXPECT_EQ(kx::internalError, work.Error.Code);
  // The error is returned, but a block that has no connection is not marked as broken.
  EXPECT_EQ(0U, noConversation.Options & kx::convBroken);
}

// A connection whose socket several conversations share, as far as sending goes.
class SharedSending : public TcpConversation {
 protected:
  void share() {
    connect();
    primary = conversation;
    kx::setOption(primary, kx::convPrimary | kx::convMulti);
    // The primary points to itself. Members copy the pointer, so each of them finds the same
    // mutexes and event.
    primary->pPrimaryConv = primary;
    primary->ConversationId = 1;
    kx::xcsCreateThreadMutexSemX(&primary->SendMutex, 0, 2);
    kx::xcsCreateThreadMutexSemX(&primary->KeyResetMutex, 0, 2);
    kx::xcsCreateThreadEvent(&primary->ReadyEvent, 0);
    // No key is renewed unless secure sets a limit, which it must do after share.
    session.SSLResetCount = 0;
    work.pSess = &session;
  }
  void TearDown() override {
    work.pSess = nullptr;
    // A test that has not called share has nothing to take back.
    if (primary == nullptr) return;
    kx::clearOption(primary, kx::convPrimary | kx::convMulti);
    primary->pPrimaryConv = nullptr;
    kx::xcsDestroyThreadMutexSem(&primary->SendMutex);
    kx::xcsDestroyThreadMutexSem(&primary->KeyResetMutex);
    kx::xcsCloseThreadEvent(&primary->ReadyEvent);
  }
  // Copies the primary with its socket and functions under another number. The copied pointers to
  // buffers are forgotten, or two conversations would free the same memory. What a member
  // allocates afterwards is its own and has to be emptied by the test.
  kx::CONV member(std::uint32_t id) const {
    kx::CONV copy = *primary;
    kx::forgetCopiedMemory(&copy.Memory);
    copy.Options = kx::convShared | kx::convMulti | kx::convTshmHeaders;
    copy.ConversationId = id;
    return copy;
  }
  // Sends 28 bytes of header and the body.
  std::int32_t sendAs(kx::CONV* sender, std::string_view body, std::uint32_t requestId = 0) {
    // The eight bytes in front are room for the longer header: a TSHM header has 36 bytes instead
    // of 28, and the body stays where it is.
    std::string block = std::string(8, '\0') + makeSegment(body);
    return kx::cccSend(&work, sender, static_cast<std::uint32_t>(block.size() - 8), block.data() + 8,
                       requestId, &transferState);
  }

  kx::CONV* primary = nullptr;
  kx::RSES session;
};

TEST_F(SharedSending, HeadersNameTheirConversation) {
  share();
  auto third = member(3);
  // 72 bytes of body and 36 of header make 108, the 0x6C in the expected header, which is followed
  // by conversation 3 and request 7.
  EXPECT_EQ(0, sendAs(&third, std::string(72, 'x'), 7));
  EXPECT_EQ(std::string("TSHM\0\0\0\x6C\0\0\0\x03\0\0\0\x07\x02\x04", 18),
            partner.receive(108).substr(0, 18));
  // The primary lacks the option for the long header, so its segment keeps 28 bytes, 0x1C.
  EXPECT_EQ(0, sendAs(primary, ""));
  EXPECT_EQ(std::string("TSHC\0\0\0\x1C\x02", 9), partner.receive(28).substr(0, 9));

  // The form changes after one more plain segment.
  third.Options = kx::convShared | kx::convMulti | kx::convTshmAfterNext;
  EXPECT_EQ(0, sendAs(&third, ""));
  EXPECT_EQ("TSH ", partner.receive(28).substr(0, 4));
  EXPECT_EQ(0, sendAs(&third, ""));
  EXPECT_EQ("TSHM", partner.receive(36).substr(0, 4));
  kx::emptyConversationMemory(&third.Memory);
}

TEST_F(SharedSending, SegmentsOfManyThreadsNeverMix) {
  share();
  constexpr int senders = 4;
  constexpr int segments = 200;
  std::vector<std::thread> threads;
  for (int i = 0; i < senders; ++i)
    threads.emplace_back([this, i] {
      // Senders have the numbers 1, 3, 5 and 7, so that the receiving side can tell from the
      // header which letter must fill the body.
      auto own = member(static_cast<std::uint32_t>(2 * i + 1));
      kx::Work threadWork;
      for (int count = 0; count < segments; ++count) {
        std::string block =
            std::string(8, '\0') + makeSegment(std::string(20000, static_cast<char>('a' + i)));
        std::uint32_t state = 0;
        EXPECT_EQ(0, kx::cccSend(&threadWork, &own, static_cast<std::uint32_t>(block.size() - 8),
                                 block.data() + 8, 0, &state));
      }
      kx::emptyConversationMemory(&own.Memory);
    });
  // Received while the threads still send: 800 segments of 20036 bytes are about 16 MB, more than
  // the socket takes in, so joining first would wait for ever.
  for (int i = 0; i < senders * segments; ++i) {
    const auto segment = partner.receive(kx::tshmLength + 20000);
    ASSERT_EQ("TSHM", segment.substr(0, 4));
    // Byte 11 is the last of the conversation number: 5 gives (5 - 1) / 2 = 2, the letter c.
    const char expected = static_cast<char>('a' + (segment[11] - 1) / 2);
    ASSERT_EQ(std::string::npos, segment.find_first_not_of(expected, kx::tshmLength));
  }
  for (auto& thread : threads) thread.join();
}

TEST_F(SharedSending, ASegmentThatBreaksOffEndsTheWholeSocket) {
  share();
  auto first = member(1);
  auto second = member(3);
  // Five bytes have gone out, so the partner waits for the rest and would take any other segment
  // for it. With none sent, the stream is still in order and the other conversations can go on.
  first.Transport.Send = [](kx::Work*, kx::CONV* sender, std::uint32_t, const char*, std::uint32_t*) {
    sender->BytesSent = 5;
    return kx::sendFailed;
  };
  second.Transport.Send = [](kx::Work*, kx::CONV* sender, std::uint32_t, const char*, std::uint32_t*) {
    sender->BytesSent = 0;
    return kx::sendFailed;
  };
  // The harmless failure comes first, because the other one ends the socket for both.
  EXPECT_EQ(kx::sendFailed, sendAs(&second, ""));
  EXPECT_FALSE(kx::hasOption(primary, kx::convBroken));
  EXPECT_EQ(kx::sendFailed, sendAs(&first, ""));
  EXPECT_TRUE(kx::hasOption(primary, kx::convBroken));
  EXPECT_EQ("", partner.receive(1));
}

// ---- Secret keys ----

struct SecureCalls {
  std::vector<std::uint32_t> sent;  // lengths
  int resets = 0;
  std::function<void(const char* segment)> onSend;
};
// Global, because the functions put into the conversation have no captures. The lengths are
// compared as a whole, so a test has to begin with an empty list.
SecureCalls calls;

class KeyResets : public SharedSending {
 protected:
  void secure(kx::CONV* conv) {
    // Any pointer will do to mark the conversation as secure. TearDown takes it away again, since
    // there is no TLS connection behind it.
    conv->SecureHandle = this;
    conv->Secure.SecureSend = [](kx::Work*, kx::CONV*, std::uint32_t length, const char* segment,
                                 std::uint32_t*) {
      calls.sent.push_back(length);
      if (calls.onSend) calls.onSend(segment);
      return 0;
    };
    conv->Secure.ResetSecretKey = [](kx::Work*, kx::CONV* reset) {
      ++calls.resets;
      // The count starts again with the new key, otherwise the limit would stay exceeded.
      reset->BytesSinceSSLReset = 0;
      return 0;
    };
    session.SSLResetCount = 32768;
  }
  void TearDown() override {
    if (conversation != nullptr) conversation->SecureHandle = nullptr;
    SharedSending::TearDown();
  }
};

TEST_F(KeyResets, AConversationOfItsOwnRenewsTheKeyDirectly) {
  connect();
  work.pSess = &session;
  secure(conversation);
  EXPECT_EQ(0, sendAs(conversation, std::string(20000, 'x')));
  // 20028 bytes are below the limit of 32768. The next 15028 make 35056, which calls for a new
  // key.
  EXPECT_EQ(0, calls.resets);
  EXPECT_EQ(0, sendAs(conversation, std::string(15000, 'x')));
  EXPECT_EQ(1, calls.resets);
  EXPECT_EQ((std::vector<std::uint32_t>{20028, 15028}), calls.sent);
}

TEST_F(KeyResets, AMemberAsksThePartnerAndWaitsForTheReceiveThread) {
  share();
  secure(primary);
  auto sender = member(1);
  // The answer is handled on another thread, which needs the key-reset mutex for it.
  constexpr std::uint32_t keyRenewed = 0;  // among the lengths
  std::thread receiver;
  std::string request;
  // Runs inside the send of the asking thread, so it only starts the other thread and returns; the
  // sender begins to wait after that.
  calls.onSend = [&](const char* segment) {
    // Ordinary segments pass here as well and need no answer.
    if (segment[kx::tshSegmentType] != kx::segmentSocketAction) return;
    request.assign(segment, 48);
    receiver = std::thread([&] {
      {
        // Acquired while the sender waits, so the wait has to give the mutex up. It is released
        // before the event is posted.
        const kx::MutexHold hold(primary->KeyResetMutex);
        primary->Secure.ResetSecretKey(nullptr, primary);
        calls.sent.push_back(keyRenewed);
      }
      kx::xcsPostThreadEvent(primary->ReadyEvent);
    });
  };
  EXPECT_EQ(0, sendAs(&sender, std::string(20000, 'x')));
  EXPECT_EQ(0, sendAs(&sender, std::string(15000, 'x')));
  receiver.join();
  // 20036 and 15036 bytes together pass the limit, so the second segment is held back. The request
  // goes out first, then the key is renewed, and only then does the segment follow under the new
  // key.
  EXPECT_EQ((std::vector<std::uint32_t>{20036, 48, keyRenewed, 15036}), calls.sent);
  EXPECT_EQ(std::string("TSHC\0\0\0\x30\x02\x0C", 10), request.substr(0, 10));
  EXPECT_EQ(std::string("\0\0\0\0\0\0\0\0\x04\0\0\0\0\0\0\0\0\0\0\0", 20), request.substr(28));
  EXPECT_EQ(0U, primary->SSLCF);

  // A broken connection ends the wait; the mutexes are free afterwards, whatever happened.
  EXPECT_EQ(0, sendAs(&sender, std::string(20000, 'x')));
  // The two lengths pass the limit once more, but now the answer to the request is a broken
  // connection. The held segment is then given up, and the call says so.
  calls.onSend = [&](const char*) {
    receiver = std::thread([&] {
      const kx::MutexHold hold(primary->KeyResetMutex);
      kx::setOption(primary, kx::convBroken);
      kx::xcsPostThreadEvent(primary->ReadyEvent);
    });
  };
  EXPECT_EQ(kx::conversationBroken, sendAs(&sender, std::string(15000, 'x')));
  receiver.join();
  EXPECT_FALSE(kx::xcsQueryThreadMutexSem(primary->SendMutex));
  EXPECT_FALSE(kx::xcsQueryThreadMutexSem(primary->KeyResetMutex));
  EXPECT_EQ(0U, primary->SSLCF);
  kx::clearOption(primary, kx::convBroken);
}

// ---- The line for the console ----

TEST(SegmentTrace, ALineShowsWhatPasses) {
  kx::Work work;
  std::string line;
  const auto trace = [&](const std::string& segment, bool sent = false) {
    // The sink refers to a local variable, so it is removed before the lambda returns.
    kx::setTraceSink([&](std::string_view text) { line = text; });
    testing::internal::CaptureStdout();
    kx::rmsTraceSegment(8, 1, &work, sent, segment.data(), static_cast<std::uint32_t>(segment.size()));
    kx::setTraceSink({});
    return testing::internal::GetCapturedStdout();
  };

  EXPECT_EQ("[ 0 ][ 0, 0]--> HEARTBEAT   [   28] UOW[0000000000000000] \n",
            trace(makeSegment("", kx::segmentHeartbeat, "TSHC"), true));
  EXPECT_NE(std::string::npos, line.find("HEARTBEAT"));

  auto member = makeSegment("", kx::requestPut, "TSHM");
  // Bytes 11 and 15 are the last of the conversation and request numbers, shown as 3 and 7. Bytes
  // 18 and 19 give the letters at the end, and byte 20 begins the unit of work.
  member[11] = 3;
  member[15] = 7;
  member[18] = '\x30';
  member[19] = '\x07';
  member[20] = '\xAB';
  EXPECT_EQ("[ 0 ][ 3, 7]<-- >KXPUT      [   36] UOW[AB00000000000000] flHMC\n", trace(member));

  std::string body(40, '\0');
  auto asynchronous = makeSegment(body, kx::segmentAsyncMessage);
  // Byte 49 is the last of its number, so it reads as 5 only if the segment says that the high
  // byte comes first.
  asynchronous[kx::tshByteOrder] = kx::byteOrderBigEndian;
  asynchronous[49] = 5;
  EXPECT_NE(std::string::npos, trace(asynchronous).find(" SI(5) \n"));
  // Fields that a short segment does not hold are left out.
  EXPECT_NE(std::string::npos, trace(makeSegment("1234567890", kx::segmentSocketAction)).find("0000] \n"));
}

TEST(SegmentTrace, EveryTypeHasItsName) {
  // Names are filled up to eleven characters, which keeps the columns of the trace in line.
  // Numbers without a name get question marks, also between known ones.
  EXPECT_STREQ("????       ", kx::rmsSegmentTypeName(0));
  EXPECT_STREQ("MC_STATUS  ", kx::rmsSegmentTypeName(16));
  EXPECT_STREQ("????       ", kx::rmsSegmentTypeName(0x90));
  EXPECT_STREQ("<KXSUBRQ   ", kx::rmsSegmentTypeName(0x9F));
  EXPECT_STREQ(">XAStart   ", kx::rmsSegmentTypeName(0xB1));
  EXPECT_STREQ(">XAComplete", kx::rmsSegmentTypeName(0xAA));
}

// ---- A thread that its owner is about to end ----

TEST_F(SegmentTransfer, ASenderThatIsToBeKilledGoesOnOnlyWhenItIsSpared) {
  connect();
  work.KillPending = 1;
  std::uint32_t flags = 0;
  // The sender waits for as long as KillPending is set. The trace line is the moment to look at
  // its flags and to spare it; without that the send would not return.
  kx::setTraceSink([&](std::string_view line) {
    if (!line.ends_with("Waiting to be killed")) return;
    flags = work.Flags;
    work.KillPending = 0;
  });
  EXPECT_EQ(0, send(makeSegment("")));
  kx::setTraceSink({});
  // The mark has to be set during the wait, and has to be gone once the call is over.
  EXPECT_NE(0U, flags & kx::workInTransportCall);
  EXPECT_EQ(0U, work.Flags & kx::workInTransportCall);
}

}  // namespace
