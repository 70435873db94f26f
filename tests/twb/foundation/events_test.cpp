// Events and their announcer, and the group clock that raises one.
#include "lib/twb/src/foundation/events.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "lib/twb/src/foundation/group_clock.h"
#include "lib/twb/src/foundation/threads.h"
#include "platform/groupclock/group_clock_service.h"
#include "platform/sockets/platform_libraries.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/harness/system.h"

namespace kx::twb {
namespace {

// An announcer with room for two events, whose thread is held in the callback of a first one.
class HeldAnnouncer : public testing::Test {
 protected:
  static constexpr int holdingEvent = VYR_HEARTBEAT_TIMEOUT;

  // The queue is empty only once the announcer has taken the first event, whose callback then
  // holds the thread. Without this wait the held event could still fill one of the two places, and
  // the tests that count on both would fail.
  void SetUp() override {
    ea_set_running(announcer);
    thread = std::jthread([this] { EventAnnouncer(announcer); });
    ASSERT_TRUE(put_app_event(announcer, listener, holdingEvent, {"held"}));
    ASSERT_TRUE(harness::eventually([this] { return ea_queued_events(announcer) == 0; }));
  }
  // The callback must be let go before the thread can see the stop. The thread is the last member
  // and so is joined first, while the announcer and the flag it uses still exist.
  void TearDown() override {
    letGo.request();
    ea_request_stop(announcer);
  }

  // Lets the held callback return and waits until nothing of this listener is outstanding.
  void deliverAll() {
    letGo.request();
    ASSERT_TRUE(ea_wait_for_events(announcer, listener, 60000));
  }

  // Runs on the announcer's thread for queued events and on the raiser's for those delivered at
  // once. The user pointer leads back to the test.
  static void onEvent(const vyrEvent* event, void* user) {
    auto& test = *static_cast<HeldAnnouncer*>(user);
    if (event->type == holdingEvent)
      test.letGo.sleep(harness::Patience);
    else
      test.look(*event);
  }

  // A test has to set this before any event other than the holding one can be delivered, as an
  // empty function throws when called.
  std::function<void(const vyrEvent&)> look;
  StopFlag letGo;
  VyrEventAnnouncer announcer{1, 2};
  const EventListener listener{onEvent, this};
  std::jthread thread;
};

TEST_F(HeldAnnouncer, AFullQueueOrAnOversizedEventIsDeliveredAtOnce) {
  std::string seen;
  // Only the first character is kept, so the text of 8192 letters adds a single L.
  look = [&](const vyrEvent& event) { seen += *static_cast<const char*>(event.event_params[0]); };
  EXPECT_FALSE(put_app_event(announcer, listener, VYR_STREAM_ERROR, {std::string(8192, 'L')}));
  // The result tells whether the event was queued. 1 and 2 take the two places and 3 finds none,
  // so it is delivered before the call returns, ahead of the two that were raised earlier.
  for (const char* text : {"1", "2", "3"})
    EXPECT_EQ(put_app_event(announcer, listener, VYR_STREAM_ERROR, {text}), *text != '3');
  EXPECT_EQ(seen, "L3");

  EXPECT_FALSE(ea_wait_for_events(announcer, listener, 1));
  // A listener is the function together with its user pointer, so the same function with another
  // pointer has nothing pending.
  EXPECT_FALSE(ea_events_pending(announcer, {onEvent, nullptr}));
  deliverAll();
  EXPECT_EQ(seen, "L312");
}

TEST_F(HeldAnnouncer, AQueuedEventOwnsAllThatItPointsTo) {
  struct Port {
    int number;
    const char* name;
  };
  // The queue copies the structure byte by byte, which leaves its name pointing to the raiser's
  // text. This hook moves that text into the event's own area and redirects the copy.
  const auto keepName = [](void* copy, EventArea& area) {
    auto& port = *static_cast<Port*>(copy);
    port.name = area.keepText(port.name);
  };
  std::string seen;
  look = [&](const vyrEvent& event) {
    seen += static_cast<const char*>(event.event_params[0]);
    if (event.type == VYR_PORT_REMOVED) seen += static_cast<const Port*>(event.event_params[1])->name;
    if (event.type != VYR_REPAIR_DELAY) return;
    EXPECT_EQ(event.nparams, 2);
    // Reads twelve bytes although the raiser gave a single number.
    std::array<std::int32_t, 3> words;
    std::memcpy(words.data(), event.event_params[1], sizeof words);
    EXPECT_EQ(words, (std::array{5, 0, 0})) << "what the raiser did not give is zero";
  };

  std::string text = "removed ", name = "segment, ";
  put_app_event(announcer, listener, VYR_PORT_REMOVED, {text, {Port{1, name.c_str()}, keepName}});
  put_app_event(announcer, listener, VYR_REPAIR_DELAY, {"delay", 5});
  // The raiser's texts change while the events are still queued. The delivered ones must show the
  // old letters.
  text[0] = name[0] = '?';
  deliverAll();
  EXPECT_EQ(seen, "removed segment, delay");
}

TEST_F(HeldAnnouncer, AfterTheStopEventsAreDeliveredByTheirRaiser) {
  int seen = 0;
  look = [&](const vyrEvent&) { ++seen; };
  // This event is accepted but dropped: the stop is requested while the callback is held, and the
  // thread ends without delivering it. The wait in deliverAll succeeds all the same.
  EXPECT_TRUE(put_app_event(announcer, listener, VYR_STREAM_ERROR, {"left in the queue"}));
  ea_request_stop(announcer);
  deliverAll();
  thread.join();
  EXPECT_EQ(seen, 0);
  EXPECT_FALSE(put_app_event(announcer, listener, VYR_STREAM_ERROR, {"late"}));
  EXPECT_EQ(seen, 1);
}

// Puts a service that fails on demand in the place of the built-in one.
class FailingClock : public testing::Test {
 protected:
  // Static because the service consists of plain functions, which have no object to ask.
  static inline int openResult, readResult;
  static inline std::string cluster;

