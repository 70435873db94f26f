// The catalogue message that heads a response.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

struct MessageRow {
  std::int32_t key;
  std::uint32_t message;
};

std::uint32_t messageIn(std::span<const MessageRow> rows, std::int32_t key, std::uint32_t otherwise);

// Whether the reason says that the connection is lost, or about to be.
bool endsConnection(std::int32_t reason);

// A few commands and reasons take the caller's own message. The details may be null.
std::uint32_t uscMapMessage(std::int32_t command, std::uint32_t ownMessage, std::int32_t compCode,
                            std::int32_t reason, const RERR* details);

// All that is told of a failed response. A reason that means the end of the connection also ends a printing
// run.
std::string uscFormatMessage(CommandServerContext* context, std::string_view response);

}  // namespace kx
