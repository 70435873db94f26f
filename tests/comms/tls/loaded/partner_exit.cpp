// A security exit that writes down who the partner is.
#include <kxclient/kxi_exits.h>

#include <cstdio>
#include <cstdlib>

extern "C" void telling(KXCXP* parameters, KXCD* definition, int32_t*, int32_t*, void*, int32_t*, void**) {
  if (parameters->ExitReason != KXXR_INITIATE_SECURITY) return;
  FILE* file = std::fopen(std::getenv("PARTNER_EXIT_FILE"), "w");
  std::fprintf(file, "%.*s from %.*s", definition->SSLPeerNameLength, definition->SSLPeerNamePtr,
               parameters->TlsIssuerNameLength, static_cast<const char*>(parameters->TlsIssuerNamePtr));
  std::fclose(file);
}
