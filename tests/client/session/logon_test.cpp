// How a user and a password reach the partner, and where they must not show.
#include <gtest/gtest.h>

#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_results.h"
#include "lib/client/session/connection_authentication.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/trace.h"
#include "tests/client/session/session_fixture.h"
#include "tests/queuemanager/queue_manager.h"

namespace {

constexpr std::string_view password = "@@@@@@@@@@@";

// Each line of a dump shows its bytes in both ways.
bool showsPassword(std::string_view text) {
  return text.find("@@@") != std::string_view::npos || text.find("404040") != std::string_view::npos ||
         text.find("40 40 40") != std::string_view::npos;
}

template <typename Session>
class LogonTest : public Session {
 protected:
  std::int32_t logOn(std::string_view user, std::string_view givenPassword) {
    KXCSP parameters = KXCSP_DEFAULT;
    parameters.AuthenticationType = KXAUTH_USER_ID_AND_PASSWORD;
    parameters.UserIdPtr = user.data();
    parameters.UserIdLength = static_cast<std::int32_t>(user.size());
    parameters.PasswordPtr = givenPassword.data();
    parameters.PasswordLength = static_cast<std::int32_t>(givenPassword.size());
    KXCNO options = KXCNO_DEFAULT;
    options.Version = 5;
    options.SecurityParmsPtr = &parameters;
    return kx::rcafConnAuthFlow(this->work, &options);
  }
};

using Logon = LogonTest<SessionTest>;

TEST_F(Logon, IsAcceptedOnlyWithTheRightPassword) {
  for (const int level : {13, 12}) {  // the lower one cannot protect passwords
    SCOPED_TRACE("level " + std::to_string(level));
    standin::QueueManager partner({.level = level, .user = "alice", .password = std::string(password)});
    ASSERT_EQ(0, start(partner.address())) << errorText();
    EXPECT_EQ(0, logOn("alice", password)) << errorText();
    const auto segment = partner.lastRequest(standin::Step::authentication);
    EXPECT_EQ(level == 13 ? 76U : 68U, segment.size());  // filled up to a multiple of 4
    EXPECT_EQ(level == 12, showsPassword({reinterpret_cast<const char*>(segment.data()), segment.size()}));
    EXPECT_EQ(kx::resultCode(0x20009558), logOn("alice", "@@@@@@@@@@!"));
    end();
    EXPECT_EQ("", partner.problems());
  }
}

// The table is read once a process, so this test needs a process of its own.
TEST_F(Logon, ProtectsThePasswordWithTheTableOfBothEnds) {
  const auto table = dataDirectory().write("table", std::string(48, '7') + "\n");
  setenv("ZVT_PASSWORD_KEY_FILE", table.c_str(), 1);
  standin::PasswordTable same;
  same.fill(0x77);
  standin::QueueManager partner({.user = "alice", .password = std::string(password), .passwordTable = same});
  ASSERT_EQ(0, start(partner.address()));
  EXPECT_EQ(0, logOn("alice", password)) << errorText();
}

TEST_F(Logon, IsLeftOutWithoutAUser) {
  standin::QueueManager partner;
  ASSERT_EQ(0, start(partner.address()));
  KXCNO options = KXCNO_DEFAULT;
  options.Version = 4;
  EXPECT_EQ(0, kx::rcafConnAuthFlow(work, &options));
  options.Version = 5;
  EXPECT_EQ(0, kx::rcafConnAuthFlow(work, &options));
  EXPECT_EQ(0, partner.requests(standin::Step::authentication));
}

TEST_F(Logon, RefusesTextsThatDoNotFit) {
  standin::QueueManager partner;
  ASSERT_EQ(0, start(partner.address()));
  EXPECT_EQ(kx::stateNotAllowed, logOn("alice", std::string(4000, 'x')));
  EXPECT_EQ(0, partner.requests(standin::Step::authentication));
  EXPECT_EQ(0, logOn(std::string(1900, 'u'), std::string(1900, 'x')));
}

using ScriptedLogon = LogonTest<ScriptedSession>;

// A partner that never agreed to anything has not agreed to protect the password either.
TEST_F(ScriptedLogon, SendsNoPasswordToAPartnerThatEvadesTheQuestion) {
  const auto evade = [](const std::string& segment) {
    return typeOf(segment) == 8 ? std::string() : partnerSegment(5);
  };
  ASSERT_EQ(0, startWith(evade));
  EXPECT_EQ(kx::passwordProtectionNotAgreed, logOn("alice", password));
  work->Configuration.PasswordProtection = kx::PasswordProtectionSetting::optional;
  ASSERT_EQ(0, startWith(evade));
  EXPECT_EQ(0, logOn("alice", password));
}

TEST_F(ScriptedLogon, LeavesThePasswordInNoRecord) {
  std::string trace;
  kx::setTraceSink([&](std::string_view line) { trace.append(line).append("\n"); });
  // The password goes out as it is, and comes back in a segment that nobody expects.
  ASSERT_EQ(0, startWith([](const std::string& segment) {
              switch (typeOf(segment)) {
                case 1: return answerTo(segment, 0, [](auto& data) { data.level = 12; });
                case 10: return segment;
                default: return std::string();
              }
            }));
  auto& memory = work->pSess->Conversation->Memory;
  memory.CommsTraceBufferSize = 10000;
  EXPECT_EQ(kx::flowTypeNotAllowed, logOn("alice", password));
  kx::setTraceSink({});

  EXPECT_NE(std::string::npos, trace.find("alice"));
  EXPECT_FALSE(showsPassword(trace));
  const auto record = dataDirectory().read("errors/failures." + std::to_string(getpid()) + ".txt");
  EXPECT_NE(std::string::npos, record.find("Data Received"));
  EXPECT_FALSE(showsPassword(record));
  ASSERT_NE(nullptr, work->CommsTrace);
  EXPECT_FALSE(showsPassword({work->CommsTrace->ring(), work->CommsTrace->Size}));
  char* block = nullptr;
  ASSERT_EQ(0, kx::ccxAllocMem(&memory, kx::MemoryKind::segment, 4000, &block));
  EXPECT_FALSE(showsPassword({block, 4000}));
  end();
  const auto traceFile =
      dataDirectory().read("errors/R" + std::to_string(getpid()) + "_" +
                           std::to_string(kx::xihQueryThreadEntry2()->threadNumber) + ".CDF");
  EXPECT_NE(std::string::npos, traceFile.find("Channel:TO.STANDIN"));
  EXPECT_NE(std::string::npos, traceFile.find("alice"));
  EXPECT_EQ(std::string::npos, traceFile.find(std::string(password).substr(0, 4)));
  EXPECT_TRUE(showsPassword(partner->received().at(2)));
}

}  // namespace
