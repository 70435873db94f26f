// A queue manager that is still connected, and says nothing any more.
#include <chrono>
#include <thread>

#include "tests/client/verbs/application.h"

namespace {

using Clock = std::chrono::steady_clock;
// Serves as the heartbeat interval of both fixtures and as the measure for their time limits.
constexpr std::chrono::seconds interval{2};

class StalledPartner : public VerbTest, public testing::WithParamInterface<std::uint32_t> {
 protected:
  // GetParam is static, so it can be called here although its base class is constructed after
  // VerbTest.
  StalledPartner() : VerbTest({.conversationsPerSocket = GetParam()}) {}
  void prepare() override {
    application_.definition.Version = KXCD_LAST_VERSION;
    application_.definition.HeartbeatInterval = static_cast<std::int32_t>(interval.count());
  }
};

TEST_P(StalledPartner, IsNoticedAfterTwoIntervals) {
  std::thread stalling([this] {
    // The stall must come only when the get has arrived, so that the client is already waiting for
    // a reply.
    EXPECT_TRUE(queueManager_.waitUntil([](const standin::Counters& now) { return now.waitingGets == 1; }));
    queueManager_.stall();
  });
  const auto start = Clock::now();
  std::string data(100, '\0');
  EXPECT_EQ(application_.get(queue_, &data, KXGMO_WAIT | KXGMO_NO_SYNCPOINT, KX_UNLIMITED),
            failed(KXRC_CONNECTION_BROKEN));
  stalling.join();
  // With an interval of 2 seconds the get must last at least 2 and less than 14 seconds. The lower
  // limit shows that silence alone is not at once taken for a loss.
  EXPECT_GE(Clock::now() - start, interval);
  EXPECT_LT(Clock::now() - start, 2 * interval + std::chrono::seconds(10));

  EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
  // Still counted from the start of the get: get and disconnect together stay below 24 seconds, so
  // the disconnect may not wait for the silent partner at length.
  EXPECT_LT(Clock::now() - start, 2 * interval + std::chrono::seconds(20));
  queueManager_.resume();
}

// Runs the test once with 10 conversations on a socket and once with 0, and names the cases Shared
// and OfItsOwn.
INSTANTIATE_TEST_SUITE_P(Sockets, StalledPartner, testing::Values(10, 0), [](const auto& conversations) {
  return std::string(conversations.param == 0 ? "OfItsOwn" : "Shared");
});

class PartnerThatTakesNothing : public VerbTest, public testing::WithParamInterface<const char*> {
 protected:
  PartnerThatTakesNothing() : VerbTest({.conversationsPerSocket = 0}) {}
  void prepare() override {
    // The parameter, "No" or "Yes", becomes the Blocking setting, so both ways of writing to the
    // socket have to notice the stall.
    directory_.write("client.ini", std::string("TCP:\n  Blocking=") + GetParam() + "\n");
    application_.definition.Version = KXCD_LAST_VERSION;
    application_.definition.HeartbeatInterval = static_cast<std::int32_t>(interval.count());
  }
};

// The message is far longer than what the buffers of both systems take.
TEST_P(PartnerThatTakesNothing, IsNoticedByAPutAfterTwoIntervals) {
  // Stalled before the put, unlike above: here the client is to get stuck while sending its
  // 52,428,800 bytes, not while waiting for a reply.
  queueManager_.stall();
  const auto start = Clock::now();
  EXPECT_EQ(application_.put(queue_, std::string(50 << 20, 'm')), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_GE(Clock::now() - start, interval);
  EXPECT_LT(Clock::now() - start, 2 * interval + std::chrono::seconds(10));
  EXPECT_EQ(application_.disconnect(), failed(KXRC_CONNECTION_BROKEN));
  queueManager_.resume();
}

INSTANTIATE_TEST_SUITE_P(BlockingSocket, PartnerThatTakesNothing, testing::Values("No", "Yes"));

}  // namespace
