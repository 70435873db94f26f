/*
 * Checks the tables through which other components reach the library without linking to single
 * functions. The exported interface leads through a reserved pointer to an anchor, and the anchor
 * to the tables and the transaction switches. The tests pick entries by index, cast them to the
 * signature a caller would use and call them. Index and signature are thus both part of the
 * contract: moving an entry breaks callers without any error from the compiler.
 */
#include "lib/zst/entry_anchor.h"

#include <gtest/gtest.h>
#include <kxclient/kxi_commands.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "lib/cobol/big_endian_entries.h"
#include "platform/common/thread_context.h"
#include "tests/temporary_directory.h"

extern "C" std::size_t interfaceTableLengthInC();
extern "C" int sumOfDefaultVersionsInC();

namespace kx {
namespace {

// Reserved2 is an untyped pointer, so nothing but the eye catcher "ZIEP", checked in the first
// test, confirms the cast.
const EntryAnchor& anchor() {
  return *static_cast<const EntryAnchor*>(reqKXInterface->Reserved2);
}

// The eye catcher is read as exactly four characters, without relying on a NUL behind them. No
// entry may be null, since callers jump through the table by index.
template <typename Table>
void expectWholeTable(const Table* table, std::string_view eyeCatcher) {
  SCOPED_TRACE(eyeCatcher);
  EXPECT_EQ(std::string_view(table->EyeCatcher, 4), eyeCatcher);
  EXPECT_EQ(table->Version, 1);
  EXPECT_EQ(std::count(std::begin(table->Entries), std::end(table->Entries), nullptr), 0);
}

TEST(EntryTables, TheChainLeadsFromTheExportedNameToEveryTable) {
  EXPECT_EQ(std::string_view(reqKXInterface->StrucId, 4), "IEP ");
  EXPECT_EQ(reqKXInterface->Version, 1);
  EXPECT_EQ(reqKXInterface->Length, 264);
  // Treats the members from KXBACK on as an array. At 8 bytes each, the 30 pointers fill 240 of
  // the 264 bytes, which leaves 24 for the fields before them.
  const auto* entries = reinterpret_cast<const KXEntryPoint*>(&reqKXInterface->KXBACK);
  EXPECT_EQ(std::count(entries, entries + 30, nullptr), 0);

  EXPECT_EQ(std::string_view(anchor().EyeCatcher, 4), "ZIEP");
  expectWholeTable(anchor().CommonServices, "ZCEP");
  expectWholeTable(anchor().Further, "ZZEP");
  expectWholeTable(anchor().Unsupported, "ZLEP");
  expectWholeTable(anchor().BigEndian, "ZBEP");
}

TEST(EntryTables, TransactionManagersTellTheSwitchesByTheirFlags) {
  // TMREGISTER tells a transaction manager that the resource manager registers itself dynamically,
  // so only the dynamic switches may carry it.
  EXPECT_EQ(anchor().StaticSwitch32->flags, TMNOMIGRATE);
  EXPECT_EQ(anchor().DynamicSwitch32->flags, TMNOMIGRATE | TMREGISTER);
  EXPECT_EQ(anchor().StaticSwitch->flags, TMNOMIGRATE);
  EXPECT_EQ(anchor().DynamicSwitch->flags, TMNOMIGRATE | TMREGISTER);
  EXPECT_STREQ(anchor().DynamicSwitch->name, "Vorpalin_XA_RMI");
}

TEST(EntryTables, AnUnsupportedEntryFindsCompletionCodeAndReasonBehindItsArguments) {
  using AfterOne = void (*)(void*, std::int32_t*, std::int32_t*);
  using AfterTwelve = void (*)(std::int32_t, void*, std::int32_t, void*, std::int32_t, void*, std::int32_t,
                               void*, std::int32_t, void*, std::int32_t, void*, std::int32_t*, std::int32_t*);
  const auto& entries = anchor().Unsupported->Entries;
  // The outer two words are guards. An entry that wrote beyond its two results would change their
  // -1.
  std::int32_t words[4] = {-1, -1, -1, -1};

  reinterpret_cast<AfterOne>(entries[41])(nullptr, &words[1], &words[2]);
  EXPECT_EQ(words[1], KXCC_FAILED);
  EXPECT_EQ(words[2], KXRC_NOT_SUPPORTED);

  words[1] = words[2] = -1;
  // With twelve arguments in front, the two result pointers no longer fit in the registers of the
  // usual 64-bit calling conventions and lie on the stack. The entry must find them there too.
  reinterpret_cast<AfterTwelve>(entries[10])(-1, words, -1, words, -1, words, -1, words, -1, words, -1, words,
                                             &words[1], &words[2]);
  EXPECT_EQ(words[1], KXCC_FAILED);
  EXPECT_EQ(words[2], KXRC_NOT_SUPPORTED);
  EXPECT_EQ(words[0], -1);
  EXPECT_EQ(words[3], -1);

  const auto protocolError = reinterpret_cast<int (*)()>(anchor().Further->Entries[0]);
  EXPECT_EQ(protocolError(), XAER_PROTO);
}

TEST(EntryTables, OtherComponentsCallCommonServices) {
  const auto createMutex =
      reinterpret_cast<std::int32_t (*)(void**, int, int)>(anchor().CommonServices->Entries[4]);
  const auto destroyMutex = reinterpret_cast<std::int32_t (*)(void**)>(anchor().CommonServices->Entries[6]);
  void* mutex = nullptr;
  EXPECT_EQ(createMutex(&mutex, 0, 2), 0);
  EXPECT_NE(mutex, nullptr);
  EXPECT_EQ(destroyMutex(&mutex), 0);
}

TEST(EntryTables, OtherComponentsRecordTheirFailures) {
  // Has to match the layout that entries 0 and 9 work on: pointer, length, then 64 bytes of title.
  struct Dump {
    const void* data;
    std::size_t length;
    char title[64];
  } dump{};
  const auto& entries = anchor().CommonServices->Entries;
  const std::string& directory = dataDirectory().path();
  ASSERT_EQ(xcsInitialize(initialiseBlockOnly, 9, 0, nullptr, nullptr), rcOk);

  char found[200] = "";
  const auto query = reinterpret_cast<std::int32_t (*)(const char*, char*, std::size_t)>(entries[11]);
  EXPECT_EQ(query("ZVT_DATA_DIRECTORY", found, sizeof found), 0);
  EXPECT_EQ(found, directory);
  const auto check = reinterpret_cast<std::int32_t (*)(const void*, std::size_t, int)>(entries[2]);
  constexpr int forReading = 1, forWriting = 2;
  EXPECT_EQ(check(found, sizeof found, forReading), 0);
  // Address 16 is normally not mapped. The entry has to report that and not crash on it.
  EXPECT_NE(check(reinterpret_cast<const void*>(16), 1, forReading), 0);
  // The buffer is writable, yet the answer is a refusal: this kind of check is not offered.
  EXPECT_EQ(check(found, sizeof found, forWriting), rcNotOffered);
  EXPECT_EQ(reinterpret_cast<std::int32_t (*)()>(entries[1])(), rcNotOffered);

  using BuildDump = void (*)(Dump*, const void*, std::size_t, const char*, ...);
  using SavePlace = void (*)(const char*, int);
  using Record = void (*)(int, int, int, std::int32_t, const KXInserts*, const Dump*);
  // The type must be variadic like the function, or the call would be undefined. "Block 3 of " and
  // 100 letters make 111 characters, so the title has to be cut to its 64 bytes.
  reinterpret_cast<BuildDump>(entries[0])(&dump, "content", 7, "Block %d of %s", 3,
                                          std::string(100, 'x').c_str());
  const KXInserts inserts{{'X', 'M', 'S', 'A'}, {4711, 0}, {"an insert", nullptr, nullptr}};
  const auto record = reinterpret_cast<Record>(entries[9]);
  // Must come before the record, which takes its source from the place saved here.
  reinterpret_cast<SavePlace>(entries[21])("their source", 99);
  record(7, 77, 1, rcNoStorage, &inserts, &dump);
  // Inserts and dump are both optional, and a record without them must still be written.
  record(7, 78, 2, rcNoStorage, nullptr, nullptr);
  const std::string text = dataDirectory().read("errors/failures." + std::to_string(getpid()) + ".txt");
  for (const char* part : {"failure in 7.77, probe 1", "their source", "4711", "'an insert'",
                           "Block 3 of xxx", "content", "failure in 7.78, probe 2"})
    EXPECT_NE(text.find(part), std::string::npos) << part << " in " << text;
}

TEST(EntryTables, BigEndianCallersFindTheVerbsInTheSameOrder) {
  const auto& entries = anchor().BigEndian->Entries;
  // Neighbours at 6 and 7 and a far entry at 24 reveal a verb that was added or dropped between
  // them, since the later ones would shift.
  EXPECT_EQ(entries[6], KX_ENTRY(zsbKXCONN));
  EXPECT_EQ(entries[7], KX_ENTRY(zsbKXCONNX));
  EXPECT_EQ(entries[24], KX_ENTRY(zsbKXSUBRQ));
}

TEST(EntryTables, OtherComponentsConvertMessages) {
  using Convert = std::int32_t (*)(KXHCONN, std::int32_t, std::int32_t, const KXGMO*, std::int32_t, KXMD*,
                                   void*, std::int32_t*, std::int32_t, std::int32_t, std::int32_t*,
                                   std::int32_t*, std::int32_t*);
  constexpr std::int32_t latin1 = 819;
  KXMD md = KXMD_DEFAULT;
  std::copy_n(KXFMT_STRING, sizeof md.Format, md.Format);
  md.CodedCharSetId = latin1;
  // One byte of Latin-1 in a zeroed buffer of three. In UTF-8 it becomes C3 A9, so the length
  // grows from 1 to 2, and the third byte stays NUL for the string comparison.
  char buffer[3] = {'\xE9'};
  std::int32_t length = 1, returned = 0, compCode = -1, reason = -1;
  reinterpret_cast<Convert>(anchor().Further->Entries[4])(0, KXENC_NATIVE, KXCCSID_UTF8, nullptr, 1, &md,
                                                          buffer, &length, 1, sizeof buffer, &compCode,
                                                          &reason, &returned);
  EXPECT_EQ(reason, KXRC_NONE);
  EXPECT_STREQ(buffer, "é");
  EXPECT_EQ(returned, 2);
}

TEST(PublicHeaders, CAndCppAgree) {
  EXPECT_EQ(interfaceTableLengthInC(), sizeof(KXIEP));
  // The other 24 structures have version 1 each, so the sum is 35.
  EXPECT_EQ(sumOfDefaultVersionsInC(), 24 + 6 + 5);  // the channel definition has version 6, the exit block 5
}

}  // namespace
}  // namespace kx
