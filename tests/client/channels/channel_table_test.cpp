/*
 * Tests channel tables from opening to closing, against real files, a loopback HTTP server and a
 * directory given as a set of functions. Most tests write a table through the record functions
 * first, then open it as a client would and read definitions in order or by name. A read sets the
 * position from which the next one goes on, and also decides which definition a write may replace.
 * Other tests cover how the place of a table is found from settings, and that passwords stay out
 * of table, log and trace.
 */
#include "lib/client/channels/channel_table.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"
#include "platform/directory/directory_channel_definitions.h"
#include "tests/client/channels/http_server.h"
#include "tests/client/channels/stored_records.h"
#include "tests/client/channels/table_fixture.h"
#include "tests/comms/tcp/loopback_partner.h"

namespace {

using kx::TableUse;

// Closing needs the work area, so the pointer carries it along; the work area must outlive the
// table. For a null table unique_ptr does not call this, so a failed open needs no care.
struct CloseTable {
  kx::Work* work;
  void operator()(kx::ChannelTable* table) const { kx::rcdCloseChannelTable(work, table); }
};
using Table = std::unique_ptr<kx::ChannelTable, CloseTable>;

class ChannelTable : public TableFixture {
 protected:
  // A definition of every version that was ever written, several of each.
  void writeTable(int count) {
    const auto file = open(TableUse::update);
    for (int i = 0; i < count; ++i) {
      // The names go in backwards, with 110 from CH000109 down to CH000000, so that reading them
      // in ascending order cannot come from the order of writing.
      const std::string name = nameOf(count - 1 - i);
      // Versions run from 1 to 11 and start again, so 110 records hold ten of each.
      ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), storedRecord(1 + i % 11, name, "host-" + name).bytes));
    }
    // A record that is no definition. Reading in order must pass over it, or countDefinitions
    // would not end with noFurtherDefinition.
    ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), "{000SSL_CRL_DATA000}"));
  }

  // Leading zeros make the order of the texts that of the numbers: 7 gives CH000007. The number
  // must have at most six digits, as the count of zeros would wrap around below zero.
  static std::string nameOf(int number) {
    const std::string digits = std::to_string(number);
    return "CH" + std::string(6 - digits.size(), '0') + digits;
  }

  Table openTable(const std::string& source, TableUse use = TableUse::read) {
    kx::ChannelTable* table = nullptr;
    const auto code = kx::rcdOpenChannelTable(&work_, use, source.c_str(), &table);
    EXPECT_EQ(table != nullptr, code == 0);
    return {table, {&work_}};
  }

  // Expects a table from writeTable: the definition read as number n must have the name and host
  // of n, so gaps, repeats and a wrong order show up.
  int countDefinitions(kx::ChannelTable* table) {
    std::unique_ptr<kx::ChannelDefinition> definition;
    int count = 0;
    auto code = kx::rcdReadFirstChannelDef(&work_, table, nullptr, &definition);
    for (; code == 0; code = kx::rcdReadNextChannelDef(&work_, table, &definition)) {
      EXPECT_EQ(nameOf(count), kx::fieldText(definition->Cd.ChannelName));
      EXPECT_EQ("host-" + nameOf(count), kx::fieldText(definition->Cd.ConnectionName));
      ++count;
    }
    // Damage or a failed read ends the loop as well, and is told from the proper end here.
    EXPECT_EQ(kx::noFurtherDefinition, code);
    return count;
  }

  // Joins whatever files the log consists of, so a search does not depend on which one took the
  // message. The errors directory has to exist, as the iterator throws otherwise.
  std::string errorLog() const {
    std::string log;
    for (const auto& file : std::filesystem::directory_iterator(directory_.file("errors"))) {
      log += directory_.read("errors/" + file.path().filename().string());
    }
    return log;
  }

  kx::Work work_;
};

