// Applications that only name a queue manager: the channel table that their administrator gave them tells
// where it is.
#include <fcntl.h>
#include <sys/stat.h>

#include <set>

#include "tests/client/channels/http_server.h"
#include "tests/client/channels/stored_records.h"
#include "tests/client/channels/table_fixture.h"
#include "tests/client/verbs/application.h"

namespace {

using standin::Step;

// Port 1 of this machine, where the tests count on nobody listening, so a connect has to go past a
// channel with this address to another one.
constexpr const char* nowhere = "127.0.0.1(1)";
// Versions are numbered from 1, so loops over them run up to and including this count.
constexpr int storedVersionCount = std::size(storedVersions);
constexpr int preferredAffinity = 1;

// Each test starts with a table in which every channel but one per version leads nowhere, and with
// two groups whose channels all lead to the queue manager. The name of the channel that a connect
// arrives by therefore tells how the client chose.
class ChannelTables : public TableFixture {
 protected:
  void SetUp() override {
    // The variables and the files they name all point into the temporary directory of the test, so
    // that settings of the machine's user do not decide the outcome. A test that needs another
    // table overrides them afterwards.
    setenv("ZVT_DATA_DIRECTORY", directory_.path().c_str(), 1);
    setenv("HOME", directory_.path().c_str(), 1);
    setenv("KXCLNTCF", directory_.write("client.ini", "").c_str(), 1);
    setenv("KXCHLLIB", directory_.path().c_str(), 1);
    setenv("KXCHLTAB", "table", 1);
    queueManager_.defineQueue("Q");
    const auto file = open(kx::TableUse::update);
    defineEveryVersion(file.get());
    defineWeighted(file.get());
    // Comes after the records, since inserting them writes to the file again.
    setAge(60);
  }
  void TearDown() override {
    // The queue manager may notice the end of a socket only after the verb has returned, so its
    // list of problems is read once the last socket is gone.
    EXPECT_TRUE(queueManager_.waitUntil([](const auto& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager_.problems(), "");
  }

  void define(kx::rfiFILE* file, StoredRecord record, std::string_view qmName) {
    // The sample record may hold a longer name, so all 48 characters are blanked before the new
    // name goes in. The record is passed by value, which leaves the caller's copy as it was.
    record.text(96, std::string(48, ' '));
    record.text(96, qmName);
    ASSERT_EQ(kx::rfiInsertRecord(file, record.bytes), 0);
  }

  // For each version a queue manager of its own: nine channels lead nowhere, and the tenth, which is of this
  // version, leads there.
  void defineEveryVersion(kx::rfiFILE* file) {
    for (int version = 1; version <= storedVersionCount; ++version) {
      const std::string number = std::to_string(version);
      for (int i = 0; i < 9; ++i) {
        // The digits 0 to 8 put the useless channels before the good one with 9, by name as well
        // as by order of insertion.
        const std::string channel = "TO.QM" + number + "." + std::to_string(i);
        // The remainder keeps the version between 1 and the count and lets the versions take
        // turns. For QM1 the first channel has 1 + (1 + 0) % count, which is version 2 as soon as
        // there are two versions.
        define(file, storedRecord(1 + (version + i) % storedVersionCount, channel, nowhere), "QM" + number);
      }
      define(file, storedRecord(version, "TO.QM" + number + ".9", queueManager_.address()), "QM" + number);
    }
  }

  // Good for every name.
  void defineGeneric() {
    const auto file = open(kx::TableUse::update);
    // The first one leads nowhere, so a name without channels of its own, such as OTHER, has to
    // end at Z.ANY.2. What follows the asterisk in *ANY must not matter for that.
    define(file.get(), storedRecord(2, "Z.ANY.1", nowhere), "*");
    define(file.get(), storedRecord(3, "Z.ANY.2", queueManager_.address()), "*ANY");
  }

  // All five channels have the address of the queue manager, so only weight and affinity decide
  // between them.
  void defineWeighted(kx::rfiFILE* file) {
    const struct {
      const char* channel;
      int weight, affinity;
      const char* qmName;
    } channels[] = {
        {"LIGHT", 1, 0, "BALANCED"},
        {"HEAVY", 99, 0, "BALANCED"},
        {"FIXED.1", 33, preferredAffinity, "FIXED"},
        {"FIXED.2", 33, preferredAffinity, "FIXED"},
        {"FIXED.3", 33, preferredAffinity, "FIXED"},
    };
    for (const auto& [channel, weight, affinity, qmName] : channels) {
      StoredRecord record = storedRecord(9, channel, queueManager_.address());
      record.word(1856, weight);
      record.word(1860, affinity);
      define(file, record, qmName);
    }
  }

  // What the error log has got since the last call, without times and places.
  std::string newInLog() {
    const std::string log = directory_.read("errors/error.log");
    std::string messages;
    // A message begins behind the blank before ZVT and ends before the last " (" of its line. The
    // search for that runs backwards because a message can itself contain " (", as the one about a
    // blank name does.
    for (std::size_t place = logged_; (place = log.find(" ZVT", place)) != std::string::npos; ++place) {
      const std::size_t end = log.rfind(" (", log.find('\n', place));
      messages += log.substr(place + 1, end - place - 1) + "\n";
    }
    // The next call starts here, so no message is returned twice.
    logged_ = log.size();
    return messages;
  }

  // The channel that leads to this queue manager, or the reason why none does.
  std::string channelTo(const char* qmName) {
    Application application(queueManager_);
    // Only the name is passed, not the definition that the application holds, so the address has
    // to come from the table.
    KXCONN(qmName, &application.hconn, &application.answer.compCode, &application.answer.reason);
    if (application.answer != done) return std::to_string(application.answer.reason);
    EXPECT_EQ(application.put1("Q", qmName), done);
    EXPECT_EQ(application.disconnect(), done);
    // The name starts 24 bytes into the data that follow a header of 28 bytes. It has 20
    // characters filled up with blanks, and a name without a blank is kept whole.
    constexpr std::size_t channelNamePlace = 28 + 24;  // behind the segment's header
    const auto proposal = queueManager_.lastRequest(Step::initialData);
    const std::string name(proposal.begin() + channelNamePlace, proposal.begin() + channelNamePlace + 20);
    return name.substr(0, name.find(' '));
  }

  void expectChannelsFound() {
    for (int version = 1; version <= storedVersionCount; ++version) {
      const std::string name = "QM" + std::to_string(version);
      EXPECT_EQ(channelTo(name.c_str()), "TO." + name + ".9");
      // An asterisk before the name must lead to the same channels as the bare name.
      EXPECT_EQ(channelTo(("*" + name).c_str()), "TO." + name + ".9");
    }
    int heavy = 0;
    std::set<std::string> fixed;
    for (int i = 0; i < 20; ++i) {
      // With weights 99 and 1 about 20 of the 20 connects should take HEAVY. The limit of 10
      // leaves ample room for chance.
      heavy += channelTo("BALANCED") == "HEAVY";
      fixed.insert(channelTo("FIXED"));
    }
    EXPECT_GE(heavy, 10);
    // Which of the three equal channels is taken does not matter, but all 20 connects must take
    // the same one. The check of the prefix below rules out that it is a reason code.
    EXPECT_EQ(fixed.size(), 1U);
    EXPECT_EQ(fixed.begin()->substr(0, 6), "FIXED.");
  }

  standin::QueueManager queueManager_;
  // The length of the error log up to which newInLog has returned messages.
  std::size_t logged_ = 0;
};

TEST_F(ChannelTables, LeadToEveryQueueManager) {
  expectChannelsFound();
  // The table changes after it has been in use, so the next connect must notice the new records.
  defineGeneric();
  EXPECT_EQ(channelTo("OTHER"), "Z.ANY.2");
}

TEST_F(ChannelTables, MayBeNamedByAFileUrl) {
  setenv("KXCCDTURL", ("file://" + path_).c_str(), 1);
  // There is no table of this name, so only the URL can lead to one.
  setenv("KXCHLTAB", "missing", 1);
  expectChannelsFound();
  defineGeneric();
  EXPECT_EQ(channelTo("OTHER"), "Z.ANY.2");
}

TEST_F(ChannelTables, AreFetchedOnceForEveryName) {
  HttpServer server;
  server.answer("200 OK", "Thu, 01 Jan 1970 00:16:40 GMT", directory_.read("table"));
  setenv("KXCCDTURL", server.url().c_str(), 1);
  setenv("KXCHLTAB", "missing", 1);
  expectChannelsFound();
  // One fetch for each different name: QM1 and *QM1 count as one, which makes storedVersionCount,
  // and BALANCED and FIXED add two, although each of them connects 20 times.
  EXPECT_EQ(server.fetches(), storedVersionCount + 2);
  defineGeneric();
  // The new contents come with a date one second later than before.
  server.answer("200 OK", "Thu, 01 Jan 1970 00:16:41 GMT", directory_.read("table"));
  EXPECT_EQ(channelTo("OTHER"), "Z.ANY.2");
}

// Also when it is known from an earlier connect that the table has none.
TEST_F(ChannelTables, AreNamedInTheLogWhenTheyDoNotLeadToAQueueManager) {
  const std::string none = std::to_string(KXRC_QUEUE_MANAGER_NAME_INVALID);
  const auto message = [](const std::string& table, const std::string& qmName) {
    return "ZVT9521 E No channel in the table " + table + " leads to queue manager " + qmName + ".\n";
  };
  for (int connects = 0; connects < 2; ++connects) {
    EXPECT_EQ(channelTo("OTHER"), none);
    EXPECT_EQ(newInLog(), message(path_, "OTHER"));
  }
  EXPECT_EQ(channelTo(""), none);
  EXPECT_EQ(newInLog(), message(path_, "'' (the name is blank)"));

  Application application(queueManager_);
  KXCNO options = KXCNO_DEFAULT;
  options.Version = 2;
  // The definition now only names a channel, APPLICATION, that is to be looked up in the table,
  // and the table has none of that name.
  options.Options = KXCNO_DEFINITION_SELECTS_CHANNEL;
  options.ClientConnPtr = &application.definition;
  KXCONNX("QM1", &options, &application.hconn, &application.answer.compCode, &application.answer.reason);
  EXPECT_EQ(application.answer, failed(KXRC_QUEUE_MANAGER_NAME_INVALID));
  EXPECT_EQ(newInLog(), "ZVT9519 E There is no definition of channel APPLICATION in " + path_ + ".\n");

  HttpServer server;
  server.answer("200 OK", "Thu, 01 Jan 1970 00:16:40 GMT", directory_.read("table"));
  setenv("KXCCDTURL", server.url("clerk:secret@").c_str(), 1);
  EXPECT_EQ(channelTo("OTHER.BY.URL"), none);
  // The user and password in the address must come out as *** in the log.
  EXPECT_EQ(newInLog(), message(server.url("***@"), "OTHER.BY.URL"));
}

// An empty variable names nothing.
TEST_F(ChannelTables, AreNotHiddenByEmptyVariables) {
  setenv("KXSERVER", "", 1);
  setenv("KXCCDTURL", "", 1);
  EXPECT_EQ(channelTo("QM1"), "TO.QM1.9");
  EXPECT_EQ(newInLog().find("ZVT95"), std::string::npos);
}

// What a connect found stays good for later ones until the file's time, size or place changes.
TEST_F(ChannelTables, AreReadOnceForEveryName) {
  EXPECT_EQ(channelTo("QM1"), "TO.QM1.9");
  struct stat status;
  ASSERT_EQ(stat(path_.c_str(), &status), 0);
  // Six bytes are overwritten in place and the old times are put back, so time, size and place of
  // the file are what they were and the client has no sign of a change.
  const int file = ::open(path_.c_str(), O_WRONLY | O_CLOEXEC);
  ASSERT_EQ(pwrite(file, "SPOILT", 6, 0), 6);
  const timespec times[] = {status.st_atim, status.st_mtim};
  ASSERT_EQ(futimens(file, times), 0);
  close(file);
  EXPECT_EQ(channelTo("QM1"), "TO.QM1.9");
  // QM1 still works from what the first connect found. QM2 was not asked for before, so it needs
  // the file itself, which is now spoilt.
  EXPECT_EQ(channelTo("QM2"), std::to_string(KXRC_QUEUE_MANAGER_NAME_INVALID));
}

}  // namespace
