/*
 * Checks how arrays and texts are found that a structure only refers to, by an offset or by an
 * address. The fixture passes object descriptors and put options to the resolving functions, which
 * leave what they found, or the reason for a refusal, in its members. Two tests stand apart
 * because they need no session: one turns the offsets in a subscription block into addresses, the
 * other adds up the length of a put message record.
 */
#include "lib/client/flows/structure_records.h"

#include <gtest/gtest.h>

#include <cstring>
#include <memory>
#include <string_view>

#include "lib/client/records/session_record.h"
#include "lib/wire/structure_wire_forms.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

class StructureRecordsTest : public testing::Test {
 protected:
  // Without this flag, put options of version 2 are refused, as a test below shows by clearing it.
  StructureRecordsTest() { session.Flags = sessionLaterVersions; }

  std::int32_t resolve(KXOD& descriptor) {
    return ResolveODRecords(session, descriptor, &objects, &compCode, &reason);
  }
  std::int32_t resolve(KXPMO& options) {
    return ResolvePMORecords(session, options, &records, &compCode, &reason);
  }

  RSES session;
  ObjectRecords objects;
  PutMsgRecords records;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
};

TEST_F(StructureRecordsTest, ArraysAreFoundByOffsetAndByAddress) {
  struct {
    KXOD descriptor = KXOD_DEFAULT;
    KXObjectRecord queues[2];
  } list;
  KXResponseRecord responses[2];
  list.descriptor.Version = 2;
  list.descriptor.RecsPresent = 2;
  // The offset counts from the start of the descriptor, so the array has to lie in one object with
  // it.
  list.descriptor.ObjectRecOffset = offsetof(decltype(list), queues);
  list.descriptor.ResponseRecPtr = responses;

  EXPECT_EQ(resolve(list.descriptor), KXRC_NONE);
  EXPECT_EQ(objects.Count, 2);
  EXPECT_EQ(objects.Records, list.queues);
  EXPECT_EQ(objects.Responses, responses);
}

TEST_F(StructureRecordsTest, RefusesWhatCannotBeRight) {
  KXObjectRecord queue;
  KXResponseRecord response;
  struct {
    // In turn: a negative count; queues given by offset and address at once; responses given both
    // ways; two queues without any place. With a count of 0 the doubled places no longer matter.
    std::int32_t count, offset;
    KXObjectRecord* address;
    std::int32_t responseOffset;
    KXResponseRecord* responseAddress;
    std::int32_t refusal;
  } const cases[] = {
      {-1, 0, &queue, 0, nullptr, 2154}, {2, 8, &queue, 0, nullptr, 2159}, {2, 0, &queue, 8, &response, 2156},
      {2, 0, nullptr, 0, nullptr, 2154}, {0, 8, &queue, 8, &response, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    KXOD descriptor = KXOD_DEFAULT;
    descriptor.Version = 2;
    descriptor.RecsPresent = c.count;
    descriptor.ObjectRecOffset = c.offset;
    descriptor.ObjectRecPtr = c.address;
    descriptor.ResponseRecOffset = c.responseOffset;
    descriptor.ResponseRecPtr = c.responseAddress;
    EXPECT_EQ(resolve(descriptor), c.refusal);
    // The reason is left over from the case before, so the last case also shows that success sets
    // it back to 0.
    EXPECT_EQ(reason, c.refusal);
    EXPECT_EQ(objects.Count, 0);
  }
}

TEST_F(StructureRecordsTest, PutOptionsMayHaveACountWithoutArrays) {
  KXPMO options = KXPMO_DEFAULT;
  options.Version = 2;
  // The same count without arrays is refused in an object descriptor.
  options.RecsPresent = 2;
  EXPECT_EQ(resolve(options), KXRC_NONE);
  EXPECT_EQ(records.Count, 2);
  EXPECT_EQ(records.Records, nullptr);

  session.Flags = 0;
  EXPECT_EQ(resolve(options), KXRC_PUT_OPTIONS_INVALID);
  EXPECT_EQ(compCode, KXCC_FAILED);
}

// Behind them lies memory of the application that looks like a count and addresses.
TEST_F(StructureRecordsTest, NothingIsReadBehindPutOptionsOfTheFirstVersion) {
  // The memory ends where the first version ends. Touching the count or the addresses of a later
  // version would be a read outside it.
  constexpr std::size_t firstLength = nativeLength<KXPMO>(1);
  const auto memory = std::make_unique<char[]>(firstLength);  // a read behind it shows under the sanitizer
  auto& options = *reinterpret_cast<KXPMO*>(memory.get());
  const KXPMO values = KXPMO_DEFAULT;
  std::memcpy(memory.get(), &values, firstLength);

  EXPECT_EQ(resolve(options), KXRC_NONE);
  EXPECT_EQ(records.Count, 0);
  // Read as it stands this is 16777216, which would pass for a version that has records.
  options.Version = 0x01000000;  // the first version of a big-endian caller
  EXPECT_EQ(resolve(options), KXRC_NONE);
  EXPECT_EQ(records.Count, 0);
}

TEST(SubscriptionStrings, LieInTheBlockOrNowhere) {
  char block[400]{};
  KXSD travelling = KXSD_DEFAULT;
  travelling.SubExpiry = 77;
  // The descriptor takes the first 312 bytes of the block, so this text follows directly behind
  // it.
  travelling.ObjectString = {nullptr, 312, 0, 5, 1208};
  travelling.SubName = {block, 0, 10, 4, 1208};             // no offset: no text
  travelling.SubUserData = {nullptr, 396, 0, -1, 1208};     // ends at its NUL
  // 396 + 5 is 401, and the block has 400 bytes.
  travelling.SelectionString = {nullptr, 396, 0, 5, 1208};  // one byte too long
  travelling.ResolvedObjectString = {nullptr, -8, 100, 0, 1208};
  toWire(travelling, block, 312);
  std::memcpy(block + 312, "topic", 5);
  std::memcpy(block + 396, "abc", 4);

  const KXSD descriptor = ResolveSDStrings(block, sizeof block);

  EXPECT_EQ(descriptor.SubExpiry, 77);
  // The address points into the block, which must live as long as the descriptor is used. The
  // offset is cleared, so that nobody adds it a second time.
  EXPECT_EQ(descriptor.ObjectString.StringPtr, block + 312);
  EXPECT_EQ(descriptor.ObjectString.StringOffset, 0);
  EXPECT_EQ(descriptor.ObjectString.StringLength, 5);
  // The address that travelled along is dropped, although it was not null: it means nothing
  // outside the program that sent it.
  EXPECT_EQ(descriptor.SubName.StringPtr, nullptr);
  EXPECT_EQ(descriptor.SubUserData.StringLength, 3);
  EXPECT_EQ(descriptor.SelectionString.StringPtr, nullptr);
  EXPECT_EQ(descriptor.ResolvedObjectString.StringPtr, nullptr);
}

TEST(PutMessageRecords, HoldTheChosenFieldsWithoutGaps) {
  // The length is the sum of the chosen fields alone: two of them take 28 bytes, and the five bits
  // of 0x1F take 108.
  EXPECT_EQ(putMsgRecLength(KXPMRF_MSG_ID | KXPMRF_FEEDBACK), 28U);
  EXPECT_EQ(putMsgRecLength(0x1F), 108U);
}

}  // namespace
}  // namespace kx
