/*
 * Checks the failure records that the process writes into a text file below its data directory. A
 * test calls one of the recording functions and then searches the text added since its own start.
 * The cases cover what a record holds, how repeated failures are thinned out, how another thread's
 * calls are shown and how a caught exception becomes a reason code. Trace objects on the stack
 * supply the function path that a record prints, so they must be alive when it is written.
 */
#include "platform/common/failure_records.h"

#include <gtest/gtest.h>
#include <kxclient/kxi_reasons.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <new>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "platform/common/synchronisation.h"
#include "platform/common/trace.h"
#include "tests/temporary_directory.h"

namespace kx {
namespace {

// The directory is shared by the suite and the file is named after the process, so records of
// earlier tests may already be in it. Each test therefore remembers the file's length at its start
// and looks only at what follows.
class FailureRecords : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    directory = new TemporaryDirectory;
    setenv("ZVT_DATA_DIRECTORY", directory->path().c_str(), 1);
  }
  static void TearDownTestSuite() { delete directory; }
  void SetUp() override {
    ASSERT_EQ(xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr), rcOk);
    before = content().size();
  }

  static std::string fileName() { return "errors/failures." + std::to_string(getpid()) + ".txt"; }
  static std::string content() { return directory->read(fileName()); }
  // What this test has recorded.
  std::string recorded() const { return content().substr(before); }

  static TemporaryDirectory* directory;
  std::size_t before = 0;
};
TemporaryDirectory* FailureRecords::directory = nullptr;

int occurrences(const std::string& text, std::string_view wanted) {
  int count = 0;
  // Moves on by one character after a match, so overlapping matches count too: "aa" is found twice
  // in "aaa".
  for (auto at = text.find(wanted); at != std::string::npos; at = text.find(wanted, at + 1)) ++count;
  return count;
}

// A component's dump function that itself reports a failure while a record is being written. Its
// printed line must reach the record, but its own failure must not start another one.
ResultCode dumpThatFails(DumpContext& context) {
  xcsPrintf(context, "component state %d\n", 5);
  xcsFFSTSFn({}, componentEntry, 2, 2, rcSystemFailure);
  return rcOk;
}

TEST_F(FailureRecords, HoldFunctionsInsertsDumpsAndComponents) {
  // The two traces nest and give the path "20.77 20.131"; the record names the inner one as the
  // place of failure.
  const FunctionTrace outer(componentClient, 77);
  const FunctionTrace inner(componentClient, 131);
  EXPECT_EQ(xcsRegComp(componentEntry, 3, dumpThatFails, 0), rcOk);
  MessageInserts inserts;
  inserts.number[0] = 4711;
  inserts.text[1] = "an insert";
  // Address 16 lies in the lowest page, which a process normally has not mapped. The record must
  // list the item by name and go on without crashing.
  const auto* unreadable = reinterpret_cast<const void*>(16);
  xcsFFSTFn({"source_name", 99}, componentClient, 131, 10, rcNoStorage, inserts,
            {{"Connection", "content", 7}, {"Lost", unreadable, 100}});
  EXPECT_EQ(xcsUnregComp(componentEntry, 3), rcOk);
  // The first call removed the registration, so there is nothing left to remove.
  EXPECT_EQ(xcsUnregComp(componentEntry, 3), rcNoSuchValue);

  const auto text = recorded();
  for (const auto* part :
       {"failure in 20.131, probe 10, code 20006037", "source_name, line 99", "is in 20.77 20.131\n", "4711",
        "'an insert'", "Connection", "|content|", "Lost", "component state 5"})
    EXPECT_NE(text.find(part), std::string::npos) << part << " is missing in\n" << text;
  // Probe 2 is the one that the dump function reports.
  EXPECT_EQ(text.find("probe 2"), std::string::npos) << "a record within the record";

  struct stat status {};
  ASSERT_EQ(stat(directory->file(fileName()).c_str(), &status), 0);
  // Records may contain data of the application, so the file is readable and writable by its owner
  // alone.
  EXPECT_EQ(status.st_mode & 0777, 0600U);
}

