// Turns what the lexer has scanned into leaves of the tree. All of these may throw std::bad_alloc.
#pragma once

#include "base/src/selection/selection_record.h"

namespace kx {

// A string, a byte string, or a number that is still text.
ksiSelector* makeLiteralLeaf(ksiSelection& selection, ValueType type, ksiDynBuf text);

// Null for what is no property name, or names the body of the message.
ksiSelector* makeIdentifierLeaf(ksiSelection& selection, ksiDynBuf name);

}  // namespace kx
