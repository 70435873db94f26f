/*
 * Wraps the toolkit's entry points in functions that trace the values before and after each call
 * and pass the toolkit's status back. fillTracedCalls puts these wrappers into cciHtvFuncs,
 * through which callers reach them, while the wrappers reach the toolkit through HTVFn.Entries. So
 * the loader must have succeeded before a wrapper is used. Opening an environment and starting or
 * stopping the toolkit's trace check this themselves; the others rely on it. Reads and writes also
 * record the clear data, and reads can count towards the use of the key.
 */
#include "lib/comms/tls/traced_calls.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "lib/client/records/session_record.h"
#include "lib/comms/tls/tls_reports.h"
#include "lib/comms/tls/toolkit_loader.h"
#include "lib/comms/transfer_records.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"

namespace kx {

// Its function pointers are null until fillTracedCalls has run.
constinit TracedCalls cciHtvFuncs{};

namespace {

using htv::Handle;

// A reference and not a copy, so the wrappers see the entry points of the latest load, and null
// pointers after an unload.
constexpr const ToolkitEntries& toolkit = HTVFn.Entries;

// What the output line shows after a failure: codeOnly gives just the status, for calls whose
// output values are then not worth reading, and sameLine prints the values as after a success.
enum class AfterFailure { sameLine, codeOnly };

// The shape of most calls. `line` writes the values, and is told "input" or "output".
std::int32_t traced(Work* work, TlsFunction function, const char* name, AfterFailure after, auto line,
                    auto call) {
  // `line` runs once before and once after the call. As it reads through pointers, the second run
  // shows what the toolkit has stored.
  FunctionTrace trace(componentCommunications, function);
  // Asked once, so that an input line is followed by its output line even if tracing is switched
  // during the call. It also spares the formatting when nobody is to see it.
  const bool shown = tlsLinesAreOn(work);
  if (shown) line(name, "input");
  const std::int32_t status = call();
  // This branch does not depend on `shown`; it leaves it to traceWithEcho whether the failure
  // appears.
  if (status != htv::ok && after == AfterFailure::codeOnly)
    traceWithEcho(work, consoleTls, "%s: output: ssl_rc = %d", name, status);
  else if (shown)
    line(name, "output");
  return trace.result(status);
}

// The first letter is enough to tell "input" from "output", the only two values that traced
// passes.
bool isInput(const char* side) {
  return *side == 'i';
}

// True means that the caller must not touch the entry points, which may be null. The refusal
// leaves a failure record with the whole of HTVFn, and the caller returns toolkitNotUsable.
bool refuseWithoutToolkit(TlsFunction function) {
  if (toolkitIsUsable()) return false;
  xcsFFSTFn({"traced_calls", __LINE__}, componentCommunications, function, 1, internalError, {},
            {{"HTVFn", &HTVFn, sizeof HTVFn}});
  return true;
}

// A call about one handle, which may change it.
std::int32_t tracedWithHandle(Work* work, TlsFunction function, const char* name, const char* field,
                              const Handle* handle, auto call) {
  // The handle is read through the pointer at each line, so an open shows the new handle on output
  // and a close shows what it left behind. `field` is the label, as environments and sockets share
  // this helper.
  const auto line = [&](const char*, const char* side) {
    traceWithEcho(work, consoleTls, "%s: %s: %s=0x%p", name, side, field, *handle);
  };
  return traced(work, function, name, AfterFailure::sameLine, line, call);
}

// ---- Attributes ----

std::string shownBuffer(std::int32_t attribute, const char* buffer, std::int32_t length) {
  // Makes the text for the trace. The order of the tests matters: a null pointer must not be read,
  // and a password is replaced before its characters are copied.
  if (buffer == nullptr) return "pCharsForBuffer = NULL";
  if (attribute == htv::HTV_LDAP_USER_PW || attribute == htv::HTV_PKCS11_TOKEN_PWD)
    return "CharsForBuffer = *****";
  // A length of 0 means text with a terminator, as Attributes::setText passes it. With a positive
  // length the scan stops at that length or at an earlier NUL, so such a buffer needs no
  // terminator.
  std::string text(buffer,
                   length > 0 ? strnlen(buffer, static_cast<std::size_t>(length)) : std::strlen(buffer));
  // Done on the full text, before it is cut to 50 characters, so that the cut cannot split the
  // part that withoutUser looks for.
  if (attribute == htv::HTV_OCSP_URL || attribute == htv::HTV_OCSP_PROXY_SERVER_NAME)
    text = withoutUser(text);
  return "CharsForBuffer = " + text.substr(0, 50);
}

std::int32_t cciHtvAttributeSetBuffer(Work* work, Handle handle, std::int32_t attribute, const char* buffer,
                                      std::int32_t length) {
  // The string from shownBuffer is a temporary that lives until the trace call returns, which is
  // long enough for its c_str().
  const auto line = [&](const char* name, const char* side) {
    traceWithEcho(work, consoleTls, "%s: %s: htv_env_handle=0x%p, htv_buf_id = %d, %s, lCharsForBuffer = %d",
                  name, side, handle, attribute, shownBuffer(attribute, buffer, length).c_str(), length);
  };
  return traced(work, htvAttributeSetBuffer, "htv_attribute_set_buffer", AfterFailure::codeOnly, line,
                [&] { return toolkit.htv_attribute_set_buffer(handle, attribute, buffer, length); });
}

std::int32_t cciHtvAttributeGetBuffer(Work* work, Handle handle, std::int32_t attribute, const char** buffer,
                                      std::int32_t* length) {
  // The input line already reads *buffer and *length, so both must be initialised by the caller
  // although the call is there to set them.
  const auto line = [&](const char* name, const char* side) {
    traceWithEcho(work, consoleTls,
                  "%s: %s: htv_env_handle=0x%p, htv_buf_id = %d, *ppBuffer = 0x%p,%s*plBuffer = %d", name,
                  side, handle, attribute, address(*buffer), isInput(side) ? "" : " ", *length);
  };
  return traced(work, htvAttributeGetBuffer, "htv_attribute_get_buffer", AfterFailure::codeOnly, line,
                [&] { return toolkit.htv_attribute_get_buffer(handle, attribute, buffer, length); });
}

// Shared by the getter and the setter. The pointer is copied but followed only when a line is
// written, so a getter's output line shows the new number. The number must outlive the call.
auto numberLine(Work* work, Handle handle, std::int32_t attribute, const std::int32_t* value) {
  return [=](const char* name, const char* side) {
    traceWithEcho(work, consoleTls, "%s: %s: htv_env_handle=0x%p, htv_num_id = %d, NumericValue = %d", name,
                  side, handle, attribute, *value);
  };
}

std::int32_t cciHtvAttributeGetNumericValue(Work* work, Handle handle, std::int32_t attribute,
                                            std::int32_t* value) {
  // The trace shortens the name to "htv_attribute_get_num_val", which is what to search for in a
  // trace; the setter's name is shortened in the same way.
  return traced(work, htvAttributeGetNumericValue, "htv_attribute_get_num_val", AfterFailure::codeOnly,
                numberLine(work, handle, attribute, value),
                [&] { return toolkit.htv_attribute_get_numeric_value(handle, attribute, value); });
}

std::int32_t cciHtvAttributeSetNumericValue(Work* work, Handle handle, std::int32_t attribute,
                                            std::int32_t value) {
  // The address of the parameter is good enough for the line, since traced returns before the
  // parameter goes away.
  return traced(work, htvAttributeSetNumericValue, "htv_attribute_set_num_val", AfterFailure::codeOnly,
                numberLine(work, handle, attribute, &value),
                [&] { return toolkit.htv_attribute_set_numeric_value(handle, attribute, value); });
}

// The counterpart of numberLine, with the same demand that the value outlives the call.
auto enumLine(Work* work, Handle handle, std::int32_t attribute, const std::int32_t* value) {
  return [=](const char* name, const char* side) {
    traceWithEcho(work, consoleTls, "%s: %s: htv_env_handle=0x%p, htv_enum_id = %d, htv_enum_value = %d",
                  name, side, handle, attribute, *value);
  };
}

std::int32_t cciHtvAttributeSetEnum(Work* work, Handle handle, std::int32_t attribute, std::int32_t value) {
  return traced(work, htvAttributeSetEnum, "htv_attribute_set_enum", AfterFailure::codeOnly,
                enumLine(work, handle, attribute, &value),
                [&] { return toolkit.htv_attribute_set_enum(handle, attribute, value); });
}

std::int32_t cciHtvAttributeGetEnum(Work* work, Handle handle, std::int32_t attribute, std::int32_t* value) {
  // Unlike the setter, this prints the value after a failure too. It may then be just what the
  // caller had put there.
  return traced(work, htvAttributeGetEnum, "htv_attribute_get_enum", AfterFailure::sameLine,
                enumLine(work, handle, attribute, value),
                [&] { return toolkit.htv_attribute_get_enum(handle, attribute, value); });
}

std::int32_t cciHtvAttributeSetCallback(Work* work, Handle socket, std::int32_t attribute,
                                        const void* callback) {
  // Only the address of the callback structure is traced; its contents are not read.
  const auto line = [&](const char* name, const char* side) {
    traceWithEcho(work, consoleTls, "%s: %s: htv_soc_handle=0x%p, htv_callback_id=%d, pCallbackStruct=0x%p",
                  name, side, socket, attribute, callback);
  };
  return traced(work, htvAttributeSetCallback, "htv_attribute_set_callback", AfterFailure::sameLine, line,
                [&] { return toolkit.htv_attribute_set_callback(socket, attribute, callback); });
}

// ---- Certificates ----

// The identifier of the first element, where that can be read.
std::string firstElement(const htv::CertificateElement* elements, const char* separator) {
  // The pointer comes from the toolkit and is followed only for the trace, so it is checked first.
  // An unreadable one costs the line this detail and not the process.
  if (elements == nullptr || xcsCheckPointer(elements, sizeof elements->identifier, Access::read) != rcOk)
    return {};
  char text[32];
  // The longest text fits: 14 characters, eight hexadecimal digits, a separator of two and the NUL
  // make 25 of 32 bytes.
  std::snprintf(text, sizeof text, "**cert_data=0x%x%s", static_cast<unsigned>(elements->identifier),
                separator);
  return text;
}

std::int32_t cciHtvGetCertByLabel(Work* work, Handle handle, const char* label,
                                  const htv::CertificateElement** elements, std::int32_t* count) {
  // With codeOnly the output form runs only after a success, so firstElement does not follow a
  // pointer that a failed call left behind. The input form reads *elements and *count, which must
  // be initialised.
  const auto line = [&](const char* name, const char* side) {
    if (isInput(side))
      traceWithEcho(work, consoleTls,
                    "%s: input: htv_env_handle=0x%p, key_label=%s, *cert_data =0x%p *cert_elem_count = %d",
                    name, handle, label, address(*elements), *count);
    else
      traceWithEcho(work, consoleTls,
                    "%s: output: htv_env_handle=0x%p, key_label=%s, *cert_data=0x%p, %s*cert_elem_count=%d",
                    name, handle, label, address(*elements), firstElement(*elements, ", ").c_str(), *count);
  };
  // The traced name has an "attribute" in it that the entry point's own name lacks.
  return traced(work, htvGetCertByLabel, "htv_attribute_get_cert_by_label", AfterFailure::codeOnly, line,
                [&] { return toolkit.htv_get_cert_by_label(handle, label, elements, count); });
}

std::int32_t cciHtvAttributeGetCertInfo(Work* work, Handle socket, std::int32_t which,
                                        const htv::CertificateElement** elements, std::int32_t* count) {
  // The input form leaves out *elements but reads *count, so at least the count must be set
  // beforehand.
  const auto line = [&](const char* name, const char* side) {
    if (isInput(side))
      traceWithEcho(work, consoleTls, "%s: input: htv_soc_handle=0x%p, htv_cert_id=%d, *cert_elem_count=%d",
                    name, socket, which, *count);
    else
      traceWithEcho(work, consoleTls,
                    "%s: output: htv_soc_handle=0x%p, htv_cert_id=%d, *cert_data=0x%p %s*cert_elem_count=%d",
                    name, socket, which, address(*elements), firstElement(*elements, " ").c_str(), *count);
  };
  return traced(work, htvAttributeGetCertInfo, "htv_attribute_get_cert_info", AfterFailure::codeOnly, line,
                [&] { return toolkit.htv_attribute_get_cert_info(socket, which, elements, count); });
}

// ---- Environments ----

// The load has not asked for it when its check is switched off.
void learnVersion(Handle environment) {
  // Asks the toolkit directly, without trace lines of its own. When there is no answer, "UNKNOWN"
  // is stored, which is not empty, so later opens do not ask again.
  const char* text = nullptr;
  std::int32_t length = 0;
  const bool told =
      toolkit.htv_attribute_get_buffer(environment, htv::HTV_VERSION, &text, &length) == htv::ok;
  noteToolkitVersion(told && text != nullptr ? text : "UNKNOWN");
}

std::int32_t cciHtvEnvironmentOpen(Work* work, Handle* environment) {
  // Tested before the trace and the call, as an open is where the use of the toolkit begins.
  if (refuseWithoutToolkit(htvEnvironmentOpen)) return toolkitNotUsable;
  const auto status =
      tracedWithHandle(work, htvEnvironmentOpen, "htv_environment_open", "htv_env_handle", environment,
                       [&] { return toolkit.htv_environment_open(environment); });
  // The status comes first because only a successful open gives an environment to ask. A load with
  // the check switched on has filled the version already, and this is skipped.
  if (status == htv::ok && HTVFn.HTVitVersion[0] == '\0') learnVersion(*environment);
  return status;
}

std::int32_t cciHtvEnvironmentInit(Work* work, Handle environment) {
  // The address is that of the local copy, taken only to suit the helper; the caller's handle
  // cannot change.
  return tracedWithHandle(work, htvEnvironmentInit, "htv_environment_init", "htv_env_handle", &environment,
                          [&] { return toolkit.htv_environment_init(environment); });
}

// Takes the caller's handle by pointer, so the toolkit can change it, and the output line shows
// the value after the close.
std::int32_t cciHtvEnvironmentClose(Work* work, Handle* environment) {
  return tracedWithHandle(work, htvEnvironmentClose, "htv_environment_close", "htv_env_handle", environment,
                          [&] { return toolkit.htv_environment_close(environment); });
}

std::int32_t cciHtvEnvironmentMisc(Work* work, Handle* environment, std::int32_t request) {
  // The request is shown on input only, while the handle is shown on both sides, as the call may
  // change it.
  const auto line = [&](const char* name, const char* side) {
    if (isInput(side))
      traceWithEcho(work, consoleTls, "%s: input: htv_env_handle=0x%p, htv_misc_id = %d", name, *environment,
                    request);
    else
      traceWithEcho(work, consoleTls, "%s: output: htv_env_handle=0x%p", name, *environment);
  };
  return traced(work, htvEnvironmentMisc, "htv_environment_misc", AfterFailure::sameLine, line,
                [&] { return toolkit.htv_environment_misc(environment, request); });
}

// ---- Secure sockets ----

std::int32_t cciHtvSecureSocOpen(Work* work, Handle environment, Handle* socket) {
  const auto line = [&](const char* name, const char* side) {
    // Written once for each open, ahead of the input line. The precision of 16 is needed because a
    // version that fills the field has no terminator.
    if (isInput(side)) traceWithEcho(work, consoleTls, "HTVit Library Version: %.16s", HTVFn.HTVitVersion);
    traceWithEcho(work, consoleTls, "%s: %s: htv_env_handle=0x%p, htv_soc_handle=0x%p", name, side,
                  environment, *socket);
  };
  return traced(work, htvSecureSocOpen, "htv_secure_soc_open", AfterFailure::sameLine, line,
                [&] { return toolkit.htv_secure_soc_open(environment, socket); });
}

std::int32_t cciHtvSecureSocInit(Work* work, Handle socket) {
  return tracedWithHandle(work, htvSecureSocInit, "htv_secure_soc_init", "htv_soc_handle", &socket,
                          [&] { return toolkit.htv_secure_soc_init(socket); });
}

std::int32_t cciHtvSecureSocClose(Work* work, Handle* socket) {
  return tracedWithHandle(work, htvSecureSocClose, "htv_secure_soc_close", "htv_soc_handle", socket,
                          [&] { return toolkit.htv_secure_soc_close(socket); });
}

std::int32_t cciHtvSecureSocMisc(Work* work, Handle socket, std::int32_t request) {
  const auto line = [&](const char* name, const char* side) {
    traceWithEcho(work, consoleTls, "%s: %s: htv_soc_handle=0x%p  htv_misc_id=%d", name, side, socket,
                  request);
  };
  return traced(work, htvSecureSocMisc, "htv_secure_soc_misc", AfterFailure::sameLine, line,
                [&] { return toolkit.htv_secure_soc_misc(socket, request); });
}

// ---- Data ----

// From the start of the buffer, where a segment begins: a password is found also when it comes in pieces.
void recordClearData(Work* work, const CONV* conversation, int direction, const char* buffer,
                     std::int32_t end, std::int32_t from) {
  // `end` and `from` are offsets from the start of the buffer and not lengths: the new bytes are
  // those from `from` up to `end`. The earlier ones are passed along as context.
  const auto first = static_cast<std::uint32_t>(from), last = static_cast<std::uint32_t>(end);
  recordTransfer(work, conversation, direction, buffer, last, first);
  // Compares what may be traced with the number of new bytes. With 40 new bytes of which 10 may be
  // shown, the note tells the reader that the rest was held back on purpose.
  if (traceIsOn() && tracedLength(direction, buffer, last, first) < last - first)
    traceWithEcho(work, consoleTls, "NOTE: Trace truncated for CAUT");
}

// Serves read and peek alike. `received` is followed only in the output form, but after a failure
// too, so it must point to an initialised count.
auto readLine(Work* work, Handle socket, const char* buffer, std::int32_t size,
              const std::int32_t* received) {
  return [=](const char* name, const char* side) {
    if (isInput(side))
      traceWithEcho(work, consoleTls,
                    "%s: input: htv_soc_handle=0x%p, pBufferForData=0x%p, nMaxBytes=%d, pnBytesReceived=0x%p",
                    name, socket, address(buffer), size, address(received));
    else
      traceWithEcho(work, consoleTls,
                    "%s: output: htv_soc_handle=0x%p, pBufferForData=0x%p, nMaxBytes=%d, pnBytesReceived=%p, "
                    "nBytesReceived=%d",
                    name, socket, address(buffer), size, address(received), *received);
  };
}

// The first `held` bytes of the buffer are data from before; new data goes behind them, and `size`
// is the room of the whole buffer. With 8 held and a size of 100, the toolkit is offered 92 bytes
// from offset 8.
std::int32_t cciHtvSecureSocRead(Work* work, CONV* conversation, char* buffer, std::int32_t held,
                                 std::int32_t size, std::int32_t* received) {
  const Handle socket = conversation->SecureHandle;
  const auto status =
      traced(work, htvSecureSocRead, "htv_secure_soc_read", AfterFailure::sameLine,
             readLine(work, socket, buffer + held, size - held, received),
             [&] { return toolkit.htv_secure_soc_read(socket, buffer + held, size - held, received); });
  // The count and not the status decides, so bytes that arrive together with a code other than ok
  // are still counted and recorded. The count must therefore be meaningful after a failed call as
  // well.
  if (*received < 1) return status;
  // Use of the key is counted only when the session has a reset count above 0. There may be no
  // session at all, hence the test for null.
  if (work->pSess != nullptr && work->pSess->SSLResetCount > 0)
    countKeyUse(conversation, static_cast<std::uint32_t>(*received));
  // With 8 bytes held and 40 received, this passes 48 as the end and 8 as the start, so only the
  // 40 new bytes count as new.
  recordClearData(work, conversation, segmentReceived, buffer, held + *received, held);
  return status;
}

// Neither records nor counts the data, so bytes that are peeked at and then read do not appear
// twice.
std::int32_t cciHtvSecureSocPeek(Work* work, CONV* conversation, char* buffer, std::int32_t size,
                                 std::int32_t* received) {
  const Handle socket = conversation->SecureHandle;
  return traced(work, htvSecureSocPeek, "htv_secure_soc_peek", AfterFailure::sameLine,
                readLine(work, socket, buffer, size, received),
                [&] { return toolkit.htv_secure_soc_peek(socket, buffer, size, received); });
}

std::int32_t cciHtvSecureSocWrite(Work* work, CONV* conversation, const char* data, std::int32_t length,
                                  std::int32_t* written) {
  const Handle socket = conversation->SecureHandle;
  // *written is read only after the call, but whatever its status, so the caller should initialise
  // it.
  const auto line = [&](const char* name, const char* side) {
    if (isInput(side))
      traceWithEcho(
          work, consoleTls,
          "%s: input: htv_soc_handle=0x%p, pBytesToWrite=0x%p, nBytesToWrite=%d, pnBytesWritten=0x%p", name,
          socket, address(data), length, address(written));
    else
      traceWithEcho(work, consoleTls,
                    "%s: output: htv_soc_handle=0x%p, pBytesToWrite=0x%p, nBytesToWrite=%d, "
                    "pnBytesWritten=0x%p, nBytesWritten=%d",
                    name, socket, address(data), length, address(written), *written);
  };
  // Recorded before the call, so the trace holds the data even if the write fails or does not
  // return. It covers the full length, also when fewer bytes are written, and a repeated call
  // records its data again.
  recordClearData(work, conversation, segmentSent, data, length, 0);
  return traced(work, htvSecureSocWrite, "htv_secure_soc_write", AfterFailure::sameLine, line,
                [&] { return toolkit.htv_secure_soc_write(socket, data, length, written); });
}

// ---- The toolkit's trace ----

std::int32_t cciHtvStartTrace(Work* work, const char* file, std::uint32_t options, std::uint32_t components,
                              std::uint32_t events, std::int32_t fileSize, std::int32_t fileCount) {
  // Does not use traced, as there is only an input line; the status shows in the function trace
  // alone. The check comes before that line, so a refused start is not traced as if it had been
  // tried.
  FunctionTrace trace(componentCommunications, htvStartTrace);
  if (refuseWithoutToolkit(htvStartTrace)) return trace.result(toolkitNotUsable);
  traceWithEcho(
      work, consoleTls,
      "htv_start_trace_ext: input: tracefile=%s, opts=0x%x, copts=0x%x, eopts=0x%x, fsize=%d, fnum=%d", file,
      options, components, events, fileSize, fileCount);
  return trace.result(toolkit.htv_start_trace_ext(file, options, components, events, fileSize, fileCount));
}

// The work area is not needed, but the parameter stays because the table's entry is called with
// it.
std::int32_t cciHtvStopTrace(Work*) {
  FunctionTrace trace(componentCommunications, htvStopTrace);
  // The conditional calls the entry point only when the toolkit is usable.
  return trace.result(refuseWithoutToolkit(htvStopTrace) ? toolkitNotUsable : toolkit.htv_stop_trace());
}

}  // namespace

// Builds the full table locally and then assigns it in one go. It can run before the toolkit is
// loaded and need not run again after a reload, because the wrappers look up the entry points at
// each call.
void fillTracedCalls() {
  TracedCalls calls{.EyeCatcher = {},
                    .EnvironmentOpen = cciHtvEnvironmentOpen,
                    .AttributeSetBuffer = cciHtvAttributeSetBuffer,
                    .AttributeGetBuffer = cciHtvAttributeGetBuffer,
                    .AttributeGetNumericValue = cciHtvAttributeGetNumericValue,
                    .AttributeSetNumericValue = cciHtvAttributeSetNumericValue,
                    .AttributeSetEnum = cciHtvAttributeSetEnum,
                    .AttributeGetEnum = cciHtvAttributeGetEnum,
                    .GetCertByLabel = cciHtvGetCertByLabel,
                    .EnvironmentInit = cciHtvEnvironmentInit,
                    .SecureSocOpen = cciHtvSecureSocOpen,
                    .AttributeSetCallback = cciHtvAttributeSetCallback,
                    .SecureSocInit = cciHtvSecureSocInit,
                    .AttributeGetCertInfo = cciHtvAttributeGetCertInfo,
                    .SecureSocWrite = cciHtvSecureSocWrite,
                    .SecureSocRead = cciHtvSecureSocRead,
                    .SecureSocClose = cciHtvSecureSocClose,
                    .StartTrace = cciHtvStartTrace,
                    .StopTrace = cciHtvStopTrace,
                    .EnvironmentClose = cciHtvEnvironmentClose,
                    .SecureSocMisc = cciHtvSecureSocMisc,
                    .EnvironmentMisc = cciHtvEnvironmentMisc,
                    .SecureSocPeek = cciHtvSecureSocPeek};
  // The assignment below replaces the whole structure, so the eye-catcher already in the table is
  // carried over first. Without this it would become NULs.
  std::ranges::copy(cciHtvFuncs.EyeCatcher, calls.EyeCatcher);
  cciHtvFuncs = calls;
}

}  // namespace kx
