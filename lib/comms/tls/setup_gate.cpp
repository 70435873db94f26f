// One thread at a time sets the environment up, and says what it requires of CipherSpecs.
#include <kxclient/kxi.h>

#include <new>
#include <string>

#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/tls_operations.h"
#include "lib/comms/tls/tls_reports.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr auto& state = cciSslEnvState;

// ---- Weak CipherSpecs ----

void allowSsl30(Work* work, const char* line) {
  if ((work->Configuration.TlsFlags & tlsAllowSslV3) != 0) return;
  traceWithEcho(work, consoleTls, "%s", line);
  work->Configuration.TlsFlags |= tlsAllowSslV3;
}

// False for one that is not weak.
bool enable(const Work* work, CipherSpec* row) {
  if ((row->Flags.fetch_and(~CIPHERSPEC_WEAK) & CIPHERSPEC_WEAK) == 0) return false;
  traceWithEcho(work, consoleTls, "Enabling WEAK CipherSpec (%-32s)", row->Name.data());
  return true;
}

void enableNamed(Work* work, std::string_view item) {
  if (item.size() > cipherSpecLength) return;
  const auto row = std::ranges::find(CipherSpecTable, fieldText(item.data(), item.size()), &CipherSpec::Name);
  if (row == CipherSpecTable.end()) return;
  if (!enable(work, &*row))
    traceWithEcho(work, consoleTls, "CipherSpec (%-32s) is not WEAK and does not need to re-enabled",
                  row->Name.data());
  else if (row->Protocol == protocolSsl30)
    allowSsl30(work, "Enabling SSLv3 Support for WEAK CipherSpec");
}

void enableWeakCipherSpecs(Work* work) {
  const auto& configuration = work->Configuration;
  if ((configuration.TlsFlags & tlsWeakCipherList) == 0 || configuration.AllowWeakCipherSpec == nullptr)
    return;
  std::string list = configuration.AllowWeakCipherSpec;  // the text itself is all threads'
  cccUpper(list.data(), list.size());
  traceWithEcho(work, consoleTls, "Parsing WeakCiphersEnabled=%s", list.c_str());
  if (list.starts_with("ALL")) {
    for (auto& row : CipherSpecTable) enable(work, &row);
    return allowSsl30(work, "Enabling SSLv3 Support for WEAK CipherSpecs");
  }
  for (std::string_view rest = list; !rest.empty();) {
    const auto item = rest.substr(0, rest.find(','));
    enableNamed(work, item);
    rest.remove_prefix(std::min(item.size() + 1, rest.size()));
  }
}

// ---- The gate ----

// False while another thread sets the environment up.
bool tryToBegin(Work* work, std::int32_t* environmentExists) {
  const MutexHold hold(environmentMutex());
  if (state.bEnvSetupInProgress) return false;
  *environmentExists = state.htv_env_handle != nullptr ? 1 : 0;
  if (*environmentExists != 0) return true;

  if (state.SetupEnded == nullptr && xcsCreateThreadEvent(&state.SetupEnded, 0) != rcOk)
    throw std::bad_alloc();
  enableWeakCipherSpecs(work);
  xcsResetThreadEvent(state.SetupEnded);
  state.bEnvSetupInProgress = true;
  return true;
}

std::int32_t begin(Work* work, CONV* conversation, std::int32_t* environmentExists) {
  constexpr std::int64_t longestWait = 30000;  // milliseconds
  const auto end = xcsQueryTime() + longestWait;
  while (!tryToBegin(work, environmentExists)) {
    const auto left = end - xcsQueryTime();
    if (left <= 0 || xcsWaitThreadEvent(state.SetupEnded, static_cast<std::int32_t>(left)) != rcOk)
      return cciReportError2(&conversation->Memory, tlsSetUpUnderWay);
  }
  return 0;
}

// Keys and a token's login go with the environment. Why the set-up failed matters more than what fails now.
void dropEnvironment(Work* work) {
  const RERR cause = work->Error;
  if (const auto environment = state.htv_env_handle.exchange(nullptr)) closeEnvironment(work, environment);
  work->Error = cause;
}

}  // namespace

std::int32_t cciSslEnableWeakCipherSpecs(Work* work, CONV* conversation, std::int32_t mode,
                                         std::int32_t* environmentExists) {
  if ((mode & tlsSetUpBegins) != 0) return begin(work, conversation, environmentExists);
  if ((mode & (tlsSetUpDone | tlsSetUpFailed)) == 0) return 0;
  const MutexHold hold(environmentMutex());
  state.bEnvSetupInProgress = false;
  xcsPostThreadEvent(state.SetupEnded);
  if ((mode & tlsSetUpFailed) != 0) dropEnvironment(work);
  return 0;
}

std::int32_t cciSslSetFipsRequired(Work* work, CONV*) {
  const MutexHold hold(environmentMutex());
  if (isRefusedForWantOfEnvironment(work)) return noTlsEnvironment;
  state.bFipsRequired = true;
  return 0;
}

std::int32_t cciSslSetSuiteB(Work* work, CONV*, std::int32_t levels) {
  const MutexHold hold(environmentMutex());
  if (isRefusedForWantOfEnvironment(work)) return noTlsEnvironment;
  if ((levels & KXSUITE_B_128_BIT) != 0) {
    traceWithEcho(work, consoleTls, "Enabling 128-bit Suite B (or better)");
    state.MinimumSuiteBLevel = 128;
  } else if ((levels & KXSUITE_B_192_BIT) != 0) {
    traceWithEcho(work, consoleTls, "Enabling 192-bit Suite B");
    state.MinimumSuiteBLevel = 192;
  }
  return 0;
}

}  // namespace kx