TEST_F(ChannelTable, IsReadInTheOrderOfTheNames) {
  writeTable(110);
  const Table table = openTable(path_);
  ASSERT_NE(nullptr, table);
  EXPECT_EQ(110, countDefinitions(table.get()));

  std::unique_ptr<kx::ChannelDefinition> definition;
  // A name asks for the first definition behind it, not for that name itself.
  ASSERT_EQ(0, kx::rcdReadFirstChannelDef(&work_, table.get(), "CH000006", &definition));
  EXPECT_EQ("CH000007", kx::fieldText(definition->Cd.ChannelName));
  ASSERT_EQ(0, kx::rcdReadChannelDefByName(&work_, table.get(), "CH000050            ", &definition));
  EXPECT_EQ("host-CH000050", kx::fieldText(definition->Cd.ConnectionName));
  // Reading by name moves the position too, so the next one follows CH000050.
  ASSERT_EQ(0, kx::rcdReadNextChannelDef(&work_, table.get(), &definition));
  EXPECT_EQ("CH000051", kx::fieldText(definition->Cd.ChannelName));
  // The record exists, but it is not given out as a definition, not even by its exact name.
  EXPECT_EQ(kx::resultCode(0x20009519),
            kx::rcdReadChannelDefByName(&work_, table.get(), "{000SSL_CRL_DATA000}", &definition));
  EXPECT_EQ(path_, work_.Error.Texts[1]);
}

TEST_F(ChannelTable, DamagedDefinitionsAreLeftOut) {
  writeTable(3);
  {
    const auto file = open(TableUse::update);
    // Its name sorts between CH000001 and CH000002, so the reads below meet it second.
    ASSERT_EQ(0, kx::rfiInsertRecord(file.get(), "CH000001X           too short"));
  }
  const Table table = openTable(path_);
  std::unique_ptr<kx::ChannelDefinition> definition;
  ASSERT_EQ(0, kx::rcdReadFirstChannelDef(&work_, table.get(), "CH000000", &definition));
  EXPECT_EQ(kx::damagedDefinition, kx::rcdReadNextChannelDef(&work_, table.get(), &definition));
  EXPECT_EQ(kx::damagedDefinition, work_.Error.Code);
  // The damaged record is reported once and the position moves past it; a caller can simply read
  // on.
  ASSERT_EQ(0, kx::rcdReadNextChannelDef(&work_, table.get(), &definition));
  EXPECT_EQ("CH000002", kx::fieldText(definition->Cd.ChannelName));
}

TEST_F(ChannelTable, TakesDefinitionsInAndReplacesTheOneReadLast) {
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
  std::memcpy(definition.Cd.ChannelName, "NEW                 ", 20);
  std::memcpy(definition.Cd.UserIdentifier, "user        ", 12);
  std::memcpy(definition.Cd.Password, "secret      ", 12);
  {
    const Table table = openTable(path_, TableUse::update);
    EXPECT_EQ(0, kx::rcdWriteChannelDef(&work_, table.get(), definition));
    // Nothing has been read from this table yet, so a second write under the same name is refused.
    // After the read by name below, the same kind of write replaces the definition.
    EXPECT_EQ(kx::definitionExists, kx::rcdWriteChannelDef(&work_, table.get(), definition));
    std::unique_ptr<kx::ChannelDefinition> stored;
    ASSERT_EQ(0, kx::rcdReadChannelDefByName(&work_, table.get(), definition.Cd.ChannelName, &stored));
    EXPECT_EQ("secret", kx::fieldText(stored->Cd.Password));
    stored->Cd.HeartbeatInterval = 5;
    stored->TlsPeerName = std::string(100, 'p');
    EXPECT_EQ(0, kx::rcdWriteChannelDef(&work_, table.get(), *stored));
  }
  const Table table = openTable(path_);
  std::unique_ptr<kx::ChannelDefinition> stored;
  ASSERT_EQ(0, kx::rcdReadFirstChannelDef(&work_, table.get(), nullptr, &stored));
  EXPECT_EQ(5, stored->Cd.HeartbeatInterval);
  EXPECT_EQ(100U, stored->TlsPeerName.size());
  EXPECT_EQ(kx::tableFailed, kx::rcdWriteChannelDef(&work_, table.get(), *stored)) << "open for reading only";
  // The password came back readable from the table above, but it must not stand readable in the
  // file.
  EXPECT_EQ(std::string::npos, directory_.read("table").find("secret"));
}

