#include "platform/utilities/message_handle_properties.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <string_view>

#include "platform/utilities/message_data_conversion.h"
#include "platform/utilities/message_handle_parameter_checks.h"
#include "platform/utilities/message_handles.h"
#include "platform/utilities/property_rules_header.h"

namespace kx {
namespace {

constexpr std::int32_t latin1 = 819, utf16 = 1200, bigEndian = 273;

KXCHARV text(const char* characters, std::int32_t ccsid = KXCCSID_UTF8) {
  KXCHARV string = KXCHARV_DEFAULT;
  string.StringPtr = const_cast<char*>(characters);
  string.StringLength = -1;
  string.CodedCharSetId = ccsid;
  return string;
}

template <typename Value>
std::string bytes(Value value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

// Each call does what the verb of the same purpose does.
class MessageProperties : public testing::Test {
 protected:
  MessageProperties() { zstCreateMessageHandle(&connection_, &handle_, &compCode_, &reason_); }
  ~MessageProperties() override { zstDeleteMessageHandleResources(&connection_); }

  std::int32_t set(const KXCHARV& name, std::int32_t type, std::string_view value,
                   const KXSMPO& options = KXSMPO_DEFAULT) {
    std::string normalised;
    std::int32_t ccsid = 0;
    const auto length = static_cast<std::int32_t>(value.size());
    zstKXSETMP_CheckParms(&options, &name, &normalised, nullptr, type, length, value.data(), &ccsid,
                          &compCode_, &reason_);
    if (compCode_ == KXCC_OK) {
      zstSetMessageProperty(&connection_, handle_, &options, normalised, nullptr, type, length, ccsid,
                            value.data(), &compCode_, &reason_);
    }
    return reason_;
  }
  std::string inquire(const char* name, std::int32_t option = KXIMPO_FIRST, std::int32_t bufferLength = 64) {
    const KXCHARV given = text(name);
    options_.Options = option;
    std::string normalised, buffer(64, '.');
    std::int32_t length = 0, ccsid = 0;
    zstKXINQMP_CheckParms(&options_, &given, &normalised, &type_, bufferLength, buffer.data(), &length,
                          &ccsid, &compCode_, &reason_);
    EXPECT_EQ(compCode_, KXCC_OK);
    zstInquireMessageProperty(&connection_, handle_, &options_, normalised, nullptr, &type_, bufferLength,
                              ccsid, buffer.data(), &length, &compCode_, &reason_);
    valueLength_ = length;
    return compCode_ == KXCC_FAILED ? std::string() : buffer.substr(0, length);
  }
  // The names of all properties, as a browsing application gets them.
  std::string names() {
    std::string all;
    char name[16];
    for (std::int32_t option = KXIMPO_FIRST;; option = KXIMPO_NEXT) {
      options_.ReturnedName = text(name);
      options_.ReturnedName.BufferSize = sizeof name;
      inquire("%", option);
      if (reason_ != KXRC_NONE) return all;
      all.append(name, options_.ReturnedName.StringLength).append(" ");
    }
  }

  HandleContext connection_;
  KXHMSG handle_ = KXHMSG_NONE;
  KXIMPO options_ = KXIMPO_DEFAULT;
  std::int32_t type_ = KXTYPE_STRING, valueLength_ = 0, compCode_ = 0, reason_ = 0;
};

TEST_F(MessageProperties, AreSetInquiredAndDeleted) {
  EXPECT_EQ(set(text("n\xE9", latin1), KXTYPE_STRING, "value"), KXRC_NONE);
  EXPECT_EQ(set(text("count"), KXTYPE_INT32, bytes(258)), KXRC_NONE);
  KXSMPO foreign = KXSMPO_DEFAULT;
  foreign.ValueEncoding = bigEndian;
  EXPECT_EQ(set(text("turned"), KXTYPE_INT32, {"\0\0\1\2", 4}, foreign), KXRC_NONE);
  foreign.ValueCCSID = utf16;
  EXPECT_EQ(set(text("wide"), KXTYPE_STRING, {"\x04\x10\x04\x11", 4}, foreign), KXRC_NONE);

  EXPECT_EQ(inquire("né"), "value");
  EXPECT_EQ(type_, KXTYPE_STRING);
  EXPECT_EQ(inquire("turned"), inquire("count"));
  EXPECT_EQ(type_, KXTYPE_INT32);
  EXPECT_EQ(names(), "né count turned wide ");
  options_.RequestedCCSID = KXCCSID_UTF8;
  type_ = KXTYPE_STRING;
  EXPECT_EQ(inquire("wide", KXIMPO_CONVERT_VALUE), "АБ");

  zstDeleteMessageProperty(&connection_, handle_, "count", &compCode_, &reason_);
  inquire("count");
  EXPECT_EQ(reason_, KXRC_PROPERTY_NOT_FOUND);
}

TEST_F(MessageProperties, CanChangeWhileTheyAreBrowsed) {
  for (const char* name : {"a", "b", "c", "d"}) set(text(name), KXTYPE_STRING, name);
  inquire("%");
  inquire("%", KXIMPO_NEXT);
  set(text("a"), KXTYPE_STRING, "a much longer value than before");
  zstDeleteMessageProperty(&connection_, handle_, "b", &compCode_, &reason_);
  EXPECT_EQ(inquire("%", KXIMPO_NEXT), "c");
  EXPECT_EQ(inquire("%", KXIMPO_NEXT), "d");
}

TEST_F(MessageProperties, TellWhatDoesNotFit) {
  set(text("name"), KXTYPE_STRING, "value");
  inquire("name", KXIMPO_FIRST, 4);
  EXPECT_EQ(reason_, KXRC_TRUNCATED_NOT_ACCEPTED);
  EXPECT_EQ(valueLength_, 5);

  char tooShort[3];
  options_.ReturnedName = text(tooShort);
  options_.ReturnedName.BufferSize = sizeof tooShort;
  inquire("name");
  EXPECT_EQ(reason_, KXRC_PROPERTY_NAME_TOO_BIG);
  EXPECT_EQ(options_.ReturnedName.StringLength, 4);
}

TEST_F(MessageProperties, ConvertTheirValues) {
  struct Case {
    std::int32_t type;
    std::string value;
    std::int32_t wanted;
    std::string expected;  // none: it has no counterpart
  };
  const Case cases[] = {
      {KXTYPE_INT8, bytes<std::int8_t>(-7), KXTYPE_INT64, bytes<std::int64_t>(-7)},
      {KXTYPE_INT64, bytes(INT64_MAX), KXTYPE_STRING, "9223372036854775807"},
      {KXTYPE_STRING, "9223372036854775807", KXTYPE_INT64, bytes(INT64_MAX)},
      {KXTYPE_FLOAT64, bytes(2.5), KXTYPE_STRING, "2.5"},
      {KXTYPE_STRING, "2.5", KXTYPE_FLOAT32, bytes(2.5F)},
      {KXTYPE_BYTE_STRING, "bytes", KXTYPE_BYTE_STRING, "bytes"},
      {KXTYPE_INT32, bytes(300), KXTYPE_INT8, ""},
      {KXTYPE_FLOAT64, bytes(2.5), KXTYPE_INT32, ""},
      {KXTYPE_STRING, "12 apples", KXTYPE_INT32, ""},
      {KXTYPE_BYTE_STRING, "bytes", KXTYPE_INT32, ""},
  };
  for (const Case& one : cases) {
    ASSERT_EQ(set(text("value"), one.type, one.value), KXRC_NONE);
    type_ = one.wanted;
    const std::string value = inquire("value", KXIMPO_CONVERT_VALUE);
    EXPECT_EQ(value, one.expected.empty() ? one.value : one.expected);
    EXPECT_EQ(type_, one.expected.empty() ? one.type : one.wanted);
    EXPECT_EQ(reason_, one.expected.empty() ? KXRC_NOT_CONVERTED : KXRC_NONE);
  }
}

TEST_F(MessageProperties, TravelInFrontOfTheData) {
  set(text("one"), KXTYPE_STRING, "1");
  set(text("two"), KXTYPE_INT32, bytes(2));
  KXMD descriptor = KXMD_DEFAULT;
  std::memcpy(descriptor.Format, KXFMT_STRING, sizeof descriptor.Format);
  descriptor.CodedCharSetId = latin1;

  // As a put to an old queue manager sends them
  const std::string_view entries =
      propertyEntries(zstAcquireMessageHandle(handle_, &connection_, &compCode_, &reason_)->Properties);
  const auto headerLength = static_cast<std::int32_t>(rulesHeaderLength(entries));
  char message[256];
  writeRulesHeader(message, entries, &descriptor);
  std::int32_t dataLength = headerLength + 4;
  std::memcpy(message + headerLength, "data", 4);
  EXPECT_TRUE(DataForm::of(descriptor).is(KXFMT_RF_HEADER_2));

  // Turned by a queue manager of the other byte order, then received
  std::int32_t convertedLength = dataLength;
  vpiConvertData(bigEndian, latin1, false, &descriptor, message, sizeof message, &convertedLength, &compCode_,
                 &reason_);
  EXPECT_EQ(compCode_, KXCC_OK);
  set(text("old"), KXTYPE_STRING, "gone afterwards");
  KXBMHO options = KXBMHO_DEFAULT;
  options.Options = KXBMHO_REMOVE_HEADER;
  zstKXRFH2ToProperties(&connection_, handle_, &options, &descriptor, convertedLength, message, &dataLength,
                        &compCode_, &reason_);
  EXPECT_EQ(std::string_view(message, dataLength), "data");
  EXPECT_TRUE(DataForm::of(descriptor).is(KXFMT_STRING));
  EXPECT_EQ(descriptor.CodedCharSetId, latin1);
  EXPECT_EQ(names(), "one two ");
  EXPECT_EQ(inquire("two"), bytes(2));
}

TEST_F(MessageProperties, GoIntoABufferAndLeaveForeignHeadersThere) {
  set(text("one"), KXTYPE_STRING, "1");
  set(text("two"), KXTYPE_STRING, "2");
  KXMD descriptor = KXMD_DEFAULT;
  char buffer[128];
  std::int32_t length = 0;
  zstPropertiesToKXRFH2(&connection_, handle_, "two", &descriptor, 8, buffer, &length, &compCode_, &reason_);
  EXPECT_EQ(reason_, KXRC_TRUNCATED_NOT_ACCEPTED);
  zstPropertiesToKXRFH2(&connection_, handle_, "two", &descriptor, length, buffer, &length, &compCode_,
                        &reason_);

  const KXBMHO options{{'B', 'M', 'H', 'O'}, 1, KXBMHO_REMOVE_HEADER};
  const std::string good(buffer, length);
  buffer[4] = 2;  // a version of the header that this library does not know
  const KXMD before = descriptor;
  std::int32_t left = 0;
  zstKXRFH2ToProperties(&connection_, handle_, &options, &descriptor, length, buffer, &left, &compCode_,
                        &reason_);
  EXPECT_EQ(left, length);
  EXPECT_EQ(std::memcmp(&descriptor, &before, sizeof before), 0);
  EXPECT_EQ(names(), "");

  std::ranges::copy(good, buffer);
  zstKXRFH2ToProperties(&connection_, handle_, &options, &descriptor, length, buffer, &left, &compCode_,
                        &reason_);
  EXPECT_EQ(left, 0);
  EXPECT_EQ(names(), "two ");
}

// Headers with a few wrong bytes stay in the data or are read, but nothing is read beyond their end.
TEST_F(MessageProperties, SurviveDamagedHeaders) {
  set(text("one"), KXTYPE_STRING, "value");
  set(text("two"), KXTYPE_INT64, "12345678");
  KXMD descriptor = KXMD_DEFAULT;
  char buffer[128];
  std::int32_t length = 0;
  zstPropertiesToKXRFH2(&connection_, handle_, "%", &descriptor, sizeof buffer, buffer, &length, &compCode_,
                        &reason_);
  std::mt19937 random(7);
  const KXBMHO options{{'B', 'M', 'H', 'O'}, 1, KXBMHO_REMOVE_HEADER};
  for (int round = 0; round < 20000; ++round) {
    std::string data(buffer, length - random() % 8);
    for (int change = 0; change < 2; ++change)
      data[random() % data.size()] = static_cast<char>(random() % 64);
    KXMD received = descriptor;
    if (random() % 2 == 0) received.Encoding = bigEndian;
    auto left = static_cast<std::int32_t>(data.size());
    vpiConvertData(bigEndian, latin1, true, &received, data.data(), left, &left, &compCode_, &reason_);
    zstKXRFH2ToProperties(&connection_, handle_, &options, &received, left, data.data(), &left, &compCode_,
                          &reason_);
    EXPECT_LE(left, length);
  }
}

TEST_F(MessageProperties, RefuseWrongParameters) {
  KXSMPO wrongOptions = KXSMPO_DEFAULT;
  wrongOptions.Version = 2;
  EXPECT_EQ(set(text("a"), KXTYPE_STRING, "v", wrongOptions), KXRC_OPTIONS_INVALID);
  EXPECT_EQ(set(text("%"), KXTYPE_STRING, "v"), KXRC_OPTIONS_INVALID);
  EXPECT_EQ(set(text(""), KXTYPE_STRING, "v"), KXRC_OPTIONS_INVALID);
  EXPECT_EQ(set(text("a"), 3, "v"), KXRC_OPTIONS_INVALID);
  EXPECT_EQ(set(text("a"), KXTYPE_INT32, "v"), KXRC_BUFFER_LENGTH_INVALID);

  const KXBMHO options = KXBMHO_DEFAULT;
  KXMD descriptor = KXMD_DEFAULT;
  char buffer[1];
  std::int32_t length = 0;
  const auto check = [&](const KXMD* md, std::int32_t size, const void* data,
                         const std::int32_t* dataLength) {
    zstKXBUFMH_CheckParms(&options, md, size, data, dataLength, &compCode_, &reason_);
    return reason_;
  };
  EXPECT_EQ(check(&descriptor, 1, buffer, &length), KXRC_NONE);
  EXPECT_EQ(check(nullptr, 1, buffer, &length), KXRC_MESSAGE_DESCRIPTOR_INVALID);
  EXPECT_EQ(check(&descriptor, -1, buffer, &length), KXRC_BUFFER_LENGTH_INVALID);
  EXPECT_EQ(check(&descriptor, 1, nullptr, &length), KXRC_BUFFER_MISSING);
  EXPECT_EQ(check(&descriptor, 1, buffer, nullptr), KXRC_DATA_LENGTH_INVALID);
}

}  // namespace
}  // namespace kx
