// How the TLS layer traces and reports.
#pragma once

#include <algorithm>
#include <cstdint>
#include <source_location>
#include <string>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/comms/tls/tls_functions.h"
#include "lib/comms/tls/tls_results.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"
#include "platform/toolkit/toolkit_interface.h"

namespace kx {

// ---- Traces ----

inline bool tlsLinesAreOn(const Work* work) {
  return traceIsOn() ||
         ((work->Flags & workConsoleTrace) != 0 && (work->ConsoleTraceOptions & consoleTls) != 0);
}

// For "%p".
inline const void* address(const void* pointer) {
  return pointer;
}

inline const char* trueOrFalse(bool value) {
  return value ? "TRUE" : "FALSE";
}

// Starts and stops the toolkit's own trace with the word "tls" of ours. A failure is only a warning.
std::int32_t cciSslCheckTrace(Work* work, CONV* conversation);

// ---- Messages ----

// Fills a fixed field with the text, cut to fit, and NULs.
template <std::size_t size>
void storeWithNuls(char (&field)[size], std::string_view text) {
  std::fill(field + text.copy(field, size), field + size, '\0');
}

// "????" without a session or a definition.
std::string_view channelOfSession(const Work* work);
// The partner, or where the channel is to go. This may take a look-up, so ask for it only after a failure.
std::string connectionNameOf(Work* work, CONV* conversation);

// Makes the failure of a toolkit call the conversation's pending error, and gives the code that the operation
// returns. 0 for htv::ok. Without a conversation nothing is reported.
std::int32_t cciSslReportError(Work* work, CONV* conversation, std::int32_t status, std::string_view call,
                               std::string_view extra = {},
                               std::source_location place = std::source_location::current());

// The attributes of an environment or a secure socket, with their failures reported under the given text.
struct Attributes {
  std::int32_t setText(htv::BufferAttribute attribute, const char* text, const char* call) const {
    return setBuffer(attribute, text, 0, call);
  }
  std::int32_t setBuffer(htv::BufferAttribute attribute, const char* data, std::size_t length,
                         const char* call) const;
  std::int32_t setNumber(htv::NumericAttribute attribute, std::int32_t value, const char* call) const;
  std::int32_t setEnum(htv::EnumAttribute attribute, htv::EnumValue value, const char* call) const;
  std::int32_t setCallback(htv::CallbackAttribute attribute, const void* callback, const char* call) const;
  // Empty when it is not set. The text stays the toolkit's.
  std::int32_t getText(htv::BufferAttribute attribute, std::string_view* text, const char* call) const;

  Work* work;
  CONV* conversation;
  htv::Handle handle;
};

Attributes environmentAttributes(Work* work, CONV* conversation);
inline Attributes socketAttributes(Work* work, CONV* conversation) {
  return {work, conversation, conversation->SecureHandle};
}

// The same read without a report: the toolkit's code.
std::int32_t readToolkitText(Work* work, htv::Handle handle, htv::BufferAttribute attribute,
                             std::string_view* text);
// The toolkit's code for a look-up in the environment's repository.
std::int32_t lookUpLabel(Work* work, const char* label);

}  // namespace kx
