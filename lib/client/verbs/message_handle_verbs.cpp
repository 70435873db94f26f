// The verbs for message handles and their properties. None of them talks to the queue manager.
#include <algorithm>
#include <string>

#include "lib/client/verbs/verb_implementations.h"
#include "lib/client/verbs/verb_trace.h"
#include "platform/utilities/message_handle_parameter_checks.h"
#include "platform/utilities/message_handle_properties.h"
#include "platform/utilities/message_handles.h"

namespace kx {
namespace {

constexpr VerbKind createHandleVerb{.function = 642, .history = 0x0B};
constexpr VerbKind deleteHandleVerb{.function = 643, .history = 0x0D};
constexpr VerbKind setVerb{.function = 644, .history = 0x0F};
constexpr VerbKind inquireVerb{.function = 645, .history = 0x11};
constexpr VerbKind deleteVerb{.function = 646, .history = 0x13};
constexpr VerbKind fromBufferVerb{.function = 647, .history = 0x15};
constexpr VerbKind toBufferVerb{.function = 650, .history = 0x17};

// ---- What they all do ----

bool isThreadKnown() {
  const ThreadControlBlock* thread = xihQueryThreadEntry2();
  return thread != nullptr && thread->workArea != nullptr &&
         (thread->workArea->Flags & workClientThread) != 0;
}

// False when the verb has failed. Only a thread that has issued other verbs may do without a connection.
bool begin(VerbFrame& verb, KXHCONN hconn, std::int32_t reasonOnUnknownThread = KXRC_CONNECTION_BROKEN) {
  if (hconn == KXHCONN_UNBOUND && !isThreadKnown()) {
    verb.fail(reasonOnUnknownThread);
    return false;
  }
  if (!enterVerb(verb)) return false;
  if (hconn == KXHCONN_UNBOUND)
    beginWithoutConnection(verb);
  else
    lockConnection(verb, hconn);
  return !verb.failed();
}

// The operation gets the connection's handles, or none for those of the process.
template <typename Operation>
void operate(VerbFrame& verb, const Operation& operation) {
  if (verb.connection == nullptr || isAvailable(verb))
    catchExceptions(
        verb, [&] { operation(verb.connection != nullptr ? &verb.connection->MessageHandles : nullptr); });
  noteEnd(verb);
}

// ---- Trace ----

void traceCall(const VerbFrame& verb, const char* name, KXHCONN hconn, const KXHMSG* handle) {
  traceStart(verb, name);
  traceNumber(verb, "Hconn:", hconn);
  if (handle != nullptr) traceStructure(verb, "Hmsg", handle);
}

void traceName(const VerbFrame& verb, const KXCHARV* name) {
  traceStructure(verb, "Name", name);
  traceString(verb, "Actual Name:", name, *name);
}

void traceParameters(const VerbFrame& verb, std::initializer_list<std::string_view> names, const char* kind) {
  constexpr std::size_t column = 14;
  for (const std::string_view name : names)
    traceText(verb, std::string(name).append(column - name.size(), ' ') + ": " + kind + " Parm");
}

void traceOutputs(const VerbFrame& verb, std::initializer_list<std::string_view> names = {}) {
  traceParameters(verb, names, "Output");
  traceOutcomeToCome(verb);
}

void traceReturn(const VerbFrame& verb, const char* name, std::initializer_list<std::string_view> inputs) {
  traceEnd(verb, name);
  traceParameters(verb, inputs, "Input ");
}

void traceBytes(const VerbFrame& verb, std::string_view title, const void* data, std::int32_t length) {
  traceText(verb, title);
  traceMessage(verb, data, length);
}

// What the verb has left in the application's buffer.
void traceResult(const VerbFrame& verb, std::string_view title, const void* buffer, std::int32_t room,
                 const std::int32_t* dataLength) {
  if (!verb.failed()) traceBytes(verb, title, buffer, std::min(room, *dataLength));
  traceStructure(verb, "DataLength", dataLength);
  traceOutcome(verb);
}

}  // namespace

// ---- Handles ----

void rreqKXCRTMH(KXHCONN hconn, KXCMHO* options, KXHMSG* handle, std::int32_t* compCode,
                 std::int32_t* reason) {
  VerbFrame verb{createHandleVerb, compCode, reason};
  if (!begin(verb, hconn, KXRC_CONNECTION_HANDLE_INVALID)) return;
  zstKXCRTMH_CheckParms(options, handle, compCode, reason);
  if (verb.failed()) return;
  noteStart(verb, options->Options);
  if (traceIsOn()) {
    traceCall(verb, "KXCRTMH", hconn, nullptr);
    traceStructure(verb, "CrtMsgHOpts", options);
    traceOutputs(verb, {"Hmsg"});
  }

  operate(verb, [&](HandleContext* handles) { zstCreateMessageHandle(handles, handle, compCode, reason); });

  if (!traceIsOn()) return;
  traceReturn(verb, "KXCRTMH", {"Hconn", "CrtMsgHOpts"});
  traceStructure(verb, "Hmsg", handle);
  traceOutcome(verb);
}

void rreqKXDLTMH(KXHCONN hconn, KXHMSG* handle, KXDMHO* options, std::int32_t* compCode,
                 std::int32_t* reason) {
  VerbFrame verb{deleteHandleVerb, compCode, reason};
  if (!begin(verb, hconn)) return;
  zstKXDLTMH_CheckParms(handle, options, compCode, reason);
  if (verb.failed()) return;
  noteStart(verb, options->Options);
  if (traceIsOn()) {
    traceCall(verb, "KXDLTMH", hconn, handle);
    traceStructure(verb, "DltMsgHOpts", options);
    traceOutputs(verb);
  }

  operate(verb, [&](HandleContext* handles) { zstDeleteMessageHandle(handles, handle, compCode, reason); });

  if (!traceIsOn()) return;
  traceReturn(verb, "KXDLTMH", {"Hconn", "DltMsgHOpts"});
  traceStructure(verb, "Hmsg", handle);
  traceOutcome(verb);
}

// ---- Properties ----

void rreqKXSETMP(KXHCONN hconn, KXHMSG handle, KXSMPO* options, KXCHARV* name, KXPD* descriptor,
                 std::int32_t type, std::int32_t valueLength, const void* value, std::int32_t* compCode,
                 std::int32_t* reason) {
  VerbFrame verb{setVerb, compCode, reason};
  if (!begin(verb, hconn)) return;
  std::string normalised;
  std::int32_t ccsid = 0;
  catchExceptions(verb, [&] {
    zstKXSETMP_CheckParms(options, name, &normalised, descriptor, type, valueLength, value, &ccsid, compCode,
                          reason);
  });
  if (verb.failed()) return;
  noteStart(verb, options->Options);
  if (traceIsOn()) {
    traceCall(verb, "KXSETMP", hconn, &handle);
    traceStructure(verb, "SetPropOpts", options);
    traceName(verb, name);
    traceStructure(verb, "PropDesc", descriptor);
    traceNumber(verb, "Type:", type);
    traceNumber(verb, "Valuelength:", valueLength);
    traceBytes(verb, "Value:", value, valueLength);
    traceOutputs(verb);
  }

  operate(verb, [&](HandleContext* handles) {
    zstSetMessageProperty(handles, handle, options, normalised, descriptor, type, valueLength, ccsid, value,
                          compCode, reason);
  });

  if (!traceIsOn()) return;
  traceReturn(verb, "KXSETMP",
              {"Hconn", "Hmsg", "SetPropOpts", "Name", "PropDesc", "Type", "Valuelength", "Value"});
  traceOutcome(verb);
}

void rreqKXINQMP(KXHCONN hconn, KXHMSG handle, KXIMPO* options, KXCHARV* name, KXPD* descriptor,
                 std::int32_t* type, std::int32_t valueLength, void* value, std::int32_t* dataLength,
                 std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{inquireVerb, compCode, reason};
  if (!begin(verb, hconn)) return;
  std::string normalised;
  std::int32_t ccsid = 0;
  catchExceptions(verb, [&] {
    zstKXINQMP_CheckParms(options, name, &normalised, type, valueLength, value, dataLength, &ccsid, compCode,
                          reason);
  });
  if (verb.failed()) return;
  noteStart(verb, options->Options);
  if (traceIsOn()) {
    traceCall(verb, "KXINQMP", hconn, &handle);
    traceStructure(verb, "InqPropOpts", options);
    traceName(verb, name);
    traceStructure(verb, "Type", type);
    traceNumber(verb, "Valuelength:", valueLength);
    traceOutputs(verb, {"PropDesc", "Value", "DataLength"});
  }

  operate(verb, [&](HandleContext* handles) {
    zstInquireMessageProperty(handles, handle, options, normalised, descriptor, type, valueLength, ccsid,
                              value, dataLength, compCode, reason);
  });

  if (!traceIsOn()) return;
  traceReturn(verb, "KXINQMP", {"Hconn", "Hmsg", "Name", "Valuelength"});
  traceStructure(verb, "InqPropOpts", options);
  traceStructure(verb, "PropDesc", descriptor);
  traceStructure(verb, "Type", type);
  traceResult(verb, "Value:", value, valueLength, dataLength);
}

void rreqKXDLTMP(KXHCONN hconn, KXHMSG handle, KXDMPO* options, KXCHARV* name, std::int32_t* compCode,
                 std::int32_t* reason) {
  VerbFrame verb{deleteVerb, compCode, reason};
  if (!begin(verb, hconn)) return;
  std::string normalised;
  catchExceptions(verb, [&] { zstKXDLTMP_CheckParms(options, name, &normalised, compCode, reason); });
  if (verb.failed()) return;
  noteStart(verb, options->Options);
  if (traceIsOn()) {
    traceCall(verb, "KXDLTMP", hconn, &handle);
    traceStructure(verb, "DltPropOpts", options);
    traceName(verb, name);
    traceOutputs(verb);
  }

  operate(verb, [&](HandleContext* handles) {
    zstDeleteMessageProperty(handles, handle, normalised, compCode, reason);
  });

  if (!traceIsOn()) return;
  traceReturn(verb, "KXDLTMP", {"Hconn", "Hmsg", "DltPropOpts", "Name"});
  traceOutcome(verb);
}

// ---- Properties as a header in front of data ----

void rreqKXBUFMH(KXHCONN hconn, KXHMSG handle, KXBMHO* options, KXMD* md, std::int32_t bufferLength,
                 void* buffer, std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason) {
  VerbFrame verb{fromBufferVerb, compCode, reason};
  if (!begin(verb, hconn)) return;
  zstKXBUFMH_CheckParms(options, md, bufferLength, buffer, dataLength, compCode, reason);
  if (verb.failed()) return;
  noteStart(verb, options->Options);
  if (traceIsOn()) {
    traceCall(verb, "KXBUFMH", hconn, &handle);
    traceStructure(verb, "BufMsgHOpts", options);
    traceStructure(verb, "MsgDesc", md);
    traceNumber(verb, "BufferLength:", bufferLength);
    traceBytes(verb, "Buffer:", buffer, bufferLength);
    traceOutputs(verb, {"DataLength"});
  }

  operate(verb, [&](HandleContext* handles) {
    zstKXRFH2ToProperties(handles, handle, options, md, bufferLength, buffer, dataLength, compCode, reason);
  });

  if (!traceIsOn()) return;
  traceReturn(verb, "KXBUFMH", {"Hconn", "Hmsg", "BufMsgHOpts", "BufferLength"});
  traceStructure(verb, "MsgDesc", md);
  traceResult(verb, "Buffer:", buffer, bufferLength, dataLength);
}

void rreqKXMHBUF(KXHCONN hconn, KXHMSG handle, KXMHBO* options, KXCHARV* name, KXMD* md,
                 std::int32_t bufferLength, void* buffer, std::int32_t* dataLength, std::int32_t* compCode,
                 std::int32_t* reason) {
  VerbFrame verb{toBufferVerb, compCode, reason};
  if (!begin(verb, hconn)) return;
  std::string normalised;
  catchExceptions(verb, [&] {
    zstKXMHBUF_CheckParms(options, name, &normalised, md, bufferLength, buffer, dataLength, compCode, reason);
  });
  if (verb.failed()) return;
  noteStart(verb, options->Options);
  if (traceIsOn()) {
    traceCall(verb, "KXMHBUF", hconn, &handle);
    traceStructure(verb, "MsgHBufOpts", options);
    traceName(verb, name);
    traceStructure(verb, "MsgDesc", md);
    traceNumber(verb, "BufferLength:", bufferLength);
    traceOutputs(verb, {"Buffer", "DataLength"});
  }

  operate(verb, [&](HandleContext* handles) {
    zstPropertiesToKXRFH2(handles, handle, normalised, md, bufferLength, buffer, dataLength, compCode,
                          reason);
  });

  if (!traceIsOn()) return;
  traceReturn(verb, "KXMHBUF", {"Hconn", "Hmsg", "MsgHBufOpts", "Name", "BufferLength"});
  traceStructure(verb, "MsgDesc", md);
  traceResult(verb, "Buffer:", buffer, bufferLength, dataLength);
}

}  // namespace kx
