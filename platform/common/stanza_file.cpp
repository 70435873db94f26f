/*
 * Reads a whole configuration file into memory, splits it into stanzas and offers them one by one
 * to a handler. xcsBrowseIniCallback drives the path: readWholeFile fills a string, parseStanzas
 * cuts it into stanzas that own copies of their text, and offerStanzas picks those whose name
 * matches. The file is closed again before the first handler runs, and no state outlives a call.
 */
#include "platform/common/stanza_file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <exception>

#include "platform/common/text.h"

namespace kx {

namespace {

constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";

// 0 or the system's error.
int readWholeFile(const char* path, std::string& content) {
  // Non-blocking, so that a named pipe without a writer reads as empty instead of holding up the caller.
  const int descriptor = open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) return errno;
  std::array<char, 4096> chunk;
  ssize_t length = 0;
  while ((length = read(descriptor, chunk.data(), chunk.size())) > 0) {
    content.append(chunk.data(), static_cast<std::size_t>(length));
  }
  // Taken before close, which may set errno itself.
  const int error = length < 0 ? errno : 0;
  close(descriptor);
  return error;
}

// The name when the line opens a stanza: "name:" or "[name]".
std::optional<std::string_view> stanzaNameIn(std::string_view line) {
  // Tested first, so that a value may end in a colon: "Path=C:" is a key line, not a stanza. The
  // tests below look at the last character, so the line must not be empty.
  if (line.find('=') != std::string_view::npos) return std::nullopt;
  if (line.back() == ':') return trimmed(line.substr(0, line.size() - 1));
  if (line.size() >= 2 && line.front() == '[' && line.back() == ']') {
    return trimmed(line.substr(1, line.size() - 2));
  }
  return std::nullopt;
}

StanzaLine keyLine(std::string_view line, int lineNumber) {
  StanzaLine result;
  result.lineNumber = lineNumber;
  const auto equals = line.find('=');
  result.key = trimmed(line.substr(0, equals));
  // Only the first equals sign separates: "a=b=c" gives the key "a" and the value "b=c".
  if (equals != std::string_view::npos) result.value = trimmed(line.substr(equals + 1));
  return result;
}

std::vector<Stanza> parseStanzas(std::string_view text) {
  std::vector<Stanza> stanzas;
  // Left in place, the mark would become part of the first line, and a "[name]" there would not be
  // recognised.
  if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
  for (int lineNumber = 1; !text.empty(); ++lineNumber) {
    const auto end = std::min(text.find('\n'), text.size());
    const std::string_view line = trimmed(text.substr(0, end));
    // The last line may lack its newline: with "ab" left, end is 2 and end + 1 would be 3, so the
    // cut stops at 2.
    text.remove_prefix(std::min(end + 1, text.size()));

    if (line.empty() || line.front() == '#' || line.front() == ';') continue;
    if (const auto name = stanzaNameIn(line)) {
      stanzas.push_back({std::string(*name), {}, lineNumber});
    } else if (!stanzas.empty()) {
      // Key lines above the first stanza belong to none and are dropped.
      stanzas.back().lines.push_back(keyLine(line, lineNumber));
    }
  }
  return stanzas;
}

ResultCode offerStanzas(std::vector<Stanza>& stanzas, const char* wanted, StanzaHandler handler,
                        void* context) {
  ResultCode result = rcNoSuchStanza;
  for (Stanza& stanza : stanzas) {
    if (wanted != nullptr && !xcsCompareKeyStrings(stanza.name, wanted)) continue;
    // Being offered is enough for rcOk, whatever the handler answers; its answer decides only
    // whether the browse goes on.
    result = rcOk;
    if (handler(context, nullptr, stanza) != stanzaNext) break;
  }
  return result;
}

char lowerCase(char character) {
  return character >= 'A' && character <= 'Z' ? static_cast<char>(character - 'A' + 'a') : character;
}

}  // namespace

ResultCode xcsBrowseIniCallback(const char* path, std::uint32_t, const char* stanzaName,
                                StanzaHandler handler, void* context) noexcept {
  try {
    std::string content;
    if (const int error = readWholeFile(path, content); error != 0) {
      errno = error;
      return error == ENOENT || error == ENOTDIR ? rcNoSuchFile : rcFileUnreadable;
    }
    std::vector<Stanza> stanzas = parseStanzas(content);
    return offerStanzas(stanzas, stanzaName, handler, context);
  } catch (const std::exception&) {
    return rcNoStorage;
  }
}

bool xcsCompareKeyStrings(std::string_view left, std::string_view right) noexcept {
  // With both ends given, texts of different length are unequal: "Path" matches "PATH" but not
  // "Paths".
  return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                    [](char a, char b) { return lowerCase(a) == lowerCase(b); });
}

ResultCode xcsGetIniFilename(const char*, char*, std::uint32_t*) noexcept {
  return rcNoSuchValue;
}

}  // namespace kx
