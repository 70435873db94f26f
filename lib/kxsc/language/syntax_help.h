#pragma once

#include "lib/kxsc/language/parse_command.h"
#include "lib/kxsc/pcf/command_context.h"

namespace kx {

// Adds to the context's OutputLine what could have followed where a parse stopped. Only the commands that the
// client runs itself have a help in detail.
void uscPrintSyntaxHelp(CommandServerContext* context, const UpyErrorRecord& record);

}  // namespace kx
