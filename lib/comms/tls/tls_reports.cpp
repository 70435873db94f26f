#include "lib/comms/tls/tls_reports.h"

#include <cstring>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/transport_config.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/traced_calls.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "platform/common/toolkit_trace_switches.h"

namespace kx {
namespace {

constexpr std::string_view unknown = "????";

const KXCD* definitionOf(const Work* work) {
  const bool has = work != nullptr && work->pSess != nullptr && work->pSess->Definition != nullptr;
  return has ? &work->pSess->Definition->Cd : nullptr;
}

// ---- The toolkit's trace ----

bool wantsToolkitTrace() {
  return traceToolkit.load(std::memory_order_relaxed) &&
         xihProcess.traceActive.load(std::memory_order_relaxed) && xihQueryThreadEntry2() != nullptr;
}

// In the log at once. The thread's pending error stays what it is: the operation goes on.
void warnOfTrace(Work* work, CONV* conversation, std::int32_t status, const char* call) {
  RERR warning;
  rrxError2(&warning, toolkitTraceFailed,
            {.number = {status},
             .text = {channelOrUnknown(conversation), call, connectionNameOf(work, conversation)}});
  rrxReportError(&warning);
}

void stopToolkitTrace(Work* work, CONV* conversation) {
  traceWithEcho(work, consoleTls, "Stopping HTVit trace (SSL)...");
  const auto status = cciHtvFuncs.StopTrace(work);
  if (status == htv::traceStopped || status == htv::traceDidNotRun) {
    cciSslEnvState.bHTVitTracing = false;
    return traceWithEcho(work, consoleTls, "HTVit trace stopped (SSL)");
  }
  traceWithEcho(work, consoleTls, "HTVit trace stop failed (SSL)");
  warnOfTrace(work, conversation, status, "htv_stop_trace");
}

std::int32_t reportUnknownDirectory(Work* work, const CONV* conversation, ResultCode code, const char* path) {
  xcsFFSTSFn({"tls_reports", __LINE__}, componentCommunications, tlsCheckTrace, 10, code);
  traceWithEcho(work, consoleTls, "HTVit trace start failed (SSL)");
  rrxError2(&work->Error, toolkitTraceDirectoryUnknown, {.text = {channelOrUnknown(conversation), path}});
  return code;
}

std::int32_t startToolkitTrace(Work* work, CONV* conversation) {
  constexpr std::uint32_t everything = 0xFFFFFFFF;
  constexpr std::int32_t usualFileSize = 26214400, fileCount = 2;
  traceWithEcho(work, consoleTls, "Starting HTVit trace (SSL)...");
  const char* setting = xcsGetEnv("HTVTRACE_NOBUFFERING");
  const bool unbuffered = setting != nullptr && (*setting == 'Y' || *setting == 'y');
  traceWithEcho(work, consoleTls, unbuffered ? "Unbuffered HTVit trace" : "Default buffered HTVit trace");

  char path[261] = "";
  std::int32_t length = 249;
  const auto code = xcsQueryValue(valueToolkitTraceDirectory, path, &length);
  std::strcat(path, "/ZVT.SSL.TRC");
  traceWithEcho(work, consoleTls, "HtvTraceFile='%s'", path);
  if (code != rcOk) return reportUnknownDirectory(work, conversation, code, path);

  const auto limit = static_cast<std::int32_t>(traceFileSizeLimit & INT32_MAX);
  const auto status = cciHtvFuncs.StartTrace(work, path, unbuffered ? 1 : 0, everything, everything,
                                             limit != 0 ? limit : usualFileSize, fileCount);
  const bool started = status == htv::traceStarted || status == htv::traceRanAlready;
  if (started) cciSslEnvState.bHTVitTracing = true;
  traceWithEcho(work, consoleTls, started ? "HTVit trace started (SSL)" : "HTVit trace start failed (SSL)");
  if (!started) warnOfTrace(work, conversation, status, "htv_start_trace_ext");
  return 0;
}

// ---- Toolkit codes ----

// What a message tells besides the toolkit's code, the channel and the call.
enum class Detail { none, partner, refusedCertificate, label, cipherSpecLimit, partnerAlone, notReported };

constexpr struct ToolkitMessage {
  std::int32_t status;
  std::uint32_t message;
  Detail detail = Detail::none;
} toolkitMessages[] = {
    {4, 0x20009211},
    {8, 0x20009654},
    {10, 0x20009656},
    {11, 0x20009646},
    {102, 0x20009647},
    {103, 0x20009648},
    {104, 0x20009649},
    {105, 0x20009650},
    {106, 0x20009651},
    {107, 0x20009652},
    {108, 0x20009655},
    {202, 0x20009657},
    {204, 0x20009664},
    {205, 0x20009667},
    {401, 0x20009658},
    {402, 0x20009616, Detail::partner},
    {403, 0x20009637, Detail::partner},
    {404, 0x20009633, Detail::refusedCertificate},
    {406, 0x20009638},
    {407, 0x20009645, Detail::label},
    {408, 0x20009660},
    {410, 0x20009661},
    {411, 0x20009661},
    {412, 0x20009662},
    {413, 0x20009663},
    {414, 0x20009633, Detail::refusedCertificate},
    {415, 0x20009661},
    {420, 0x20009665, Detail::partner},
    {422, 0x20009635},
    {427, 0x20009666},
    {429, 0x20009668},
    {430, 0x20009669},
    {431, 0x20009670},
    {432, 0x20009671},
    {433, 0x20009207, Detail::notReported},
    {445, 0x20009288, Detail::cipherSpecLimit},
    {710, 0x20009719},
    {711, 0x20009282, Detail::partnerAlone},
};

ToolkitMessage messageFor(std::int32_t status, std::string_view call) {
  constexpr ToolkitMessage repositoryAtSetUp{107, 0x20009770};
  if (status == repositoryAtSetUp.status && call == "htv_environment_init") return repositoryAtSetUp;
  const auto* found = std::ranges::find(toolkitMessages, status, &ToolkitMessage::status);
  return found != std::end(toolkitMessages) ? *found
                                            : ToolkitMessage{status, toolkitCallFailed, Detail::partner};
}

// The thread's session need not be the socket's once that is shared.
std::string_view channelOf(const Work* work, const CONV* conversation) {
  const bool ofSession = conversation->pPrimaryConv == nullptr && definitionOf(work) != nullptr;
  return ofSession ? channelOfSession(work) : channelOrUnknown(conversation);
}

void addRefusedCertificate(Work* work, const CONV* conversation, MessageInserts* inserts) {
  constexpr std::int32_t unknownValidationError = 575001;
  if (cciHtvFuncs.AttributeGetNumericValue(work, conversation->SecureHandle, htv::HTV_LAST_VALIDATION_ERROR,
                                           &inserts->number[1]) != htv::ok)
    inserts->number[1] = unknownValidationError;
  readToolkitText(work, conversation->SecureHandle, htv::HTV_LAST_VALIDATION_SUBJECT, &inserts->text[1]);
  if (inserts->text[1].empty()) inserts->text[1] = unknown;
}

// How much one key may carry.
void addCipherSpecLimit(const Work* work, MessageInserts* inserts) {
  constexpr std::int32_t ofTripleDes = 0x8000, ofGcm = 0x400000;
  const KXCD* definition = definitionOf(work);
  inserts->text[1] = definition == nullptr ? unknown : fieldText(definition->SSLCipherSpec);
  if (definition == nullptr) return;
  const CipherSpec* row = findCipherSpec(inserts->text[1]);
  const auto cipher = row == nullptr ? cipherNone : row->Cipher;
  inserts->number[1] = (cipher & cipherTripleDes) != 0 ? ofTripleDes : (cipher & cipherGcm) != 0 ? ofGcm : 0;
  if (inserts->number[1] == 0)
    xcsFFSTSFn({"tls_reports", __LINE__}, componentCommunications, tlsReportError, 5, cipherSpecLimitReached,
               {.text = {inserts->text[1]}});
}

void report(Work* work, CONV* conversation, const ToolkitMessage& message, MessageInserts inserts,
            std::source_location place) {
  std::string partner;
  switch (message.detail) {
    case Detail::none: break;
    case Detail::refusedCertificate: addRefusedCertificate(work, conversation, &inserts); [[fallthrough]];
    case Detail::partner: inserts.text[2] = partner = connectionNameOf(work, conversation); break;
    case Detail::label: inserts.text[1] = conversation->CertificateLabel; break;
    case Detail::cipherSpecLimit: addCipherSpecLimit(work, &inserts); break;
    case Detail::partnerAlone:
      inserts.text[1] = partner = connectionNameOf(work, conversation);
      inserts.text[2] = {};
      break;
    case Detail::notReported: return;
  }
  cciReportError2(&conversation->Memory, resultCode(message.message), inserts, place);
}

}  // namespace

std::int32_t cciSslCheckTrace(Work* work, CONV* conversation) {
  const bool wanted = wantsToolkitTrace();
  if (wanted == cciSslEnvState.bHTVitTracing.load(std::memory_order_relaxed)) [[likely]]
    return 0;
  FunctionTrace trace(componentCommunications, tlsCheckTrace);
  if (wanted) return trace.result(startToolkitTrace(work, conversation));
  stopToolkitTrace(work, conversation);
  return 0;
}

std::string_view channelOfSession(const Work* work) {
  const KXCD* definition = definitionOf(work);
  return definition == nullptr ? unknown : fieldText(definition->ChannelName);
}

std::string connectionNameOf(Work* work, CONV* conversation) {
  char name[partnerNameLength + 1];
  storeWithNuls(name, conversation->PeerName);
  if (const KXCD* definition = definitionOf(work); name[0] == '\0' && definition != nullptr)
    storeWithNuls(name, fieldText(definition->ConnectionName));
  if (name[0] != '\0' && conversation->TransportType == transportTcp)
    conversation->Transport.GetNameandAddress(work, conversation, name);
  return std::string(name[0] == '\0' ? unknown : name);
}

std::int32_t cciSslReportError(Work* work, CONV* conversation, std::int32_t status, std::string_view call,
                               std::string_view extra, std::source_location place) {
  if (status == htv::ok) return 0;
  FunctionTrace trace(componentCommunications, tlsReportError);
  if (work != nullptr) {
    work->LastTlsFailure.ToolkitCode = status;
    storeWithNuls(work->LastTlsFailure.ToolkitCall, call);
  }
  const auto message = messageFor(status, call);
  if (conversation != nullptr)
    report(work, conversation, message,
           {.number = {status}, .text = {channelOf(work, conversation), call, extra}}, place);
  const auto code = resultCode(message.message);
  return trace.result(code == noCertificatePresented ? certificateMissing : code);
}

// ---- Attributes ----

std::int32_t Attributes::setBuffer(htv::BufferAttribute attribute, const char* data, std::size_t length,
                                   const char* call) const {
  const auto status =
      cciHtvFuncs.AttributeSetBuffer(work, handle, attribute, data, static_cast<std::int32_t>(length));
  return cciSslReportError(work, conversation, status, call);
}

std::int32_t Attributes::setNumber(htv::NumericAttribute attribute, std::int32_t value,
                                   const char* call) const {
  return cciSslReportError(work, conversation,
                           cciHtvFuncs.AttributeSetNumericValue(work, handle, attribute, value), call);
}

std::int32_t Attributes::setEnum(htv::EnumAttribute attribute, htv::EnumValue value, const char* call) const {
  return cciSslReportError(work, conversation, cciHtvFuncs.AttributeSetEnum(work, handle, attribute, value),
                           call);
}

std::int32_t Attributes::setCallback(htv::CallbackAttribute attribute, const void* callback,
                                     const char* call) const {
  return cciSslReportError(work, conversation,
                           cciHtvFuncs.AttributeSetCallback(work, handle, attribute, callback), call);
}

std::int32_t Attributes::getText(htv::BufferAttribute attribute, std::string_view* text,
                                 const char* call) const {
  return cciSslReportError(work, conversation, readToolkitText(work, handle, attribute, text), call);
}

Attributes environmentAttributes(Work* work, CONV* conversation) {
  return {work, conversation, cciSslEnvState.htv_env_handle};
}

std::int32_t readToolkitText(Work* work, htv::Handle handle, htv::BufferAttribute attribute,
                             std::string_view* text) {
  const char* data = nullptr;
  std::int32_t length = 0;
  const auto status = cciHtvFuncs.AttributeGetBuffer(work, handle, attribute, &data, &length);
  *text = {};
  if (status == htv::ok && data != nullptr)
    *text = length > 0 ? std::string_view(data, static_cast<std::size_t>(length)) : std::string_view(data);
  return status;
}

std::int32_t lookUpLabel(Work* work, const char* label) {
  const htv::CertificateElement* elements = nullptr;
  std::int32_t count = 0;
  return cciHtvFuncs.GetCertByLabel(work, cciSslEnvState.htv_env_handle, label, &elements, &count);
}

}  // namespace kx
