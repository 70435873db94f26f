// A connection keeps the options that it was made with, and all that they lead to: to connect again, and for
// the exits that run after the connect.
#pragma once

#include <kxclient/kxi.h>

#include <memory>
#include <vector>

#include "lib/client/connection/tls_options.h"
#include "lib/client/records/connection_record.h"

namespace kx {

struct SavedConnectOptions {
  KXCNO Options;  // leads only to the members below
  KXCD Definition = KXCD_DEFAULT;
  std::unique_ptr<TlsOptions> Tls;
  KXCSP SecurityParms = KXCSP_DEFAULT;
  std::vector<std::vector<char>> Texts;  // names, exits, user, password, URL; wiped at the end

  explicit SavedConnectOptions(const KXCNO& options) : Options(options) {}
  SavedConnectOptions(const SavedConnectOptions&) = delete;
  SavedConnectOptions& operator=(const SavedConnectOptions&) = delete;
  ~SavedConnectOptions();
};

// Takes the connect's working copy, which leads to the application's structures. 0, or the reason why one of
// them is refused.
std::int32_t rcafCopyConnectOptions(Work* work, RKXC* connection, const KXCNO& options);
void rcafFreeSavedConnectOptions(RKXC* connection);

}  // namespace kx
