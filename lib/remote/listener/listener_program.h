// The program that listens in the place of this process.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// The program's options stand one after another, each closed by a NUL.
inline void addOption(std::string* options, std::string_view text) {
  options->append(text).push_back('\0');
}

// Starts the program and does not wait for it.
std::int32_t startListenerProgram(Work* work, CONV* conversation, const std::string& options,
                                  std::string_view transport);

}  // namespace kx
