#pragma once

#include <optional>

#include "lib/kxsc/vocabulary/attributes.h"

namespace kx {

// What a word stands for in the WHERE clause of DISPLAY CHANNEL; none where the attribute does not take it.
// Most words go with every attribute that has any: the check of the filter tells which values make sense.
std::optional<std::int32_t> channelFilterValue(const Attribute& attribute, Word word);

}  // namespace kx
