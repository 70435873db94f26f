// A command goes to the queue of a command server, and its replies come back on a queue of the run.
//
// The server takes escape commands and answers with responses, or takes plain texts and answers with sets of
// texts. Each function raises the run's return code for what fails in it.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

inline bool takesTextCommands(const CommandServerContext& context) {
  return (context.Parms->Flags & KXCMD_TEXT_COMMAND_SERVER) != 0;
}

// 0, or the message that it has printed.
std::int32_t uscOpenCommandQueues(CommandServerContext* context);
// 0, or the reason of the first close that failed.
std::int32_t uscCloseCommandQueues(CommandServerContext* context);

// 0, or the reason of the put.
std::int32_t uscPutEscapeCommand(CommandServerContext* context, std::string_view text);
std::int32_t uscPutStringCommand(CommandServerContext* context, std::string_view text);

constexpr std::int32_t furtherSetFollows = 2;
constexpr std::int32_t repliesLate = 0x8416;
constexpr std::int32_t repliesUnreadable = 0x20009510;

struct RepliesOutcome {
  std::int32_t result = 0;          // or one of the three above; the last two are messages
  std::int32_t reason = KXRC_NONE;  // of the get that failed
};

// They print the replies to the command that was put last, and count it. With `announce` the replies are told
// to be those of an earlier command.
RepliesOutcome uscGetPCFReplies(CommandServerContext* context, bool announce);
RepliesOutcome uscGetStringReplies(CommandServerContext* context, bool announce);

// Prints whatever is left on the reply queue. Gives the number of groups of replies that were whole.
std::int32_t uscDrainReplies(CommandServerContext* context);

// For a put or a get that has failed. Some reasons end the run.
void noteFailedVerb(CommandServerContext* context, std::int32_t reason, std::int32_t returnCode);

}  // namespace kx
