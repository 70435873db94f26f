/*
 * Captures trace lines, through a sink or in a file named by an environment variable, and compares
 * them with what the calls should have written. The Trace fixture gives the thread its control
 * block, installs a sink that collects lines and removes it afterwards. Cases about the variable
 * run in a child, as it is read at the first initialisation. Others show that lines from several
 * threads do not mix and that a cancelled thread gets through its tracing.
 */
#include "platform/common/trace.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <regex>
#include <string>
#include <thread>
#include <vector>

#include "tests/temporary_directory.h"

namespace kx {
namespace {

class Trace : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr), rcOk);
    setTraceSink([this](std::string_view line) { lines.emplace_back(line); });
  }
  // The sink holds a pointer to this fixture, so it must go before the fixture does.
  void TearDown() override { setTraceSink(nullptr); }

  // The lines without time and thread number.
  std::vector<std::string> texts() const {
    // The head is the time with four decimals and the thread's number. Only its first match is
    // cut, so a similar text later in the line would stay.
    const std::regex head(R"(\d\d:\d\d:\d\d\.\d{4} )" + std::to_string(xihQueryThreadEntry2()->threadNumber) +
                          " ");
    std::vector<std::string> result;
    for (const auto& line : lines)
      result.push_back(std::regex_replace(line, head, "", std::regex_constants::format_first_only));
    return result;
  }

  std::vector<std::string> lines;
};

TEST_F(Trace, ShowsFunctionsTextsAndDumps) {
  xcsSetTraceIdent(0xAB, 0);
  {
    // The inner scope matters: the destructor writes the exit line, and it must do so before the
    // identity is cleared.
    FunctionTrace trace(componentClient, 77);
    // The 3000 characters must arrive uncut.
    xtr_parms("SHARESEM %d: %s", 7, std::string(3000, 'x').c_str());
    trace.result(rcNoStorage);
  }
  xcsClearTraceIdent();
  xtr_text_api(componentClient, 77, "KXPUT >>");
  // The literal is split because the letters A to F would otherwise be read as part of the hex
  // escape. Of the 19 bytes, 16 fill the first row, 2 unprintable ones and A to N, and O, P and Q
  // are left for the second.
  xtr_FNC_data(componentEntry, 653, "Hconn:",
               "\x01\x7F"
               "ABCDEFGHIJKLMNOPQ",
               19);
  // Detail data is not wanted at the level in force, so the list below has no line for it.
  xtr_data_detail(componentClient, 1, "unwanted", "x", 1);

  EXPECT_EQ(texts(), (std::vector<std::string>{
                         "000000AB 20.77 entry",
                         "000000AB 20.77 SHARESEM 7: " + std::string(3000, 'x'),
                         "000000AB 20.77 exit rc=20006037",
                         "00000000 20.77 KXPUT >>",
                         "00000000 32.653 Hconn:",
                         "00000000 32.653 00000000  017F4142 43444546 4748494A 4B4C4D4E  |..ABCDEFGHIJKLMN|",
                         "00000000 32.653 00000010  4F5051                               |OPQ|",
                     }));
}

TEST_F(Trace, AThreadTakesTheSwitchOverAtItsNextVerb) {
  xihProcess.traceActive = false;
  // Switching off works at once, before the thread has taken anything over. Switching on has to
  // wait for xtrEstablishTraceStatus, so of the three texts only "on" is written.
  xtr_parms("off");
  xtrEstablishTraceStatus();
  xihProcess.traceActive = true;
  xtr_parms("not taken over");
  EXPECT_FALSE(traceIsOn());
  xtrEstablishTraceStatus();
  xtr_parms("on");
  ASSERT_EQ(lines.size(), 1U);
  EXPECT_TRUE(lines[0].ends_with(" on"));
}

TEST_F(Trace, LinesOfManyThreadsStayWhole) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([] {
      for (int j = 0; j < 100; ++j) xtr_FNC_data(componentClient, 1, "title", "content", 7);
    });
  for (auto& thread : threads) thread.join();
  // Four threads write 100 times a title and one row of data, 4 * 100 * 2 = 800 lines. The sink
  // has no lock of its own, so its calls must come one at a time, and each pair must stay
  // together.
  ASSERT_EQ(lines.size(), 800U);
  for (std::size_t i = 0; i < lines.size(); i += 2) {
    ASSERT_TRUE(lines[i].ends_with("title"));
    ASSERT_TRUE(lines[i + 1].ends_with("|content|"));
  }
}

// The variable is read once, so these need a process of their own.
class TraceFile : public testing::Test {
 protected:
  TraceFile() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

bool traceGoesIntoTheNamedFile() {
  const TemporaryDirectory directory;
  // The variable has to be set before the first initialisation, which reads it.
  setenv("ZVT_TRACE", ("on,data=64,file=" + directory.file("out")).c_str(), 1);
  xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr);
  xtr_parms("first line");
  xtr_parms("second line");
  struct stat status {};
  stat(directory.file("out").c_str(), &status);
  // A dot matches no line end, so this accepts exactly two lines in the order written.
  const bool whole = std::regex_match(directory.read("out"), std::regex(".* first line\n.* second line\n"));
  return whole && (status.st_mode & 0777) == 0600 && xihProcess.traceDataLength == 64;
}

TEST_F(TraceFile, IsNamedByTheVariableAndForItsOwnerOnly) {
  // The function returns before _exit is called, so the destructor of its temporary directory
  // still runs.
  EXPECT_EXIT(_exit(traceGoesIntoTheNamedFile() ? 0 : 1), testing::ExitedWithCode(0), "");
}

bool noLineIsLostWhileTheVariableIsRead() {
  const TemporaryDirectory directory;
  setenv("ZVT_TRACE", ("on,file=" + directory.file("out")).c_str(), 1);
  constexpr int threadCount = 4;
  std::vector<std::thread> threads;
  // These threads start before the initialisation and write as soon as they see the trace on. By
  // then the file must be in use, or a line would be missing from the count.
  for (int i = 0; i < threadCount; ++i)
    threads.emplace_back([] {
      while (!traceIsOn()) std::this_thread::yield();
      xtr_parms("early line");
    });
  xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr);
  for (auto& thread : threads) thread.join();
  return std::ranges::count(directory.read("out"), '\n') == threadCount;
}

TEST_F(TraceFile, HasTheLinesOfThreadsThatSeeTheTraceGoOn) {
  EXPECT_EXIT(_exit(noLineIsLostWhileTheVariableIsRead() ? 0 : 1), testing::ExitedWithCode(0), "");
}

// Function ends are traced in destructors, which a thread's cancellation must not leave.
TEST_F(Trace, EndsNoCancelledThread) {
  bool lineWritten = false;
  std::thread([&lineWritten] {
    // The sink is a cancellation point. With the cancellation below already pending, the thread
    // would end here unless tracing holds cancellation off while it writes.
    setTraceSink([](std::string_view) { pthread_testcancel(); });
    pthread_cancel(pthread_self());
    { const FunctionTrace trace(componentClient, 77); }
    // Reached only when both the entry and the exit line were written without ending the thread.
    lineWritten = true;
  }).join();
  EXPECT_TRUE(lineWritten);
}

}  // namespace
}  // namespace kx
