// The operation tables of a conversation, by transport and by secure type.
#pragma once

#include <cstdint>

#include "lib/client/conversation/conversation_block.h"

namespace kx {

std::int32_t clbBindTransport(Work* work, TransportConfig* config, CONV** conversation,
                              std::uint16_t transportType, RERR* error);
std::int32_t clbBindSecure(Work* work, CONV* conversation);
std::int32_t clbEndTransports(Work* work);
std::int32_t clbEndSecure(Work* work, std::int32_t* unloaded);

template <typename... Arguments>
std::int32_t clbUnsupported(Arguments...) {
  return 0x20009553;
}

}  // namespace kx
