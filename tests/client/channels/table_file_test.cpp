/*
 * A table of records sorted by key is written, damaged and read in files of a temporary directory,
 * and its bytes on disk are compared. Segments lie one behind the other, each with 20 bytes of
 * lengths and links before its record, and a zero length marks the end. The helpers walk the keys
 * in order, and read a record before they change or remove it, as the table demands. Later tests
 * kill writers in the middle of a change, let writes fail, and run readers and writers in
 * processes of their own. In each case a reader must see whole records, and an opening for update
 * must mend the table or leave it alone.
 */
#include "lib/client/channels/table_file.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <map>
#include <random>
#include <set>

#include "tests/client/channels/interrupted_writes.h"
#include "tests/client/channels/table_fixture.h"

namespace {

using kx::RecordChoice;
using kx::TableUse;

// Exactly 20 characters, the length of a key, so no blanks are added to it.
constexpr const char* crlKey = "{000SSL_CRL_DATA000}";

// The key takes the first 20 characters and the filling the rest: 10 letters in the usual record
// of 30.
std::string recordOf(std::string_view name, std::size_t length = 30, char filling = 'x') {
  std::string record(name);
  record.resize(20, ' ');
  record.resize(length, filling);
  return record;
}

using Records = std::map<std::string, std::string>;

class TableFile : public TableFixture {
 protected:
  std::int32_t openCode(TableUse use = TableUse::read) {
    std::unique_ptr<kx::rfiFILE> file;
    // The file, if there is one, is closed again on return, so that the next opening does not meet
    // it.
    return kx::rfiOpenFile(path_, use, 0, &file);
  }

  // Every record in the order of the keys, with what follows the key; the code that ended the walk.
  std::int32_t readAll(kx::rfiFILE* file, Records* records) {
    kx::TableKey key{};
    std::string_view record;
    std::int32_t code;
    // Each key found is where the next read starts. Keys have to rise strictly, which also makes
    // the walk end when links lead in a circle.
    while ((code = kx::rfiReadRecord(file, key, RecordChoice::afterKey, &record)) == 0) {
      EXPECT_LT(key, kx::tableKey(record));
      key = kx::tableKey(record);
      records->emplace(record.substr(0, record.find(' ')), record.substr(20));
    }
    return code;
  }

  Records recordsFor(TableUse use) {
    Records records;
    // The opened file lives until the end of this statement and no longer, so a writer may open
    // the table right after it.
    EXPECT_EQ(kx::tableNoRecord, readAll(open(use).get(), &records));
    return records;
  }

  std::string namesIn(kx::rfiFILE* file) {
    Records records;
    EXPECT_EQ(kx::tableNoRecord, readAll(file, &records));
    std::string names;
    // The map sorts the names, so this text does not show the order in the file; readAll checks
    // that while it walks.
    for (const auto& [name, rest] : records) names += name;
    return names;
  }

  std::int32_t change(kx::rfiFILE* file, const std::string& record) {
    std::string_view found;
    // The read makes the record the current one, without which the update is refused. Its own
    // result is not needed, as a missing record shows in the code of the update.
    kx::rfiReadRecord(file, kx::tableKey(record), RecordChoice::withKey, &found);
    return kx::rfiUpdateRecord(file, record);
  }

  std::int32_t remove(kx::rfiFILE* file, std::string_view name) {
    std::string_view found;
    kx::rfiReadRecord(file, kx::tableKey(name), RecordChoice::withKey, &found);
    return kx::rfiDeleteRecord(file, kx::tableKey(name));
  }

