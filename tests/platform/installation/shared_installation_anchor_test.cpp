/*
 * Loads the built library and checks that its exported lock works without preparation and that its
 * exported anchor starts out null.
 */
#include "platform/installation/shared_installation_anchor.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <thread>

namespace {

TEST(SharedInstallationAnchor, TheLibraryOffersALockReadyForUseAndAnEmptyAnchor) {
  void* library = dlopen(KX_BUILD_DIRECTORY "/libkxzsd.so", RTLD_NOW | RTLD_LOCAL);
  ASSERT_NE(nullptr, library) << dlerror();
  auto* lock = static_cast<pthread_mutex_t*>(dlsym(library, "zswKXILock"));
  auto* anchor = static_cast<ZswAnchor**>(dlsym(library, "zswKXIAnchor"));
  ASSERT_NE(nullptr, lock);
  ASSERT_NE(nullptr, anchor);
  EXPECT_EQ(nullptr, *anchor);

  EXPECT_EQ(0, pthread_mutex_lock(lock));
  EXPECT_EQ(0, pthread_mutex_trylock(lock)) << "its holder may take it again";
  // Only another thread can show that the lock is taken, since its holder would simply get it once
  // more.
  std::thread([&] { EXPECT_EQ(EBUSY, pthread_mutex_trylock(lock)); }).join();
  EXPECT_EQ(0, pthread_mutex_unlock(lock));
  EXPECT_EQ(0, pthread_mutex_unlock(lock));
}

}  // namespace
