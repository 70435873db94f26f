/*
 * Defines the TLS state that the whole process shares and prints it for diagnosis. The mutex
 * inside it starts as null and passes through the creating call whenever environmentMutex is asked
 * for it, so callers lock through that function and not through the field. openHandle makes the
 * refusal test and the toolkit's open under one hold of that mutex. The dump takes no lock, so it
 * can run while another thread holds the mutex, and its values may stem from different moments.
 */
#include "lib/comms/tls/environment_state.h"

#include <new>

#include "lib/comms/tls/traced_calls.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"

namespace kx {

// Constant initialisation gives all three their values before any dynamic initialiser runs, so the
// order of the source files does not matter.
constinit TlsEnvironmentState cciSslEnvState;
constinit std::mutex SSLInitCountMutex;
constinit std::uint32_t SSLInitCount = 0;

namespace {

void dumpTime(DumpContext& context, const char* label, std::int64_t time, const char* end = "") {
  char text[formattedTimeSize];
  // Zero means that the event has not happened. Its line is then left out together with the text
  // in end.
  if (time != 0) xcsPrintf(context, "    %-23s%s\n%s", label, xcsFormatMTime(time, text, sizeof text), end);
}

}  // namespace

MutexHandle environmentMutex() {
  // A failure leaves as an exception, so callers need no null test before they lock.
  if (xcsCreateThreadMutexSemX(&cciSslEnvState.SSLEnvMutex, 0, 0) != rcOk) throw std::bad_alloc();
  return cciSslEnvState.SSLEnvMutex;
}

bool isRefusedForWantOfEnvironment(const Work* work) {
  // With a null handle an inbound thread gets true, while a thread with workClientThread gets
  // false.
  return cciSslEnvState.htv_env_handle == nullptr && (work->Flags & workClientThread) == 0;
}

ResultCode cciSslDumpEnvironment(DumpContext& context) {
  const auto& state = cciSslEnvState;
  const auto count = [&](const char* label, std::uint32_t value) {
    xcsPrintf(context, "    %-23s%u\n", label, value);
  };
  const auto flag = [&](const char* label, bool value) {
    xcsPrintf(context, "    %-23s%s\n", label, value ? "TRUE" : "FALSE");
  };
  xcsPrintf(context, " SSL environment state:\n {\n");
  // The explicit load is needed because an atomic cannot be copied into a variable argument list.
  xcsPrintf(context, "    htv_env_handle         %p\n", state.htv_env_handle.load());
  count("SSLHandleCount", state.SSLHandleCount);
  count("SSLEnvOpenCount", state.SSLEnvOpenCount);
  count("SSLEnvOpenFails", state.SSLEnvOpenFails);
  count("SSLEnvInitCount", state.SSLEnvInitCount);
  count("SSLEnvInitFails", state.SSLEnvInitFails);
  count("SSLEnvCloseCount", state.SSLEnvCloseCount);
  count("SSLEnvCloseFails", state.SSLEnvCloseFails);
  count("SSLUnloads", state.SSLUnloads);
  dumpTime(context, "SSLEnvOpenTime", state.SSLEnvOpenTime);
  dumpTime(context, "SSLEnvInitTime", state.SSLEnvInitTime);
  dumpTime(context, "SSLEnvCloseTime", state.SSLEnvCloseTime, "\n");
  flag("bAIARevocationOnly", state.bAIARevocationOnly);
  flag("bFipsRequired", state.bFipsRequired);
  flag("bHTVitTracing", state.bHTVitTracing);
  xcsPrintf(context, "    MinimumSuiteBLevel     %d\n", state.MinimumSuiteBLevel.load());
  xcsPrintf(context, " }\n\n {\n");
  xcsDumpCB(context, "cciHtvFuncs struct", &cciHtvFuncs, sizeof cciHtvFuncs);
  xcsPrintf(context, " }\n\n");
  return rcOk;
}

}  // namespace kx
