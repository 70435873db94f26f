/*
 * Checks the in-place conversion between the byte order of a big-endian caller and the library's
 * own. The tests build a structure as such a caller would leave it, with integers passed through
 * turned, run zsbSwap towards the library and compare the fields. Several then swap back and
 * expect the first bytes again. Where a structure points to an array, the same call must also
 * reach the elements, by a count and a layout that the structure itself gives. Single property
 * values go through zsbSwapPropertyValue.
 */
#include "lib/cobol/byte_order.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <string_view>
#include <vector>

namespace kx {
namespace {

constexpr ByteTurn behindVerb{.back = true};

// Bytes that all differ from their neighbours, so that every reversal shows.
template <typename Structure>
std::string patternOf(std::int32_t bigEndianVersion) {
  // The 64 extra bytes make a write behind even the newest version visible. The pattern runs from
  // 1 to 251 and starts again, so no byte is zero and neighbours differ at the wrap too.
  std::string bytes(sizeof(Structure) + 64, '\0');
  for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i % 251 + 1);
  // The version has to be readable among the pattern bytes, because the swap decides by it how far
  // it goes.
  std::memcpy(bytes.data() + offsetof(Structure, Version), &bigEndianVersion, sizeof bigEndianVersion);
  return bytes;
}

template <typename Structure>
void expectEveryVersionComesBack() {
  // The table of version ends gives the highest version, so a version added there is tested
  // without a change here.
  for (std::int32_t version = 1; version <= static_cast<std::int32_t>(versionEnds<Structure>.size());
       ++version) {
    const std::string before = patternOf<Structure>(turned(version));
    std::string bytes = before;
    auto* structure = reinterpret_cast<Structure*>(bytes.data());
    zsbSwap<Structure>(structure, toLibrary);
    EXPECT_EQ(structure->Version, version);
    // For an older version the bytes from here on include the later fields of the structure, not
    // just the spare ones.
    const std::size_t length = nativeLength<Structure>(version);
    EXPECT_EQ(bytes.substr(length), before.substr(length)) << "behind version " << version;
    zsbSwap<Structure>(structure, behindVerb);
    EXPECT_EQ(bytes, before);
  }
}

TEST(ByteOrder, NothingBehindAStructureOfAnOlderVersionIsTouched) {
  expectEveryVersionComesBack<KXCD>();
  expectEveryVersionComesBack<KXCNO>();
  expectEveryVersionComesBack<KXGMO>();
  expectEveryVersionComesBack<KXMD>();
  expectEveryVersionComesBack<KXOD>();
  expectEveryVersionComesBack<KXPMO>();
  expectEveryVersionComesBack<KXSCO>();
  expectEveryVersionComesBack<KXSTS>();
}

TEST(ByteOrder, IntegersAreTurnedAndTextsAndAddressesAreNot) {
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Version = turned(4);
  gmo.WaitInterval = turned(5000);
  gmo.MatchOptions = turned(3);
  // This value needs more than 32 bits, so turning four bytes alone would not bring it back.
  gmo.MsgHandle = turned(KXHMSG{0x123456789});
  zsbSwap(&gmo, toLibrary);
  EXPECT_EQ(gmo.WaitInterval, 5000);
  EXPECT_EQ(gmo.MatchOptions, 3);
  EXPECT_EQ(gmo.MsgHandle, 0x123456789);
  EXPECT_EQ(std::string_view(gmo.StrucId, 4), KXGMO_STRUC_ID);

  char text[] = "topic";
  KXSD sd = KXSD_DEFAULT;
  sd.Version = turned(1);
  // The 6 counts the terminating null of "topic", the 5 does not.
  sd.ObjectString = {text, 0, turned(6), turned(5), turned(1208)};
  zsbSwap(&sd, toLibrary);
  EXPECT_EQ(sd.ObjectString.StringPtr, text);
  EXPECT_EQ(sd.ObjectString.BufferSize, 6);
  EXPECT_EQ(sd.ObjectString.CodedCharSetId, 1208);
  EXPECT_STREQ(text, "topic");
}

// ---- Records ----

KXPMO listOptions(std::int32_t fields, std::int32_t count, void* records, KXResponseRecord* responses) {
  // Count and flags are stored as the caller's integers, but the addresses stay native, since the
  // swap follows them in this process.
  KXPMO pmo = KXPMO_DEFAULT;
  pmo.Version = turned(2);
  pmo.RecsPresent = turned(count);
  pmo.PutMsgRecFields = turned(fields);
  pmo.PutMsgRecPtr = records;
  pmo.ResponseRecPtr = responses;
  return pmo;
}

TEST(ByteOrder, OfPutMessageRecordsOnlyTheFeedbackIsTurned) {
  // The members stand in the order of the flags passed below. They take 24 + 4 + 32 = 60 bytes
  // without padding, so the second feedback lies at 60 + 24 = 84.
  struct Record {
    char msgId[24];
    std::int32_t feedback;
    char token[32];
  };
  std::vector<Record> records(5, Record{"MESSAGE", turned(260), "TOKEN"});
  KXPMO pmo =
      listOptions(KXPMRF_MSG_ID | KXPMRF_FEEDBACK | KXPMRF_ACCOUNTING_TOKEN, 5, records.data(), nullptr);
  zsbSwap(&pmo, toLibrary);
  for (const Record& record : records) {
    EXPECT_EQ(record.feedback, 260);
    EXPECT_STREQ(record.msgId, "MESSAGE");
    EXPECT_STREQ(record.token, "TOKEN");
  }
  // The count is native now and becomes big-endian in this call, yet the walk must still reach the
  // fifth record.
  zsbSwap(&pmo, behindVerb);
  EXPECT_EQ(records.back().feedback, turned(260));

  // Without the feedback flag a record is just 24 bytes. The digits at the start of the second one
  // would show a reversal that equal letters hide.
  std::string identifiers(5 * 24, 'i');
  identifiers.replace(24, 4, "1234");
  const std::string before = identifiers;
  pmo = listOptions(KXPMRF_MSG_ID, 5, identifiers.data(), nullptr);
  zsbSwap(&pmo, toLibrary);
  EXPECT_EQ(identifiers, before);
}

TEST(ByteOrder, ResponsesAreTurnedWhenTheVerbHasFilledThem) {
  std::vector<KXResponseRecord> responses(3, {KXCC_FAILED, KXRC_NO_MSG_AVAILABLE});
  KXPMO pmo = listOptions(0, 3, nullptr, responses.data());
  // The responses start in native order. Without a reason they come out native, with
  // KXRC_MULTIPLE_REASONS they come out turned, from the first to the last.
  zsbSwap(&pmo, toLibrary);
  zsbSwap(&pmo, behindVerb);
  EXPECT_EQ(responses[2].Reason, KXRC_NO_MSG_AVAILABLE);

  zsbSwap(&pmo, toLibrary);
  zsbSwap(&pmo, {.back = true, .reason = KXRC_MULTIPLE_REASONS});
  EXPECT_EQ(responses[0].CompCode, turned(KXCC_FAILED));
  EXPECT_EQ(responses[2].Reason, turned(KXRC_NO_MSG_AVAILABLE));
  EXPECT_EQ(pmo.RecsPresent, turned(3));
}

// Behind each other, each as long as its version: two of the first version and one of the second.
TEST(ByteOrder, AuthenticationRecordsAreFoundByTheirOwnLengths) {
  constexpr std::size_t first = nativeLength<KXAIR>(1);
  alignas(KXAIR) char area[2 * first + sizeof(KXAIR)];
  // Holds for indexes 0 to 2, because just the last record is longer than the step.
  const auto place = [&](int index) { return reinterpret_cast<KXAIR*>(area + index * first); };
  for (int i = 0; i < 3; ++i) {
    KXAIR air = KXAIR_DEFAULT;
    air.Version = turned(i < 2 ? 1 : 2);
    air.LdapUserNameLength = turned(100 + i);
    // A record of the first version is copied without its later fields, so the next one starts
    // right behind it. Steps of sizeof(KXAIR) would miss the second record.
    std::memcpy(area + i * first, &air, i < 2 ? first : sizeof air);
  }
  KXSCO sco = KXSCO_DEFAULT;
  sco.Version = turned(1);
  sco.AuthInfoRecCount = turned(3);
  sco.AuthInfoRecPtr = place(0);
  const std::string before(area, sizeof area);
  zsbSwap(&sco, toLibrary);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(place(i)->LdapUserNameLength, 100 + i);
  zsbSwap(&sco, behindVerb);
  EXPECT_EQ(before, std::string(area, sizeof area));
}

TEST(ByteOrder, PropertyValuesAreTurnedByTheirType) {
  struct Case {
    std::int32_t type, length;
    const char* turned;
  };
  // The digits show which bytes moved: a four-byte type in a value of eight turns the first four
  // and leaves 5678. The last row has fewer bytes than its type needs and stays as it is.
  const Case cases[] = {
      {KXTYPE_BOOLEAN, 8, "43215678"}, {KXTYPE_INT8, 8, "12345678"},   {KXTYPE_INT16, 8, "21345678"},
      {KXTYPE_INT32, 8, "43215678"},   {KXTYPE_INT64, 8, "87654321"},  {KXTYPE_FLOAT32, 8, "43215678"},
      {KXTYPE_FLOAT64, 8, "87654321"}, {KXTYPE_STRING, 8, "12345678"}, {KXTYPE_INT64, 4, "12345678"},
  };
  for (const Case& one : cases) {
    char value[] = "12345678";
    zsbSwapPropertyValue(one.type, value, one.length);
    EXPECT_STREQ(value, one.turned) << one.type;
  }
}

}  // namespace
}  // namespace kx