TEST_F(ChannelTable, IsFoundWhereTheSettingsSay) {
  writeTable(1);
  // Copies the same table to each place, so only the name under which it was opened tells which
  // one was found.
  const auto put = [&](const std::string& place) {
    std::filesystem::create_directories(std::filesystem::path(directory_.file(place)).parent_path());
    std::filesystem::copy_file(path_, directory_.file(place));
    return directory_.file(place);
  };
  const std::string byUrl = put("url"), byFile = put("configured/a.tab"), byVariable = put("variable/b.tab"),
                    byDefault = put("data/ZVTCLCHL.TAB");
  const std::string configured = directory_.file("configured"), variable = directory_.file("variable");
  setenv("ZVT_DATA_DIRECTORY", directory_.file("data").c_str(), 1);
  const auto found = [&](TableUse use = TableUse::read) {
    const Table table = openTable("*", use);
    return table == nullptr ? "none" : table->Origin.Name;
  };
  // From here on each step adds a setting and keeps the earlier ones, so the order of the steps is
  // the order of precedence under test.
  EXPECT_EQ(byDefault, found());
  setenv("KXCHLLIB", variable.c_str(), 1);
  // A directory from the environment is final: the default file name is looked for there, and the
  // table in the data directory does not step in.
  EXPECT_EQ("none", found());
  EXPECT_EQ(kx::resultCode(0x20009518), work_.Error.Code);
  EXPECT_EQ(variable + "/ZVTCLCHL.TAB", work_.Error.Texts[0]);
  setenv("KXCHLTAB", "b.tab", 1);
  EXPECT_EQ(byVariable, found());

  work_.Configuration.ChannelDefinitionDirectory = configured.c_str();
  work_.Configuration.ChannelDefinitionFile = "a.tab";
  setenv("KXCCDTURL", ("file://" + byUrl).c_str(), 1);
  EXPECT_EQ(byVariable, found()) << "the configuration counts once it is read";
  work_.Configuration.Read = 1;
  EXPECT_EQ("file://" + byUrl, found());
  // For an update the URL is passed over and the configured file is next, ahead of the variables.
  EXPECT_EQ(byFile, found(TableUse::update)) << "a URL cannot be changed";
  // A configured directory that is itself a URL is passed over in the same way, which leaves the
  // variables.
  work_.Configuration.ChannelDefinitionDirectory = "http://nowhere";
  work_.Configuration.ChannelDefinitionFile = "";
  EXPECT_EQ(byVariable, found(TableUse::update));
}

TEST_F(ChannelTable, IsFetchedByUrl) {
  writeTable(12);
  setenv("ZVT_DATA_DIRECTORY", directory_.path().c_str(), 1);
  HttpServer server;
  server.answer("200 OK", "Thu, 01 Jan 1970 00:16:40 GMT", directory_.read("table"));
  Table table = openTable(server.url("user:secret@"));
  ASSERT_NE(nullptr, table);
  EXPECT_TRUE(table->Origin.FetchedByUrl);
  // 00:16:40 on the first day of 1970 is 16 * 60 + 40 = 1000 seconds.
  EXPECT_EQ(1000, table->Origin.UrlTime);
  EXPECT_EQ(12, countDefinitions(table.get()));
  EXPECT_EQ(kx::tableFailed, kx::rcdWriteChannelDef(&work_, table.get(), kx::defaultChannelDefinition()));
  // The temporary table lives until the end of the whole expression, so it is open while it is
  // counted.
  EXPECT_EQ(12, countDefinitions(openTable("file://" + path_).get()));

  // A body that breaks off after four bytes is refused, although the server answered with success.
  server.answer("200 OK", "", "ZVTR");
  EXPECT_EQ(nullptr, openTable(server.url()));
  EXPECT_EQ(kx::resultCode(0x20009555), work_.Error.Code);
  server.answer("404 Not Found", "", "");
  std::string trace;
  kx::setTraceSink([&](std::string_view line) { trace.append(line).append("\n"); });
  EXPECT_EQ(nullptr, openTable(server.url("user:secret@")));
  // Taken off before the text is searched, and because the sink refers to a local string.
  kx::setTraceSink({});
  EXPECT_EQ(kx::tableFailed, work_.Error.Code);
  EXPECT_EQ(kx::resultCode(0x20009795), work_.Error.Numbers[0]);
  // Shows that the failure did reach the log, so the missing password below means something.
  EXPECT_NE(std::string::npos, errorLog().find("404"));
  EXPECT_EQ(std::string::npos, (errorLog() + trace + work_.Error.Texts[0]).find("secret"));
}

