// The pending error of a thread or of a conversation, with what its message needs.
#pragma once

#include <cstdint>
#include <source_location>

#include "platform/common/result_codes.h"
#include "platform/common/thread_context.h"

namespace kx {

struct Work;
struct ConversationMemory;

constexpr ResultCode channelNoStorage = resultCode(0x20009211);
constexpr ResultCode conversationBroken = resultCode(0x20009213);

// Bit of RERR::Flags.
constexpr std::uint32_t errorReported = 0x1;  // written to the error log already

struct RERR {
  char EyeCatcher[4]{'R', 'E', 'R', 'R'};
  ResultCode Code = 0;  // 0 when nothing is pending
  std::int32_t Numbers[2]{};
  char Texts[3][264]{};  // each ends with a NUL
  char Source[232]{};
  std::int32_t Line = 0;
  std::uint32_t Recorded = 0;  // tells this failure from every other one; copies keep it
  std::uint32_t Flags = 0;
};

// Makes this the pending error; the last one wins. Texts end at their first NUL and are cut to fit. Gives
// the code back for the caller to return:
//   return rrxError2(&work->Error, code, {.number = {10060}, .text = {channel, peer, "recv()"}});
ResultCode rrxError2(RERR* error, ResultCode code, const MessageInserts& inserts = {},
                     std::source_location place = std::source_location::current());

// The same for a conversation, whose error several threads may record and read at once.
ResultCode cciReportError2(ConversationMemory* memory, ResultCode code, const MessageInserts& inserts = {},
                           std::source_location place = std::source_location::current());
// A copy of the conversation's pending error.
RERR pendingError(const ConversationMemory* memory);

// Makes the failure of a conversation the thread's pending error: with everything the conversation recorded
// about this code, else as the bare code. Code 0 takes over whatever the conversation recorded. Calling it
// again on the way up changes nothing. The memory may be null.
void rriCommsError(Work* work, const ConversationMemory* memory, ResultCode code,
                   std::source_location place = std::source_location::current());

// Writes the pending error to the error log, once. It stays pending.
void rrxReportError(RERR* error);

// What a failure record or a message shows of the error. The texts lie in the block.
MessageInserts errorInserts(const RERR& error);

}  // namespace kx
