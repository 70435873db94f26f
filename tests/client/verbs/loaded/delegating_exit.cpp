// An API exit that is really a function of the test program: its data in the configuration is the address, in
// hexadecimal digits.
#include <kxclient/kxi_exits.h>

#include <cstdlib>
#include <string>

extern "C" void delegatingExit(KXAXP* parameters, KXAXC* context, int32_t* compCode, int32_t* reason) {
  const std::string address(parameters->ExitData, sizeof parameters->ExitData);
  const auto function = reinterpret_cast<KXApiExit>(std::strtoull(address.c_str(), nullptr, 16));
  function(parameters, context, compCode, reason);
}
