// All properties of a block, one after another, with their texts in UTF-8.
#pragma once

#include <cstddef>
#include <cstdint>
#include <forward_list>
#include <string>
#include <string_view>

#include "platform/utilities/property_block.h"

namespace kx {

// What a browse gives stays valid as long as the cursor and the entries do.
struct PropertyCursor {
  std::string_view Entries;
  std::size_t Next = 0;
  Property Current{};
  std::forward_list<std::string> ConvertedTexts{};
};

// Moves on to the next property. Completion code 2 with 2471 behind the last one, and with 2111 for a text
// that does not convert. May throw std::bad_alloc.
void zrfGetNamedProperty(PropertyCursor* cursor, std::int32_t* compCode, std::int32_t* reason);

// Blocks keep whole names, so there is nothing to put together.
inline std::string_view zstCalculatePropertyName(const PropertyCursor& cursor) {
  return cursor.Current.Name;
}

}  // namespace kx
