#include "platform/common/message_catalogue.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <exception>
#include <string>
#include <string_view>

#include "platform/common/host_services.h"
#include "platform/common/message_texts.h"
#include "platform/common/socket_errors.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

// ---- Texts and inserts ----

constexpr std::uint32_t messageWithoutText = 0x20008101;
constexpr std::string_view unknownInsert = "????";

std::uint32_t messageNumber(std::uint32_t code) {
  return code & 0xFFFF;
}

const MessageText* findMessage(std::uint32_t code) {
  const auto texts = messageTexts();
  const auto numberOf = [](const MessageText& text) { return messageNumber(text.code); };
  const auto found = std::ranges::lower_bound(texts, messageNumber(code), {}, numberOf);
  return found != texts.end() && numberOf(*found) == messageNumber(code) ? &*found : nullptr;
}

// "ZVT9202"
std::string messageName(const MessageText& message) {
  char name[16];
  std::snprintf(name, sizeof name, "ZVT%04X", messageNumber(message.code));
  return name;
}

enum class InsertForm { decimal, hexadecimal, socketError, text };

struct Marker {
  std::string_view spelling;
  InsertForm form;
  int index;
};

constexpr Marker markers[] = {
    {"{N1}", InsertForm::decimal, 0},       {"{N2}", InsertForm::decimal, 1},
    {"{N1:x}", InsertForm::hexadecimal, 0}, {"{N2:x}", InsertForm::hexadecimal, 1},
    {"{T1}", InsertForm::text, 0},          {"{T2}", InsertForm::text, 1},
    {"{T3}", InsertForm::text, 2},          {"{N1:words}", InsertForm::socketError, 0},
};

// The marker that the text begins with, if any.
const Marker* markerAt(std::string_view text) {
  const auto* found =
      std::ranges::find_if(markers, [&](const Marker& m) { return text.starts_with(m.spelling); });
  return found == std::end(markers) ? nullptr : found;
}

// Inserts come from partners too: none may end the line and begin a record of its own.
std::string singleLine(std::string_view text) {
  std::string result(text);
  std::ranges::replace_if(
      result, [](unsigned char c) { return c < ' ' || c == 0x7F || c == 0xFF; }, ' ');
  return std::string(trimmed(result));
}

struct InsertValue {
  std::string text;
  bool empty;
};

InsertValue insertValue(const Marker& marker, const MessageInserts& inserts) {
  if (marker.form == InsertForm::text) {
    const std::string text = singleLine(inserts.text[marker.index]);
    const bool empty = text.empty() || text == unknownInsert;
    return {empty ? std::string(unknownInsert) : text, empty};
  }
  const std::int32_t number = inserts.number[marker.index];
  if (marker.form == InsertForm::decimal) return {std::to_string(number), number == 0};
  if (marker.form == InsertForm::socketError) {
    const char* words = socketErrorWords(number);
    return {words != nullptr ? std::string(", ") + words : "", number == 0};
  }
  char digits[16];
  std::snprintf(digits, sizeof digits, "0x%X", static_cast<std::uint32_t>(number));
  return {digits, number == 0};
}

struct FilledText {
  std::string text;
  int markers = 0;
  int emptyMarkers = 0;
};

FilledText fillMarkers(std::string_view text, const MessageInserts& inserts) {
  FilledText filled;
  while (!text.empty()) {
    const Marker* marker = markerAt(text);
    if (marker == nullptr) {
      filled.text += text.front();
      text.remove_prefix(1);
      continue;
    }
    const InsertValue value = insertValue(*marker, inserts);
    filled.text += value.text;
    ++filled.markers;
    if (value.empty) ++filled.emptyMarkers;
    text.remove_prefix(marker->spelling.size());
  }
  return filled;
}

// A bracketed piece is left out when its markers are all empty, and is ordinary text when it has none.
std::string fillBrackets(std::string_view piece, const MessageInserts& inserts) {
  const FilledText filled = fillMarkers(piece, inserts);
  if (filled.markers == 0) return "[" + filled.text + "]";
  return filled.emptyMarkers == filled.markers ? std::string() : filled.text;
}

std::string fillInserts(std::string_view text, const MessageInserts& inserts) {
  std::string result;
  while (!text.empty()) {
    const auto open = std::min(text.find('['), text.size());
    result += fillMarkers(text.substr(0, open), inserts).text;
    text.remove_prefix(open);
    if (text.empty()) break;

    const auto close = text.find_first_of("[]", 1);
    if (close == std::string_view::npos || text[close] == '[') {
      result += '[';
      text.remove_prefix(1);
    } else {
      result += fillBrackets(text.substr(1, close - 1), inserts);
      text.remove_prefix(close + 1);
    }
  }
  return result;
}

