#include "platform/utilities/interface_structure_checks.h"

#include <gtest/gtest.h>
#include <sys/mman.h>

#include <cstring>
#include <string>
#include <string_view>

namespace kx {
namespace {

// Memory that ends where nothing can be read.
class LastBytes {
 public:
  explicit LastBytes(std::size_t size)
      : start_(static_cast<char*>(
            mmap(nullptr, 2 * half, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))),
        size_(size) {
    munmap(start_ + half, half);
  }
  ~LastBytes() { munmap(start_, half); }
  LastBytes(const LastBytes&) = delete;
  LastBytes& operator=(const LastBytes&) = delete;

  char* data() const { return start_ + half - size_; }

 private:
  static constexpr std::size_t half = 65536;
  char* start_;
  std::size_t size_;
};

std::int32_t check(const KXOD* descriptor) {
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  const std::int32_t result = zstCheckODAddressability(descriptor, &compCode, &reason);
  EXPECT_EQ(result != 0, compCode == KXCC_FAILED);
  return reason;
}

TEST(DescriptorChecks, ReadNoFurtherThanTheVersion) {
  const LastBytes memory(offsetof(KXOD, RecsPresent));
  KXOD descriptor = KXOD_DEFAULT;
  std::memcpy(memory.data(), &descriptor, offsetof(KXOD, RecsPresent));
  auto* application = reinterpret_cast<KXOD*>(memory.data());
  EXPECT_EQ(check(application), KXRC_NONE);
  application->Version = 4;
  EXPECT_EQ(check(application), KXRC_OBJECT_DESCRIPTOR_INVALID);
  EXPECT_EQ(check(nullptr), KXRC_OBJECT_DESCRIPTOR_INVALID);
}

TEST(DescriptorChecks, FollowStringsAndRecords) {
  const LastBytes memory(8);
  std::memcpy(memory.data(), "topic/a", 8);
  KXOD descriptor = KXOD_DEFAULT;
  descriptor.Version = 4;
  descriptor.ObjectString.StringPtr = memory.data();
  for (const auto& [length, reason] :
       {std::pair{7, KXRC_NONE}, {9, KXRC_OBJECT_DESCRIPTOR_INVALID}, {-1, KXRC_NONE}}) {
    descriptor.ObjectString.StringLength = length;
    EXPECT_EQ(check(&descriptor), reason) << length;
  }
  memory.data()[7] = 'b';  // no end
  EXPECT_EQ(check(&descriptor), KXRC_OBJECT_DESCRIPTOR_INVALID);

  descriptor.ObjectString.StringPtr = nullptr;
  descriptor.ResponseRecPtr = reinterpret_cast<KXResponseRecord*>(memory.data());
  descriptor.RecsPresent = 1;
  EXPECT_EQ(check(&descriptor), KXRC_NONE);
  descriptor.RecsPresent = 2;
  EXPECT_EQ(check(&descriptor), KXRC_OBJECT_DESCRIPTOR_INVALID);

  KXSD subscription = KXSD_DEFAULT;
  subscription.SubName.StringPtr = memory.data();
  subscription.SubName.StringLength = 9;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  EXPECT_NE(zstCheckSDAddressability(&subscription, &compCode, &reason), 0);
  EXPECT_EQ(reason, KXRC_SUBSCRIPTION_DESCRIPTOR_INVALID);
}

TEST(ObjectNames, ArePaddedAndChecked) {
  const std::string longest(KX_OBJECT_NAME_LENGTH, 'N');
  char name[KX_OBJECT_NAME_LENGTH];
  for (const auto& [text, valid] : {std::pair<std::string, bool>{"My.exit_1%/+", true},
                                    {longest, true},
                                    {"two words", false},
                                    {" leading", false},
                                    {"semi;colon", false},
                                    {"", false}}) {
    ASSERT_EQ(zutCvtKXNameFromStr(text.c_str(), name), 0) << text;
    EXPECT_EQ(std::string_view(name, sizeof name).substr(0, text.size()), text);
    EXPECT_EQ(zutCheckValidName(name) == 0, valid) << text;
  }
  EXPECT_NE(zutCvtKXNameFromStr((longest + "N").c_str(), name), 0);
}

}  // namespace
}  // namespace kx
