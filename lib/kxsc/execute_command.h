// One command in text form, for the command server of a queue manager.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

// With a wait interval the text goes to the queue manager, and the replies are printed and counted. Without
// one, or without any parameter block, it is parsed and then refused: a client has no command server of its
// own. Only rmsDefineClusterSender comes without. 0 when nothing went wrong, and also when the text could not
// be sent.
std::int32_t uscExecuteCommand(CommandServerContext* context, std::string_view text);

}  // namespace kx
