#pragma once

#include <gtest/gtest.h>

#include "platform/utilities/message_data_conversion.h"
#include "tests/selection/selector.h"

namespace kx {

// One for each engine, and for each engine some whose letters beyond ASCII lie elsewhere.
inline constexpr std::int32_t commonCcsids[] = {1208, 1200, 819, 850, 37, 500};

inline std::string inCcsid(std::string_view utf8, std::int32_t ccsid) {
  std::string text;
  EXPECT_TRUE(convertWholeText(KXCCSID_UTF8, KXENC_NATIVE, utf8, ccsid, KXENC_NATIVE, &text)) << utf8;
  return text;
}

inline std::string repeated(std::string_view piece, int count) {
  std::string text;
  while (count-- > 0) text += piece;
  return text;
}

}  // namespace kx
