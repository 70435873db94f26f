// A send or receive exit with a memory: every segment is masked with its number.
#include <kxclient/kxi_exits.h>

extern "C" void mask(KXCXP* parameters, KXCD*, int32_t* length, int32_t*, void* buffer, int32_t*, void**) {
  if (parameters->ExitReason != KXXR_DATA) return;
  constexpr int32_t headerLength = 28;
  const auto key = ++parameters->ExitUserArea[0];
  for (int32_t i = headerLength; i < *length; ++i) static_cast<unsigned char*>(buffer)[i] ^= key;
}
