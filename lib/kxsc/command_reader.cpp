#include "lib/kxsc/command_reader.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>

#include "lib/kxsc/pcf/command_output.h"
#include "lib/kxsc/pcf/secret_masking.h"
#include "lib/kxsc/pcf/secret_parameters.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/text.h"
#include "platform/console/interrupt.h"

namespace kx {
namespace {

constexpr std::uint32_t messageInputUnreadable = 0x08A0;
constexpr std::uint32_t messageCommandTooLong = 0x8400;
constexpr std::uint32_t messageCommandCutShort = 0x8401;

constexpr std::string_view blanks = " \r\t";
constexpr std::string_view endWords[] = {"END", "EXIT", "QUIT"};

// ---- Lines ----

void uscPrintMessage(CommandToolParms* parms) {
  if (parms->PromptTemplate == nullptr || *parms->PromptTemplate == '\0') return;
  MessageInserts inserts;
  std::ranges::copy(parms->PromptInserts.Number, inserts.number);
  std::ranges::transform(parms->PromptInserts.Text, inserts.text,
                         [](const char* text) { return text == nullptr ? "" : text; });
  xcsReplaceInserts(parms->PromptTemplate, inserts, parms->Prompt, sizeof parms->Prompt);
  if (parms->OutStream == nullptr) return;
  std::fputs(parms->Prompt, parms->OutStream);
  std::fflush(parms->OutStream);
}

// A line that is far too long is cut. Its last character is kept, which tells whether the next line belongs
// to it, and the NUL before that has the command refused.
void appendTo(WipedBytes* line, char next) {
  constexpr std::size_t longestLine = 1 << 20;
  if (line->size() < longestLine) return line->push_back(next);
  if (blanks.find(next) != std::string_view::npos) return;
  line->end()[-2] = '\0';
  line->back() = next;
}

enum class LineInput { line, ended, givenUp };

// The beginning of a line is no line, unless the input ends behind it.
LineInput uscGetLine(CommandToolParms* parms, WipedBytes* line) {
  constexpr int mostFailures = 100;
  const InterruptWatch watch;
  uscPrintMessage(parms);
  line->clear();
  for (int failures = 0; failures < mostFailures;) {
    if (wasInterrupted()) return LineInput::givenUp;
    const int next = std::getc(parms->InStream);
    const int error = errno;
    if (wasInterrupted()) return LineInput::givenUp;
    if (next == '\n') {
      if (viewOf(*line).ends_with('\r')) line->pop_back();
      return LineInput::line;
    }
    if (next != EOF) {
      appendTo(line, static_cast<char>(next));
    } else if (std::feof(parms->InStream) != 0) {
      return line->empty() ? LineInput::ended : LineInput::line;
    } else {
      std::clearerr(parms->InStream);
      if (error != EINTR) ++failures;
    }
  }
  uscEchoCommand(parms->OutStream, catalogueText(messageInputUnreadable, optionWithoutNumber));
  raiseReturnCode(parms, KXCMD_COMMAND_FAILED);
  return LineInput::givenUp;
}

// ---- Commands ----

// How a line ends. Behind a plus the next line loses its leading blanks, behind a minus it keeps them.
enum class Ending { complete, plus, minus };

struct LineParts {
  std::string_view front;
  std::string_view content;  // what goes into the command
  std::string_view back;
  Ending ending = Ending::complete;
};

LineParts partsOf(std::string_view line, Ending before) {
  const auto last = line.find_last_not_of(blanks);
  if (last == std::string_view::npos) return {line, {}, {}, before};
  const char sign = line[last];
  const auto ending = sign == '+' ? Ending::plus : sign == '-' ? Ending::minus : Ending::complete;
  const auto begin = before == Ending::minus ? 0 : line.find_first_not_of(blanks);
  const auto end = ending != Ending::complete || sign == ';' ? last : line.size();
  return {line.substr(0, begin), line.substr(begin, end - begin), line.substr(end), ending};
}

// Lines that belong together. A command that was turned into comments is followed in the same way.
struct JoinedLines {
  Ending ending = Ending::complete;
  SecretMasking masking;

  // Gives the line as it may be shown.
  std::string take(const LineParts& line) {
    if (ending == Ending::complete) masking = {};
    ending = line.ending;
    return std::string(line.front).append(masking.shown(line.content)).append(line.back);
  }
};

void echo(const CommandToolParms& parms, bool beginsCommand, std::string_view line) {
  if ((parms.Flags & KXCMD_NO_ECHO) != 0) return;
  char margin[20] = "       : ";
  if (beginsCommand) std::snprintf(margin, sizeof margin, "%6ld : ", long{parms.CommandsRead} + 1);
  uscEchoCommand(parms.OutStream, margin + std::string(line));
}

bool isEndWord(std::string_view command) {
  command = fieldText(command.data(), command.size());
  return std::ranges::any_of(endWords, [&](std::string_view word) {
    return word.size() == command.size() && strncasecmp(word.data(), command.data(), word.size()) == 0;
  });
}

CommandInput refuse(CommandToolParms* parms, std::uint32_t message) {
  uscEchoCommand(parms->OutStream,
                 catalogueText(message, optionWithNumber, {.number = {longestCommand}, .text = {}}));
  return CommandInput::refused;
}

}  // namespace

CommandInput uscGetCommand(CommandToolParms* parms, WipedBytes* command) {
  WipedBytes().swap(*command);
  JoinedLines lines, comments;
  for (WipedBytes buffer;;) {
    const auto input = uscGetLine(parms, &buffer);
    const bool isContinued = lines.ending != Ending::complete;
    if (input == LineInput::ended && isContinued) return refuse(parms, messageCommandCutShort);
    if (input != LineInput::line) return CommandInput::ended;

    const auto line = viewOf(buffer);
    if (line.starts_with('*') && isContinued && lines.masking.isInSecret()) {
      echo(*parms, false, '*' + std::string(secretMask));  // it may be meant as the rest of the value
    } else if (line.starts_with('*')) {
      echo(*parms, false, '*' + comments.take(partsOf(line.substr(1), comments.ending)));
    } else if (trimmed(line, blanks).empty()) {
      echo(*parms, false, line);
    } else {
      const auto parts = partsOf(line, lines.ending);
      echo(*parms, !isContinued, lines.take(parts));
      if (command->size() <= longestCommand) append(command, parts.content);
      if (parts.ending == Ending::complete) break;
    }
  }
  const auto text = viewOf(*command);
  if (text.size() > longestCommand || text.find('\0') != std::string_view::npos)
    return refuse(parms, messageCommandTooLong);
  return isEndWord(text) ? CommandInput::ended : CommandInput::command;
}

}  // namespace kx
