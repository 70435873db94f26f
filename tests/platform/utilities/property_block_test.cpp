#include "platform/utilities/property_block.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <map>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "platform/common/thread_context.h"

namespace kx {
namespace {

class Properties : public testing::Test {
 protected:
  ~Properties() override { xcsFreeMemFn(0, 0, 0, area_.Data); }

  void set(std::string_view name, std::int32_t type, std::string_view value) {
    Property property{.Name = name, .Type = type, .Value = value};
    property.Descriptor.Context = 1;
    ASSERT_EQ(setProperty(&area_, property), rcOk);
  }
  void set(std::string_view name, std::string_view value) { set(name, KXTYPE_STRING, value); }
  std::string list() const { return list(propertyEntries(area_)); }
  static std::string list(std::string_view entries) {
    std::string text;
    Property property;
    for (std::size_t position = 0; readProperty(entries, &position, &property);) {
      text.append(property.Name).append("=").append(property.Value).append(" ");
    }
    return text;
  }

  PropertyArea area_;
};

TEST_F(Properties, KeepTheirOrderWhenTheyChange) {
  set("a", "1");
  set("b", "2");
  set("c", "3");
  set("b", "a longer value");
  EXPECT_EQ(list(), "a=1 b=a longer value c=3 ");
  EXPECT_TRUE(removeProperty(&area_, "a"));
  EXPECT_FALSE(removeProperty(&area_, "a"));
  set("b", "");
  EXPECT_EQ(list(), "b= c=3 ");
  removeAllProperties(&area_);
  EXPECT_EQ(list(), "");
}

TEST_F(Properties, HaveTheAgreedForm) {
  set("name", KXTYPE_INT16, {"\x34\x12", 2});
  const unsigned char expected[] = {
      'Z', 'R', 'F', 'P', 1,    0,    0, 1, 64, 0, 0, 0, 0,  0, 0, 0, 0, 0, 0, 0, 0, 0,  // header
      0,   0,   40,  0,   0,    0,    4, 0, 4,  0, 2, 0, 0,  0, 0, 0, 0, 0,              // lengths, type
      0,   0,   0,   0,   1,    0,    0, 0, 1,  0, 0, 0, 22, 0, 0, 0,                    // descriptor
      'n', 'a', 'm', 'e', 0x34, 0x12, 0, 0};
  EXPECT_EQ(std::string_view(area_.Data, propertyBlockLength(area_)),
            std::string_view(reinterpret_cast<const char*>(expected), sizeof expected));
}

TEST_F(Properties, ComeFromAMachineOfTheOtherByteOrder) {
  set("text", "value");
  set("number", KXTYPE_INT32, {"\1\2\3\4", 4});
  std::vector<char> block(area_.Data, area_.Data + propertyBlockLength(area_));
  // What a big-endian machine would have made of it
  ASSERT_TRUE(turnPropertyEntries(block.data() + propertyBlockHeaderLength,
                                  block.size() - propertyBlockHeaderLength, true));
  std::memcpy(block.data() + 4, "\0\0\0\1", 4);
  std::reverse(block.begin() + 8, block.begin() + 12);

  const auto length = static_cast<std::uint32_t>(block.size());
  ASSERT_EQ(zrfByteSwapProperties(block.data(), length), rcOk);
  EXPECT_EQ(std::string_view(block.data(), length), std::string_view(area_.Data, length));
  EXPECT_EQ(zrfByteSwapProperties(block.data(), length), rcOk);
  EXPECT_NE(zrfByteSwapProperties(block.data(), length - 1), rcOk);
}

// Blocks with a few wrong bytes are refused or read, but never read beyond their end.
TEST_F(Properties, SurviveDamage) {
  set("one", "value");
  set("two", KXTYPE_INT64, "12345678");
  set("three", KXTYPE_BYTE_STRING, std::string(40, 'b'));
  std::mt19937 random(20);
  for (int round = 0; round < 20000; ++round) {
    std::vector<char> block(area_.Data, area_.Data + propertyBlockLength(area_) - random() % 8);
    for (int change = 0; change < 3; ++change) {
      block[random() % block.size()] = static_cast<char>(random() % 4 == 0 ? random() : random() % 3);
    }
    const auto length = static_cast<std::uint32_t>(block.size());
    list(propertyEntries(block.data(), length));
    if (zrfByteSwapProperties(block.data(), length) == rcOk) list(propertyEntries(block.data(), length));
  }
}

}  // namespace
}  // namespace kx
