// Shared sockets under TLS, with a layer in place of TLS that encrypts nothing.
#include "lib/comms/tcp/tcp_transport.h"
#include "tests/client/sharing/shared_socket.h"

namespace {

// Atomic, because a renewal may run in another thread than the test that reads the count.
std::atomic<int> resets{0};

// As the TLS layer does: what it has decrypted beyond a segment stays in the receive buffer.
std::int32_t receivePlain(kx::Work* work, kx::CONV* conversation, std::uint32_t* length, char** segment,
                          std::uint32_t*) {
  constexpr std::uint32_t size = 32768;
  char* buffer = nullptr;
  // The code relies on getting the same buffer with its contents each time, as the rest of the
  // last read is still in it.
  if (const auto result = kx::ccxAllocMem(&conversation->Memory, kx::MemoryKind::receive, size, &buffer);
      result != 0)
    return result;
  auto& held = conversation->SSLRecvHeld;
  auto& used = conversation->SSLRecvUsed;
  // Drops the segment handed out last and moves the rest to the front. With 9100 held and 100
  // used, 9000 bytes move and held becomes 9000. The ranges may overlap, hence memmove.
  std::memmove(buffer, buffer + used, held -= used);
  used = 0;
  // The length stands at offset 4, so 8 bytes must be there before it can be read; the order of
  // the two conditions ensures that.
  while (held < 8 || bigEndianAt(buffer, 4) > held) {
    // Goes in as the room that is left and comes back as the number of bytes received.
    std::uint32_t count = size - held;
    if (const auto result = kx::cciTcpReceiveBytes(work, conversation, &count, buffer + held); result != 0)
      return result;
    held += count;
  }
  *segment = buffer;
  *length = used = bigEndianAt(buffer, 4);
  return 0;
}

class SecureSocket : public SharedSocket {
 protected:
  // The count is static, so each test has to begin it anew.
  SecureSocket() { resets = 0; }

  void shareSecurely(Member& member, std::int32_t resetCount) {
    open(member);
    kx::CONV* conversation = member.conversation();
    // The functions are set between opening the socket and reading the answer, so that even the
    // first segment comes through receivePlain. Neither it nor the reset function looks at the
    // handle.
    conversation->SecureHandle = this;
    conversation->Secure.SecureSend = kx::cciTcpSend;
    conversation->Secure.SecureReceive = receivePlain;
    conversation->Secure.ResetSecretKey = [](kx::Work*, kx::CONV* reset) {
      ++resets;
      reset->BytesSinceSSLReset = 0;
      // Other threads may change other flags in the same word, so the bit is cleared atomically.
      kx::sharedWord(reset->SSLCF).fetch_and(~kx::convInHandshake);
      return 0;
    };
    // Has to be set before sharing starts, which copies the attributes to the primary session.
    member.session->SSLResetCount = resetCount;
    ASSERT_TRUE(partner.send(makeSegment("answer")));
    ASSERT_EQ(0, startSharing(member));
    kx::ccxSetTshmMode(conversation, true);
  }
};

enum KeyResetCode : std::uint32_t { askForReset = 4, goAhead = 5, resetDone = 6 };

TEST_F(SecureSocket, ASegmentMayBeginInTheBufferThatAnotherOneKeeps) {
  Member first;
  shareSecurely(first, 0);
  const auto second = memberSegment(1, 0, std::string(20000, 'b'));
  // One send carries the whole first segment and 9000 bytes of the second, which stay in the
  // receive buffer.
  ASSERT_TRUE(partner.send(memberSegment(1, 0, "first") + second.substr(0, 9000)));
  std::uint32_t length = 0;
  char* kept = nullptr;
  // Member::receive would free the segment at once; here it has to outlive the next receive.
  ASSERT_EQ(0,
            kx::cccReceive(first.work, first.conversation(), &length, &kept, &first.session->TransferState));
  ASSERT_TRUE(partner.send(second.substr(9000)));
  std::string body;
  ASSERT_EQ(0, first.receive(&body));
  EXPECT_EQ(std::string(20000, 'b'), body);
  EXPECT_EQ("first", std::string(kept + kx::tshLength, length - kx::tshLength));
  kx::ccxFreeMem(&first.conversation()->Memory, kept);
  partner.end();
}

TEST_F(SecureSocket, NobodySendsWhileThePartnerRenewsTheKey) {
  for (const int resetCount : {0, 32768}) {
    SCOPED_TRACE(resetCount);
    resets = 0;
    Member first;
    shareSecurely(first, resetCount);
    const auto resetPending = kx::sharedWord(first.session->PrimarySession->ResetPending);
    // Pretends that a renewal is due, so that the check below can see it withdrawn.
    resetPending = 1;
    // Unasked, the end of a renewal changes nothing else.
    ASSERT_TRUE(partner.send(actionSegment(resetDone) + actionSegment(askForReset)));
    EXPECT_EQ(askForReset, arrivalAt(partner).action());
    EXPECT_EQ(0U, resetPending);
    std::thread sending([&] { EXPECT_EQ(0, first.send("after")); });
    ASSERT_TRUE(partner.send(actionSegment(goAhead)));
    // The thread may try to send at any time since the request, yet "after" must come behind the
    // end of the renewal.
    EXPECT_EQ(resetDone, arrivalAt(partner).action());
    EXPECT_EQ("after", arrivalAt(partner).body);
    sending.join();
    EXPECT_EQ(1, resets);
    partner.end();
  }
}

TEST_F(SecureSocket, ASenderAsksForTheRenewalThatIsDue) {
  Member first;
  shareSecurely(first, 32768);
  std::thread sending([&] {
    // The first 20000 bytes stay below the 32768 allowed, but 15000 more would make 35000, so the
    // request goes out ahead of the second segment.
    EXPECT_EQ(0, first.send(std::string(20000, 'x')));
    EXPECT_EQ(0, first.send(std::string(15000, 'y')));
  });
  EXPECT_EQ(20000U, arrivalAt(partner).body.size());
  EXPECT_EQ(askForReset, arrivalAt(partner).action());
  // A request of the partner that crosses this one is ignored.
  ASSERT_TRUE(partner.send(actionSegment(askForReset) + actionSegment(goAhead)));
  EXPECT_EQ(resetDone, arrivalAt(partner).action());
  EXPECT_EQ(15000U, arrivalAt(partner).body.size());
  sending.join();
  EXPECT_EQ(1, resets);
  partner.end();
}

}  // namespace
