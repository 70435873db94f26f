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

inline void addOption(std::string* options, std::string_view name, std::string_view value) {
  addOption(options, name);
  addOption(options, value);
}

// The queue manager, if the record names one, and the transport.
std::string commonListenerOptions(const TransportConfig& config, std::string_view transport);

// The pause before each responder thread that KXSCHLDELAY asks for.
inline void delayResponder(std::int32_t seconds) {
  if (seconds > 0) sleepSeconds(static_cast<unsigned>(seconds));
}

// Starts the program and does not wait for it.
std::int32_t startListenerProgram(Work* work, CONV* conversation, const std::string& options,
                                  std::string_view transport);

}  // namespace kx
