// What a partner hears last.
#include <gtest/gtest.h>

#include "lib/client/records/session_results.h"
#include "lib/client/session/cluster_sender.h"
#include "tests/client/session/session_fixture.h"

namespace {

using SessionEnd = ScriptedSession;

// The last segment of a session that ends with this pending error, after the partner has spoken.
std::string acceptEverything(const std::string& segment) {
  return typeOf(segment) == 1 ? answerTo(segment) : std::string();
}

TEST_F(SessionEnd, TellsThePartnerWhy) {
  struct Case {
    kx::ResultCode error;
    std::uint8_t flags;
    std::size_t length;
  };
  constexpr Case cases[]{
      {0, 0x08, 28},
      {kx::passwordProtectionNotAgreed, 0x0A, 36},
      {kx::stateNotAllowed, 0x0A, 40},
      {kx::resultCode(0x20009999), 0x0A, 28},
  };
  for (const auto& [error, flags, length] : cases) {
    ASSERT_EQ(0, startWith(acceptEverything));
    work->pSess->ReceivedLast = 1;
    work->Error.Code = error;
    work->Error.Numbers[0] = 10;
    EXPECT_EQ(0, end());
    EXPECT_EQ(nullptr, work->pSess);
    EXPECT_EQ(error, work->Error.Code);
    const auto& last = partner->received().back();
    EXPECT_EQ(5, typeOf(last));
    EXPECT_EQ(flags, flagsOf(last));
    EXPECT_EQ(length, last.size());
  }
}

TEST_F(SessionEnd, IsSilentWhenThePartnerHasTheTurn) {
  ASSERT_EQ(0, startWith(acceptEverything));
  EXPECT_EQ(0, end());
  EXPECT_EQ(8, typeOf(partner->received().back()));
}

// A partner's name must not carry a command of its own into the one that names it.
TEST_F(SessionEnd, PutsOnlyChannelNamesIntoCommands) {
  EXPECT_NE(0, kx::rmsDefineClusterSender(work, "A') CHLTYPE(SDR)    ", "B"));
  EXPECT_NE(std::string::npos, dataDirectory().read("errors/error.log").find("not a channel name"));
  EXPECT_EQ(0, work->Error.Code);

  // A client has no such channels, so one with good names is refused as well.
  EXPECT_EQ(kx::clusterSenderNotDefined, kx::rmsDefineClusterSender(work, "TO.PARTNER          ", "B"));
  EXPECT_NE(std::string::npos,
            dataDirectory().read("errors/error.log").find("Channel TO.PARTNER could not be defined"));
}

}  // namespace
