// What instances do with their surroundings: the test's network, the trace, the plug-in and the group clock.
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <ctime>
#include <thread>

#include "platform/groupclock/group_clock_service.h"
#include "platform/sockets/platform_libraries.h"
#include "tests/temporary_directory.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/joint/series.h"

namespace joint {
namespace {

// Linux keeps a directory here for each thread of the process, named by its id.
std::set<pid_t> threadsOfProcess() {
  std::set<pid_t> threads;
  for (const auto& entry : std::filesystem::directory_iterator("/proc/self/task")) {
    threads.insert(std::stoi(entry.path().filename()));
  }
  return threads;
}

TEST(JointIsolation, LibraryThreadsStayOnTheHostOfTheirInstance) {
  Network network(1);
  const ino_t host = network[0].run([] { return networkOfThread(gettid()); });
  // If the host shared the outer network, the comparisons below would hold for threads that had
  // strayed.
  ASSERT_NE(host, outerNetwork());
  const std::set<pid_t> before = threadsOfProcess();
  const Transmitter transmitter(&network[0], Multicast);
  const Receiver receiver(&network[0], Multicast);

  int started = 0;
  // Only threads that were not there before are checked, as those belong to the two instances.
  for (const pid_t thread : threadsOfProcess()) {
    if (before.contains(thread)) continue;
    EXPECT_EQ(networkOfThread(thread), host);
    ++started;
  }
  // Guards against a loop that passes because it found too few new threads to check.
  EXPECT_GE(started, 5 + 6);
}

const Role startAndStop("start and stop", [](const Arguments&) {
  const Transmitter transmitter(nullptr, Multicast);
  return 0;
});

// The trace is set up from the environment, which a process gets when it starts. So the variable
// is set just before the child is created and removed right after, and this process's own
// instances are left out of it.
TEST(JointLog, GoesToTheTraceThatTheEnvironmentSwitchesOn) {
  Network network(1);
  const TemporaryDirectory directory;
  setenv("ZVT_TRACE", ("on,file=" + directory.file("trace")).c_str(), 1);
  Process program(network[0], startAndStop());
  unsetenv("ZVT_TRACE");
  ASSERT_EQ(program.wait(), 0);

  const std::string trace = directory.read("trace");
  const std::size_t message = trace.find("Vyr.11102");
  // Must stop the test: substr from npos would throw.
  ASSERT_NE(message, trace.npos);
  // The 300 characters tie the text to this message; elsewhere in the trace it would not count.
  EXPECT_NE(trace.substr(message, 300).find("Initialization of VYR transmitter instance ("), trace.npos)
      << trace.substr(message, 300);
}

// The nested scopes fix the order of the calls: the outlet closes before the inbox, the
// transmitter stops before the receiver. The plug-in is loaded once for both instances and
// destroyed after the last, so the file is read when both are gone.
TEST(JointPlugIn, HearsOfBothSidesInOrder) {
  Network network(1);
  const TemporaryDirectory directory;
  const std::string config = "EXTERNALMONITORCONFIG=" + directory.file("calls");
  const Keys keys{"EXTERNALMONITORLIBRARY=" KX_BUILD_DIRECTORY "/recording_monitor.so", config.c_str()};
  {
    Transmitter transmitter(&network[0], Multicast, keys);
    Receiver receiver(&network[0], Multicast, keys);
    Outlet outlet(transmitter);
    {
      const Inbox inbox(receiver);
      outlet.close();
    }
    transmitter.stop();
  }
  EXPECT_EQ(directory.read("calls"),
            "load\n"
            "vyrTxInit 5000\n"
            "vyrRxInit 5000\n"
            "vyrTxCreateTopic prices\n"
            "vyrRxCreateTopic prices\n"
            "vyrTxCloseTopic outlet\n"
            "vyrRxCloseTopic inbox\n"
            "vyrTxStop transmitter\n"
            "vyrRxStop receiver\n"
            "destroy\n");
}

// A callback runs within the creation of one topic and calls the library while another thread
// creates and closes a second topic. A lock held across the hook would show as a deadlock. The two
// flags make sure that the two really overlap.
TEST(JointPlugIn, MayCallOperationsWhileOthersCreateAndClose) {
  Network network(1);
  const TemporaryDirectory directory;
  const std::string config = "EXTERNALMONITORCONFIG=" + directory.file("calls");
  const Keys keys{"EXTERNALMONITORLIBRARY=" KX_BUILD_DIRECTORY "/recording_monitor.so", config.c_str()};
  Transmitter transmitter(&network[0], Multicast, keys);
  Outlet outlet(transmitter);

  // The hook goes on until the other thread has got as far as a hook of its own, which has to wait.
  struct Hook {
    const vyrTxTopicHandle& topic;
    std::atomic<bool> runs{false}, otherBegins{false};
    int results = 0;
  } hook{outlet.handle};
  const auto askFromHook = [](const vyrEvent* event, void* user) {
    // Only the event of type 0 starts the calls; others on this topic pass by.
    if (event->type != 0) return;
    auto& self = *static_cast<Hook*>(user);
    self.runs = true;
    eventually([&] { return self.otherBegins.load(); });
    // Fifty calls with pauses of 2 ms last at least 100 ms, time enough for the other thread to
    // reach its own hook. The results are combined by "or", so one failure among them is kept.
    for (int calls = 0; calls < 50; ++calls) {
      auto parameters = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
      self.results |= vyrTxGetLatencyMonitoringParams(&self.topic, &parameters, nullptr);
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
  };
  const std::jthread other([&] {
    // Waits until the hook is running, or this topic might be created and closed before there is
    // anything to overlap with.
    eventually([&] { return hook.runs.load(); });
    hook.otherBegins = true;
    const Outlet another(transmitter);
  });
  const Outlet callingBack(transmitter, [&](vyrTxTopicParameters& parameters) {
    std::strcpy(parameters.topic_name, "calls back");
    parameters.on_event = askFromHook;
    parameters.event_user = &hook;
  });
  // Without this the test would also pass if the hook had not run at all, as `results` starts at
  // 0.
  EXPECT_TRUE(hook.runs);
  EXPECT_EQ(hook.results, 0);
}

TEST(JointPlugIn, ThatLacksAHookFailsTheCreation) {
  Network network(1);
  const auto visit = network[0].enter();
  const char* key = "EXTERNALMONITORLIBRARY=" KX_BUILD_DIRECTORY "/incomplete_monitor.so";
  // The library must be there and readable, or the creation would fail for another reason than the
  // lacking hook.
  ASSERT_EQ(access(KX_BUILD_DIRECTORY "/incomplete_monitor.so", R_OK), 0);
  // One body serves both sides: the two configurations have the same fields for keys, and the two
  // functions take the same arguments.
  const auto errorOf = [&](auto create, auto config) {
    config.AncillaryParams = &key;
    config.Nparams = 1;
    std::int32_t instance = -1;
    int error = 0;
    EXPECT_EQ(create(&instance, &config, nullptr, nullptr, &error), VYR_FAILURE);
    return error;
  };
  EXPECT_EQ(errorOf(vyrTxInit, initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG)), 128);
  EXPECT_EQ(errorOf(vyrRxInit, initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG)), 128);
}

// A group clock that stands still, far from the real time, and answers what the test says.
constexpr double GroupTime = 1000000;
// Written by the test while the library's threads read the clock, hence atomic.
std::atomic<int> groupClockResult = 0;

// Puts four functions in the place of the group clock's library, to be found by their names. It
// must be called before the instances that use the clock are created.
void useFailingGroupClock() {
  // The handle only has to be something other than null; `read` and `close` do not look at it.
  constexpr auto open = [](const char*, void** clock) {
    *clock = &groupClockResult;
    return 0;
  };
  constexpr auto close = [](void*) { return 0; };
  constexpr auto read = [](kx::GroupClockTime* time, void*) {
    *time = {static_cast<std::int64_t>(GroupTime), 0};
    return groupClockResult.load();
  };
  constexpr auto text = [](int) { return "as the test wants it"; };
  // The plus turns a lambda without captures into a plain function pointer, which can then be
  // cast. The table is static so that it outlasts this call.
  static const kx::LibraryFunction functions[] = {{"OpenDWT", reinterpret_cast<void*>(+open)},
                                                  {"CloseDWT", reinterpret_cast<void*>(+close)},
                                                  {"ReadDWTx", reinterpret_cast<void*>(+read)},
                                                  {"GetDWTerrstr", reinterpret_cast<void*>(+text)}};
  // Set anew here, as the value of an earlier run in the same process would remain.
  groupClockResult = kx::groupClockOk;
  kx::registerBuiltInLibrary(kx::groupClockLibraryName, functions);
}

// Both ends read their clock for a packet that carries times.
struct Times {
  // Written by the receiver's callback and read by the test's thread, hence atomic.
  std::atomic<int> packets = 0;
  std::atomic<double> submitted = 0, received = 0;
};

// The clock goes through three states. While it is well, both ends show its time; when
// unsynchronised, its time is still used but both ends raise the event; when it fails outright,
// both go over to the real time. The event must come once at each end over all of this, however
// many packets are timed.
TEST(JointGroupClock, ThatFailsIsToldOnceAndThenReplaced) {
  useFailingGroupClock();
  Network network(2);
  const Keys keys{"DWTLEVEL=1", "LATENCYMONSAMPLERATE=1000000"};
  auto monitoring = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  monitoring.monitor_level = 3;
  monitoring.deliver_timestamp = 1;

  Times times;
  Receiver receiver(&network[1], Multicast, keys);
  const Inbox inbox(receiver, [&](vyrRxTopicParameters& topic) {
    topic.user = &times;
    // Packets are taken instead of messages, as it is the packet that carries both times.
    topic.on_message = nullptr;
    topic.on_packet = [](vyrPacket* packet, void* user) {
      Times& seen = *static_cast<Times*>(user);
      seen.submitted = packet->submit_time;
      seen.received = packet->receive_time;
      // Counted last, so whoever sees the new count sees the times that belong to it.
      ++seen.packets;
    };
  });
  CALL(vyrRxSetLatencyMonitoringParams, &inbox.handle, &monitoring);
  Transmitter transmitter(&network[0], Multicast, keys);
  Outlet outlet(transmitter);
  CALL(vyrTxSetLatencyMonitoringParams, &outlet.handle, &monitoring);

  // Not every packet is timed.
  const auto bothRead = [&](double time) {
    return eventually([&] {
      // Read before the submission, or a quick arrival might already be in it and the wait would
      // run out.
      const int before = times.packets;
      outlet.submit("tick");
      eventually([&] { return times.packets > before; });
      // Ten minutes of tolerance are plenty: the group time of 1,000,000 seconds lies in January
      // 1970, decades from the real time.
      return std::abs(times.submitted - time) < 600 && std::abs(times.received - time) < 600;
    });
  };
  EXPECT_TRUE(bothRead(GroupTime));

  groupClockResult = kx::groupClockUnsynchronised;
  // Clears the readings of the first state, which would otherwise satisfy the next check without a
  // new packet.
  times.submitted = times.received = 0;
  EXPECT_TRUE(eventually([&] {
    return bothRead(GroupTime) && transmitter.events.count(VYR_DWT_CLOCK_FALLBACK) > 0 &&
           receiver.events.count(VYR_DWT_CLOCK_FALLBACK) > 0;
  }));

  groupClockResult = -2;
  EXPECT_TRUE(bothRead(static_cast<double>(std::time(nullptr))));
  transmitter.stop();
  // The unsynchronised clock has already raised the event, so the outright failure must not add a
  // second.
  EXPECT_EQ(transmitter.events.count(VYR_DWT_CLOCK_FALLBACK), 1);
  EXPECT_EQ(receiver.events.count(VYR_DWT_CLOCK_FALLBACK), 1);
}

}  // namespace
}  // namespace joint