  // The built-in functions are fetched before the replacement is registered, since TearDown needs
  // them to put things back.
  void SetUp() override {
    ASSERT_EQ(platformLoadLibrary(groupClockLibraryName, &builtIn), 0);
    openResult = readResult = groupClockOk;
    registerBuiltInLibrary(groupClockLibraryName, functions);
  }
  void TearDown() override { registerBuiltInLibrary(groupClockLibraryName, builtIn.functions); }

  static int open(const char* name, void**) {
    cluster = name != nullptr ? name : "(none)";
    return openResult;
  }
  // Delivers 7.5 seconds whatever the result, so a test can see whether a reading with a bad
  // result was used.
  static int read(GroupClockTime* time, void*) {
    *time = {7, 500'000'000};
    return readResult;
  }

  // Opening and reading are replaced, while the error text and the closing stay the built-in ones.
  // Closing stands last so that a test can leave it out.
  const LibraryFunction functions[4] = {{"OpenDWT", reinterpret_cast<void*>(open)},
                                        {"ReadDWTx", reinterpret_cast<void*>(read)},
                                        {"GetDWTerrstr", reinterpret_cast<void*>(GetDWTerrstr)},
                                        {"CloseDWT", reinterpret_cast<void*>(CloseDWT)}};
  PlatformLibrary builtIn{};
};

TEST_F(FailingClock, IsReportedOnceAndReplacedOnlyAfterARealFailure) {
  const auto clock = twb_dwt_init(InstanceKind::receiver, nullptr, "default");
  ASSERT_NE(clock, nullptr);
  // The cluster name "default" reaches the service as no name at all.
  EXPECT_EQ(cluster, "(none)");
  TimeSource time;
  time.set(twb_dwt_get_time, clock.get());
  int events = 0;
  clock->ownersTime = &time;
  clock->raiseFallback = [&](const std::string&) { ++events; };

  // A result of -1 still gives a usable time. The event is raised by the first failure of a row,
  // not by the next, and again only after a good reading: 0, 1, 1, 1, 2.
  for (const auto& [result, eventsSoFar] : {std::pair{0, 0}, {-1, 1}, {-1, 1}, {0, 1}, {-1, 2}}) {
    readResult = result;
    EXPECT_EQ(time.now(), 7.5);
    EXPECT_EQ(events, eventsSoFar);
  }
  // With -2 the time source changes over to the system's clock. No good reading came before it,
  // and the number of events stays at 2.
  readResult = -2;
  EXPECT_NEAR(time.now(), vyr_wallclock(), 60);
  EXPECT_TRUE(time.isDefault());
  EXPECT_EQ(events, 2);
  EXPECT_EQ(twb_dwt_get_time_ms(clock.get()), 1000);
}

TEST_F(FailingClock, ThatCannotBeOpenedOrLacksAnEntryPointIsNotUsed) {
  CapturedLog log;
  openResult = -3;
  EXPECT_EQ(twb_dwt_init(InstanceKind::transmitter, nullptr, "east"), nullptr);
  EXPECT_EQ(cluster, "east");
  // The first three functions lack CloseDWT, which is enough for the service to be refused.
  registerBuiltInLibrary(groupClockLibraryName, std::span(functions).first(3));
  EXPECT_EQ(twb_dwt_init(InstanceKind::transmitter, nullptr, ""), nullptr);
  EXPECT_EQ(log.count("Vyr.11379 The VYR transmitter failed to open"), 1);
  EXPECT_EQ(log.count("The error message is: error resolving DWT symbol."), 1);
}

TEST(GroupClock, TheBuiltInOneGivesTheSystemsTime) {
  const auto clock = twb_dwt_init(InstanceKind::transmitter, nullptr, "");
  ASSERT_NE(clock, nullptr);
  EXPECT_NEAR(twb_dwt_get_time(clock.get()), vyr_wallclock(), 60);
  // The machine need not be synchronised with anything for this test to pass.
  EXPECT_GE(clock->lastResult, groupClockUnsynchronised);
}

}  // namespace
}  // namespace kx::twb
