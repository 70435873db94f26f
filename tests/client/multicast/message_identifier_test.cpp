/*
 * Calls rmcMakeMsgId with work areas made by hand and checks the 24 bytes it writes: "CM", eight
 * bytes that tell processes apart, the process, the thread, a time and a count. Within one process
 * the identifiers are compared directly. For two processes a role prints its identifier as
 * hexadecimal digits, and the test compares the outputs.
 */
#include "lib/client/multicast/message_identifier.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <ctime>
#include <set>
#include <thread>

#include "platform/channel/thread_work_area.h"
#include "tests/client/multicast/hexadecimal.h"
#include "tests/twb/harness/process.h"

namespace kx {
namespace {

std::string nextIdentifier(Work* work) {
  unsigned char identifier[24];
  EXPECT_EQ(rmcMakeMsgId(work, identifier), 0);
  return {std::begin(identifier), std::end(identifier)};
}

std::uint32_t wordAt(const std::string& identifier, std::size_t place) {
  std::uint32_t word;
  std::memcpy(&word, identifier.data() + place, sizeof word);
  return word;
}

TEST(MessageIdentifier, NamesProcessAndThreadAndRenewsItsTimeWhenTheCountBeginsAgain) {
  ThreadControlBlock thread;
  thread.threadNumber = 0x04030201;
  Work work;
  work.Thread = &thread;
  const std::time_t start = std::time(nullptr);
  const std::string first = nextIdentifier(&work);
  EXPECT_EQ(first.substr(0, 2), "CM");
  EXPECT_EQ(wordAt(first, 10), getpid());
  // The three low bytes of 0x04030201, highest first; the 4 is left out.
  EXPECT_EQ(first.substr(14, 3), "\3\2\1");
  EXPECT_GE(wordAt(first, 17), start);
  EXPECT_EQ(first.substr(21), std::string("\0\0\1", 3));

  // Long ago, and many messages later.
  std::memset(work.MulticastMsgId.Template + 17, 0, 4);
  // The next count is 0xFFFFFE and still has the old time. The one after it begins again at 1, and
  // only then is the time read anew.
  work.MulticastMsgId.Counter = 0xFFFFFD;
  EXPECT_EQ(nextIdentifier(&work), first.substr(0, 17) + std::string(4, '\0') + "\xFF\xFF\xFE");
  const std::string again = nextIdentifier(&work);
  EXPECT_GE(wordAt(again, 17), start);
  EXPECT_EQ(again.substr(21), first.substr(21));
}

// Any disconnect may end the thread's work area.
TEST(MessageIdentifier, ANewWorkAreaRepeatsNone) {
  std::set<std::string> identifiers;
  std::thread([&] {
    ThreadControlBlock thread;
    for (int round = 0; round < 10; ++round) {
      // A count that began at 1 with each Work would repeat itself within the same second.
      Work work;
      work.Thread = &thread;
      identifiers.insert(nextIdentifier(&work));
    }
  }).join();
  EXPECT_EQ(identifiers.size(), 10U);
}

const harness::Role identified("identified", [](const harness::Arguments&) {
  ThreadControlBlock thread;
  Work work;
  work.Thread = &thread;
  harness::say(hexadecimal::digitsOf(nextIdentifier(&work)));
  return 0;
});

// Containers may share the name of their host, and have equal numbers for their processes.
TEST(MessageIdentifier, HasMoreThanNamesAndNumbersToTellProcessesApart) {
  // Bytes 2 to 9, at two digits each: 16 digits from place 4.
  const auto machineOf = [](const std::string& digits) { return digits.substr(2 * 2, 2 * 8); };
  EXPECT_NE(machineOf(harness::outputOf(identified())), machineOf(harness::outputOf(identified())));
}

}  // namespace
}  // namespace kx
