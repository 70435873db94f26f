// Creations that fail, and closes that meet a store or a callback at work.
#include <dlfcn.h>

#include <cstring>

#include "tests/twb/captured_log.h"
#include "tests/twb/latejoin/rig.h"

namespace late_join {
namespace {

// Drives topic creations into failure at successive stages, and closes topics while the store or a
// callback is still busy. The fixture holds a manager and a receiver, and its check looks for
// leftovers: the loaded library, the manager's record of the receiver, and extra threads. The
// store's behaviour is set by commands before a topic is created, so that a test can hold a
// retrieval, wait until it has begun and then attempt the close. The query here loads nothing
// itself, because of RTLD_NOLOAD.
bool isLoaded(const std::string& library) {
  void* handle = dlopen(library.c_str(), RTLD_NOW | RTLD_NOLOAD);
  // The lookup has raised the library's reference count, so it is dropped again; otherwise the
  // check itself would keep the library loaded.
  return handle != nullptr && dlclose(handle) == 0;
}

class LifeCycle : public testing::Test {
 protected:
  // The library is looked up without waiting, so it must be gone by the time a creation or close
  // returns. The manager's record and the threads are given time to disappear.
  testing::AssertionResult nothingIsLeft() {
    if (isLoaded(KX_BUILD_DIRECTORY "/libtwbi.so") || isLoaded(world.directory.file("libtwbi.so")))
      return testing::AssertionFailure() << "the library is still loaded";
    const bool forgotten = eventually([&] {
      const manager::Node node = world.manager.node(manager::ReceiverNode);
      return node.maps.empty() && node.durables.empty() && node.topics.empty();
    });
    if (!forgotten) return testing::AssertionFailure() << testing::PrintToString(world.manager.description());
    return testing::AssertionResult(eventually([&] { return runningThreads() <= threads; })) << "a thread";
  }