  std::uint32_t wordAt(std::size_t place) {
    std::uint32_t word;
    // Read from the disk again for each word, so it shows what was really written and not what the
    // open file holds in memory.
    std::memcpy(&word, directory_.read("table").data() + place, 4);
    return word;
  }
};

TEST_F(TableFile, HasItsBytesAsOthersReadThem) {
  using namespace std::string_literals;
  const auto file = open(TableUse::update);
  EXPECT_EQ("ZVTR\0\0\0\0"s, directory_.read("table"));
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("B")));
  // The segment begins at 4: its length 0x32 is 50, 20 bytes before the record and the 30 of the
  // record itself, whose length 0x1E follows. The four zeros at the end are the closing mark, now
  // at 54.
  EXPECT_EQ("ZVTR\x32\0\0\0\x1E\0\0\0"s + std::string(12, '\0') + recordOf("B") + "\0\0\0\0"s,
            directory_.read("table"));
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("A")));
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("C")));
  // Segments lie in the order of insertion, B, A, C, 50 bytes apart. The links follow the keys
  // instead: A has none before it and C none after it.
  const std::uint32_t b = 4, a = 54, c = 104;
  const std::uint32_t links[][3] = {{b, a, c}, {a, 0, b}, {c, b, 0}};
  for (const auto& [segment, prev, next] : links) {
    EXPECT_EQ(prev, wordAt(segment + 12));
    EXPECT_EQ(next, wordAt(segment + 16));
  }

  EXPECT_EQ(0, remove(file.get(), "A"));
  // The word at 4 in a segment is the length of its record, and 0 means free. The size stays 4 + 3
  // * 50 + 4 = 158.
  EXPECT_EQ(0U, wordAt(a + 4)) << "a segment inside the file becomes free";
  EXPECT_EQ(158U, directory_.read("table").size());
  EXPECT_EQ(0, remove(file.get(), "C"));
  // Only B at 4 is left, which makes 4 + 50 + 4 = 58 bytes: the free segment of A went together
  // with that of C.
  EXPECT_EQ(58U, directory_.read("table").size()) << "the last one is cut off, with the free ones before it";
  EXPECT_EQ(0, remove(file.get(), "B"));
  EXPECT_EQ("ZVTR\0\0\0\0"s, directory_.read("table"));
}

TEST_F(TableFile, MovesReplacedRecordsAndReusesFreeSegments) {
  const auto file = open(TableUse::update);
  for (const char* name : {"A", "B", "C"}) ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf(name)));
  // The new record of 25 bytes would fit into the old segment, which has room for 30. It goes to
  // the end at 154 all the same, and the link of A at 4 + 16 follows it.
  ASSERT_EQ(0, change(file.get(), recordOf("B", 25, 'y')));
  EXPECT_EQ(0U, wordAt(58)) << "also a record that would fit moves";
  EXPECT_EQ(154U, wordAt(4 + 16));
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("D", 22)));
  // D needs 42 bytes and gets all 50, so the length of the segment stays and only that of the
  // record is 22.
  EXPECT_EQ(50U, wordAt(54)) << "the free segment is taken whole";
  EXPECT_EQ(22U, wordAt(58));
  EXPECT_EQ("ABCD", namesIn(file.get()));
}

TEST_F(TableFile, RefusesWhatDoesNotFit) {
  const auto file = open(TableUse::update);
  EXPECT_EQ(kx::tableRecordTooShort, kx::rfiInsertRecord(file.get(), "short"));
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("A")));
  EXPECT_EQ(kx::tableRecordExists, kx::rfiInsertRecord(file.get(), recordOf("A")));
  // An insertion does not make a record the current one; only a read does.
  EXPECT_EQ(kx::tableNoCurrentRecord, kx::rfiUpdateRecord(file.get(), recordOf("A")));
  std::string_view record;
  ASSERT_EQ(0, kx::rfiReadRecord(file.get(), kx::tableKey("A"), RecordChoice::withKey, &record));
  // The wrong key changes nothing and leaves A the current record, so the next deletion succeeds.
  // After that there is no current record any more.
  EXPECT_EQ(kx::tableOtherKey, kx::rfiDeleteRecord(file.get(), kx::tableKey("B")));
  EXPECT_EQ(0, kx::rfiDeleteRecord(file.get(), kx::tableKey("A")));
  EXPECT_EQ(kx::tableNoCurrentRecord, kx::rfiDeleteRecord(file.get(), kx::tableKey("A")));
}

TEST_F(TableFile, ShowsSpecialRecordsOnlyWhenAsked) {
  const auto file = open(TableUse::update);
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf(crlKey)));
  EXPECT_EQ("", namesIn(file.get()));
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("A")));
  EXPECT_EQ("A", namesIn(file.get()));
  std::string_view record;
  // The two ways of asking exclude each other: an ordinary read does not find the special record
  // by its key, nor a special read an ordinary one.
  EXPECT_EQ(kx::tableNoRecord,
            kx::rfiReadRecord(file.get(), kx::tableKey(crlKey), RecordChoice::withKey, &record));
  EXPECT_EQ(0, kx::rfiReadRecord(file.get(), kx::tableKey(crlKey), RecordChoice::specialWithKey, &record));
  EXPECT_EQ(recordOf(crlKey), record);
  EXPECT_EQ(kx::tableNoRecord,
            kx::rfiReadRecord(file.get(), kx::tableKey("A"), RecordChoice::specialWithKey, &record));
}

