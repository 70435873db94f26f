// Where everything goes that a command run shows.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "lib/kxsc/pcf/command_context.h"
#include "platform/common/thread_context.h"

namespace kx {

constexpr std::uint32_t messageUnknownResult = 0x20008101;
constexpr std::uint32_t messageNoStorage = 0x20008103;

// Options of the catalogue. Both leave the line end behind the text.
constexpr int optionWithNumber = 2;
constexpr int optionWithoutNumber = 3;

// The text of a message, or else that of 8101 with the message's number. At most 499 characters.
std::string catalogueText(std::uint32_t message, int option, const MessageInserts& inserts = {});
// The option for messages in responses: with their number and their line end.
int messageOptionOf(const CommandServerContext& context);
std::string_view withoutLineEnd(std::string_view text);

enum class Layout { lines, twoColumns };

// In one piece, under the stream's lock. A null stream takes nothing.
void uscEchoCommand(std::FILE* stream, std::string_view text, Layout layout = Layout::lines);

// Prints OutputLine, or puts it on the reply queue under the header of Response. 0, or the put's reason.
std::int32_t uscOutputLine(CommandServerContext* context);

inline std::int32_t outputText(CommandServerContext* context, std::string text) {
  context->OutputLine = std::move(text);
  return uscOutputLine(context);
}

// Holds the printing back until it ends, so that nothing waits for the output while a table is locked.
class OutputHold {
 public:
  explicit OutputHold(CommandServerContext* context) : context_(context) { context_->HeldOutput.emplace(); }
  ~OutputHold();
  OutputHold(const OutputHold&) = delete;
  OutputHold& operator=(const OutputHold&) = delete;

 private:
  CommandServerContext* context_;
};

}  // namespace kx
