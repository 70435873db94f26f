/*
 * Fills error blocks, passes them from a conversation to a thread and logs them. cciReportError2
 * and pendingError write and copy a conversation's block under one lock, while a thread's own
 * block is used without it. rriCommsError joins the two and relies on the number in Recorded to
 * recognise a failure that the thread has already.
 */
#include "platform/channel/channel_error_block.h"

#include <atomic>
#include <mutex>
#include <string_view>

#include "platform/channel/conversation_buffers.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/message_catalogue.h"

namespace kx {
namespace {

// Only has to give different numbers, not to order other memory, hence the relaxed addition. The
// first failure gets 1, so 0 marks a block that was never filled.
std::atomic<std::uint32_t> errorsRecorded{0};

// One lock for the error blocks of all conversations: it is taken only when something fails.
constinit std::mutex conversationErrors;

template <std::size_t Size>
void copyText(std::string_view text, char (&field)[Size]) {
  // Without a NUL find gives npos, and substr keeps the whole text.
  text = text.substr(0, text.find('\0'));
  field[text.copy(field, Size - 1)] = '\0';
}

std::string_view fileName(std::string_view path) {
  // Without a slash npos + 1 is 0, which keeps the whole path.
  return path.substr(path.find_last_of('/') + 1);
}

}  // namespace

ResultCode rrxError2(RERR* error, ResultCode code, const MessageInserts& inserts,
                     std::source_location place) {
  RERR record;  // built apart, since the texts may lie in the old one
  record.Code = code;
  for (int i = 0; i < 2; ++i) record.Numbers[i] = inserts.number[i];
  for (int i = 0; i < 3; ++i) copyText(inserts.text[i], record.Texts[i]);
  copyText(fileName(place.file_name()), record.Source);
  record.Line = static_cast<std::int32_t>(place.line());
  record.Recorded = errorsRecorded.fetch_add(1, std::memory_order_relaxed) + 1;
  *error = record;
  return code;
}

ResultCode cciReportError2(ConversationMemory* memory, ResultCode code, const MessageInserts& inserts,
                           std::source_location place) {
  const std::lock_guard lock(conversationErrors);
  return rrxError2(&memory->Error, code, inserts, place);
}

RERR pendingError(const ConversationMemory* memory) {
  const std::lock_guard lock(conversationErrors);
  return memory->Error;
}

void rriCommsError(Work* work, const ConversationMemory* memory, ResultCode code,
                   std::source_location place) {
  const RERR recorded = memory != nullptr ? pendingError(memory) : RERR{};
  if (recorded.Code != 0 && (code == 0 || code == recorded.Code)) {
    // The copy that the thread has already may be marked as reported.
    if (recorded.Recorded != work->Error.Recorded) work->Error = recorded;
    return;
  }
  // Reached when the conversation has nothing about this code. If the thread has the same code
  // pending, its block stays, since a bare code would wipe out its texts.
  if (code != 0 && code != work->Error.Code) rrxError2(&work->Error, code, {}, place);
}

void rrxReportError(RERR* error) {
  if (error->Code == 0 || (error->Flags & errorReported) != 0) return;
  // Logs the place where the error was recorded, not that of this call.
  writeErrorLog(error->Code, errorInserts(*error), {error->Source, error->Line});
  error->Flags |= errorReported;
}

MessageInserts errorInserts(const RERR& error) {
  return {.number = {error.Numbers[0], error.Numbers[1]},
          .text = {error.Texts[0], error.Texts[1], error.Texts[2]}};
}

}  // namespace kx