// A directory with one definition in place of a table file.
TEST_F(ChannelTable, MayBeInADirectory) {
  // Static, so that the functions in the table below can use it without a capture; a lambda with
  // captures would not convert to a function pointer.
  static std::string stored;
  // The length is the room in the buffer on entry and the number of bytes copied on return.
  static const auto give = [](std::uint16_t* length, void* buffer) {
    *length = static_cast<std::uint16_t>(stored.copy(static_cast<char*>(buffer), *length));
    return 0;
  };
  // Its address serves as the open directory's handle, and close sets it to -1, which is how the
  // test sees that the table was closed.
  static int handle;
  constexpr kx::DirectoryChannelDefinitions directory = {
      .available = [] { return 0; },
      .terminate = [] {},
      .open = [](std::int32_t, const char*, const char*, void** place,
                 kx::Work*) { return *place = &handle, 0; },
      .close = [](void*, kx::Work*) { handle = -1; },
      .readFirst = [](void*, const char*, std::uint16_t* length, void* buffer,
                      kx::Work*) { return give(length, buffer); },
      .readNext = [](void*, std::uint16_t*, void*, kx::Work*) { return kx::noFurtherDefinition; },
      .readByName = [](void*, const char*, std::uint16_t* length, void* buffer,
                       kx::Work*) { return give(length, buffer); },
      .write = [](void*, const void* record,
                  kx::Work*) { return stored.assign(static_cast<const char*>(record), 2078), 0; },
  };
  kx::useDirectoryChannelDefinitions(&directory);
  stored = storedRecord(9, "DIRECTORY", "host").bytes;
  std::unique_ptr<kx::ChannelDefinition> definition;
  {
    // The path names a real place, yet the directory is asked first once it is available.
    const Table table = openTable(path_);
    ASSERT_NE(nullptr, table);
    EXPECT_EQ("Active Directory", table->Origin.Name);
    ASSERT_EQ(0, kx::rcdReadFirstChannelDef(&work_, table.get(), nullptr, &definition));
    EXPECT_EQ(kx::noFurtherDefinition, kx::rcdReadNextChannelDef(&work_, table.get(), &definition));
    ASSERT_EQ(0, kx::rcdReadChannelDefByName(&work_, table.get(), "DIRECTORY           ", &definition));
    definition->Cd.HeartbeatInterval = 5;
    EXPECT_EQ(0, kx::rcdWriteChannelDef(&work_, table.get(), *definition));
    ASSERT_EQ(0, kx::rcdReadFirstChannelDef(&work_, table.get(), nullptr, &definition));
    EXPECT_EQ(5, definition->Cd.HeartbeatInterval);
  }
  EXPECT_EQ(-1, handle);
  // Must be undone here: the functions are in a local table, and later tests in this process need
  // files again.
  kx::useDirectoryChannelDefinitions(nullptr);
}

