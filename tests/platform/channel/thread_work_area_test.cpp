/*
 * Checks how a work area and a thread's control block point to each other, and how an environment
 * setting is read into a small buffer. An area allocated before the thread is initialised stays
 * unattached; one allocated afterwards is linked both ways until it is freed. The second test
 * walks one variable through unset, empty and too long.
 */
#include "platform/channel/thread_work_area.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <thread>

#include "platform/channel/channel_environment.h"

namespace {

TEST(WorkArea, IsFoundThroughTheThreadOnceThatUsesTheServices) {
  // A new thread starts without a control block, whatever the test's main thread has done before.
  std::thread([] {
    kx::Work* early = nullptr;
    ASSERT_EQ(kx::rcOk, kx::cccAllocWork("QM1", &early));
    EXPECT_EQ(nullptr, early->Thread);
    EXPECT_STREQ("QM1", early->Identity);
    EXPECT_EQ(-1, early->Configuration.MaxTries);

    kx::SubPool pool;
    ASSERT_EQ(kx::rcOk, kx::xcsInitialize(kx::initialiseThread, 0, 0, "", &pool));
    kx::ThreadControlBlock* thread = kx::xihQueryThreadEntry2();
    kx::Work* work = nullptr;
    ASSERT_EQ(kx::rcOk, kx::cccAllocWork("", &work));
    EXPECT_EQ(work, thread->workArea);
    EXPECT_EQ(thread, work->Thread);

    // Freeing an area that does not belong to the thread must leave the thread's own link alone.
    kx::cccFreeWork(&early);
    EXPECT_EQ(work, thread->workArea);
    kx::xcsTerminate(pool, 4);
    kx::cccFreeWork(&work);
    EXPECT_EQ(nullptr, thread->workArea);
    // Freeing through the same variable a second time must do no harm.
    kx::cccFreeWork(&work);
  }).join();
}

TEST(ChannelEnvironment, TellsUnsetFromEmptyAndCutsWhatDoesNotFit) {
  char value[5];
  unsetenv("KX_TEST_SETTING");
  EXPECT_EQ(nullptr, kx::cccGetEnv("KX_TEST_SETTING", value, sizeof value));
  EXPECT_FALSE(kx::cccIsEnvSet("KX_TEST_SETTING"));
  setenv("KX_TEST_SETTING", "", 1);
  EXPECT_STREQ("", kx::cccGetEnv("KX_TEST_SETTING", value, sizeof value));
  EXPECT_TRUE(kx::cccIsEnvSet("KX_TEST_SETTING"));
  // Six characters meet room for four and a terminator, so "yz" is cut; upper-casing then leaves
  // the byte E9 as it is.
  setenv("KX_TEST_SETTING", "a.b\xE9yz", 1);
  EXPECT_EQ(value, kx::cccGetEnv("KX_TEST_SETTING", value, sizeof value));
  kx::cccUpper(value, sizeof value);
  EXPECT_STREQ("A.B\xE9", value);
}

}  // namespace
