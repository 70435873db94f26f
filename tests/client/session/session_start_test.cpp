#include <future>

#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/session_results.h"
#include "lib/client/session/session_attributes.h"
#include "lib/wire/protocol.h"
#include "tests/client/session/session_fixture.h"
#include "tests/queuemanager/queue_manager.h"

namespace {

using StartedSession = SessionTest;

TEST_F(StartedSession, AgreesWithAPartnerOfEveryLevel) {
  // Twelve starts use the same fixture, so whatever one round leaves behind shows in the next.
  for (int level = 13; level >= 2; --level) {
    SCOPED_TRACE("level " + std::to_string(level));
    standin::QueueManager partner({.level = level, .maxSegmentSize = 4096});
    ASSERT_EQ(0, start(partner.address())) << errorText();
    EXPECT_EQ(level, session().ProtocolLevel);
    EXPECT_EQ(4096U, session().MaxSize);
    EXPECT_EQ(kx::channelStarted, session().StatusEntry->State);
    // Levels 2 and 3 leave the name empty; from level 4 on it begins with the S of STANDIN.
    EXPECT_EQ(level < 4 ? '\0' : 'S', session().PartnerQMgrName[0]);
    end();
    // The partner may notice the closed socket only after end() has returned, so the count is
    // waited for instead of read once.
    EXPECT_TRUE(partner.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(1, partner.requests(standin::Step::userIdentifier));
    EXPECT_EQ("", partner.problems());
  }
}

TEST_F(StartedSession, AnswersSecurityMessagesWithoutAnExit) {
  standin::QueueManager partner;
  partner.failNext(standin::Step::initialData, {.securityMessage = standin::Bytes{1, 2, 3}});
  EXPECT_EQ(0, start(partner.address())) << errorText();
  EXPECT_EQ("STANDIN", std::string(session().PartnerQMgrName, 7));
  end();
  EXPECT_EQ("", partner.problems());
}

TEST_F(StartedSession, RefusesChannelsWhoseExitOrKeyRepositoryIsMissing) {
  standin::QueueManager partner;
  // The exit has to be cleared again before the second start, which could otherwise fail for the
  // exit and never get to the cipher.
  setField(definition.Cd.SecurityExit, "library(entry)");
  EXPECT_EQ(kx::exitNotLoaded, start(partner.address()));
  setField(definition.Cd.SecurityExit, "");
  end();
  setField(definition.Cd.SSLCipherSpec, "TLS_RSA_WITH_AES_128_CBC_SHA256");
  EXPECT_EQ(kx::resultCode(0x20009627), start(partner.address())) << errorText();
  // The count covers both starts: neither may fail only after it has sent its proposal.
  EXPECT_EQ(0, partner.requests(standin::Step::initialData));
}

// Only a session with TLS has to do with the TLS environment of the process.
TEST_F(StartedSession, LeavesTheTlsEnvironmentAloneWithoutACipher) {
  KXSCO options = KXSCO_DEFAULT;
  ASSERT_EQ(0, kx::rmsCopySslOptions(work, &options));
  const KXSCO* saved = kx::conversationTotals.SavedSslOptions;
  // Set by hand, so that finding it cleared after the start proves something.
  work->Flags |= kx::workTlsExisted;  // as the last session found it
  standin::QueueManager partner;
  EXPECT_EQ(0, start(partner.address())) << errorText();
  // This compares pointers, so even an equal copy in place of the saved options would fail.
  EXPECT_EQ(saved, kx::conversationTotals.SavedSslOptions);
  EXPECT_EQ(0U, work->Flags & kx::workTlsExisted);
  kx::rmsCopySslOptions(work, nullptr);
}

using SharedSession = ScriptedSession;

// The socket's thread answers it, maybe before the start is over.
TEST_F(SharedSession, IsReadyForAHeartbeatRightBehindTheAnswer) {
  constexpr std::uint8_t heartbeat = 9, answerWanted = 1;
  definition.Cd.SharingConversations = 10;
  std::promise<std::string> answered;
  ASSERT_EQ(0, startWith([&](const std::string& segment) -> std::optional<std::string> {
              // The heartbeat travels in the same string as the answer to the proposal, so it can
              // be there before the start has returned.
              if (typeOf(segment) == 1)
                return answerTo(segment) + partnerSegment(heartbeat, answerWanted).replace(0, 4, "TSHC");
              if (typeOf(segment) == heartbeat) answered.set_value(segment);
              return typeOf(segment) == kx::segmentSocketAction ? std::nullopt : std::optional("");
            }))
      << errorText();
  // The expected reply has the same form without the flag that asks for an answer. The get()
  // blocks until the reply has come, which may be after the start.
  EXPECT_EQ(partnerSegment(heartbeat).replace(0, 4, "TSHC"), answered.get_future().get());
}

using Refusal = ScriptedSession;

TEST_F(Refusal, EndsTheStartWithWhatThePartnerSays) {
  struct Case {
    std::string answer;
    std::int32_t result;
    const char* error;
  };
  auto bigEndian = partnerSegment(5);
  // The code page 850 is 0x0352, sent as 52 03. Read with the highest byte first, it becomes
  // 0x5203, which is the 20995 in the expected error.
  bigEndian[8] = 1;
  auto otherCcsid = partnerSegment(5);
  // This replaces the low byte of 0x0352, which gives 0x0333, the 819 in the expected error.
  otherCcsid[24] = 0x33;
  // Codes 22 and 12 have results of their own. Code 20 has none and is shown as it came, and -1
  // takes its place where the status carries no code. For an unexpected segment the last number is
  // its type, such as 9 or 6.
  const Case cases[]{
      {partnerStatus(22), kx::resultCode(0x20009558), "20009558 0 0 [TO.STANDIN"},
      {partnerStatus(22, errorFlag | closeFlag), kx::resultCode(0x20009558), "20009558"},
      {partnerStatus(12), kx::partnerFoundError, "20009523 12 0"},
      {partnerStatus(20), kx::startNotAccepted, "20009503 5 20 [TO.STANDIN"},
      {partnerSegment(5, errorFlag), kx::startNotAccepted, "20009503 5 -1"},
      {partnerSegment(5, errorFlag | closeFlag), kx::startNotAccepted, "20009503 5 -1"},
      {partnerSegment(9), kx::flowTypeNotAllowed, "20009494 10 9 [TO.STANDIN"},
      {partnerSegment(6, 1, {"\1\0\0\0", 4}), kx::stateNotAllowed, "20009504 10 6"},
      {bigEndian, kx::conversionNotSupported, "20009541 20995 850"},
      {otherCcsid, kx::conversionNotSupported, "20009541 819 850"},
  };
  for (const auto& [answer, result, error] : cases) {
    SCOPED_TRACE(error);
    EXPECT_EQ(result, startWith([answer = answer](const std::string&) { return answer; }));
    // The text must begin with the expected part; what follows it is free.
    EXPECT_EQ(0U, errorText().find(error)) << errorText();
  }
}

TEST_F(Refusal, IsNoneWhenAPartnerClosesTheChannelWithoutAnError) {
  EXPECT_EQ(0, startWith([](const std::string&) { return partnerSegment(5, closeFlag); }));
  // The start succeeds although there is no session, so a caller can't tell from the result alone.
  EXPECT_EQ(kx::sessionKindNone, session().Kind);
  EXPECT_EQ(kx::channelAllocated, session().StatusEntry->State);
  end();
  // That one segment is the proposal: neither a user identifier nor a farewell may follow it.
  EXPECT_EQ(1U, partner->received().size());
}

// The proposal then holds, but nothing that only an answer can grant.
TEST_F(Refusal, IsNoneForABareStatus) {
  // With protection allowed here, finding none afterwards is due to the bare status and not to the
  // configuration.
  work->Configuration.PasswordProtection = kx::PasswordProtectionSetting::optional;
  EXPECT_EQ(0, startWith([](const std::string& segment) {
              return typeOf(segment) == 1 ? partnerSegment(5) : std::string();
            }));
  EXPECT_EQ(13, session().ProtocolLevel);
  EXPECT_EQ(0U, session().ConvPerSocket);
  EXPECT_EQ(kx::protectionNone, session().PasswordProtection);
  EXPECT_EQ(kx::channelStarted, session().StatusEntry->State);
}

}  // namespace
