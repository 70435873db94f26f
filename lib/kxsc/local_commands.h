// Local mode: a command is parsed here and runs on the client's channel table.
#pragma once

#include <string_view>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

enum class LocalOutcome { done, failed, notUnderstood };

LocalOutcome runLocalCommand(CommandServerContext* context, std::string_view text);

}  // namespace kx
