// What the queue manager is told of multicast handles. It checks the form of each run itself, and that its
// handle is open.
#include "lib/client/multicast/statistics.h"

#include <kxclient/kxi.h>

#include <climits>

#include "lib/client/multicast/statistics_items.h"
#include "tests/client/multicast/site.h"

namespace site {
namespace {

using Runs = std::vector<standin::StatisticsRun>;

// The keys of StatisticsRun::items. The totals run on from report to report, while MessagesSent
// and MessagesDelivered count since the report before, so the tests add those up over all runs.
enum Item {
  Seconds = 0x03,
  ShortTermHealth = 0x04,
  LongTermHealth = 0x05,
  MessagesSent = 0x06,
  DataPort = 0x14,
  TotalMessagesSent = 0x1B,
  TotalBytesSent = 0x1C,
  Streams = 0x1D,
  MessagesDelivered = 0x23,
  TotalMessagesDelivered = 0x2E,
  Accepted = 0x32,
  Discarded = 0x33,
  Got = 0x34,
};

// at() throws for a run without the item, so the runs must be of the kind that has it, of
// publishers or of subscriptions.
std::uint64_t sumOf(const Runs& runs, Item item) {
  std::uint64_t sum = 0;
  for (const auto& run : runs) sum += run.items.at(item);
  return sum;
}

class Statistics : public Site {
 protected:
  // Every test starts with an interval of one second; handles opened after another setInterval
  // follow that one.
  explicit Statistics(standin::Options options = {}) : Site(3, options) { setInterval(1); }

  // The tie on the left refers to the fields of the definition, so one assignment sets both.
  // Leaving out the key sets it back to empty.
  void setInterval(std::int32_t seconds, const std::string& key = "") {
    define([&](auto& definition) {
      std::tie(definition.statisticsInterval, definition.statisticsKey) = std::tie(seconds, key);
    });
  }

  Runs runsOf(const std::string& topic, bool ofPublishers = true) const {
    Runs runs = queueManager->statistics();
    std::erase_if(runs,
                  [&](const auto& run) { return run.topic != topic || run.isPublisher != ofPublishers; });
    return runs;
  }

  // All runs up to one whose item has that value.
  Runs await(const std::string& topic, bool ofPublishers, Item item, std::uint64_t value) const {
    Runs runs;
    // Looks at the newest run alone and wants the exact value. A value that is soon passed could
    // be missed between two looks, so callers wait for one that stays. On a timeout the runs seen
    // last are returned, perhaps none, which is why callers check for empty.
    EXPECT_TRUE(harness::eventually([&] {
      runs = runsOf(topic, ofPublishers);
      return !runs.empty() && runs.back().items.at(item) == value;
    })) << "item "
        << item;
    return runs;
  }

