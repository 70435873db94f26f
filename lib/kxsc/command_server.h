// Commands in text form for the command server of a queue manager.
#pragma once

#include <cstdint>

namespace kx {

struct CommandServerContext {
  std::int32_t Hconn = -1;
  char QMgrName[48]{};
  char Reply[512]{};  // to the last command, with a terminator
};

// 0 when the command succeeded.
std::int32_t uscExecuteCommand(CommandServerContext* context, char* command);

}  // namespace kx
