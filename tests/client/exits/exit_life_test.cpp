// From the load of exits to their last call.
#include <gtest/gtest.h>

#include "lib/client/records/session_results.h"
#include "tests/client/exits/exit_fixture.h"

namespace {

class ExitLife : public SessionTest {
 protected:
  std::int32_t startWith(const std::vector<kx::ChannelExit>& sendExits) {
    end();
    exits.takeCalls();
    definition.Exits.Send = sendExits;
    return start(partner.address());
  }

  // On a socket of its own, a session ends with a segment that passes through the exits.
  standin::QueueManager partner{
      {.conversationsPerSocket = 0, .exits = {.security = [](auto&) { return std::nullopt; }}}};
  ExitWatch exits;
};

TEST_F(ExitLife, BeginsAndEndsWithACallOfEveryExit) {
  for (auto* kind : {&definition.Exits.Message, &definition.Exits.Send, &definition.Exits.Receive})
    *kind = {scripted(""), scripted("11=-5")};  // the second one wants no data
  setField(definition.Cd.SecurityExit, sampleExit("scripted"));
  ASSERT_EQ(0, start(partner.address())) << errorText();
  EXPECT_EQ((Calls{"12.1/11", "12.2/11", "13.1/11", "13.2/11", "14.1/11", "14.2/11", "11.1/11", "11.1/16"}),
            exits.takeCalls());
  EXPECT_EQ(0, end());
  EXPECT_EQ((Calls{"13.1/14", "12.1/12", "12.2/12", "13.1/12", "13.2/12", "14.1/12", "14.2/12", "11.1/12"}),
            exits.takeCalls());
  EXPECT_FALSE(isExitLibraryLoaded());
}

TEST_F(ExitLife, DoesNotBeginWithAWrongAnswer) {
  const struct {
    const char* script;
    std::int32_t result;
    const char* message;  // in the error log
  } cases[]{
      {"11=-6", kx::closedByExit, ""},        {"11=-1", kx::closedByExit, ""},
      {"11=-4", kx::exitFailed, "9181"},      {"11=0,8", kx::exitFailed, "9182"},
      {"0=0,0,0,-1", kx::exitFailed, "9185"},
  };
  for (const auto& [script, result, message] : cases) {
    SCOPED_TRACE(script);
    const auto logged = errorLog().size();
    EXPECT_EQ(result, startWith({scripted(script), scripted("")}));
    EXPECT_EQ(Calls{"13.1/11"}, exits.takeCalls());
    EXPECT_NE(std::string::npos, errorLog().find(message, logged));
    end();
    EXPECT_EQ(Calls{"13.1/12"}, exits.takeCalls()) << "who has had no first call gets no last one";
  }
}

TEST_F(ExitLife, DoesNotBeginWithoutTheLibraryOrItsFunction) {
  for (const std::string name : {"/no/such/library(scripted)", "no_such_library", "", exitLibrary}) {
    const std::string missing = name.empty() ? sampleExit("missing") : name;
    EXPECT_EQ(kx::exitNotLoaded, startWith({scripted(""), {missing, ""}}));
    EXPECT_NE(std::string::npos, errorText().find("[TO.STANDIN          ][" + missing + "][64]"))
        << errorText();
    end();
    EXPECT_EQ(Calls{}, exits.takeCalls()) << "the sound exit has not begun either";
    EXPECT_FALSE(isExitLibraryLoaded());
  }
  // A name that begins with a blank is none, and hides the exits behind it.
  EXPECT_EQ(0, startWith({scripted(""), {" x", ""}, scripted("")}));
  EXPECT_EQ(Calls{"13.1/11"}, exits.takeCalls());
}

TEST_F(ExitLife, EndsForAllWhateverOneAnswers) {
  setenv("ZVT_EXITLIB_STAY_LOADED", "", 1);
  ASSERT_EQ(0, startWith({scripted("12=-4"), scripted("")}));
  const auto logged = errorLog().size();
  end();
  EXPECT_EQ((Calls{"13.1/11", "13.2/11", "13.1/12", "13.2/12"}), exits.takeCalls());
  EXPECT_NE(std::string::npos, errorLog().find("9181", logged));
  EXPECT_TRUE(isExitLibraryLoaded());
}

TEST_F(ExitLife, MayHoldTheSessionToAnOlderProtocol) {
  ASSERT_EQ(0, startWith({scripted("0=0,0,0,0,9"), scripted("")}));
  EXPECT_EQ(9, session().ProtocolLevel);
  EXPECT_EQ(9, exits.journal.parameters.ProtocolLevel);
}

TEST_F(ExitLife, EndsTheStartWhenExitsReserveTooMuch) {
  EXPECT_EQ(kx::exitSpaceTooLarge,
            startWith({scripted("0=0,0,0,2147483647"), scripted("0=0,0,0,2147483647")}));
  EXPECT_EQ(0, startWith({scripted("11=-5,0,0,2147483647")})) << "one that does not run reserves nothing";
}

// The definition that the conversations of a socket have in common goes with the last of them.
TEST_F(ExitLife, EndsWithoutTheDefinitionOfASharedSocket) {
  standin::QueueManager sharing({.conversationsPerSocket = 10});
  definition.Exits.Send = {scripted("")};
  ASSERT_EQ(0, start(sharing.address())) << errorText();
  ASSERT_NE(nullptr, session().PrimarySession);
  exits.takeCalls();
  kx::ChannelDefinition* common = std::exchange(work->pSess->Definition, nullptr);
  EXPECT_EQ(0, kx::rexTermChannelExits(work, kx::terminateDataExits));
  EXPECT_EQ(Calls{"13.1/12"}, exits.takeCalls());
  EXPECT_EQ("TO.STANDIN", kx::fieldText(exits.journal.definition.ChannelName));
  work->pSess->Definition = common;
  end();
}

}  // namespace
