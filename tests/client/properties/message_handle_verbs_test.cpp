// The seven verbs for message handles.
#include <thread>

#include "lib/cobol/big_endian_entries.h"
#include "lib/cobol/byte_order.h"
#include "tests/client/properties/property_access.h"

namespace kx {
namespace {

// Moves properties between message handles, running each parameterised test once with the
// fixture's connection and once with KXHCONN_UNBOUND. The first test calls the plain verbs in the
// machine's own byte order. The next two call the zsb entries with swap set to 1 and hand over
// their numbers turned, as a program of the other byte order would, then turn the results back to
// compare them. Answers land in answer_ through two pointers that the calls share. The last test
// leaves the fixture and issues its verbs on a new thread.
const PropertyMap both{{"colour", {KXTYPE_STRING, "red"}}, {"size", {KXTYPE_INT16, "xl"}}};

// Works on a copy, so a default such as KXCMHO_DEFAULT stays in the machine's order; back turns
// from that order to the caller's.
template <typename Structure>
Structure inCallersOrder(Structure structure) {
  zsbSwap<Structure>(&structure, {.back = true});
  return structure;
}

// With the connection, or without any.
class MessageHandleVerbs : public VerbTest, public testing::WithParamInterface<bool> {
 protected:
  KXHCONN hconn() const { return GetParam() ? application_.hconn : KXHCONN_UNBOUND; }

