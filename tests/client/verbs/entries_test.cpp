// The ways into a verb: the entries of the table that kxi.h calls, and the exported functions behind them.
#include <filesystem>

#include "lib/kxi/exported_verbs.h"
#include "platform/common/trace.h"
#include "platform/utilities/message_protection_hooks.h"
#include "tests/client/verbs/application.h"

namespace {

class Entries : public VerbTest {
 protected:
  // All files of the errors directory joined together, in no particular order, which is enough to
  // search for a piece of text.
  std::string diagnostics() const {
    std::string text;
    for (const auto& file : std::filesystem::directory_iterator(directory_.file("errors")))
      text += directory_.read("errors/" + file.path().filename().string());
    return text;
  }
};

TEST_F(Entries, TraceTheReasonThatTheVerbLeaves) {
  std::vector<std::string> lines;
  kx::setTraceSink([&](std::string_view line) {
    const auto at = line.find(" 32.43 ");
    // The searched text is seven characters long with its blanks, so only what follows it is kept.
    if (at != line.npos) lines.emplace_back(line.substr(at + 7));
  });
  application_.put(KXHOBJ_NONE, "x");
  // The sink refers to a local variable, so it is removed before the test returns.
  kx::setTraceSink({});
  // The code is hexadecimal: 7E3 is 2019.
  EXPECT_EQ(lines, (std::vector<std::string>{"entry", "exit rc=000007E3"}));
}

// A handle of another installation tells that two of them got mixed up in the process.
TEST_F(Entries, RecordAConnectionHandleThatIsNotOfThisInstallation) {
  // The hook runs in the course of the connect and changes the installation of the process while
  // the handle is being made.
  kx::messageProtectionHooks.skxxConnAfter = [](auto...) { kx::xihProcess.installationId = 5; };
  Application other(queueManager_);
  EXPECT_EQ(other.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
  // The number belongs to the whole process, so it is put back before the disconnect and before
  // other tests.
  kx::xihProcess.installationId = 0;
  EXPECT_NE(diagnostics().find("failure in 32.51, probe 10, code 000007E2"), std::string::npos);
  EXPECT_EQ(other.disconnect(), done);
}

TEST_F(Entries, OfConnectNeedAPlaceForTheHandle) {
  Answer answer;
  KXCNO options = KXCNO_DEFAULT;
  options.Version = 2;
  options.Options = KXCNO_HANDLE_SHARE_BLOCK;
  options.ClientConnPtr = &application_.definition;
  KXCONNX("", &options, nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_CONNECTION_HANDLE_INVALID));
  KXCONN("", nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, failed(KXRC_CONNECTION_HANDLE_INVALID));
  // Only the fixture's own connection is counted: both connects were refused before they reached
  // the queue manager.
  EXPECT_EQ(queueManager_.counters().connections, 1);
}

TEST_F(Entries, OfConnectTellWhichKindOfQueueManagerAnswers) {
  standin::QueueManager other({.productId = "KXJW09000002"});
  setenv("KXSERVER", ("ANY/TCP/" + other.address()).c_str(), 1);
  KXHCONN hconn = KXHCONN_NONE;
  Answer answer;
  // Starts with a value other than the expected one, so that the check proves that the verb has
  // written it.
  std::int32_t kind = -1;
  // Ends the connection of this thread, so that the next connect makes a new one, to the other
  // queue manager.
  ASSERT_EQ(application_.disconnect(), done);
  reqKXCONN("", &hconn, &answer.compCode, &answer.reason, 0, 1, 0, &kind);
  EXPECT_EQ(answer, done);
  EXPECT_EQ(kind, 1);
  reqKXDISC(&hconn, nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);

  reqKXCONNU("", &hconn, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
  reqKXDISC(&hconn, nullptr, &answer.compCode, &answer.reason);
  EXPECT_EQ(reqCheckCSVersion(), 0);
}

}  // namespace
