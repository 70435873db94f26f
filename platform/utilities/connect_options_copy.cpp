/*
 * Prepares the options that a connect works with. zutCopyCno checks the application's structure,
 * copies it and turns offsets into addresses. zutPreconnect then lets the hook of the process, if
 * one is set, change the options, and zutPreconnectTerm calls the hook's end.
 */
#include "platform/utilities/connect_options_copy.h"

#include <algorithm>

#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// An offset counts from the start of the application's structure, so it means nothing in the copy.
template <typename Part>
void locate(const KXCNO* application, Part*& part, std::int32_t& offset) {
  // An offset of 200 with a null pointer becomes the application's address plus 200, and the
  // offset 0. The result points into the application's memory, which therefore has to stay as long
  // as the copy is used.
  if (part || offset == 0) return;
  const char* start = reinterpret_cast<const char*>(application);
  part = reinterpret_cast<Part*>(const_cast<char*>(start + offset));
  offset = 0;
}

}  // namespace

PreconnectHook preconnectHook;

std::int32_t zutCopyCno(const KXCNO* application, KXCNO* copy, std::int32_t* compCode, std::int32_t* reason) {
  const KXCNO defaults = KXCNO_DEFAULT;
  *copy = defaults;
  if (application) {
    if (!std::ranges::equal(application->StrucId, defaults.StrucId) ||
        nativeLength<KXCNO>(application->Version) == 0) {
      *compCode = KXCC_FAILED;
      *reason = KXRC_CONNECT_OPTIONS_INVALID;
      return *reason;
    }
    *copy = wholeCopy(*application, defaults);
    locate(application, copy->ClientConnPtr, copy->ClientConnOffset);
    locate(application, copy->TlsConfigPtr, copy->TlsConfigOffset);
    locate(application, copy->SecurityParmsPtr, copy->SecurityParmsOffset);
    locate(application, copy->ChannelTableUrlPtr, copy->ChannelTableUrlOffset);
  }
  // Set last, since the assignment from wholeCopy replaces the whole structure.
  copy->Version = KXCNO_LAST_VERSION;
  return 0;
}

std::int32_t zutPreconnect(PreconnectContext* context, const KXIEP* entryPoints,
                           char name[preconnectNameSize], KXCNO* options, std::int32_t* compCode,
                           std::int32_t* reason) {
  if (preconnectHook.start) {
    preconnectHook.start(context, entryPoints, name, options, compCode, reason);
  }
  // The completion code is read without a hook too, so the caller has to set it beforehand. A hook
  // that fails with reason 0 gives 0 here, so the result alone does not tell of every failure.
  return *compCode == KXCC_FAILED ? *reason : 0;
}

void zutPreconnectTerm(PreconnectContext* context, const KXIEP* entryPoints) {
  if (preconnectHook.end) preconnectHook.end(context, entryPoints);
}

}  // namespace kx