TEST_F(ChannelTable, NoFormOfAUrlBringsItsPasswordIntoTheLog) {
  dataDirectory();
  // Three forms that are easily cut at the wrong place: a slash inside the password, one slash
  // after the scheme, and three slashes with an @ inside the password.
  for (const char* url : {"ftp://joe:Sla/sh55@127.0.0.1:1/T.TAB", "ftp:/joe:One66@127.0.0.1:1/T.TAB",
                          "http:///joe:At@sign77@127.0.0.1:1/T.TAB"}) {
    EXPECT_EQ(nullptr, openTable(url));
    // Reported as well, so that the texts of the error go through the log and not only the
    // messages of the download.
    kx::rrxReportError(&work_.Error);
  }
  const std::string log = dataDirectory().read("errors/error.log");
  for (const char* secret : {"joe", "sh55", "One66", "sign77"}) EXPECT_EQ(log.npos, log.find(secret)) << log;
  // User and password become ***, while host and path remain for whoever reads the log.
  EXPECT_NE(log.npos, log.find("ftp:/***@127.0.0.1:1/T.TAB")) << log;
}

TEST_F(ChannelTable, AQuietDownloadFailsWithoutAWord) {
  // Compared as a whole, because the log may already hold messages from before.
  const auto before = dataDirectory().read("errors/error.log");
  std::unique_ptr<kx::rfiFILE> file;
  EXPECT_EQ(0x20009795,
            kx::rfiOpenFile("http://127.0.0.1:1/T.TAB", TableUse::read, 0, &file, {.quiet = true}));
  EXPECT_EQ(before, dataDirectory().read("errors/error.log"));
}

// Takes a minute, so it is run by hand.
TEST_F(ChannelTable, DISABLED_AnFtpServerThatFallsSilentAfterTheLoginIsGivenUpAfterAMinute) {
  const LoopbackListener listener;
  // Greets, waits for one line, accepts the login and then only reads. The empty receive at the
  // end means that the client has closed, so the join below returns once the download is given up.
  std::thread server([&] {
    const LoopbackPartner client(listener.accept());
    client.send("220 ready\r\n");
    while (client.receive(1) != "\n") continue;
    client.send("230 logged in\r\n");
    while (!client.receive(1).empty()) continue;
  });
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(nullptr, openTable("ftp://127.0.0.1:" + std::to_string(listener.port()) + "/T.TAB"));
  // Leaves 15 seconds beyond the minute for a slow machine.
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(75));
  server.join();
}

TEST_F(ChannelTable, OfAQueueManagerLiesInItsOwnDirectory) {
  // No table lies in these places, so the open fails and the first text of the error tells which
  // path was tried. rcNoSuchValue means that no path could be formed.
  const auto pathOf = [&](const char* source, const kx::TableOwner& owner) {
    kx::ChannelTable* table = nullptr;
    const auto code = kx::rcdOpenChannelTable(&work_, TableUse::read, source, &table, owner);
    return code == kx::rcNoSuchValue ? std::string("none") : work_.Error.Texts[0];
  };
  const std::string data = dataDirectory().path();
  // The variable would win over the directory of the queue manager, as the end of this test shows.
  unsetenv("KXCHLLIB");
  EXPECT_EQ(data + "/qmgrs/QM1/@ipcc/ZVTCLCHL.TAB", pathOf("*", {.QMgrName = "QM1   "}));
  // The slash becomes an underscore, so a name cannot lead out of the qmgrs directory.
  EXPECT_EQ(data + "/qmgrs/.._QM1/@ipcc/ZVTCLCHL.TAB", pathOf("*", {.QMgrName = "../QM1"}));
  // A client's process belongs to no queue manager.
  EXPECT_EQ("none", pathOf("*", {.IsOwnQueueManager = true}));
  setenv("KXCHLLIB", "/tables", 1);
  // Without a source the settings are not consulted, though KXCHLLIB is set.
  EXPECT_EQ("none", pathOf(nullptr, {}));
  EXPECT_EQ("/tables/ZVTCLCHL.TAB", pathOf("*", {.QMgrName = "QM1"}));
  // The environment outlasts the test and would lead others to /tables.
  unsetenv("KXCHLLIB");
}

}  // namespace
