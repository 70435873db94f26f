/*
 * Steps a cursor through property entries and keeps a converted copy of each text that is not in
 * UTF-8.
 */
#include "platform/utilities/property_browse.h"

#include "platform/common/code_pages.h"
#include "platform/utilities/property_values.h"

namespace kx {
namespace {

std::int32_t moveOn(PropertyCursor* cursor) {
  Property& property = cursor->Current;
  // readProperty is false both at the end and at a damaged entry, so the end has to be told apart
  // beforehand.
  if (cursor->Next == cursor->Entries.size()) return KXRC_PROPERTY_NOT_FOUND;
  if (!readProperty(cursor->Entries, &cursor->Next, &property)) return KXRC_UNEXPECTED_ERROR;
  if (property.Type != KXTYPE_STRING || property.Ccsid == ccsidUtf8) return KXRC_NONE;

  // A forward_list never moves its strings, so views given out by earlier calls stay valid.
  std::string& text = cursor->ConvertedTexts.emplace_front();
  if (!convertPropertyValue(property, KXTYPE_STRING, ccsidUtf8, KXENC_NATIVE, &text))
    return KXRC_SOURCE_CCSID_INVALID;
  property.Value = text;
  property.Ccsid = ccsidUtf8;
  return KXRC_NONE;
}

}  // namespace

void zrfGetNamedProperty(PropertyCursor* cursor, std::int32_t* compCode, std::int32_t* reason) {
  *reason = moveOn(cursor);
  *compCode = *reason == KXRC_NONE ? KXCC_OK : KXCC_FAILED;
}

}  // namespace kx