  World world;
  ManagedReceiver receiver{&world.receivingHost(), world.manager.endpoint()};
  // Initialized after world and receiver because it is declared behind them, so threads they have
  // started belong to the baseline.
  const int threads = runningThreads();
};

void mapped(vyrRxTopicParameters& topic) {
  topic.tmap_level = TWBCM_TMAP_BASIC;
}

TEST_F(LifeCycle, ACreationThatFailsGivesItsCodeAndLeavesNothingBehind) {
  const auto errorOf = [&](auto change) {
    const auto visit = world.receivingHost().enter();
    const int error = errorOfCreation(receiver, all(mapped, change));
    EXPECT_TRUE(nothingIsLeft()) << "after error " << error;
    return error;
  };
  for (const auto kind : {fromTheBeginning, durable}) {
    findStoreLibraryIn(world.directory.path());
    EXPECT_EQ(errorOf(kind), VYR_ERR_LIBRARY_LOAD);
    // This library loads but lacks entry points, which must give the same code as no file.
    std::filesystem::copy_file(KX_BUILD_DIRECTORY "/incomplete_store.so", world.directory.file("libtwbi.so"));
    EXPECT_EQ(errorOf(kind), VYR_ERR_LIBRARY_LOAD);
    std::filesystem::remove(world.directory.file("libtwbi.so"));
    findStoreLibraryIn(KX_BUILD_DIRECTORY);

    // The fault is not cleared afterwards, yet the creations below must get past the mapping, so
    // it is meant for one request.
    world.manager.setFault(manager::RxStoreLocation, {manager::Fault::refuse, 1, manager::NoMatch});
    EXPECT_EQ(errorOf(kind), VYR_ERR_TOPIC_MAPPING);
    world.commandStore("refuse");
    EXPECT_EQ(errorOf(kind), VYR_ERR_MESSAGE_STORE);
    world.commandStore("");
    EXPECT_EQ(errorOf(all(kind, [](auto& t) { t.accept_stream = [](vyrStreamOffer*, void*) { return 1; }; })),
              VYR_ERR_BAD_PARAMETER);
    EXPECT_EQ(errorOf(all(kind, [](auto& t) { t.mslj_pos_size = 1, t.ms_latejoin_position = nullptr; })),
              VYR_ERR_BAD_PARAMETER);
    // After the store was opened.
    auto selector = selectorOf("not a selector");
    EXPECT_EQ(errorOf(all(kind, [&](auto& t) { t.msg_selector = &selector; })), VYR_ERR_BAD_PARAMETER);
    EXPECT_EQ(errorOf(kind), 0);
  }
  EXPECT_EQ(errorOf(all(durable, [](auto& t) { t.durable = VYR_DURABLE; })), VYR_ERR_COORDINATION_CLIENT);
  world.commandStore("notime");
  EXPECT_EQ(errorOf(durable), VYR_ERR_MESSAGE_STORE);
}

TEST_F(LifeCycle, TwoTopicsShareTheLibraryAndItsLogReachesTheTrace) {
  world.commandStore("log=3");
  kx::twb::CapturedLog log;
  Joiner stays(receiver, durable);
  world.manager.setMapping("other", {.store = {world.storeFile(), "", "prices"}});
  EXPECT_EQ(
      errorOfCreation(receiver, all(fromTheBeginning, [](auto& t) { std::strcpy(t.topic_name, "other"); })),
      0);
  EXPECT_TRUE(isLoaded(KX_BUILD_DIRECTORY "/libtwbi.so"));
  EXPECT_EQ(log.count("40042"), 1) << log.text();
  EXPECT_EQ(log.count("The store has a connection."), 1);
  stays.close();
  EXPECT_TRUE(nothingIsLeft());
}

TEST_F(LifeCycle, ACloseIsRefusedWhileTheStoreHangs) {
  world.commandStore(world.held() + ";log=3");
  ScriptedStream(world).storeRun(1, 5);
  kx::twb::CapturedLog log;
  Joiner joiner(receiver, fromTheBeginning);
  // Without this wait the close could come before the store hangs, and succeed at once.
  ASSERT_TRUE(eventually([&] { return log.count("The store begins a retrieval.") > 0; }));
  EXPECT_EQ(vyrRxCloseTopic(&joiner.handle, nullptr), VYR_BUSY);
  EXPECT_EQ(vyrRxCloseTopic(&joiner.handle, nullptr), VYR_BUSY);
  world.release();
  // After the release the thread needs a moment to leave the store, so the close is repeated until
  // it is accepted.
  EXPECT_TRUE(eventually([&] { return vyrRxCloseTopic(&joiner.handle, nullptr) == 0; }));
  EXPECT_EQ(joiner.story(), "");
  EXPECT_TRUE(nothingIsLeft());
}

TEST_F(LifeCycle, AStopThatMeetsACallbackOfTheReplayCanBeRepeated) {
  world.commandStore(world.held());
  ScriptedStream(world).storeRun(1, 5);
  Joiner joiner(receiver, fromTheBeginning);
  joiner.gate.close();
  world.release();
  ASSERT_TRUE(eventually([&] { return joiner.gate.waiting() > 0; }));
  // The failing stop gets a copy, so receiver.instance stays as it is for the stop below.
  std::int32_t instance = receiver.instance;
  int error = 0;
  EXPECT_EQ(vyrRxStop(&instance, &error), VYR_FAILURE);
  EXPECT_EQ(error, VYR_ERR_THREADS_ACTIVE);
  joiner.gate.open();
  receiver.stop();
  // Message 1 was in its callback when the stop was asked for; 2 to 5 are not delivered any more.
  EXPECT_EQ(joiner.story(), "new first:1 s1");
  EXPECT_FALSE(isLoaded(KX_BUILD_DIRECTORY "/libtwbi.so"));
}

TEST_F(LifeCycle, ATopicMayBeClosedAtOnceAndWhileItHoldsPackets) {
  ScriptedStream stream(world);
  stream.storeRun(1, 50);
  for (int round = 0; round < 5 * Scale; ++round) EXPECT_EQ(errorOfCreation(receiver, fromTheBeginning), 0);
  std::uint32_t first = 100;
  for (const Callback callback : {Callback::onMessage, Callback::onData}) {
    // The counter serves as port and as first message number: 101 to 150 on port 101, then 102 to
    // 151 on port 102.
    ScriptedStream unstored(world, static_cast<std::uint16_t>(++first));
    world.commandStore("slow=10000");
    Joiner joiner(receiver, fromTheBeginning, callback);
    unstored.liveRun(first, first + 49);
    joiner.awaitLive(50);
  }
  EXPECT_TRUE(nothingIsLeft());
  // Fifty live messages had come for each of the two topics, so a count below ten shows that their
  // buffers were given back.
  EXPECT_TRUE(eventually([&] { return receiver.statistics().buffers_in_use < 10; }));
}

}  // namespace
}  // namespace late_join