  // Counts publishers' runs only, by the default of runsOf, and from the moment of the call.
  bool awaitMore(const std::string& topic, std::size_t count) const {
    const std::size_t wanted = runsOf(topic).size() + count;
    return harness::eventually([&] { return runsOf(topic).size() >= wanted; });
  }
};

TEST_F(Statistics, BothKindsOfRunAddUpToThePutsAndEndWithTheClose) {
  // Declared before the applications so that it is destroyed after them, while they may still
  // write their traces.
  const TemporaryDirectory traces;
  // A process takes over the environment as it is at its start. Changing the variable between the
  // two starts gives each its own file, and removing it keeps later processes from tracing.
  setenv("ZVT_TRACE", ("on,file=" + traces.file("publisher")).c_str(), 1);
  Application publisher(*this, 1);
  setenv("ZVT_TRACE", ("on,file=" + traces.file("subscriber")).c_str(), 1);
  Application subscriber(*this, 2);
  unsetenv("ZVT_TRACE");
  ASSERT_EQ(subscriber("subscribe s sport/golf"), "done");
  ASSERT_EQ(publisher("open p sport/golf"), "done");
  // Nothing is published here. Its reports go on after p is closed and serve as a clock for the
  // end of the test.
  ASSERT_EQ(publisher("open clock sport/clock"), "done");
  EXPECT_EQ(publisher("publish p 0 30 size=100"), "done");
  // Waiting for the first 30 forces at least two runs, so that the sum below really adds up parts,
  // 30 and 70, and not a single report.
  await("sport/golf", true, TotalMessagesSent, 30);
  EXPECT_EQ(publisher("publish p 30 70 size=100"), "done");
  // Gets 60 of the 100, so that Got and Accepted have different values and cannot be mistaken for
  // each other.
  EXPECT_EQ(subscriber("receive s 0 60 size=100"), "done");

  const Runs sent = await("sport/golf", true, TotalMessagesSent, 100);
  ASSERT_FALSE(sent.empty());
  EXPECT_EQ(sumOf(sent, MessagesSent), 100U);
  // 100 messages of 100 bytes make 10,000; the count may be higher but not lower.
  EXPECT_GE(sent.back().items.at(TotalBytesSent), 10000U);
  EXPECT_GE(sent.back().items.at(Seconds), 1U);
  EXPECT_EQ(sent.back().items.at(DataPort), Port);
  EXPECT_EQ(sent.back().items.at(ShortTermHealth), 100U);

  await("sport/golf", false, Got, 60);
  await("sport/golf", false, Accepted, 100);
  const Runs received = await("sport/golf", false, TotalMessagesDelivered, 100);
  ASSERT_FALSE(received.empty());
  EXPECT_EQ(sumOf(received, MessagesDelivered), 100U);
  EXPECT_EQ(received.back().items.at(Streams), 1U);
  EXPECT_EQ(received.back().items.at(Discarded), 0U);

  EXPECT_EQ(subscriber("close s"), "done");
  // Closing the queue, with the subscription still there, sets the counts back to zero.
  EXPECT_EQ(await("sport/golf", false, Accepted, 0).back().items.at(Got), 0U);

  EXPECT_EQ(subscriber("unsubscribe s"), "done");
  EXPECT_EQ(publisher("close p"), "done");
  const std::size_t atTheClose = runsOf("sport/golf").size() + runsOf("sport/golf", false).size();
  // Two more runs of the clock give a report on sport/golf the time to appear, if one were still
  // sent after the close.
  EXPECT_TRUE(awaitMore("sport/clock", 2));
  EXPECT_EQ(runsOf("sport/golf").size() + runsOf("sport/golf", false).size(), atTheClose);

  EXPECT_NE(traces.read("publisher").find("total_messages_sent     : 100\n"), std::string::npos);
  // In hexadecimal, 0A 4D 00 are the first three parts of the address in the last string.
  for (const char* shown :
       {"total_messages_delivered      : 100\n", "stream_id <0A 4D 00 ", " VYR_NEW_SOURCE 10.77.0.2"})
    EXPECT_NE(traces.read("subscriber").find(shown), std::string::npos) << shown;
}

TEST_F(Statistics, TheLastHandleOfAKeySetsTheIntervalAndOddOnesReportNothing) {
  Application publisher(*this, 1);
  // Three handles share the key "c". The last of them sets one second, so sport/slow reports at
  // that pace and not after its own 3600. The interval of 0 stays silent even so.
  const struct {
    const char* topic;
    std::int32_t seconds;
    const char* key;
  } handles[] = {{"sport/negative", -1, "a"},
                 {"sport/huge", INT32_MAX, "b"},
                 {"sport/none", 0, "c"},
                 {"sport/slow", 3600, "c"},
                 {"sport/quick", 1, "c"}};
  for (const auto& handle : handles) {
    setInterval(handle.seconds, handle.key);
    ASSERT_EQ(publisher(line("open", handle.topic, handle.topic)), "done");
  }
  // By the second report of sport/slow, a silent handle whose interval had been taken for a short
  // one would have reported too.
  EXPECT_TRUE(awaitMore("sport/slow", 2));
  for (const char* silent : {"sport/negative", "sport/huge", "sport/none"})
    EXPECT_TRUE(runsOf(silent).empty()) << silent;
}

class SmallSegments : public Statistics {
 protected:
  SmallSegments() : Statistics({.maxSegmentSize = 1024}) {}
};

// Handle 0 alone publishes the 10 messages, yet all six handles are on one topic and report the
// same reading, so the sum is 60. Were only the publishing handle credited, it would stay at 10.
TEST_F(SmallSegments, EachHandleOfATopicIsReportedWithTheSameReading) {
  Application publisher(*this, 1);
  for (int handle = 0; handle < 6; ++handle) ASSERT_EQ(publisher(line("open", handle, "sport")), "done");
  EXPECT_EQ(publisher("publish 0 0 10"), "done");
  EXPECT_TRUE(harness::eventually([&] { return sumOf(runsOf("sport"), MessagesSent) == 6 * 10; }));
}

class StatisticsWithoutSharing : public Statistics {
 protected:
  StatisticsWithoutSharing() : Statistics({.conversationsPerSocket = 0}) {}
};

// The pauses keep p open and in use for a while, time in which reports would come if the
// connection could share its socket.
TEST_F(StatisticsWithoutSharing, NoneAreSent) {
  Application publisher(*this, 1);
  ASSERT_EQ(publisher("open p sport"), "done");
  EXPECT_EQ(publisher("publish p 0 3 pause=500000"), "done");
  EXPECT_EQ(publisher("close p"), "done");
  EXPECT_EQ(queueManager->requests(standin::Step::statistics), 0);
}

// The publisher is this process.
TEST_F(Statistics, TheThreadEndsWhenIdleAndANewHandleStartsAnother) {
  // Puts the test itself on host 1 for as long as visit lives, so that its connection comes from
  // there.
  const auto visit = network[1].enter();
  setenv("KXSERVER", ("TEST/TCP/" + queueManager->address()).c_str(), 1);
  kx::statisticsIdleMilli = 50;
  KXHCONN connection;
  std::int32_t compCode, reason;
  KXCONN("", &connection, &compCode, &reason);
  const auto open = [&](const char* topic) {
    KXOD od = KXOD_DEFAULT;
    od.Version = 4;
    od.ObjectType = KXOT_TOPIC;
    // The field is not const, hence the cast. The length is left to the terminating zero.
    od.ObjectString = {const_cast<char*>(topic), 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
    KXHOBJ object;
    KXOPEN(connection, &od, KXOO_OUTPUT, &object, &compCode, &reason);
    EXPECT_EQ(reason, 0);
    return object;
  };
  // With interval 0 this handle starts no thread for statistics. It stays open so that the threads
  // of the transmitter are part of the baseline, and the one thread more below can only be that of
  // the statistics.
  setInterval(0);
  open("sport");  // keeps the transmitter and its threads
  const int threads = harness::runningThreads();

  setInterval(1);
  // The second round shows that a handle starts the thread anew after it has ended.
  for (int round = 0; round < 2; ++round) {
    KXHOBJ reported = open("sport");
    EXPECT_TRUE(awaitMore("sport", 1));
    EXPECT_EQ(harness::runningThreads(), threads + 1);
    KXCLOSE(connection, &reported, KXCO_NONE, &compCode, &reason);
    // The close leaves nothing to report, and the thread ends once it has been idle for the 50
    // milliseconds set above.
    EXPECT_TRUE(harness::eventually([&] { return harness::runningThreads() == threads; }));
  }
  KXDISC(&connection, &compCode, &reason);
  unsetenv("KXSERVER");
}

// Averages are kept in units of 1/1024, so 100 is 102400. A report of 50 is 51200 below that: the
// short average moves by an eighth of the gap, 6400, to 96000, and the long one by a sixty-fourth,
// 800, to 101600.
TEST(Health, AveragesFollowAtTheirPacesAndComeBackToTheFull) {
  kx::HandleStatistics kept = kx::freshStatistics(0);
  const auto averages = [&] { return std::pair(kept.ShortTermAverage, kept.LongTermAverage); };
  kx::noteHealth(100, &kept);
  EXPECT_EQ(averages(), std::pair(102400, 102400));
  kx::noteHealth(50, &kept);
  EXPECT_EQ(averages(), std::pair(96000, 101600));
  // The way back must end at exactly 102400. A step that was simply rounded down would become 0
  // once the gap is smaller than the divisor, and the average would stay just below the full.
  for (int report = 0; report < 1000; ++report) kx::noteHealth(100, &kept);
  EXPECT_EQ(averages(), std::pair(102400, 102400));
}

}  // namespace
}  // namespace site