ResultCode copyToBuffer(std::string_view text, char* buffer, std::size_t size) {
  if (size == 0) return rcMessageCut;
  const std::size_t length = text.copy(buffer, size - 1);
  buffer[length] = '\0';
  return length == text.size() ? rcOk : rcMessageCut;
}

// ---- Error log ----

constexpr off_t fullLogSize = 4 * 1024 * 1024;

char severityLetter(std::uint32_t code) {
  const ResultCode result = resultCode(code);
  if (isFailure(result)) return 'E';
  return isWarning(result) ? 'W' : 'I';
}

std::string applicationName() {
  char name[29]{};
  std::int32_t length = sizeof name - 1;
  return xcsQueryValue(valueApplicationName, name, &length) == rcOk ? singleLine(name) : std::string();
}

std::string localTime() {
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  char text[formattedTimeSize];
  return xcsFormatMTime(std::chrono::duration_cast<std::chrono::microseconds>(now).count(), text,
                        sizeof text);
}

std::string logRecord(ResultCode code, MessageInserts inserts, SourcePlace place) {
  const MessageText* message = findMessage(static_cast<std::uint32_t>(code));
  if (message == nullptr) {
    message = findMessage(messageWithoutText);
    inserts.number[0] = code;
  }
  const ThreadControlBlock* thread = xihQueryThreadEntry2();
  std::string record = localTime();
  record +=
      " " + std::to_string(getpid()) + "." + std::to_string(thread == nullptr ? 0 : thread->threadNumber);
  record += " " + applicationName();
  record += " " + messageName(*message) + " " + severityLetter(message->code);
  record += " " + fillInserts(message->text, inserts);
  if (place.identifier != nullptr && *place.identifier != '\0') {
    record += " (" + singleLine(place.identifier) + ":" + std::to_string(place.line) + ")";
  }
  return record + "\n";
}

// The log may lie in a directory where others can write: a link or a pipe in its place is refused, not
// followed.
int openLog(const std::string& path) {
  return open(path.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK, 0664);
}

bool isFull(int log) {
  struct stat status;
  return fstat(log, &status) == 0 && status.st_size >= fullLogSize;
}

bool isStillAt(int log, const std::string& path) {
  struct stat opened;
  struct stat named;
  return fstat(log, &opened) == 0 && stat(path.c_str(), &named) == 0 && opened.st_ino == named.st_ino &&
         opened.st_dev == named.st_dev;
}

// Another process may find the log full at the same time: only who holds the lock of the file that still has
// the name renames it.
void putAside(int log, const std::string& path, const std::string& oldPath) {
  if (flock(log, LOCK_EX | LOCK_NB) == 0 && isStillAt(log, path)) rename(path.c_str(), oldPath.c_str());
}

void appendToLog(const std::string& record) {
  const std::string path = diagnosticFilePath(errorLogName);
  int log = openLog(path);
  if (log >= 0 && isFull(log)) {
    putAside(log, path, diagnosticFilePath("error.old.log"));
    close(log);
    log = openLog(path);
  }
  if (log < 0) return;
  [[maybe_unused]] const ssize_t written = write(log, record.data(), record.size());
  close(log);
}

}  // namespace

ResultCode xcsGetMessage(std::uint32_t message, int option, const MessageInserts& inserts, char* buffer,
                         std::size_t size, int, int) noexcept {
  copyToBuffer({}, buffer, size);
  const MessageText* found = findMessage(message);
  if (found == nullptr) return rcNoSuchValue;
  try {
    std::string line = (option & messageWithoutNumber) != 0 ? "" : messageName(*found) + ": ";
    line += fillInserts(found->text, inserts);
    if ((option & messageWithoutLineEnd) == 0) line += "\r\n";
    return copyToBuffer(line, buffer, size);
  } catch (const std::exception&) {
    return rcNoStorage;
  }
}

ResultCode xcsReplaceInserts(const char* text, const MessageInserts& inserts, char* buffer,
                             std::size_t size) noexcept {
  try {
    return copyToBuffer(fillInserts(text, inserts), buffer, size);
  } catch (const std::exception&) {
    copyToBuffer({}, buffer, size);
    return rcNoStorage;
  }
}

void xtr_message(int component, int function, int error, std::uint32_t message,
                 const MessageInserts& inserts) noexcept {
  if (!traceIsOn()) return;
  char line[1024];
  const auto start = static_cast<std::size_t>(std::snprintf(line, sizeof line, "Error %d: ", error));
  xcsGetMessage(message, messageWithoutLineEnd, inserts, line + start, sizeof line - start, 0, 0);
  xtr_FNC_text(component, function, line);
}

void writeErrorLog(ResultCode message, const MessageInserts& inserts, SourcePlace place) noexcept {
  try {
    appendToLog(logRecord(message, inserts, place));
  } catch (const std::exception&) {
    // Without storage there is no record; the caller goes on as if there were one.
  }
}

}  // namespace kx
