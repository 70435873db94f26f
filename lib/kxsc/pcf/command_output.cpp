/*
 * Brings the output of a command run to its destination. Text gathers in the context's OutputLine,
 * and uscOutputLine sends it on by the context's state: to the reply queue unless contextPrints is
 * set, else into HeldOutput while an OutputHold lives, else straight to the OutStream of Parms.
 * Printing goes through uscEchoCommand, which locks the stream and sets the text in lines or in
 * two columns. Message texts come from the catalogue through catalogueText.
 */
#include "lib/kxsc/pcf/command_output.h"

#include "lib/kxi/exported_verbs.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr std::size_t columnWidth = 41;
// Either of these two bytes ends a line.
constexpr std::string_view lineEnds = "\n\xFF";

// One text takes many small writes. The lock keeps other threads' output from coming between them,
// and as the same thread may take it again, the writes inside do not block.
class StreamLock {
 public:
  explicit StreamLock(std::FILE* stream) : stream_(stream) { flockfile(stream_); }
  ~StreamLock() { funlockfile(stream_); }
  StreamLock(const StreamLock&) = delete;
  StreamLock& operator=(const StreamLock&) = delete;

 private:
  std::FILE* stream_;
};

void print(std::FILE* stream, std::string_view text) {
  if (!text.empty()) std::fwrite(text.data(), 1, text.size(), stream);
}

std::string_view withoutReturn(std::string_view line) {
  return line.ends_with('\r') ? line.substr(0, line.size() - 1) : line;
}

void printLines(std::FILE* stream, std::string_view text) {
  // Ends only where no line end is left, so a text that ends with one gives an empty line behind
  // it: "a\n" prints "a" and a blank line.
  for (;;) {
    const auto end = text.find_first_of(lineEnds);
    print(stream, withoutReturn(text.substr(0, end)));
    print(stream, "\n");
    if (end == std::string_view::npos) return;
    text.remove_prefix(end + 1);
  }
}

// ---- Two columns ----

std::size_t closingOf(std::string_view line, std::size_t open) {
  // Nested pairs are counted, so for "A(b(c)d)" the last parenthesis is found. Where `open` is
  // npos the loop does not run, and the result is npos too.
  int depth = 0;
  for (auto at = open; at < line.size(); ++at) {
    if (line[at] == '(') ++depth;
    if (line[at] == ')' && --depth == 0) return at;
  }
  return std::string_view::npos;
}

// An item ends with its line, or with its first pair of parentheses. Gives how much of the text it took.
std::size_t takeItem(std::string_view text, std::string* item) {
  const auto line = text.substr(0, text.find_first_of(lineEnds));
  const auto open = line.find('(');
  const auto close = closingOf(line, open);
  if (close == std::string_view::npos) {
    *item = withoutReturn(line);
    // Counts a carriage return that the item has lost, so that the caller lands on the line end
    // itself.
    return line.size();
  }
  // Blanks just inside the parentheses go: "CHANNEL( A )" becomes "CHANNEL(A)".
  item->assign(line.substr(0, open + 1)).append(trimmed(line.substr(open + 1, close - open - 1), " ")) += ')';
  return close + 1;
}

void printColumns(std::FILE* stream, std::string_view text) {
  bool leftWaits = false;
  for (std::string item;;) {
    const auto taken = takeItem(text, &item);
    // An item of up to 41 characters still fits on the right; a longer one must begin a line of
    // its own.
    if (leftWaits && item.size() > columnWidth) print(stream, "\n");
    // Only an item of 40 characters or fewer waits on the left, so that at least one blank stands
    // before the right column.
    leftWaits = !leftWaits && item.size() < columnWidth;
    if (leftWaits)
      item.resize(columnWidth, ' ');
    else
      item += '\n';
    print(stream, item);
    if (taken == text.size()) break;
    // Drops the one character that separates two items, a blank or a line end.
    text.remove_prefix(taken + 1);
  }
  // Ends a half-filled line first, so that one empty line closes the text in either case.
  print(stream, leftWaits ? "\n\n" : "\n");
}

std::int32_t putAsResponse(CommandServerContext* context) {
  // Takes only the header of Response; its parameters are not sent, and Response itself stays as
  // it is.
  PcfWriter response(context->Response.header());
  writeEscapeText(&response, context->OutputLine);
  std::int32_t compCode = KXCC_OK;
  std::int32_t reason = KXRC_NONE;
  reqKXPUT(context->ConnectionHandle, context->ReplyQueue, context->ReplyDescriptor, context->ReplyPutOptions,
           static_cast<std::int32_t>(response.message().size()), response.message().data(), nullptr,
           &compCode, &reason);
  return reason;
}

}  // namespace

std::string catalogueText(std::uint32_t message, int option, const MessageInserts& inserts) {
  // Zeroed, so that the result is an empty string should neither call below write a text. A
  // message cut to the buffer's size is still used.
  char text[500]{};
  const auto result = xcsGetMessage(message, option, inserts, text, sizeof text);
  if (result != rcOk && result != rcMessageCut)
    xcsGetMessage(messageUnknownResult, option, {.number = {static_cast<std::int32_t>(message)}, .text = {}},
                  text, sizeof text);
  return text;
}

int messageOptionOf(const CommandServerContext& context) {
  return (context.Flags & contextMessageOption) != 0 ? optionWithNumber | contextMessageOption
                                                     : optionWithNumber;
}

std::string_view withoutLineEnd(std::string_view text) {
  return withoutReturn(text.ends_with('\n') ? text.substr(0, text.size() - 1) : text);
}

void uscEchoCommand(std::FILE* stream, std::string_view text, Layout layout) {
  if (stream == nullptr) return;
  const StreamLock lock(stream);
  if (layout == Layout::lines)
    printLines(stream, text);
  else
    printColumns(stream, text);
}

std::int32_t uscOutputLine(CommandServerContext* context) {
  if ((context->Flags & contextPrints) == 0) return putAsResponse(context);
  // A copy is kept, because the next output overwrites OutputLine.
  if (context->HeldOutput)
    context->HeldOutput->push_back(context->OutputLine);
  else if (context->Parms != nullptr)
    uscEchoCommand(context->Parms->OutStream, context->OutputLine);
  return 0;
}

OutputHold::~OutputHold() {
  // Prints in the order of collection, then drops the collection so that later output is printed
  // at once. Only one hold may live on a context at a time: a second would empty the collection of
  // the first and leave it none to print.
  if (context_->Parms != nullptr)
    for (const auto& output : *context_->HeldOutput) uscEchoCommand(context_->Parms->OutStream, output);
  context_->HeldOutput.reset();
}

}  // namespace kx
