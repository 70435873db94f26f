// The selection language: a condition over the properties of a message, compiled once and asked for each
// message. README.md tells the language.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

struct ksiSelection;

// With a handle, as is rcOk. The selection only asks for an identifier; see `ksiSelection::matchOption`.
constexpr ResultCode KSI_RC_MATCH_OPTION = resultCode(0x20807321);

// Without a handle. The low half of those that begin with "rc" is a reason code of the verbs.
constexpr ResultCode KSI_RC_NO_SELECTION = resultCode(0x20807319);  // no text, or only white space
constexpr ResultCode KSI_RC_EXTENDED_SELECTION = resultCode(0x20807324);
constexpr ResultCode rcSelectionSyntaxError = resultCode(0x20000000 | KXRC_SELECTION_SYNTAX_ERROR);
constexpr ResultCode rcSelectionAlwaysFalse = resultCode(0x20000000 | KXRC_SELECTION_ALWAYS_FALSE);
constexpr ResultCode rcSelectionStringInvalid = resultCode(0x20800000 | KXRC_SELECTION_STRING_INVALID);
constexpr ResultCode rcSelectionNeedsProvider =
    resultCode(0x20800000 | KXRC_SELECTION_NEEDS_EXTENDED_PROVIDER);
constexpr ResultCode rcSelectionCcsidInvalid = resultCode(0x20000000 | KXRC_SOURCE_CCSID_INVALID);
constexpr ResultCode rcSelectionUnexpected = resultCode(0x20800000 | KXRC_UNEXPECTED_ERROR);

// Who may take a selection: this language, or an extended provider that can also look into the body.
enum class Precedence : std::int32_t { standardFirst = 0, standardOnly = 1, extendedOnly = 2 };

// The caller has turned an offset into the pointer and a length of -1 into the count of bytes. The text is
// not needed afterwards. Without `stringOrdering` a string literal beside <, >, <= or >= is a syntax error.
ksiSelection* ksiParseSelector(const KXCHARV& selectionString, bool stringOrdering, Precedence precedence,
                               ResultCode* reason) noexcept;

// 1 when the message matches; 0 when it does not, or when the evaluation fails. The descriptor and each
// property block may be absent. Any number of threads may use one handle at once.
std::int32_t ksiEvaluateSelector(const KXMD* messageDescriptor, const void* applicationProperties,
                                 std::uint32_t applicationLength, const void* dataProperties,
                                 std::uint32_t dataLength, const ksiSelection* selection) noexcept;

void ksiFreeSelector(ksiSelection* selection) noexcept;

}  // namespace kx
