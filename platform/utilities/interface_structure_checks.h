// Checks of what the application hands over, before anything looks into it.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

// Whether the descriptor, by its version, and the records and strings it points to can be read: 0, or
// non-zero with completion code 2 and a reason.
std::int32_t zstCheckODAddressability(const KXOD* descriptor, std::int32_t* compCode, std::int32_t* reason);
std::int32_t zstCheckSDAddressability(const KXSD* descriptor, std::int32_t* compCode, std::int32_t* reason);

// Pads the text with blanks to a name. Non-zero when it is too long.
std::int32_t zutCvtKXNameFromStr(const char* text, char name[KX_OBJECT_NAME_LENGTH]);
// Non-zero unless the name has only letters, digits and "_.%+/", with blanks at its end alone.
std::int32_t zutCheckValidName(const char name[KX_OBJECT_NAME_LENGTH]);

}  // namespace kx
