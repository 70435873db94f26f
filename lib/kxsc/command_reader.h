// From the lines of the input to whole commands. It prompts and echoes on the way.
#pragma once

#include <kxclient/kxi_commands.h>

#include "lib/kxsc/pcf/wiped_bytes.h"

namespace kx {

// As much as an escape command holds.
constexpr std::size_t longestCommand = 61368;

enum class CommandInput {
  command,
  refused,  // too long, with a NUL, or cut short by the end of the input; the user has been told
  ended,    // also by END, an interrupt, or an input that cannot be read
};

CommandInput uscGetCommand(CommandToolParms* parms, WipedBytes* command);

}  // namespace kx
