// Values of properties in the type and the character set that an application asks for.
#pragma once

#include <cstdint>
#include <string>

#include "platform/utilities/property_block.h"

namespace kx {

// Numbers become other numbers or texts, texts numbers or texts in another character set. False when the
// value has no counterpart.
bool convertPropertyValue(const Property& property, std::int32_t type, std::int32_t ccsid,
                          std::int32_t encoding, std::string* value);

}  // namespace kx
