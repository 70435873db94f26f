/*
 * Sends nothing: every command gets the same fixed text in Reply and the result rcNotOffered.
 */
#include "lib/kxsc/command_server.h"

#include <cstdio>

#include "platform/common/result_codes.h"

namespace kx {

std::int32_t uscExecuteCommand(CommandServerContext* context, char*) {
  std::snprintf(context->Reply, sizeof context->Reply, "This client sends no commands.");
  return rcNotOffered;
}

}  // namespace kx