TEST_F(TableFile, TellsWhyItCannotBeOpened) {
  EXPECT_EQ(kx::tableMissing, openCode());
  // Three bytes are fewer than the mark at the start of a table, which is told apart from a file
  // with another start.
  directory_.write("table", "ZVT");
  EXPECT_EQ(kx::tableCutOff, openCode());
  directory_.write("table", "other file");
  EXPECT_EQ(kx::tableNotATable, openCode());
  EXPECT_EQ(kx::tableNotATable, openCode(TableUse::update));
  // An opening for update must not turn a foreign file into a table.
  EXPECT_EQ("other file", directory_.read("table"));
  // A path that leads through a file and a name longer than the system allows count as a missing
  // table, but a directory does not.
  path_ = directory_.file("table/below");
  EXPECT_EQ(kx::tableMissing, openCode());
  path_ = directory_.file(std::string(300, 'n'));
  EXPECT_EQ(kx::tableMissing, openCode());
  path_ = directory_.path();
  EXPECT_EQ(EINVAL, openCode());
  directory_.write("table", "");
  path_ = directory_.file("table");
  rlimit limit;
  getrlimit(RLIMIT_NOFILE, &limit);
  // Only the soft limit goes to 0. With the hard limit kept, the old value can be set again.
  const rlimit none = {0, limit.rlim_max};
  std::unique_ptr<kx::rfiFILE> file;
  setrlimit(RLIMIT_NOFILE, &none);
  const auto code = kx::rfiOpenFile(path_, TableUse::read, 0, &file);
  // Set back before the check, as other code in the process needs to open files, too.
  setrlimit(RLIMIT_NOFILE, &limit);
  EXPECT_EQ(EMFILE, code) << "not the same as a missing table";
}

TEST_F(TableFile, ShowsWhatDamageHasLeftAndKeepsWritersFromIt) {
  {
    const auto file = open(TableUse::update);
    for (const char* name : {"A", "B", "C", "D"})
      ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf(name)));
  }
  const std::string sound = directory_.read("table");
  const std::uint32_t a = 4, b = 54, c = 104;
  const struct {
    std::size_t place;
    std::uint32_t word;
    // What a reader is expected to show, both before and after a writer has tried to open the
    // table.
    const char* names;
    // The code that ends the reader's walk. The rows that leave out this and the next value expect
    // a walk to the proper end and a refused writer.
    std::int32_t end = kx::tableNoRecord;
    bool isRefused = true;
  } damages[] = {
      // Links can be made again from the keys.
      {c + 16, b, "ABCD", kx::tableNoRecord, false},
      {c + 16, c, "ABCD", kx::tableNoRecord, false},
      {c + 16, 7, "ABCD", kx::tableNoRecord, false},
      {c + 16, 0xFFFFFFF0, "ABCD", kx::tableNoRecord, false},
      {c + 4, 0, "ABD", kx::tableNoRecord, false},
      // A length of 0 looks like the end of the table.
      {c, 0, "ABCD"},
      {a, 0, "ABCD"},
      {c, 19, "AB", kx::tableChainBroken},
      {c, 0xFFFFFFFF, "AB", kx::tableChainBroken},
      {c + 4, 19, "AB", kx::tableChainBroken},
      {c + 4, 31, "AB", kx::tableChainBroken},
      {c + 4, 0xFFFFFFFF, "AB", kx::tableChainBroken},
  };
  // C lies at 104, its link to the next record at 120. Bad links cost nothing, and a record length
  // of 0 turns C into a free segment. Other lengths are refused below the 20 bytes of a segment's
  // head or of a key, or above the room there is: 31 does not fit into a segment of 50.
  for (const auto& damage : damages) {
    std::string content = sound;
    std::memcpy(content.data() + damage.place, &damage.word, 4);
    directory_.write("table", content);
    const auto showsTheRest = [&] {
      Records records;
      std::string names;
      EXPECT_EQ(damage.end, readAll(open(TableUse::read).get(), &records))
          << damage.place << " " << damage.word;
      for (const auto& [name, rest] : records) names += name;
      EXPECT_EQ(damage.names, names) << damage.place << " " << damage.word;
    };
    showsTheRest();
    EXPECT_EQ(damage.isRefused ? kx::tableChainBroken : 0, openCode(TableUse::update));
    if (damage.isRefused) {
      // A refused writer must not have mended half of the table before it gave up.
      EXPECT_EQ(content, directory_.read("table"));
    }
    // Once more after the writer: whether it mended the table or refused it, readers must see the
    // same records as before.
    showsTheRest();
  }
}

