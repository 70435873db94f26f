/*
 * Channel definitions are converted from the stored bytes of versions 1 to 11 and written back as
 * version 11. Records are built by storedRecord, changed at single places and handed to the
 * helper, which also checks that a missing definition and the code for damage go together. The
 * tests cover defaults for what an old version has no room for, lengths that do not fit the
 * record, a version newer than the known ones, and random changes.
 */
#include "lib/client/channels/stored_definition.h"

#include <gtest/gtest.h>

#include <ctime>
#include <random>

#include "lib/client/channels/channel_table.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "tests/client/channels/stored_records.h"

namespace {

class StoredDefinitions : public testing::Test {
 protected:
  std::unique_ptr<kx::ChannelDefinition> read(std::string_view record) {
    std::unique_ptr<kx::ChannelDefinition> definition;
    const auto result = kx::rcdConvertChannelRecord(&work_, record, &definition);
    // A refusal must have this one code: any other code fails the test, even where no definition
    // is expected.
    EXPECT_EQ(definition != nullptr ? 0 : kx::damagedDefinition, result);
    return definition;
  }

  kx::Work work_;
};

TEST_F(StoredDefinitions, OfEveryVersionAreRead) {
  work_.Configuration.DefRecon = KXCNO_RECONNECT_Q_MGR;
  // Six lists, each closed by \1, with \2 after each item. The first names the message exit m, the
  // third the send exits s1 and s2, and the fourth has their data: nothing for s1, d2 for s2.
  constexpr std::string_view exits = "m\2\1\1s1\2s2\2\1\2d2\2\1\1\1";
  for (int version = 1; version <= 11; ++version) {
    const std::string_view peerName = version >= 7 ? "CN=partner" : "";
    StoredRecord record = storedRecord(version, "APP", "host(1414)", exits, peerName);
    // Each field is set only from the version whose structure reaches that far. Version 1, for
    // example, ends at 984, before the user at 1008, and version 8 ends at 1840, just where the
    // next word would begin.
    if (version < 4) record.text(584, "s1(entry)   ");
    if (version >= 2) record.text(1008, "mcauser     ");
    if (version >= 4) record.word(1480, 7);
    if (version >= 9) record.word(1840, 3);
    const auto definition = read(record.bytes);
    ASSERT_NE(nullptr, definition) << version;
    const KXCD& cd = definition->Cd;
    EXPECT_EQ("APP", kx::fieldText(cd.ChannelName));
    EXPECT_EQ("host(1414)", kx::fieldText(cd.ConnectionName)) << version;
    EXPECT_EQ(KXCD_LAST_VERSION, cd.Version);
    EXPECT_EQ(static_cast<std::int32_t>(sizeof(KXCD)), cd.StrucLength);
    // Where the record has no such field a default is expected: 300 and 10 here, -1 for the keep
    // alive interval, and the configured value for the reconnect option.
    EXPECT_EQ(version >= 4 ? 7 : 300, cd.HeartbeatInterval);
    EXPECT_EQ(version >= 9 ? 3 : 10, cd.SharingConversations);
    EXPECT_EQ(version >= 7 ? 0 : -1, cd.KeepAliveInterval);
    EXPECT_EQ(version >= 10 ? KXDEFRECONNECT_NO : KXDEFRECONNECT_QUEUE_MANAGER, cd.DefReconnect);
    // Versions 2 to 5 give the user from the short field at 1008. From version 6 on the long field
    // counts, which is empty in these records.
    EXPECT_EQ(version < 2 || version >= 6 ? "" : "mcauser", definition->LongMCAUserId) << version;
    EXPECT_EQ(peerName, definition->TlsPeerName) << version;
    EXPECT_EQ(static_cast<std::int32_t>(peerName.size()), cd.SSLPeerNameLength);
    // Versions below 5 have no time of their own and get one from elsewhere; later ones keep the
    // zero that is stored.
    EXPECT_EQ(version < 5, definition->AlterationTime != 0) << version;
    if (version < 4) {
      EXPECT_EQ((std::vector<kx::ChannelExit>{{"s1(entry)", ""}}), definition->Exits.Send);
      // The exit from the fixed field is moved to the list, and the field is emptied.
      EXPECT_EQ('\0', cd.SendExit[0]);
    } else {
      EXPECT_EQ((std::vector<kx::ChannelExit>{{"m", ""}}), definition->Exits.Message) << version;
      EXPECT_EQ((std::vector<kx::ChannelExit>{{"s1", ""}, {"s2", "d2"}}), definition->Exits.Send) << version;
    }
  }
}

TEST_F(StoredDefinitions, ShorterThanTheySayAreRefused) {
  for (int version = 1; version <= 11; ++version) {
    const std::string record =
        storedRecord(version, "A", "host", noExits, version >= 7 ? "CN=partner" : "").bytes;
    EXPECT_NE(nullptr, read(record)) << version;
    // One byte less cuts off the end of the lists or of the partner's name, or of the structure in
    // old versions. 900 bytes are too few even for version 1 with its 984.
    EXPECT_EQ(nullptr, read(record.substr(0, record.size() - 1))) << version;
    EXPECT_EQ(nullptr, read(record.substr(0, 900))) << version;
  }
  StoredRecord record = storedRecord(9, "A", "host");
  // The lists really take 6 bytes. 7 is one more than the record has, and the others are negative
  // or would overflow when added to a place.
  for (const std::int32_t listsLength : {7, -1, 0x7FFFFFFF}) {
    record.word(1864 + 8, listsLength);
    EXPECT_EQ(nullptr, read(record.bytes)) << listsLength;
  }
  record = storedRecord(9, "A", "host");
  // A structure of version 9 has 1864 bytes, so a stated length of 1300 cannot be right.
  record.word(1492, 1300);
  EXPECT_EQ(nullptr, read(record.bytes));
  record = storedRecord(9, "A", "host");
  record.word(20, 0);
  EXPECT_EQ(nullptr, read(record.bytes));
  // Here the stated length is true, but 70000 bytes of lists are too many. In the next record the
  // third list has no closing mark.
  EXPECT_EQ(nullptr, read(storedRecord(11, "A", "host", std::string(70000, '\1')).bytes));
  EXPECT_EQ(nullptr, read(storedRecord(11, "A", "host", "name\2\1\1not closed").bytes));
}

TEST_F(StoredDefinitions, OfANewerVersionKeepWhatIsKnown) {
  StoredRecord record = storedRecord(11, "A", "host", noExits, "CN=a");
  // 60 unknown bytes at the end of the structure bring its length from 1940 to 2000. The reader
  // has to find the extension, the lists and the name by the stated length and not by the one it
  // knows.
  record.bytes.insert(1940, 60, 'n');
  record.word(20, 12);
  record.word(1492, 2000);
  const auto definition = read(record.bytes);
  ASSERT_NE(nullptr, definition);
  EXPECT_EQ(KXCD_LAST_VERSION, definition->Cd.Version);
  EXPECT_EQ("CN=a", definition->TlsPeerName);
}

TEST_F(StoredDefinitions, CompressionListsOfVersion8AreRepaired) {
  StoredRecord record = storedRecord(8, "A", "host");
  record.word(1748, 77);
  // The value is a 2 with its bytes in the other order and is still recognised. The 77 above
  // becomes no compression, and the 3 below is not kept.
  record.word(1756, 0x02000000);
  record.word(1760, 4);
  record.word(1764, 3);
  const auto definition = read(record.bytes);
  ASSERT_NE(nullptr, definition);
  EXPECT_EQ(KXCOMPRESS_NONE, definition->Cd.HdrCompList[0]);
  EXPECT_EQ(KXCOMPRESS_ZLIB_FAST, definition->Cd.MsgCompList[0]);
  EXPECT_EQ(KXCOMPRESS_ZLIB_HIGH, definition->Cd.MsgCompList[1]);
  EXPECT_EQ(KXCOMPRESS_NOT_AVAILABLE, definition->Cd.MsgCompList[2]);
}

TEST_F(StoredDefinitions, AreWrittenAsTheNewestVersion) {
  auto definition = read(storedRecord(11, "A", "first-twenty-letters-and-more").bytes);
  definition->Exits.Send = {{"s1", ""}, {"s2", "d2"}, {"s3", ""}};
  definition->TlsPeerName = "CN=partner";
  definition->LongMCAUserId = "long";
  definition->ExtensionFlags = 3;
  std::memcpy(definition->Cd.Password, " secret", 7);
  StoredRecord record;
  ASSERT_EQ(0, kx::encodeChannelRecord(&work_, *definition, &record.bytes));

  // s3 has no data, and empty data at the end of a list is left out: after the blank item for s1
  // and d2 for s2 the list is closed.
  constexpr std::string_view lists = "\1\1s1\2s2\2s3\2\1\2d2\2\1\1\1";
  // 1940 bytes of structure and 132 of extension make 2072; the lists and the 10 letters of the
  // partner's name follow.
  ASSERT_EQ(2072 + lists.size() + 10, record.bytes.size());
  EXPECT_EQ(11, record.wordAt(20));
  EXPECT_EQ("first-twenty-letters", record.bytes.substr(192, 20));
  EXPECT_EQ(1940, record.wordAt(1492));
  EXPECT_EQ(0, record.wordAt(1508)) << "exits are in the lists alone";
  EXPECT_EQ(std::string(24, '\0'), record.bytes.substr(1516, 24));
  EXPECT_EQ(10, record.wordAt(1684));
  EXPECT_EQ(1, record.wordAt(1944)) << "a password that begins with a blank is protected, too";
  EXPECT_EQ(std::string::npos, record.bytes.find("secret"));
  EXPECT_EQ(static_cast<std::int32_t>(lists.size()), record.wordAt(1948));
  EXPECT_EQ(2, record.wordAt(1952));
  EXPECT_EQ(std::string(48, ' '), record.bytes.substr(1956, 48));
  EXPECT_NEAR(static_cast<double>(std::time(nullptr)), record.wordAt(2004), 60);
  EXPECT_EQ("long", record.bytes.substr(2008, 4));
  EXPECT_EQ(std::string(lists) + "CN=partner", record.bytes.substr(2072));

  const auto again = read(record.bytes);
  ASSERT_NE(nullptr, again);
  // The definition was changed by hand above, so its short connection name and the fields it owns
  // are brought in line before it is compared with the one read back.
  std::memcpy(definition->Cd.ShortConnectionName, again->Cd.ShortConnectionName, 20);
  kx::settleOwnedFields(definition.get());
  EXPECT_TRUE(kx::sameChannelDefinition(*definition, *again));

  // 80 names of 128 characters are 10240 without their marks, too much for a record, and the
  // writer has to say so.
  definition->Exits.Message.assign(80, {std::string(128, 'n'), ""});
  EXPECT_EQ(kx::resultCode(0x20809700), kx::encodeChannelRecord(&work_, *definition, &record.bytes));
}

TEST_F(StoredDefinitions, GarbageIsReadWithoutHarm) {
  std::mt19937 random(1);
  for (int round = 0; round < 10000; ++round) {
    const int version = 1 + round % 11;
    StoredRecord record =
        storedRecord(version, "A", "host", "m\2\1d\2\1\1\1\1\1", version >= 7 ? "CN=a" : "");
    for (int change = 0; change < 3; ++change) {
      constexpr std::size_t lengths[] = {20, 1492, 1684, 1552, 1864 + 8, 1948, 1944, 1980};
      const std::size_t place = lengths[random() % std::size(lengths)];
      // Old versions are shorter than some of these places, and word() checks no bounds: a record
      // of version 1 has only the first of them.
      if (place + 4 <= record.bytes.size()) {
        record.word(place, static_cast<std::int32_t>(random() % 2 == 0 ? random() : random() % 3000));
      }
      record.bytes[random() % record.bytes.size()] = static_cast<char>(random());
    }
    record.bytes.resize(random() % 4 == 0 ? random() % record.bytes.size() : record.bytes.size());
    // After a cut the old bytes may still lie behind the end in the same buffer. A copy leaves
    // them out, so that a reader running too far does not find them.
    read(std::string(record.bytes));
  }
}

}  // namespace
