// What follows the name in a DISPLAY: selectors, restrictions, ALL and a WHERE clause.
#pragma once

#include "lib/kxsc/language/commands.h"

namespace kx {

bool readDisplayAttribute(UpyParseState* parse, const CommandToken& keyword);

// Adds the selectors that the command implies, and then their list.
bool completeSelectors(UpyParseState* parse);

}  // namespace kx
