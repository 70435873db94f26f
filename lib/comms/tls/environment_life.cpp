// The environment comes with the first TLS conversation of the process and goes with the last.
#include <cstdlib>
#include <utility>

#include "lib/comms/tls/certificate_label.h"
#include "lib/comms/tls/cipher_spec_choice.h"
#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/tls_layer.h"
#include "lib/comms/tls/tls_operations.h"
#include "lib/comms/tls/tls_reports.h"
#include "lib/comms/tls/toolkit_loader.h"
#include "lib/comms/tls/traced_calls.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"

namespace kx {
namespace {

using namespace htv;

// Opens, initialises and closes the environment that all TLS conversations share, and loads and
// unloads the toolkit behind it. cciSslLoadToolkit comes first, because the other steps call
// through cciHtvFuncs. cciSslOpenEnvironment then puts the handle into the shared state, and
// cciSslInitEnvironment sets the last attributes and initialises it. cciSslSecureEndComms takes
// the handle out again, waits for the sockets, closes the environment and unloads the toolkit.
// Open, initialisation and end work under environmentMutex, which the end gives up only while it
// sleeps.
constexpr auto& state = cciSslEnvState;
constexpr int dumpIndex = 0;

// Called just before the toolkit call, so the count includes attempts that fail; the separate fail
// counters tell how many did. Time and count are two atomics, so a reader may see the new time
// with the old count.
void noteAttempt(std::atomic<std::int64_t>* time, std::atomic<std::uint32_t>* count) {
  std::int64_t now = 0;
  xcsQueryMTimeFn(&now);
  *time = now;
  ++*count;
}

// ---- Open ----

void settleProtocols(const Work* work) {
  // A client thread may use SSL 3.0 without any setting; others need the flag or the variable.
  // This function only ever adds the bit.
  const bool allowed =
      (work->Flags & workClientThread) != 0 || (work->Configuration.TlsFlags & tlsAllowSslV3) != 0;
  // The exchange lets the variable be looked up at most once, and because of the short circuit a
  // caller that is allowed anyway does not use up that one look.
  if (allowed || (!std::exchange(state.bSSLV3EnvChecked, true) && xcsIsEnvironment("ZVT_SSL_V3_ENABLE")))
    state.AllowedProtocols |= protocolSsl30;
}

// Not where somebody has made settings for the toolkit's trace, which it would undo.
std::int32_t resetEnvironment(Work* work, CONV* conversation) {
  // Static, so the variables are read at the first open and later changes to them have no effect.
  static const bool bResetEnvOnOpen =
      !xcsIsEnvironment("HTVTRACE_NOBUFFERING") && !xcsIsEnvironment("HTV_TRACE_FILE_SIZE");
  if (!bResetEnvOnOpen) return 0;
  // The call wants the address of a handle, so it gets a copy and the shared field stays as it is.
  Handle environment = state.htv_env_handle;
  return cciSslReportError(work, conversation,
                           cciHtvFuncs.EnvironmentMisc(work, &environment, HTV_ENV_RESET_ENV),
                           "htv_environment_misc - HTV_ENV_RESET_ENV");
}

// Walks the table in order and stops at the first failure, which leaves the earlier rows set.
std::int32_t setFixedAttributes(const Attributes& environment) {
  const auto flags = environment.work->Configuration.TlsFlags;
  const bool ioEvents = (flags & tlsUseIoEvents) != 0;
  // A variable that is set keeps our value out, so that the attribute stays as the toolkit has it.
  const auto unset = [](const char* variable) { return !xcsIsEnvironment(variable); };
  // One variable governs the three renegotiation rows together, since they only make sense as a
  // set.
  const bool ownRenegotiation = unset("ZVT_SSL_DEFAULT_RENEGOTIATION");
  // Most of these do nothing in our toolkit: `applyChoice` in its ssl/settings.cpp has those that do.
  const struct {
    // False leaves the row out; the attribute is then not touched at all, rather than set to the
    // opposite.
    bool wanted;
    EnumAttribute attribute;
    EnumValue value;
    // Names the call in the error report if it fails.
    const char* call;
  } settings[] = {
      {true, HTV_CLIENT_AUTH_TYPE, HTV_CLIENT_AUTH_FULL, "htv_attribute_set_enum - HTV_CLIENT_AUTH_FULL"},
      {true, HTV_SERVER_AUTH_TYPE, HTV_SERVER_AUTH_FULL, "htv_attribute_set_enum - HTV_SERVER_AUTH_FULL"},
      {ioEvents, HTV_CC_MODE_CONTROL, HTV_CC_MODE_ENFORCE_RIP_ON,
       "htv_attribute_set_enum - HTV_CC_MODE_ENFORCE_RIP_ON"},
      {ioEvents, HTV_USE_IO_EVENTS, HTV_TRUE, "htv_attrib_set_enum - HTV_USE_IO_EVENTS HTV_TRUE"},
      {true, HTV_CRYPTOTEST_ENABLE, HTV_TRUE, "htv_attribute_set_enum - HTV_CRYPTOTEST_ENABLE"},
      {unset("HTV_ENFORCE_GCM_RESTRICTION"), HTV_ENFORCE_GCM_RESTRICTION, HTV_TRUE,
       "htv_attribute_set_enum - HTV_ENFORCE_GCM_RESTRICTION"},
      {unset("HTV_STRICTCHECK_CBCPADBYTES"), HTV_STRICTCHECK_CBCPADBYTES, HTV_TRUE,
       "htv_attribute_set_enum - HTV_STRICTCHECK_CBCPADBYTES"},
      {unset("HTV_ENFORCE_TDEA_RESTRICTION"), HTV_ENFORCE_TDEA_RESTRICTION, HTV_TRUE,
       "htv_attribute_set_enum - HTV_ENFORCE_TDEA_RESTRICTION"},
      {ownRenegotiation, HTV_ALLOW_ANY_RENEGOTIATION, HTV_TRUE,
       "htv_attribute_set_enum - HTV_ALLOW_ANY_RENEGOTIATION"},
      {ownRenegotiation, HTV_ALLOW_ABBREVIATED_RENEGOTIATION, HTV_FALSE,
       "htv_attribute_set_enum - HTV_ALLOW_ABBREVIATED_RENEGOTIATION"},
      {ownRenegotiation, HTV_ALLOW_ONLY_EXTENDED_RENEGOTIATION, HTV_FALSE,
       "htv_attribute_set_enum - HTV_ALLOW_ONLY_EXTENDED_RENEGOTIATION"},
      {true, HTV_RENEGOTIATION_PEER_IDENTITY_CHECK, HTV_TRUE,
       "htv_attribute_set_enum - HTV_RENEGOTIATION_PEER_IDENTITY_CHECK"},
      {(flags & tlsCheckCrlExtensions) == 0, HTV_URI_CDP_DISABLE, HTV_TRUE,
       "htv_attribute_set_enum - HTV_URI_CDP_DISABLE"},
      {true, HTV_USE_SOC_MUTEX, HTV_USE_SOC_MUTEX_ON, "htv_attribute_set_enum - HTV_USE_SOC_MUTEX"},
      {true, HTV_USE_SESSION_PROTECTION_IO, HTV_USE_SESSION_PROTECTION_IO_ON,
       "htv_attribute_set_enum - HTV_USE_SESSION_PROTECTION_IO"},
  };
  for (const auto& [wanted, attribute, value, call] : settings) {
    if (!wanted) continue;
    // Reached only when the row is wanted, so the message does not appear when the variable has
    // switched the row off.
    if (attribute == HTV_ALLOW_ANY_RENEGOTIATION)
      traceWithEcho(environment.work, consoleTls, "Enabling secret key reset interoperability...");
    if (const auto result = environment.setEnum(attribute, value, call); result != 0) return result;
  }
  return 0;
}

// Runs with the mutex held. A failure after the handle is stored leaves it in the shared state,
// where endEnvironment finds and closes it.
std::int32_t openEnvironment(Work* work, CONV* conversation) {
  Handle opened = nullptr;
  if (const auto status = cciHtvFuncs.EnvironmentOpen(work, &opened); status != ok) {
    ++state.SSLEnvOpenFails;
    return cciSslReportError(work, conversation, status, "htv_environment_open");
  }
  // Stored before any attribute is set, because environmentAttributes is not given a handle of its
  // own.
  state.htv_env_handle = opened;
  const auto environment = environmentAttributes(work, conversation);
  if (xcsIsEnvironment("HTV_USE_POLL"))
    if (const auto result = environment.setEnum(HTV_HTTP_POLL_ENABLE, HTV_TRUE,
                                                "htv_attribute_set_enum - HTV_HTTP_POLL_ENABLE");
        result != 0)
      return result;
  // These three start afresh with each environment. The settings made between open and
  // initialisation clear bAIARevocationOnly once another source of revocation data is configured,
  // so it must be true before they run.
  state.bAIARevocationOnly = true;
  state.bFipsRequired = false;
  state.MinimumSuiteBLevel = 0;
  settleProtocols(work);
  if (const auto result = resetEnvironment(work, conversation); result != 0) return result;
  return setFixedAttributes(environment);
}

// ---- Initialisation ----

void readVariables() {
  // Read once per process, whereas the LDAP version below is looked for again as long as it is
  // still -1.
  static const bool allowDefaultCert = cccIsEnvSet("ZVT_SSL_ALLOW_DEFAULT_CERT");
  state.AllowDefaultCert = allowDefaultCert;
  // A text that is not a number becomes 0 through atoi, which setLastAttributes does not pass on.
  char version[100];
  if (state.LdapServerVersion == -1 &&
      cccGetEnv("ZVT_SSL_LDAP_SERVER_VERSION", version, sizeof version) != nullptr)
    state.LdapServerVersion = std::atoi(version);
}

// Each step runs only if those before it gave 0, so the first failure is the one returned.
std::int32_t setLastAttributes(const Attributes& environment) {
  // The lifetime comes to 43200, which is twelve hours in seconds.
  constexpr std::int32_t listLifetime = 12 * 60 * 60, firstLdapVersion = 2;
  auto result = environment.setEnum(HTV_LDAP_REQUIRED_AT_INIT, HTV_LDAP_REQUIRED_AT_INIT_OFF,
                                    "htv_attribute_set_enum - HTV_LDAP_REQUIRED_AT_INIT");
  if (result == 0)
    result = environment.setNumber(HTV_V3_SIDCACHE_SIZE, 0,
                                   "htv_attribute_set_numeric_value - HTV_V3_SIDCACHE_SIZE");
  if (result == 0)
    result = environment.setNumber(HTV_CRL_CACHE_ENTRY_LIFETIME, listLifetime,
                                   "htv_attribute_set_numeric_value - HTV_CRL_CACHE_ENTRY_LIFETIME");
  // Versions below 2 are left out: the -1 of an unset variable, and a 0 or 1 that was read from
  // it.
  if (result == 0 && state.LdapServerVersion >= firstLdapVersion)
    result = environment.setNumber(HTV_LDAP_SERVER_VERSION, state.LdapServerVersion,
                                   "htv_attribute_set_buffer - HTV_LDAP_SERVER_VERSION");
  if (result != 0 || (environment.work->Configuration.TlsFlags & tlsStrictBasicConstraints) == 0)
    return result;
  traceWithEcho(environment.work, consoleTls, "Enabling strict validation of CA BasicConstraints");
  return environment.setEnum(HTV_CC_MODE_CONTROL, HTV_CC_MODE_STRICT_BASIC_CONST_ON,
                             "htv_attribute_set_enum - HTV_CC_MODE_STRICT_BASIC_CONST_ON");
}

// Everything that shapes the environment, which is the CipherSpecs, the attributes and the
// certificate label, has to be set before EnvironmentInit is called. Any failure ends the work at
// once.
std::int32_t initEnvironment(Work* work, CONV* conversation) {
  readVariables();
  // The variables are read before this test, so the shared state has them even when the caller is
  // refused.
  if (isRefusedForWantOfEnvironment(work)) return noTlsEnvironment;
  const auto environment = environmentAttributes(work, conversation);
  if (const auto result = cciSslSetCipherSpecs(work, conversation, {}, environment.handle); result != 0)
    return result;
  if (const auto result = setLastAttributes(environment); result != 0) return result;
  if (const auto result =
          cciSslSetCertificateLabel(work, conversation, SocketEnd::outbound, LabelLevel::environment);
      result != 0)
    return result;

  // Counted only here, so a failure while setting attributes is not an attempt at initialisation.
  noteAttempt(&state.SSLEnvInitTime, &state.SSLEnvInitCount);
  if (const auto status = cciHtvFuncs.EnvironmentInit(work, environment.handle); status != ok) {
    ++state.SSLEnvInitFails;
    std::string_view repository;  // a variable or the options may have named another than its user expects
    readToolkitText(work, environment.handle, HTV_KEYRING_FILE, &repository);
    return cciSslReportError(work, conversation, status, "htv_environment_init", repository);
  }
  // A client needs no certificate of its own.
  const auto status = lookUpLabel(work, conversation->CertificateLabel);
  // Only a missing label is forgiven. Every other status, ok included, goes through
  // cciSslReportError, whose result is returned.
  return status == noSuchLabel ? 0 : cciSslReportError(work, conversation, status, "htv_get_cert_by_label");
}

// ---- End ----

// With the mutex held once, which is given back for each sleep.
bool awaitLastSocket() {
  // At one second a turn this gives up to 60 sleeps. If the count reaches 0 during the third, the
  // loop ends with waited at 3.
  constexpr int longestWait = 60;  // seconds
  for (int waited = 0; state.SSLHandleCount > 0 && waited < longestWait; ++waited) {
    // Without the release no other thread could get the mutex during the wait. It also means that
    // the shared state may have changed when this function returns, so the caller must look at it
    // again.
    xcsReleaseThreadMutexSem(state.SSLEnvMutex);
    sleepSeconds(1);
    xcsRequestThreadMutexSem(state.SSLEnvMutex, waitWithoutLimit);
  }
  // Tested afresh, so a count that reaches 0 during the last sleep still counts as success.
  return state.SSLHandleCount == 0;
}

// Undoes cciSslLoadToolkit, and the dump registration made by cciSslOpenEnvironment. It needs the
// environment closed and no new one begun, because afterwards the function table is empty.
std::int32_t unloadToolkit(Work* work) {
  // Must come before the unload, as StopTrace is itself a toolkit function. The exchange makes
  // sure that the trace is stopped only once.
  if (state.bHTVitTracing.exchange(false)) cciHtvFuncs.StopTrace(work);
  const auto result = cciHtvUnload();
  // Drops the pointers into the unloaded library. This wipes the eye catcher as well, so it is
  // written again, as CHTX where a loaded table has CHTV.
  cciHtvFuncs = {};
  setField(cciHtvFuncs.EyeCatcher, "CHTX");
  ++state.SSLUnloads;
  xcsUnregComp(componentCommunications, dumpIndex);
  return result;
}

// Sets ended to 1 unless an environment is being set up or has been begun, or the toolkit is to
// stay loaded. With no handle there is nothing to close, and the result is 0.
std::int32_t endEnvironment(Work* work, std::int32_t* ended) {
  const MutexHold hold(environmentMutex());
  *ended = state.bEnvSetupInProgress ? 0 : 1;
  if (state.bEnvSetupInProgress || state.htv_env_handle == nullptr) return 0;
  // The handle is taken out before the wait, since otherwise new sockets could keep the count
  // above 0.
  const auto environment = state.htv_env_handle.exchange(nullptr);  // no new socket opens on it
  if (!awaitLastSocket()) return tlsStillInUse;

  // From here the handle is known only to this thread, so closing it cannot touch an environment
  // begun during the wait.
  const auto closed = closeEnvironment(work, environment);
  // Another thread may have begun a new environment meanwhile.
  if (state.bEnvSetupInProgress || state.htv_env_handle != nullptr) {
    *ended = 0;
    return closed;
  }
  if (xcsIsEnvironment("ZVT_SUPPRESS_HTVIT_UNLOAD")) {
    traceWithEcho(
        work, consoleTls,
        "Supressing unload of SSL library as environment variable ZVT_SUPPRESS_HTVIT_UNLOAD is set");
    *ended = 0;
    return closed;
  }
  const auto unloaded = unloadToolkit(work);
  // A failed close does not prevent the unload, but its result takes precedence.
  return closed != 0 ? closed : unloaded;
}

// Records two results, the failed toolkit call and the environment still in use; any other passes
// without a record.
void recordFailedEnd(std::int32_t result) {
  if (xcsIsEnvironment("ZVT_SSL_NO_FFST_ON_ENV_CLOSE")) return;
  if (result == toolkitCallFailed)
    xcsFFSTSFn({"environment_life", __LINE__}, componentCommunications, tlsSecureEndComms, 2, result,
               {.text = {"SSL environment close failed"}});
  if (result != tlsStillInUse) return;
  // The mutex has been given back by now, so this count may differ from the one at which the wait
  // ended.
  xcsFFSTSFn({"environment_life", __LINE__}, componentCommunications, tlsSecureEndComms, 1, result,
             {.number = {static_cast<std::int32_t>(state.SSLHandleCount)},
              .text = {"SSL environment still in use"}});
  xcsImpersonateThreadAndFFST(componentCommunications, tlsSecureEndComms, 1, 2, 0, 0);
}

}  // namespace

std::int32_t cciSslLoadToolkit(Work* work, CONV*) {
  FunctionTrace trace(componentCommunications, tlsLoadToolkit);
  fillTracedCalls();
  const auto result = cciHtvLoad(work);
  // Marks the table as filled only after a successful load; unloadToolkit changes the mark.
  if (result == 0) setField(cciHtvFuncs.EyeCatcher, "CHTV");
  return trace.result(result);
}

std::int32_t cciSslOpenEnvironment(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tlsOpenEnvironment);
  cciSslCheckTrace(work, conversation);
  // Registers the dump of the environment; unloadToolkit takes the registration away again.
  xcsRegComp(componentCommunications, dumpIndex, cciSslDumpEnvironment, 0);
  noteAttempt(&state.SSLEnvOpenTime, &state.SSLEnvOpenCount);
  const MutexHold hold(environmentMutex());
  return trace.result(openEnvironment(work, conversation));
}

