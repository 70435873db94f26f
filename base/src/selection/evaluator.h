// Works out the value of a tree: for a message, and while the parser builds it for the parts that need none.
#pragma once

#include "base/src/selection/selection_record.h"

namespace kx {

// The code of an evaluation that meets a tree, or a stack of calls, which is too deep.
constexpr ResultCode rcSelectionTooDeep = resultCode(0x20800836);

// Turns a new operator node whose operands are constants into the literal of its value. Fails for a division
// by a constant zero, and when memory runs out.
ResultCode ksiCheckDivide(ksiSelection& selection, ksiSelector* node) noexcept;

}  // namespace kx
