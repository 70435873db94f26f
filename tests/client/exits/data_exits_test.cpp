// What exits of the data may answer, one segment at a time.
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "lib/client/records/session_results.h"
#include "lib/client/segments/session_segments.h"
#include "tests/client/exits/exit_fixture.h"

namespace {

class DataExits : public SessionTest {
 protected:
  // With these exits in both directions.
  void startWithExits(const std::vector<std::string>& scripts) {
    definition.Exits = {};
    for (const auto& script : scripts) definition.Exits.Send.push_back(scripted(script));
    definition.Exits.Receive = definition.Exits.Send;
    end();
    ASSERT_EQ(0, start(partner.address())) << errorText();
    exits.takeCalls();
  }

  std::int32_t send() {
    char* segment = nullptr;
    EXPECT_EQ(0, kx::newSessionSegment(work, session().MaxSize, &segment));
    length = 100;
    const auto result = kx::rexCallSendExit(work, session().MaxSize, &length, &segment);
    kx::freeSessionSegment(work, segment);
    return result;
  }

  std::int32_t receive() {
    char* received = nullptr;
    EXPECT_EQ(0, kx::newSessionSegment(work, 100, &received));
    char* data = received;
    length = 100;
    const auto result = kx::rexCallReceiveExit(work, &received, &length, &data);
    kx::freeSessionSegment(work, received);
    return result;
  }

  standin::QueueManager partner;
  ExitWatch exits;
  std::uint32_t length = 0;
};

TEST_F(DataExits, AnswerAsTheyMay) {
  const struct {
    std::vector<std::string> scripts;
    std::int32_t result;
    std::uint32_t length;
    int called;
    const char* message = "";  // in the error log, beside the general one
  } cases[]{
      {{"", ""}, 0, 100, 2},
      {{"14=0,0,60", ""}, 0, 60, 2},
      {{"14=0,16", ""}, 0, 100, 1},                            // the others are not needed
      {{"14=-6", ""}, kx::closedByExit, 100, 1},               //
      {{"14=-6,8,60", ""}, kx::closedByExit, 100, 2},          // the others run all the same
      {{"14=-1", ""}, kx::exitFailed, 100, 1, "ZVT9181"},      //
      {{"14=0,24", ""}, kx::exitFailed, 100, 1, "ZVT9182"},    //
      {{"14=0,1", ""}, kx::exitFailed, 100, 1, "ZVT9182"},     //
      {{"14=0,4,0", ""}, kx::exitFailed, 100, 1, "ZVT9184"},   // no buffer
      {{"14=0,0,-1", ""}, kx::exitFailed, 100, 1, "ZVT9189"},  //
      {{"14=0,0,27", ""}, kx::exitFailed, 100, 1, "ZVT9189"},  // less than a header
      {{"14=0,0,28", ""}, 0, 28, 2},
      {{"14=0,0,99999999", ""}, kx::exitFailed, 100, 1, "ZVT9196"},
      {{"14=0,4,1", ""}, kx::exitFailed, 100, 1, "ZVT9197"},
  };
  for (const auto& [scripts, result, expectedLength, called, message] : cases) {
    SCOPED_TRACE(scripts[0]);
    startWithExits(scripts);
    for (const bool sends : {true, false}) {
      const auto logged = errorLog().size();
      EXPECT_EQ(result, sends ? send() : receive()) << errorText();
      EXPECT_EQ(expectedLength, length);
      EXPECT_EQ(called, exits.takeCalls().size());
      EXPECT_EQ(result == kx::closedByExit, (session().Flags & kx::sessionEndedByExit) != 0);
      EXPECT_NE(std::string::npos, errorLog().find(message, logged));
    }
  }
}

TEST_F(DataExits, AreTimedAsOftenAsTheMonitoringAsks) {
  constexpr std::int32_t medium = 33;  // every eighth call
  definition.Cd.ChannelMonitoring = definition.Cd.ChannelStatistics = medium;
  definition.Exits = {};
  definition.Exits.Send = {{sampleExit("delegating"), ""}};
  auto pause = std::chrono::milliseconds(0);
  exits.journal.delegate = [&](auto&, auto&) { std::this_thread::sleep_for(pause); };
  end();
  work->pSess = kx::newSession();
  work->pSess->QMgrMonitoring = {0, 0};
  ASSERT_EQ(0, start(partner.address())) << errorText();

  const kx::ExitTimes& times = session().StatusEntry->Exits;
  const auto sendUntilTimed = [&](std::uint32_t count) {
    for (int calls = 1; calls <= 8; ++calls) {
      EXPECT_EQ(0, send());
      if (times.Count == count) return calls;
    }
    return 0;
  };
  const auto count = times.Count;
  pause = std::chrono::milliseconds(1);
  EXPECT_GT(sendUntilTimed(count + 1), 0);
  const kx::ExitTimes before = times;
  pause = std::chrono::milliseconds(10);
  EXPECT_EQ(sendUntilTimed(count + 2), 8);
  const auto elapsed = static_cast<std::int64_t>(times.Sum - before.Sum);
  EXPECT_GE(elapsed, 10'000);
  EXPECT_EQ(times.Minimum, std::min(before.Minimum, elapsed));
  EXPECT_EQ(times.Maximum, std::max(before.Maximum, elapsed));
  EXPECT_EQ(times.ShortTerm, (7 * before.ShortTerm + elapsed) / 8);
  EXPECT_EQ(times.LongTerm, (63 * before.LongTerm + elapsed) / 64);
  end();  // while the exit finds the journal
}

TEST_F(DataExits, AreCalledNoMoreOnceTheySayso) {
  startWithExits({"14=-5", ""});
  for (const char* direction : {"13", "14"}) {
    const bool sends = direction[1] == '3';
    EXPECT_EQ(0, sends ? send() : receive());
    EXPECT_EQ(0, sends ? send() : receive());
    const std::string kind = direction;
    EXPECT_EQ((Calls{kind + ".1/14", kind + ".2/14", kind + ".2/14"}), exits.takeCalls());
  }
}

TEST_F(DataExits, LeaveRoomForThoseBehindThem) {
  startWithExits({"14=0,16", "0=0,0,0,50"});
  EXPECT_EQ(50U, session().ExitSpace);
  const auto maxSize = static_cast<std::int32_t>(session().MaxSize);
  EXPECT_EQ(0, send());
  EXPECT_EQ(maxSize - 50, exits.journal.parameters.MaxSegmentLength);
  EXPECT_EQ(0, receive());
  EXPECT_EQ(maxSize, exits.journal.parameters.MaxSegmentLength);

  startWithExits({"14=0,0," + std::to_string(maxSize - 49), "0=0,0,0,50"});
  const auto logged = errorLog().size();
  EXPECT_EQ(kx::exitFailed, send());
  EXPECT_NE(std::string::npos, errorLog().find("9195", logged));
  EXPECT_EQ(kx::exitFailed, send()) << "exits may encrypt: nothing goes out without them";
  EXPECT_EQ(Calls{"13.1/14"}, exits.takeCalls());
}

}  // namespace