std::int32_t cciSslInitEnvironment(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tlsInitEnvironment);
  const MutexHold hold(environmentMutex());
  return trace.result(initEnvironment(work, conversation));
}

// Succeeds without using either argument.
std::int32_t cciSslNullOperation(Work*, CONV*) {
  FunctionTrace trace(componentCommunications, tlsNullOperation);
  return 0;
}

// The handle is passed by value, so whatever the toolkit writes through its address stays in this
// copy. With no conversation at hand, the error goes to work->Error, with the toolkit's status as
// its number.
std::int32_t closeEnvironment(Work* work, void* environment) {
  noteAttempt(&state.SSLEnvCloseTime, &state.SSLEnvCloseCount);
  const auto status = cciHtvFuncs.EnvironmentClose(work, &environment);
  if (status == ok) return 0;
  ++state.SSLEnvCloseFails;
  return rrxError2(&work->Error, toolkitCallFailed,
                   {.number = {status}, .text = {"????", "htv_environment_close", "????"}});
}

std::int32_t cciSslSecureEndComms(Work* work, std::int32_t* ended) {
  FunctionTrace trace(componentCommunications, tlsSecureEndComms);
  const auto result = endEnvironment(work, ended);
  // Runs after endEnvironment has released the mutex, so other threads do not wait for the failure
  // records.
  if (result != 0) recordFailedEnd(result);
  return trace.result(result);
}

}  // namespace kx