// A change is there or not, and stays so, also when the next writer is interrupted while it mends the table.
TEST_F(TableFile, SurvivesAnInterruptedWriter) {
  {
    const auto file = open(TableUse::update);
    for (const char* name : {"E", "B", "F", "A", "D"}) {
      ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf(name, 40, *name)));
    }
    // Leaves a free segment of 60 bytes between F and D. A record of 40 just fits into it and one
    // of 60 does not, so the cases below cover both ways of finding room. D is the last segment,
    // and its removal cuts off the free one, too.
    ASSERT_EQ(0, remove(file.get(), "A"));
  }
  const std::string sound = directory_.read("table");
  const Records before = recordsFor(TableUse::read);
  const struct {
    const char* name;
    std::function<void(kx::rfiFILE* file)> change;
  } cases[] = {
      {"insert C", [&](auto* file) { kx::rfiInsertRecord(file, recordOf("C", 40)); }},
      {"insert G", [&](auto* file) { kx::rfiInsertRecord(file, recordOf("G", 60)); }},
      {"insert A", [&](auto* file) { kx::rfiInsertRecord(file, recordOf("A", 60)); }},
      {"change B, in a free segment", [&](auto* file) { change(file, recordOf("B", 39)); }},
      {"change B", [&](auto* file) { change(file, recordOf("B", 60)); }},
      {"change D", [&](auto* file) { change(file, recordOf("D", 60)); }},
      {"change F", [&](auto* file) { change(file, recordOf("F", 60)); }},
      {"remove B", [&](auto* file) { remove(file, "B"); }},
      {"remove D", [&](auto* file) { remove(file, "D"); }},
      {"remove E", [&](auto* file) { remove(file, "E"); }},
  };
  // Odd steps do half of the last write.
  const auto isInterrupted = [](int step, const std::function<void()>& action) {
    // Step 5, for example, lets writes 0 and 1 pass and stops in the middle of write 2.
    return runInterrupted(step / 2, step % 2 == 1, action);
  };
  for (const auto& testCase : cases) {
    directory_.write("table", sound);
    // An undisturbed run shows what the change leads to. It has to differ from the state before,
    // or the check below would prove nothing.
    testCase.change(open(TableUse::update).get());
    const Records after = recordsFor(TableUse::read);
    ASSERT_NE(before, after);
    std::set<std::string> mended;
    int step = 0;
    for (bool interrupted = true; interrupted; ++step) {
      directory_.write("table", sound);
      interrupted = isInterrupted(step, [&] { testCase.change(open(TableUse::update).get()); });
      const std::string left = directory_.read("table");
      const Records found = recordsFor(TableUse::read);
      // An interrupted change may have happened or not, but nothing between the two is allowed.
      // One that ran to its end must be there.
      EXPECT_TRUE(found == after || (interrupted && found == before)) << testCase.name << step;
      // Different steps can leave the same bytes; these are mended only once, which saves many
      // processes.
      bool again = mended.insert(left).second;
      for (int mending = 0; again; ++mending) {
        directory_.write("table", left);
        // The opening for update does the mending and is itself stopped at one write after the
        // other, until it gets through.
        again = isInterrupted(mending, [&] { open(TableUse::update); });
        // First a reader sees the half mended table, then a writer finishes the mending, then a
        // reader sees the result. All three must agree with what was found before any mending.
        for (const TableUse use : {TableUse::read, TableUse::update, TableUse::read})
          EXPECT_EQ(found, recordsFor(use)) << testCase.name << step << "," << mending;
      }
    }
    // The last try runs to its end, so more than four tries mean that at least four were cut off.
    EXPECT_GT(step, 4) << testCase.name;
  }
}

