#include "platform/utilities/connection_handle_numbers.h"

#include <gtest/gtest.h>
#include <kxclient/kxi.h>

namespace kx {
namespace {

std::int32_t nextNumber(bool shareNone) {
  std::int32_t number = 0, compCode = KXCC_OK, reason = 0;
  zutGetHConnNumber(shareNone, &number, &compCode, &reason);
  EXPECT_EQ(compCode, KXCC_OK);
  return number;
}

TEST(ConnectionHandleNumbers, TellWhoMayUseTheHandle) {
  const std::int32_t bound = nextNumber(true), shareable = nextNumber(false);
  EXPECT_EQ(bound & 1, 0);
  EXPECT_EQ(shareable & 1, 1);
  EXPECT_GT(bound, 0);
  EXPECT_GT(shareable, bound);
}

TEST(ConnectionHandleNumbers, StartAgainWithoutTheNumbersInUse) {
  const std::int32_t inUse = nextNumber(false);
  ASSERT_EQ(zutLookupPut(zutCommonAnchor().Connections, LookupPut::enter, inUse, nullptr, nullptr), rcOk);
  constexpr int countOfNumbers = 0x7FFFFF;
  for (int drawn = 0; drawn < countOfNumbers - 1; ++drawn) {
    const std::int32_t number = nextNumber(false);
    ASSERT_GT(number, 0);
    ASSERT_LT(number, 1 << 24);
    ASSERT_NE(number, inUse);
  }
  EXPECT_EQ(nextNumber(false), inUse + 2);
}

}  // namespace
}  // namespace kx
