#pragma once

#include <string_view>

#include "lib/client/exits/exit_records.h"

namespace kx {

struct RSES;
struct Work;

constexpr bool isExitName(std::string_view name) {
  return !name.empty() && name.front() != ' ';
}

// Finds the function that the exit's name, "library(function)", stands for.
std::int32_t rexLoadExit(Work* work, rexEXIT* exit);
void unloadExit(rexEXIT* exit);

// The security exit that the session uses: the socket's, once it is shared. Null without an exit area.
SecurityExit* securityExitOf(const RSES* session);

// Adds up what the send exits that still run reserve in every segment.
void settleExitSpace(RSES* session);

}  // namespace kx
