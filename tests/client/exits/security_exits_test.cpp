// What a security exit says to its partner, and what becomes of the answers.
#include <gtest/gtest.h>

#include "lib/client/session/connection_authentication.h"
#include "lib/client/session/session_results.h"
#include "tests/client/exits/exit_fixture.h"

namespace {

using standin::Bytes;
using standin::Step;

class SecurityExits : public SessionTest {
 protected:
  // The queue manager's exit says these, one after another.
  static standin::ChannelExits partnerSaying(std::vector<std::string> answers) {
    return {.security = [=, next = std::size_t{0}](const Bytes&) mutable -> std::optional<Bytes> {
      if (next == answers.size()) return {};
      const std::string& answer = answers[next++];
      return Bytes(answer.begin(), answer.end());
    }};
  }

  std::int32_t startWithExit(const standin::QueueManager& partner, std::string_view opening) {
    setField(definition.Cd.SecurityExit, sampleExit("talking"));
    setField(definition.Cd.SecurityUserData, opening);
    return start(partner.address());
  }

  ExitWatch exits;
};

TEST_F(SecurityExits, TalkToTheirPartnerInPlaceOfTheUserIdentifier) {
  standin::QueueManager partner({.exits = partnerSaying({"who", "much", "thanks"})});
  ASSERT_EQ(0, startWithExit(partner, "hello")) << errorText();
  EXPECT_EQ((Calls{"11.1/11", "11.1/16", "11.1/15 who", "11.1/15 much", "11.1/15 thanks"}),
            exits.takeCalls());
  EXPECT_EQ(0, partner.requests(Step::userIdentifier));
  EXPECT_EQ(0, end());
  EXPECT_EQ(Calls{"11.1/12"}, exits.takeCalls());
  EXPECT_FALSE(isExitLibraryLoaded());
  EXPECT_EQ("", partner.problems());
}

}  // namespace
