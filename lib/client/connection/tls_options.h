// The connect's own copy of the application's TLS settings.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace kx {

// Both structures are whole; what they lead to stands in the members behind. Passwords are wiped at the end.
struct TlsOptions {
  KXSCO Options = KXSCO_DEFAULT;
  std::vector<KXAIR> Records;
  std::vector<std::string> LdapUserNames;  // one a record

  TlsOptions() = default;
  TlsOptions(const TlsOptions&) = delete;
  TlsOptions& operator=(const TlsOptions&) = delete;
  ~TlsOptions();
};

// 0, or the reason why the settings are refused.
std::int32_t rccvCopySCO(const KXSCO& given, std::unique_ptr<TlsOptions>* copy);
std::int32_t rccvCopyAIRs(const KXAIR* first, std::int32_t count, TlsOptions* copy);

// Whether the process's TLS environment, set up with the one, does for a connect with the other.
bool rcafSameTlsOptions(const KXSCO& own, const KXSCO& environment);

}  // namespace kx
