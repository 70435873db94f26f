// What a security exit says to its partner, and what becomes of the answers.
#include <gtest/gtest.h>

#include "lib/client/records/session_results.h"
#include "lib/client/session/connection_authentication.h"
#include "platform/common/trace.h"
#include "tests/client/exits/exit_fixture.h"

namespace {

using standin::Bytes;
using standin::Step;

class SecurityExits : public SessionTest {
 protected:
  // The queue manager's exit says these, one after another.
  static standin::Options partnerSaying(std::vector<std::string> answers) {
    return {.exits = {.security = [=, next = std::size_t{0}](const Bytes&) mutable -> std::optional<Bytes> {
              if (next == answers.size()) return {};
              const std::string& answer = answers[next++];
              return Bytes(answer.begin(), answer.end());
            }}};
  }

  std::int32_t startWithExit(const standin::QueueManager& partner, std::string_view opening,
                             std::string_view function = "talking") {
    end();
    exits.takeCalls();
    setField(definition.Cd.SecurityExit, sampleExit(std::string(function)));
    setField(definition.Cd.SecurityUserData, opening);
    return start(partner.address());
  }

  ExitWatch exits;
};

TEST_F(SecurityExits, TalkToTheirPartnerInPlaceOfTheUserIdentifier) {
  standin::QueueManager partner(partnerSaying({"who", "much", "thanks"}));
  ASSERT_EQ(0, startWithExit(partner, "hello")) << errorText();
  EXPECT_EQ((Calls{"11.1/11", "11.1/16", "11.1/15 who", "11.1/15 much", "11.1/15 thanks"}),
            exits.takeCalls());
  EXPECT_EQ(0, partner.requests(Step::userIdentifier));
  EXPECT_EQ(0, end());
  EXPECT_EQ(Calls{"11.1/12"}, exits.takeCalls());
  EXPECT_FALSE(isExitLibraryLoaded());
  EXPECT_EQ("", partner.problems());
}

// In the middle of the initial data. With an empty message it leaves the first word to the client.
TEST_F(SecurityExits, AnswerAPartnerThatBegins) {
  const struct {
    std::string first;
    const char* opening;
    Calls calls;
  } cases[]{
      {"who", "", {"11.1/11", "11.1/15 who", "11.1/15 more"}},
      {"", "hello", {"11.1/11", "11.1/16", "11.1/15 more"}},
  };
  for (const auto& [first, opening, calls] : cases) {
    SCOPED_TRACE(first);
    standin::QueueManager partner(partnerSaying({"more"}));
    partner.failNext(Step::initialData, {.securityMessage = Bytes(first.begin(), first.end())});
    ASSERT_EQ(0, startWithExit(partner, opening)) << errorText();
    EXPECT_EQ(calls, exits.takeCalls());
    EXPECT_EQ(0, partner.requests(Step::userIdentifier));
    EXPECT_EQ("STANDIN", std::string(session().PartnerQMgrName, 7));
    end();
    EXPECT_EQ("", partner.problems());
  }
}

TEST_F(SecurityExits, InsistOnTheAnswerThatTheyWaitFor) {
  standin::QueueManager partner(partnerSaying({}));
  partner.failNext(Step::initialData, {.securityMessage = Bytes{'w', 'h', 'o'}});
  EXPECT_TRUE(kx::isFailure(startWithExit(partner, "")));
  EXPECT_EQ(0U, errorText().find("20009552 0 0 [TO.STANDIN")) << errorText();
}

TEST_F(SecurityExits, EndTheStartWhenTheyAreNotContent) {
  const struct {
    std::vector<std::string> answers;
    const char* function;
    const char* script;
    const char* error;
  } cases[]{
      {{"go"}, "talking", "hello", "20009536 0 0 [TO.STANDIN"},
      {{"who"}, "talking", "hello", "20009552 0 0 [TO.STANDIN"},  // and no answer follows
      {{}, "scripted", "16=-5", "20009190 11 16 ["},
      {{}, "scripted", "16=0,8", "20009190 11 16 ["},
      {{}, "scripted", "16=-4,0,4000", "20009190 11 16 ["},
      {{}, "scripted", "16=-4,4,0", "20009190 11 16 ["},
  };
  for (const auto& [answers, function, script, error] : cases) {
    SCOPED_TRACE(script);
    standin::QueueManager partner(partnerSaying(answers));
    EXPECT_TRUE(kx::isFailure(startWithExit(partner, script, function)));
    EXPECT_EQ(0U, errorText().find(error)) << errorText();
    end();
  }
}

TEST_F(SecurityExits, GiveTheUserAndThePasswordOfEveryConnect) {
  auto options = partnerSaying({});
  options.user = "alice";
  options.password = "secret";
  standin::QueueManager partner(options);
  ASSERT_EQ(0, startWithExit(partner, "")) << errorText();
  const KXCNO none = KXCNO_DEFAULT;
  EXPECT_EQ(0, kx::rcafConnAuthFlow(work, &none)) << errorText();
  EXPECT_EQ(1, partner.requests(Step::authentication));

  for (const auto& [script, result] :
       {std::pair("29=-6", kx::closedByExit), std::pair("29=-5", kx::exitFailed)}) {
    ASSERT_EQ(0, startWithExit(partner, script, "scripted")) << errorText();
    EXPECT_EQ(result, kx::rcafConnAuthFlow(work, &none));
    EXPECT_EQ(result == kx::closedByExit, (session().Flags & kx::sessionEndedByExit) != 0);
  }
}

TEST_F(SecurityExits, KeepTheirMessagesOutOfTheTrace) {
  std::string trace;
  standin::QueueManager partner(partnerSaying({"thanks"}));
  setField(definition.Cd.UserIdentifier, "@@@@@@@@@@@@");
  setField(definition.Cd.Password, "@@@@@@@@@@@@");
  kx::setTraceSink([&](std::string_view line) { (trace += line) += '\n'; });
  EXPECT_EQ(0, startWithExit(partner, "########"));
  end();
  kx::setTraceSink({});
  EXPECT_NE(std::string::npos, trace.find("Data buffer (len=6)"));
  EXPECT_NE(std::string::npos, trace.find("KXCXP block"));
  EXPECT_EQ(std::string::npos, trace.find("@@@"));
  EXPECT_EQ(std::string::npos, trace.find("thanks")) << trace;
}

}  // namespace