TEST_F(TableFile, GoesOnAfterAWriteThatFailed) {
  const auto file = open(TableUse::update);
  ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("A")));
  rlimit limit;
  getrlimit(RLIMIT_FSIZE, &limit);
  // The table has 58 bytes and may grow to 88, but B needs a segment of 50 and the longer A one of
  // 120.
  const rlimit full = {directory_.read("table").size() + 30, limit.rlim_max};
  // Without this the signal for a file that is too large would end the process; when it is
  // ignored, the write returns EFBIG instead.
  const auto handler = signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &full);
  const auto inserted = kx::rfiInsertRecord(file.get(), recordOf("B"));
  const auto changed = change(file.get(), recordOf("A", 100));
  setrlimit(RLIMIT_FSIZE, &limit);
  signal(SIGXFSZ, handler);
  EXPECT_EQ(EFBIG, inserted);
  EXPECT_EQ(EFBIG, changed);
  // Neither failure leaves a trace: the old A is still there, and the same open file takes B once
  // there is room.
  EXPECT_EQ("A", namesIn(file.get()));
  EXPECT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("B")));
  EXPECT_EQ("AB", namesIn(file.get()));
}

TEST_F(TableFile, IsMendedFromItsKeys) {
  {
    const auto file = open(TableUse::update);
    for (const char* name : {"C", "A", "B"}) ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf(name)));
  }
  std::string content = directory_.read("table");
  std::string otherLinks = content;
  for (const std::size_t segment : {4, 54, 104}) {
    // Both links of each segment now point to the first one, at 4. The length is given, as the
    // text has zeros in it.
    otherLinks.replace(segment + 12, 8, "\x04\0\0\0\x04\0\0\0", 8);
  }
  // One byte is left of the four zeros that mark the end.
  const std::string withoutEnd = content.substr(0, content.size() - 3);
  for (const std::string& damaged : {otherLinks, withoutEnd}) {
    directory_.write("table", damaged);
    EXPECT_EQ("ABC", namesIn(open(TableUse::update).get()));
    // Lengths and keys are enough to make the links and the end again, down to the same bytes.
    EXPECT_EQ(content, directory_.read("table"));
  }
}

TEST_F(TableFile, IsSharedByReadersAndWriters) {
  // Makes the table before the processes start, as a reader would otherwise find it missing.
  open(TableUse::update);
  constexpr int rounds = 40;
  const auto start = [](auto work) {
    const pid_t child = fork();
    if (child == 0) {
      work();
      // Leaves the child at once, so that it does not go on with the other tests or tidy up the
      // directory that the parent still uses. Failures in the child reach the parent by the exit
      // code alone.
      _exit(testing::Test::HasFailure() ? 1 : 0);
    }
    return child;
  };
  std::vector<pid_t> children;
  for (const char* writer : {"K", "M"}) {
    children.push_back(start([&, writer] {
      for (int i = 0; i < rounds; ++i) {
        const std::string name = writer + std::to_string(i);
        // Each statement opens the table and closes it again, so the processes can take turns
        // between an insertion, a change and a removal.
        EXPECT_EQ(0, kx::rfiInsertRecord(open(TableUse::update).get(), recordOf(name, 30, 'a')));
        EXPECT_EQ(0, change(open(TableUse::update).get(), recordOf(name, 31 + i, 'b')));
        // Every fourth name is removed: of 40 there remain 30 for each writer and 60 in all, the
        // number the readers wait for.
        if (i % 4 != 3) continue;
        EXPECT_EQ(0, remove(open(TableUse::update).get(), name));
      }
    }));
  }
  for (int reader = 0; reader < 10; ++reader) {
    children.push_back(start([&] {
      std::size_t seen = 0;
      while (seen < 2 * rounds / 4 * 3) {
        Records records;
        EXPECT_EQ(kx::tableNoRecord, readAll(open(TableUse::read).get(), &records));
        EXPECT_LE(seen, records.size() + 2) << "at most the two newest are removed again";
        // Records are filled with a before the change and with b after it. A mixture would mean
        // that a reader saw half of a change.
        for (const auto& [name, rest] : records) EXPECT_EQ(std::string(rest.size(), rest[0]), rest) << name;
        seen = records.size();
      }
    }));
  }
  for (const pid_t child : children) {
    int status = 0;
    waitpid(child, &status, 0);
    // Zero means that the child ended by itself and without a failure; a signal would show here,
    // too.
    EXPECT_EQ(0, status);
  }
  Records records;
  readAll(open(TableUse::update).get(), &records);
  EXPECT_EQ(2U * rounds / 4 * 3, records.size());
}