  Answer answer_;
  std::int32_t* compCode_ = &answer_.compCode;
  std::int32_t* reason_ = &answer_.reason;
};
INSTANTIATE_TEST_SUITE_P(Connection, MessageHandleVerbs, testing::Bool());

TEST_P(MessageHandleVerbs, CarryPropertiesThroughABufferToAnotherHandle) {
  KXHMSG from = newHandle(hconn(), both);
  const KXHMSG to = newHandle(hconn());
  KXMD md = KXMD_DEFAULT;
  KXCHARV any = propertyName("%"), size = propertyName("size");
  KXMHBO toBuffer = KXMHBO_DEFAULT;
  char buffer[200];
  // left starts at -1 so that the 0 expected below has to come from KXBUFMH.
  std::int32_t length = 0, left = -1;
  KXMHBUF(hconn(), from, &toBuffer, &any, &md, sizeof buffer, buffer, &length, compCode_, reason_);
  ASSERT_EQ(answer_, done);

  KXBMHO fromBuffer = KXBMHO_DEFAULT;
  fromBuffer.Options = KXBMHO_REMOVE_HEADER;
  KXBUFMH(hconn(), to, &fromBuffer, &md, length, buffer, &left, compCode_, reason_);
  ASSERT_EQ(answer_, done);
  EXPECT_EQ(left, 0);
  EXPECT_TRUE(propertiesOf(hconn(), to) == both);

  KXDMPO deleteProperty = KXDMPO_DEFAULT;
  KXDLTMP(hconn(), to, &deleteProperty, &size, compCode_, reason_);
  EXPECT_EQ(answer_, done);
  // The map is sorted by name, so begin() is colour, the one that stays.
  EXPECT_TRUE(propertiesOf(hconn(), to) == PropertyMap{*both.begin()});

  // KXDLTMH gets the address of from and may change it, so the old number is kept to show that it
  // no longer works.
  const KXHMSG deleted = from;
  KXDMHO deleteHandle = KXDMHO_DEFAULT;
  KXDLTMH(hconn(), &from, &deleteHandle, compCode_, reason_);
  EXPECT_EQ(answer_, done);
  EXPECT_EQ(setProperty(hconn(), deleted, "size", both.at("size")), failed(KXRC_MESSAGE_HANDLE_INVALID));
  // size is already deleted by now, yet it is the missing options that the answer has to name.
  KXDLTMP(hconn(), to, nullptr, &size, compCode_, reason_);
  EXPECT_EQ(answer_, failed(KXRC_OPTIONS_INVALID));
}

TEST_P(MessageHandleVerbs, DoTheSameForABigEndianProgram) {
  constexpr std::int32_t swap = 1;
  const KXHCONN connection = turned(hconn());
  // Puts a default Answer in place of the one it judges, so that no verb starts with its
  // predecessor's.
  const auto isDone = [&] { return std::exchange(answer_, {}) == done; };
  KXHMSG from = 0, to = 0;
  KXCMHO create = inCallersOrder<KXCMHO>(KXCMHO_DEFAULT);
  for (KXHMSG* handle : {&from, &to}) {
    zsbKXCRTMH(&connection, &create, handle, swap, compCode_, reason_);
    ASSERT_TRUE(isDone());
  }

  // Only the integers are turned, here the length 5 of count and the character set; the pointer
  // stays as it is.
  const KXCHARV name{const_cast<char*>("count"), 0, 0, turned(5), turned(KXCCSID_UTF8)};
  KXSMPO set = inCallersOrder<KXSMPO>(KXSMPO_DEFAULT);
  KXPD descriptor = inCallersOrder<KXPD>(KXPD_DEFAULT);
  std::int32_t type = turned(KXTYPE_INT32), valueLength = turned(4), value = turned(42);
  zsbKXSETMP(&connection, &from, &set, &name, &descriptor, &type, &valueLength, &value, swap, compCode_,
             reason_);
  ASSERT_TRUE(isDone());

  KXMD md = inCallersOrder<KXMD>(KXMD_DEFAULT);
  KXMHBO toBuffer = inCallersOrder<KXMHBO>(KXMHBO_DEFAULT);
  KXBMHO fromBuffer = inCallersOrder<KXBMHO>(KXBMHO_DEFAULT);
  char buffer[200];
  std::int32_t room = turned(200), length = 0, left = 0;
  zsbKXMHBUF(&connection, &from, &toBuffer, &name, &md, &room, buffer, &length, swap, compCode_, reason_);
  ASSERT_TRUE(isDone());
  // length goes from one call to the next without being turned, since the entry wrote it in the
  // caller's order.
  zsbKXBUFMH(&connection, &to, &fromBuffer, &md, &length, buffer, &left, swap, compCode_, reason_);
  ASSERT_TRUE(isDone());

  KXIMPO inquire = inCallersOrder<KXIMPO>(KXIMPO_DEFAULT);
  value = 0;
  zsbKXINQMP(&connection, &to, &inquire, &name, &descriptor, &type, &valueLength, &value, &length, swap,
             compCode_, reason_);
  ASSERT_TRUE(isDone());
  EXPECT_EQ(std::tuple(turned(type), turned(length), turned(value)), std::tuple(KXTYPE_INT32, 4, 42));

  KXDMPO deleteProperty = inCallersOrder<KXDMPO>(KXDMPO_DEFAULT);
  KXDMHO deleteHandle = inCallersOrder<KXDMHO>(KXDMHO_DEFAULT);
  zsbKXDLTMP(&connection, &to, &deleteProperty, &name, swap, compCode_, reason_);
  EXPECT_TRUE(isDone());
  zsbKXDLTMH(&connection, &to, &deleteHandle, swap, compCode_, reason_);
  EXPECT_TRUE(isDone());
}

// Whether it names the encoding of its own numbers, or leaves the default.
TEST_P(MessageHandleVerbs, KeepTheValuesOfABigEndianProgram) {
  constexpr std::int32_t swap = 1, bigEndian = 273;
  const KXHCONN connection = turned(hconn());
  const KXHMSG handle = newHandle(hconn()), turnedHandle = turned(handle);
  const KXCHARV name{const_cast<char*>("count"), 0, 0, turned(5), turned(KXCCSID_UTF8)};
  for (const std::int32_t encoding : {KXENC_NATIVE, bigEndian}) {
    KXSMPO set = KXSMPO_DEFAULT;
    // Set before the structure is turned, so that this number is turned with the rest.
    set.ValueEncoding = encoding;
    set = inCallersOrder(set);
    std::int32_t type = turned(KXTYPE_INT32), valueLength = turned(4), value = turned(42), length = 0;
    zsbKXSETMP(&connection, &turnedHandle, &set, &name, nullptr, &type, &valueLength, &value, swap, compCode_,
               reason_);
    ASSERT_EQ(answer_, done);
    EXPECT_EQ(value, turned(42));
    // 42 is 2A 00 00 00 in little-endian order, and the explicit 4 keeps the zeros in the string.
    EXPECT_TRUE(propertiesOf(hconn(), handle) ==
                (PropertyMap{{"count", {KXTYPE_INT32, std::string("\x2A\0\0\0", 4)}}}));

    KXIMPO inquire = KXIMPO_DEFAULT;
    inquire.Options = KXIMPO_CONVERT_VALUE;
    inquire.RequestedEncoding = encoding;
    inquire = inCallersOrder(inquire);
    value = 0;
    zsbKXINQMP(&connection, &turnedHandle, &inquire, &name, nullptr, &type, &valueLength, &value, &length,
               swap, compCode_, reason_);
    ASSERT_EQ(answer_, done);
    EXPECT_EQ(turned(value), 42);
  }
}

TEST(MessageHandlesWithoutConnection, NeedAThreadThatHasIssuedVerbs) {
  // A new thread has issued no verb, so the unbound handle has nothing to refer to. join makes the
  // checks finish within the test.
  std::thread([] {
    KXCMHO options = KXCMHO_DEFAULT;
    KXHMSG handle = KXHMSG_NONE;
    Answer answer;
    KXCRTMH(KXHCONN_UNBOUND, &options, &handle, &answer.compCode, &answer.reason);
    EXPECT_EQ(answer, failed(KXRC_CONNECTION_HANDLE_INVALID));
    EXPECT_EQ(setProperty(KXHCONN_UNBOUND, 1, "size", both.at("size")), failed(KXRC_CONNECTION_BROKEN));
  }).join();
}

}  // namespace
}  // namespace kx
