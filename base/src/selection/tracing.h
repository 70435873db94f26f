// How the selection language shows in traces and failure records.
#pragma once

#include "platform/common/failure_records.h"
#include "platform/common/trace.h"

namespace kx {

inline constexpr int componentSelection = 13;

// Only the first value is spelled out and the others count up from it, so a new function belongs
// at the end; one put in between would renumber those behind it in failure records.
enum SelectionFunction : int {
  selectionFunctionParse = 1,
  selectionFunctionEvaluate,
  selectionFunctionFree,
  selectionFunctionChooseLexer,
  selectionFunctionCheckCcsid,
  selectionFunctionGetMatchOption,
  selectionFunctionLex,
  selectionFunctionNewNode,
  selectionFunctionEvalInternal,
  selectionFunctionGetProperty,
  selectionFunctionLike,
};

// The two numbers stay 0 unless the caller has something to add, while place, probe and code are
// passed on as they are.
inline void recordSelectionFailure(SourcePlace place, SelectionFunction function, int probe, ResultCode code,
                                   std::string_view text, std::int32_t first = 0, std::int32_t second = 0) {
  xcsFFSTSFn(place, componentSelection, function, probe, code, {.number{first, second}, .text{text}});
}

inline constexpr std::string_view textNoMemory = "Bad RC from ksiAllocateMemBlock";
inline constexpr std::string_view textBadPointer = "Bad Pointer Detected";

}  // namespace kx
