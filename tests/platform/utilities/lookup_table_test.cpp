#include "platform/utilities/lookup_table.h"

#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

namespace kx {
namespace {

class LookupTables : public testing::Test {
 protected:
  LookupTables() { EXPECT_EQ(zutLookupCreateEx(&table_), rcOk); }
  ~LookupTables() override { zutLookupFree(table_); }

  LookupEntry* enter(std::int32_t key, void* record = nullptr, LookupPut mode = LookupPut::enter) {
    LookupEntry* entry = nullptr;
    EXPECT_EQ(zutLookupPut(table_, mode, key, record, &entry), rcOk);
    return entry;
  }
  LookupEntry* find(std::int32_t handle) {
    LookupEntry* entry = nullptr;
    zutLookupGet(table_, LookupBy::assignedHandle, handle, nullptr, nullptr, &entry);
    return entry;
  }
  std::vector<std::int32_t> walk(LookupWalk kind, const std::function<bool(LookupEntry*)>& visit) {
    struct Context {
      const std::function<bool(LookupEntry*)>& visit;
      std::vector<std::int32_t> keys;
    } context{visit, {}};
    const auto visitor = [](LookupTable*, LookupEntry* entry, void* argument) {
      auto* visits = static_cast<Context*>(argument);
      visits->keys.push_back(entry->Key);
      return visits->visit(entry);
    };
    EXPECT_EQ(zutLookupIterate(table_, kind, visitor, &context), rcOk);
    return context.keys;
  }

  LookupTable* table_ = nullptr;
};

TEST_F(LookupTables, ObjectKeepsItsHandleWhenItsKeyMoves) {
  int first = 0, second = 0;
  // After a reconnection, the new key of one object may still be the old key of another.
  LookupEntry* one = enter(7, &first, LookupPut::objectHandle);
  LookupEntry* two = enter(7, &second, LookupPut::objectHandle);
  EXPECT_GT(one->Assigned, 0);
  EXPECT_NE(one->Assigned, two->Assigned);

  EXPECT_EQ(zutLookupMove(table_, one, 8), rcOk);
  void* record = nullptr;
  EXPECT_EQ(zutLookupGet(table_, LookupBy::assignedHandle, one->Assigned, &record, nullptr, nullptr), rcOk);
  EXPECT_EQ(record, &first);
  EXPECT_EQ(find(one->Assigned)->Key, 8);

  const std::int32_t closed = two->Assigned;
  EXPECT_EQ(zutLookupRemove(table_, two), rcOk);
  EXPECT_EQ(find(closed), nullptr);
  EXPECT_NE(enter(9, nullptr, LookupPut::objectHandle)->Assigned, closed);
}

TEST_F(LookupTables, KeyIsTakenOnce) {
  enter(2);
  EXPECT_NE(zutLookupPut(table_, LookupPut::enter, 2, nullptr, nullptr), rcOk);
}

TEST_F(LookupTables, RemovedEntryLivesUntilItsLastHold) {
  int connection = 0;
  LookupEntry* entry = enter(3, &connection, LookupPut::enterAndHold);
  void* record = nullptr;
  std::int32_t holders = 0;
  ASSERT_EQ(zutLookupGet(table_, LookupBy::keyAndHold, 3, &record, &holders, nullptr), rcOk);
  EXPECT_EQ(record, &connection);
  EXPECT_EQ(holders, 2);

  EXPECT_EQ(zutLookupRemove(table_, entry), rcOk);
  EXPECT_NE(zutLookupGet(table_, LookupBy::keyAndHold, 3, &record, &holders, nullptr), rcOk);
  EXPECT_NE(zutLookupRemove(table_, entry), rcOk);
  bool last = true;
  EXPECT_EQ(zutLookupRelease(table_, entry, &last), rcOk);
  EXPECT_FALSE(last);
  EXPECT_EQ(zutLookupRelease(table_, entry, &last), rcOk);
  EXPECT_TRUE(last);
}

TEST_F(LookupTables, WalkSurvivesWhatItsVisitorDoes) {
  for (const LookupWalk kind : {LookupWalk::locked, LookupWalk::unlocked}) {
    for (const std::int32_t key : {10, 20, 30, 40, 50}) enter(key);
    const auto visited = walk(kind, [&](LookupEntry* entry) {
      if (entry->Key == 20) {
        for (const std::int32_t gone : {10, 20, 30}) zutLookupRemove(table_, find(gone));
        enter(25);
        enter(60);
        entry->Flags |= lookupPartnerWaits;  // the entry at hand is still there
      }
      return entry->Key == 40;
    });
    EXPECT_EQ(visited, (std::vector<std::int32_t>{10, 20, 25, 40}));
    const auto emptied = walk(kind, [&](LookupEntry* entry) {
      zutLookupRemove(table_, entry);
      return false;
    });
    EXPECT_EQ(emptied, (std::vector<std::int32_t>{25, 40, 50, 60}));
  }
}

TEST_F(LookupTables, UnlockedWalkLetsOthersIn) {
  enter(1);
  enter(2);
  const auto visited = walk(LookupWalk::unlocked, [&](LookupEntry* entry) {
    std::thread([&] { zutLookupRemove(table_, find(entry->Key)); }).join();
    return entry->Key != 1;  // still readable, though removed
  });
  EXPECT_EQ(visited, (std::vector<std::int32_t>{1, 2}));
}

// What verbs, disconnects and searches of several threads do to the table of connections.
TEST_F(LookupTables, EveryRecordIsFreedOnceAmongThreads) {
  constexpr int threadCount = 4, connectionsEach = 300;
  std::atomic<int> freed{0};
  const auto release = [&](LookupEntry* entry, void* record) {
    bool last = false;
    zutLookupRelease(table_, entry, &last);
    if (!last) return;
    delete static_cast<int*>(record);
    ++freed;
  };
  const auto useConnections = [&](int thread) {
    for (int number = 0; number < connectionsEach; ++number) {
      auto* record = new int(number);
      LookupEntry* own = enter(number * threadCount + thread, record, LookupPut::enterAndHold);
      for (int other = 0; other < threadCount; ++other) {
        void* found = nullptr;
        LookupEntry* token = nullptr;
        if (zutLookupGet(table_, LookupBy::keyAndHold, number * threadCount + other, &found, nullptr,
                         &token) != rcOk) {
          continue;
        }
        EXPECT_EQ(*static_cast<int*>(found), number);
        release(token, found);
      }
      walk(LookupWalk::locked, [](LookupEntry* entry) { return *static_cast<int*>(entry->Record) < 0; });
      zutLookupRemove(table_, own);
      release(own, record);
    }
  };
  std::vector<std::thread> threads;
  for (int thread = 0; thread < threadCount; ++thread) threads.emplace_back(useConnections, thread);
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(freed, threadCount * connectionsEach);
}

}  // namespace
}  // namespace kx
