// The one TLS environment of the process, which all TLS conversations share.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "lib/comms/tls/cipher_specs.h"
#include "platform/common/synchronisation.h"
#include "platform/toolkit/toolkit_interface.h"

namespace kx {

struct DumpContext;
struct Work;

// Counts and times add up over all environments of the process. The dump reads all of it without a lock.
struct TlsEnvironmentState {
  char EyeCatcher[4]{'C', 'S', 'S', 'L'};
  std::atomic<std::uint32_t> SSLHandleCount{0};  // open secure sockets
  std::atomic<std::int64_t> SSLEnvOpenTime{0};
  std::atomic<std::int64_t> SSLEnvInitTime{0};
  std::atomic<std::int64_t> SSLEnvCloseTime{0};
  std::atomic<std::uint32_t> SSLEnvOpenCount{0};
  std::atomic<std::uint32_t> SSLEnvInitCount{0};
  std::atomic<std::uint32_t> SSLEnvCloseCount{0};
  std::atomic<std::uint32_t> SSLEnvOpenFails{0};
  std::atomic<std::uint32_t> SSLEnvInitFails{0};
  std::atomic<std::uint32_t> SSLEnvCloseFails{0};
  std::atomic<std::uint32_t> SSLUnloads{0};

  // Taken after ConversationCountMutex, and never held during a handshake. Whoever changes what follows, or
  // the environment's attributes, holds it.
  MutexHandle SSLEnvMutex = nullptr;
  bool bEnvSetupInProgress = false;
  EventHandle SetupEnded = nullptr;
  std::atomic<htv::Handle> htv_env_handle{nullptr};
  std::atomic<bool> bHTVitTracing{false};  // changed without the mutex
  std::atomic<bool> bAIARevocationOnly{
      true};  // no source of revocations but the certificates' OCSP addresses
  std::atomic<bool> bFipsRequired{false};
  std::atomic<std::int32_t> MinimumSuiteBLevel{0};  // 0, 128 or 192
  std::atomic<std::uint32_t> AllowedProtocols{protocolTls10 | protocolTls12};
  bool bSSLV3EnvChecked = false;
  std::atomic<bool> AllowDefaultCert{true};  // until the first initialisation has looked
  std::int32_t LdapServerVersion = -1;
};

extern constinit TlsEnvironmentState cciSslEnvState;

// The conversations that are marked convInSslInitCount.
extern constinit std::mutex SSLInitCountMutex;
extern constinit std::uint32_t SSLInitCount;

// For a MutexHold.
MutexHandle environmentMutex();

// A thread that serves inbound conversations is refused here, where a client thread goes on to the toolkit.
bool isRefusedForWantOfEnvironment(const Work* work);

ResultCode cciSslDumpEnvironment(DumpContext& context);

}  // namespace kx
