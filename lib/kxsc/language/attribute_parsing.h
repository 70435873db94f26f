// One attribute of a command, from its keyword on. Its action runs at its last token.
#pragma once

#include "lib/kxsc/language/commands.h"

namespace kx {

bool readAttribute(UpyParseState* parse, const CommandToken& keyword);

// The value behind the keyword of a clause.
bool readClause(UpyParseState* parse, const Clause& clause, const CommandToken& keyword);

// The source of a copy.
bool readSource(UpyParseState* parse, const CommandToken& keyword);

}  // namespace kx
