// A response as text: its message, then its attributes in two columns.
#pragma once

#include <cstdint>
#include <string>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

// Formats the context's Response into its OutputLine and outputs that. The reason is that of the output.
void uscFormatResponse(CommandServerContext* context, std::int32_t* compCode, std::int32_t* reason);

// Of a response that tells of a success.
std::string responseText(const CommandServerContext& context, std::string_view response);

}  // namespace kx
