/*
 * Checks descriptors and names that an application passes in. The addressability checks probe the
 * descriptor itself first and then the arrays and strings it leads to, so that a field is read
 * only after the memory under it was probed; answer turns the verdict into a completion code and
 * reason. The name functions make a blank-padded name from a string and test the characters of
 * such a name.
 */
#include "platform/utilities/interface_structure_checks.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <string_view>

#include "platform/common/thread_context.h"
#include "platform/utilities/structure_lengths.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

constexpr std::string_view nameCharacters =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_.%+/";

bool isReadable(const void* area, std::size_t length) {
  return xcsCheckPointer(area, length, Access::read) == rcOk;
}

bool isReadableToNul(const char* text) {
  constexpr std::uintptr_t smallestPage = 4096;
  for (;;) {
    // The string may end just before memory that cannot be read, so each probe stops at a page
    // boundary. An address ending in 0xFF0 gives 16 bytes, an aligned one 4096 and never 0. Larger
    // pages are multiples of this size, so no step crosses into another page.
    const std::size_t restOfPage = smallestPage - reinterpret_cast<std::uintptr_t>(text) % smallestPage;
    if (!isReadable(text, restOfPage)) return false;
    if (std::memchr(text, '\0', restOfPage)) return true;
    text += restOfPage;
  }
}

bool areReadable(const void* structure, std::initializer_list<const KXCHARV*> strings) {
  return std::ranges::all_of(strings, [&](const KXCHARV* string) {
    const char* text = stringAddress(structure, *string);
    if (!text) return true;
    if (string->StringLength == stringEndsWithNul) return isReadableToNul(text);
    // A length of 0, or a negative one other than stringEndsWithNul, passes without a probe.
    return string->StringLength <= 0 || isReadable(text, string->StringLength);
  });
}

// An array that is given by offset or by address; there may be none.
bool isArrayReadable(const void* structure, std::int32_t offset, const void* address, std::size_t length) {
  // The offset wins when both are given.
  const void* array = offset != 0 ? static_cast<const char*>(structure) + offset : address;
  return !array || isReadable(array, length);
}

bool isReadable(const KXOD* descriptor) {
  // The version itself lies within the length of version 1, so that much has to be readable before
  // the full length can be worked out.
  if (!isReadable(descriptor, nativeLength<KXOD>(1))) return false;
  // Whoever sends the descriptor refuses a version that does not exist.
  const std::size_t length = nativeLength<KXOD>(descriptor->Version);
  if (length == 0 || descriptor->Version == 1) return true;
  if (!isReadable(descriptor, length)) return false;

  if (descriptor->RecsPresent > 0) {
    const std::size_t count = descriptor->RecsPresent;
    if (!isArrayReadable(descriptor, descriptor->ObjectRecOffset, descriptor->ObjectRecPtr,
                         count * sizeof(KXObjectRecord)) ||
        !isArrayReadable(descriptor, descriptor->ResponseRecOffset, descriptor->ResponseRecPtr,
                         count * sizeof(KXResponseRecord))) {
      return false;
    }
  }
  // Below version 4 the two strings are not looked at, as the probed length may end before them.
  return descriptor->Version < 4 ||
         areReadable(descriptor, {&descriptor->ObjectString, &descriptor->SelectionString});
}

bool isReadable(const KXSD* descriptor) {
  return isReadable(descriptor, sizeof(KXSD)) &&
         areReadable(descriptor, {&descriptor->ObjectString, &descriptor->SubName, &descriptor->SubUserData,
                                  &descriptor->SelectionString});
}

std::int32_t answer(bool good, std::int32_t badReason, std::int32_t* compCode, std::int32_t* reason) {
  if (good) return 0;
  *compCode = KXCC_FAILED;
  *reason = badReason;
  return badReason;
}

}  // namespace

std::int32_t zstCheckODAddressability(const KXOD* descriptor, std::int32_t* compCode, std::int32_t* reason) {
  return answer(isReadable(descriptor), KXRC_OBJECT_DESCRIPTOR_INVALID, compCode, reason);
}

std::int32_t zstCheckSDAddressability(const KXSD* descriptor, std::int32_t* compCode, std::int32_t* reason) {
  return answer(isReadable(descriptor), KXRC_SUBSCRIPTION_DESCRIPTOR_INVALID, compCode, reason);
}

std::int32_t zutCvtKXNameFromStr(const char* text, char name[KX_OBJECT_NAME_LENGTH]) {
  const std::string_view given = text;
  // Too long a text is refused before anything is written. A shorter one is filled up with blanks
  // and gets no NUL; an empty one gives blanks only, which zutCheckValidName refuses.
  if (given.size() > KX_OBJECT_NAME_LENGTH) return 1;
  std::fill(std::ranges::copy(given, name).out, name + KX_OBJECT_NAME_LENGTH, ' ');
  return 0;
}

std::int32_t zutCheckValidName(const char name[KX_OBJECT_NAME_LENGTH]) {
  const std::string_view padded(name, KX_OBJECT_NAME_LENGTH);
  // For blanks only, find_last_not_of gives npos, and npos + 1 is 0, so the text is empty and
  // refused. A blank between characters stays in the text and is refused, as is a NUL, since
  // nameCharacters holds neither.
  const std::string_view text = padded.substr(0, padded.find_last_not_of(' ') + 1);
  const bool valid = !text.empty() && text.find_first_not_of(nameCharacters) == std::string_view::npos;
  return valid ? 0 : 1;
}

}  // namespace kx
