// One attribute of a command, from its keyword on. Its action runs at its last token.
#pragma once

#include "lib/kxsc/language/commands.h"

namespace kx {

bool readAttribute(UpyParseState* parse, const Token& keyword);

// The value behind the keyword of a clause.
bool readClause(UpyParseState* parse, const Clause& clause, const Token& keyword);

// The source of a copy.
bool readSource(UpyParseState* parse, const Token& keyword);

}  // namespace kx
