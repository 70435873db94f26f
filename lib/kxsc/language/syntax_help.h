#pragma once

#include "lib/kxsc/language/parse_command.h"
#include "lib/kxsc/pcf/command_context.h"

namespace kx {

// Headings of a help.
constexpr std::uint32_t messageValidCommands = 0x8426;
constexpr std::uint32_t messageFormOfCommand = 0x8427;

// Adds to the context's OutputLine what could have followed where a parse stopped. Only the commands that the
// client runs itself have a help in detail.
void uscPrintSyntaxHelp(CommandServerContext* context, const UpyErrorRecord& record);

}  // namespace kx