TEST_F(FailureRecords, OfTheSameFailureAreOnlyCountedAfterAWhile) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i)
    threads.emplace_back([] {
      // Four threads with 250 calls make 1000 reports of one failure, counted together across
      // threads.
      for (int j = 0; j < 250; ++j) xcsFFSTSFn({"repeated", 1}, componentClient, 5, 1, rcSystemFailure);
    });
  for (auto& thread : threads) thread.join();
  // Differs in its probe and source, so it is written in full and not counted with the others.
  xcsFFSTSFn({"another probe", 1}, componentClient, 5, 2, rcSystemFailure);

  const auto text = recorded();
  EXPECT_EQ(occurrences(text, "source repeated"), 3);
  // The line end in the search text keeps a longer number that starts with 1000 from matching.
  EXPECT_EQ(occurrences(text, "occurrence 1000\n"), 1);
  EXPECT_EQ(occurrences(text, "source another probe"), 1);
}

// Shared by the test and the thread it starts. It lives on the test's stack, so the test must wait
// for the thread before it returns.
struct BusyThread {
  std::uint32_t number = 0;
  std::atomic<bool> inFunction{false};
  std::atomic<bool> mayEnd{false};
};

TEST_F(FailureRecords, ShowWhatAnotherThreadDoes) {
  BusyThread busy;
  const auto body = [](void* argument) {
    auto& self = *static_cast<BusyThread*>(argument);
    const FunctionTrace trace(componentClient, 555);
    // Set after the trace exists, so whoever sees the flag can rely on function 555 being on the
    // thread's path.
    self.inFunction = true;
    while (!self.mayEnd) sleepMilliseconds(1);
  };
  ASSERT_EQ(xcsCreateKXThread(28, &busy.number, 0, body, &busy), rcOk);
  while (!busy.inFunction) sleepMilliseconds(1);
  const auto wanted = "thread " + std::to_string(busy.number) + " is in 20.555\n";
  xcsImpersonateThreadAndFFST(componentClient, 6, 2, 2, busy.number, 0);
  EXPECT_EQ(occurrences(recorded(), wanted), 1);
  // With 0 in place of a thread number, the record still shows the busy thread. The count is 2
  // because the first record is in the text as well.
  xcsImpersonateThreadAndFFST(componentClient, 7, 2, 2, 0, 0);
  EXPECT_EQ(occurrences(recorded(), wanted), 2);
  // Must come after both records, since the trace disappears as soon as the thread's function
  // ends.
  busy.mayEnd = true;
  xcsWaitThread(busy.number);
}

TEST_F(FailureRecords, TurnExceptionsIntoReasons) {
  const auto reasonFor = [](auto raise) {
    std::int32_t completionCode = 0;
    std::int32_t reason = 0;
    try {
      raise();
    } catch (...) {
      // Called inside the catch block, because the handler gets no exception passed and can reach
      // the current one only while it is being handled.
      xehExceptionHandler(&completionCode, &reason);
    }
    // Also fails if nothing was thrown, as the completion code would then still be 0.
    EXPECT_EQ(completionCode, KXCC_FAILED);
    return reason;
  };
  EXPECT_EQ(reasonFor([] { throw std::bad_alloc(); }), KXRC_STORAGE_SHORTAGE);
  EXPECT_EQ(reasonFor([] { throw std::out_of_range("beyond the end"); }), KXRC_UNEXPECTED_ERROR);
  EXPECT_EQ(reasonFor([] { throw 5; }), KXRC_UNEXPECTED_ERROR);
  // The exception's own text must be found in the record, since the reason code does not carry it.
  EXPECT_NE(recorded().find("'beyond the end'"), std::string::npos);
}

}  // namespace
}  // namespace kx
