// LIKE: "%" stands for any characters, "_" for one. The work is at most the pattern's length times the
// value's.
#pragma once

#include <string_view>

#include "base/src/selection/encodings.h"

namespace kx {

// All three are bytes in the selection's encoding, at any address. `escape` is one unit, or empty.
bool ksiLikeMatch(std::string_view pattern, std::string_view value, std::string_view escape,
                  const TextEncoding& encoding);
// For UTF-16, where "_" stands for one code unit.
bool ksiLikeMatchWide(std::string_view pattern, std::string_view value, std::string_view escape,
                      const TextEncoding& encoding);

}  // namespace kx
