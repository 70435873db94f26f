// Where this process listens, for whoever reads a trace.
#pragma once

#include <cstdint>

namespace kx {

struct ListenerParameters {
  const char* address = "";
  std::int32_t port = 0;
  std::int32_t backlog = 0;

  // NetBIOS.
  std::int32_t adapter = 0;
  std::int32_t names = 0;
  std::int32_t sessions = 0;
  std::int32_t commands = 0;
};

void zupSetListenerParms(std::uint16_t transportType, const ListenerParameters& parameters);

}  // namespace kx
