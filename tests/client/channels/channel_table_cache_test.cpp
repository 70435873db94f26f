/*
 * Tests when a candidate list is taken from the cache and when the channel table is read again.
 * The fixture passes a callback that opens the real table but delivers a number in place of a
 * list, and counts its calls. A kept list therefore shows as 0 reads and a fresh one as 1. The
 * tests then vary what decides between the two: name, source, time of the table, configuration and
 * environment.
 */
#include "lib/client/channels/channel_table_cache.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "platform/channel/thread_work_area.h"
#include "tests/client/channels/http_server.h"
#include "tests/client/channels/table_fixture.h"

namespace {

class ChannelTableCache : public TableFixture {
 protected:
  static constexpr int minute = 60;

  // Goes the way of a connect: takes the kept list, or reads the table. None when that fails.
  kx::CandidateList use(std::string_view qmName, const std::string& source) {
    // Counts before it opens the table, so a failed read counts too. The list pointer shares
    // ownership of the number and carries its address under another type; it may be compared or
    // cast back, but not used as a list.
    const auto read = [&](kx::ReadCandidates* candidates) {
      const auto number = std::make_shared<int>(++reads_);  // in place of candidates
      kx::ChannelTable* table = nullptr;
      const auto code = kx::rcdOpenChannelTable(&work_, kx::TableUse::read, source.c_str(), &table);
      if (code != 0) return code;
      *candidates = {
          {number, reinterpret_cast<const kx::rcafCHANNELLIST*>(number.get())}, table->Origin, true};
      kx::rcdCloseChannelTable(&work_, table);
      return 0;
    };
    kx::CandidateList list;
    const auto reason = kx::rcafCheckChannelTableCache(&work_, qmName, source, read, &list);
    // A list is given exactly when the call succeeds.
    EXPECT_EQ(reason == 0, list != nullptr);
    return list;
  }

  int readsFor(std::string_view qmName, const std::string& source) {
    const int before = reads_;
    use(qmName, source);
    return reads_ - before;
  }

  // A change that leaves size and second as they are.
  void touch() {
    struct stat status;
    stat(path_.c_str(), &status);
    timespec times[2] = {status.st_atim, status.st_mtim};
    // One nanosecond more; 999999999 wraps to 0, so the second stays the same.
    times[1].tv_nsec = (times[1].tv_nsec + 1) % 1000000000;
    utimensat(AT_FDCWD, path_.c_str(), times, 0);
  }

  kx::Work work_;
  int reads_ = 0;
};

TEST_F(ChannelTableCache, KeepsAListForItsNameAndTableUntilThatChanges) {
  open(kx::TableUse::update);
  setAge(minute);
  EXPECT_EQ(1, readsFor("QM1", path_));
  EXPECT_EQ(0, readsFor("QM1", path_));
  EXPECT_EQ(1, readsFor("QM2", path_));
  setenv("KXSERVER", "A/TCP/host", 1);
  // The source belongs to the key: QM1 already has a list for path_, yet the first use with "!"
  // reads.
  EXPECT_EQ(1, readsFor("QM1", "!"));
  EXPECT_EQ(0, readsFor("QM1", "!"));

  // Still the list of the first read, number 1. The read after touch() replaces it in the cache,
  // while this pointer keeps it alive.
  const kx::CandidateList inUse = use("QM1", path_);
  touch();
  EXPECT_EQ(1, readsFor("QM1", path_));
  EXPECT_EQ(1, *reinterpret_cast<const int*>(inUse.get())) << "a list stays as long as a connect uses it";
  unlink(path_.c_str());
  // A kept list is not handed out once its table is gone.
  EXPECT_EQ(nullptr, use("QM1", path_));
}

TEST_F(ChannelTableCache, FollowsTheConfiguredPolicy) {
  open(kx::TableUse::update);
  work_.Configuration.CacheCCDTAlways = 1;
  EXPECT_EQ(1, readsFor("QM1", path_));
  touch();
  EXPECT_EQ(0, readsFor("QM1", path_));
  work_.Configuration.CacheCCDTAlways = 0;
  work_.Configuration.CacheCCDTNever = 1;
  EXPECT_EQ(1, readsFor("QM1", path_));
  EXPECT_EQ(1, readsFor("QM1", path_));
}

TEST_F(ChannelTableCache, FollowsTheVariablesBeforeTheConfiguration) {
  open(kx::TableUse::update);
  // With both variables set, never wins, also over the configuration's always.
  setenv("ZVT_CCDT_CACHE_NEVER", "", 1);
  setenv("ZVT_CCDT_CACHE_ALWAYS", "", 1);
  work_.Configuration.CacheCCDTAlways = 1;
  EXPECT_EQ(1, readsFor("QM1", path_));
  EXPECT_EQ(1, readsFor("QM1", path_));
}

TEST_F(ChannelTableCache, AsksTheServerOfAUrlForItsTime) {
  using namespace std::string_literals;
  // The suffix keeps the four NULs; a plain literal would end after "ZVTR".
  const std::string table = "ZVTR\0\0\0\0"s;
  HttpServer server;
  server.answer("200 OK", "Thu, 01 Jan 1970 00:16:40 GMT", table);
  EXPECT_EQ(1, readsFor("QM1", server.url()));
  EXPECT_EQ(0, readsFor("QM1", server.url()));
  // The second use asked for the head alone and fetched no body.
  EXPECT_EQ(1, server.fetches());
  server.answer("200 OK", "Thu, 01 Jan 1970 00:16:41 GMT", table);
  EXPECT_EQ(1, readsFor("QM1", server.url()));
  server.answer("200 OK", "", table);
  EXPECT_EQ(0, readsFor("QM1", server.url())) << "without a time the table counts as unchanged";
  // A server that refuses such requests cannot tell the time, so the table is fetched at each use.
  for (const char* refusal : {"403 Forbidden", "405 Method Not Allowed", "501 Not Implemented"}) {
    server.answerHeads(refusal);
    EXPECT_EQ(1, readsFor("QM1", server.url())) << refusal;
  }
}

// Its next change may get the same time, and would not be seen.
TEST_F(ChannelTableCache, KeepsNoListOfATableThatHasJustChanged) {
  for (const std::string& source : {path_, "file://" + path_}) {
    SCOPED_TRACE(source);
    open(kx::TableUse::update);
    // A negative age puts the time of the table into the future.
    setAge(-minute);
    EXPECT_EQ(1, readsFor("QM1", source));
    EXPECT_EQ(1, readsFor("QM1", source));
    work_.Configuration.CacheCCDTAlways = 1;
    // Nothing was kept by the two uses before, so even this policy has to read once.
    EXPECT_EQ(1, readsFor("QM1", source));
    EXPECT_EQ(0, readsFor("QM1", source));
    work_.Configuration.CacheCCDTAlways = 0;
    setAge(minute);
    EXPECT_EQ(1, readsFor("QM1", source));
    EXPECT_EQ(0, readsFor("QM1", source));
  }
}

}  // namespace
