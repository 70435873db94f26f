// The messages that an administrator reads: texts with inserts, and the error log.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/common/thread_context.h"

namespace kx {

// Message codes hold the severity in the high half and the number in the low one; only the number is looked
// up.

// Bits of the option of xcsGetMessage.
constexpr int messageWithoutNumber = 0x1;   // leaves out the leading "ZVTnnnn: "
constexpr int messageWithoutLineEnd = 0x4;  // leaves out the closing CR LF

// Gives the text of a message with its inserts, always closed by a NUL. rcMessageCut when it had to be cut to
// fit, rcNoSuchValue when the number has no text.
ResultCode xcsGetMessage(std::uint32_t message, int option, const MessageInserts& inserts, char* buffer,
                         std::size_t size, int = 0, int = 0) noexcept;

// Fills the markers of a text that the caller supplies, by the rules of the catalogue.
ResultCode xcsReplaceInserts(const char* text, const MessageInserts& inserts, char* buffer,
                             std::size_t size) noexcept;

// Writes a message to the error log. A log that cannot be written fails nobody.
void writeErrorLog(ResultCode message, const MessageInserts& inserts, SourcePlace place) noexcept;

// The same; pool and option have no effect.
inline void xcsDisplayMessageForSubpoolError(SubPool, ResultCode message, const MessageInserts& inserts,
                                             std::uint32_t, SourcePlace place = {}) noexcept {
  writeErrorLog(message, inserts, place);
}

// Writes the message into the trace, as a line of the function.
void xtr_message(int component, int function, int error, std::uint32_t message,
                 const MessageInserts& inserts) noexcept;

}  // namespace kx