TEST_F(TableFile, IsReadThoughAWriterWasStopped) {
  const auto stopped = open(TableUse::update);
  ASSERT_EQ(0, kx::rfiInsertRecord(stopped.get(), recordOf("A")));
  // The writer still has the table open, and a reader neither waits for it nor fails.
  EXPECT_EQ("A", namesIn(open(TableUse::read).get()));
}

// Takes half a minute, so it is run by hand.
TEST_F(TableFile, DISABLED_IsNotChangedWhileAReaderIsStopped) {
  open(TableUse::update);
  const auto stopped = open(TableUse::read);
  // A writer, on the other hand, waits for the reader and in the end gives up.
  EXPECT_EQ(ETIMEDOUT, openCode(TableUse::update));
}

TEST_F(TableFile, IsReadToAnEndThoughOthersWriteWithoutALock) {
  for (const char* name : {"A", "B", "C"}) {
    // Records of this length make the table larger than 300000 bytes.
    ASSERT_EQ(0, kx::rfiInsertRecord(open(TableUse::update).get(), recordOf(name, 100000)));
  }
  const auto file = open(TableUse::read);
  std::fstream other(path_, std::ios::binary | std::ios::in | std::ios::out);
  other.seekp(static_cast<std::streamoff>(directory_.read("table").find("B   ")));
  // Changes the key of B to A after the reader has opened the table. The keys no longer rise
  // there, so the walk ends with an error after the first record instead of going round.
  other << "A" << std::flush;
  Records records;
  EXPECT_EQ(kx::tableChainBroken, readAll(file.get(), &records));
  EXPECT_EQ(1U, records.size());
}

TEST_F(TableFile, GarbageIsReadWithoutHarm) {
  {
    const auto file = open(TableUse::update);
    // As 5 and 12 have no common divisor, i * 5 % 12 gives each number from 0 to 11 once: A, F, K,
    // D and so on. Links and places in the file thus differ in their order.
    for (int i = 0; i < 12; ++i) kx::rfiInsertRecord(file.get(), recordOf(std::string(1, 'A' + i * 5 % 12)));
    remove(file.get(), "C");
  }
  const std::string sound = directory_.read("table");
  std::mt19937 random(1);
  for (int round = 0; round < 2000; ++round) {
    std::string content = sound;
    for (int change = 0; change < 3; ++change) {
      // Two words in three are the start of a segment or of the closing mark, from 4 to 604, which
      // look right as links. The place is one of the five words at the head of one of the 12
      // segments.
      const std::uint32_t word = random() % 3 == 0 ? random() : 4 + random() % 13 * 50;
      const std::size_t place = 4 + random() % 12 * 50 + random() % 5 * 4;
      std::memcpy(content.data() + place, &word, 4);
    }
    if (random() % 4 == 0) content.resize(random() % content.size());
    directory_.write("table", content);
    Records shown;
    std::unique_ptr<kx::rfiFILE> file;
    if (kx::rfiOpenFile(path_, TableUse::read, 0, &file) == 0) readAll(file.get(), &shown);
    // The reader has to be closed first, or the writer would wait for it.
    file.reset();
    if (kx::rfiOpenFile(path_, TableUse::update, 0, &file) != 0) {
      // A table that cannot be mended stays as it was, byte for byte.
      EXPECT_EQ(content, directory_.read("table"));
      continue;
    }
    Records records;
    readAll(file.get(), &records);
    // Mending may neither lose a record that a reader could still see nor bring up another one.
    // After it the table has to take changes again.
    EXPECT_EQ(shown, records) << round;
    EXPECT_EQ(0, kx::rfiInsertRecord(file.get(), recordOf("new")));
    EXPECT_EQ(0, remove(file.get(), "new"));
  }
}

}  // namespace
