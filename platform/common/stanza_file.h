// Reader of configuration files: stanzas, each a name followed by lines of the form "Key=Value".
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/common/result_codes.h"

namespace kx {

constexpr int stanzaKeyLine = 1;  // the only kind of line that the reader gives

struct StanzaLine {
  std::string key;
  std::optional<std::string> value;  // "Key" has none, "Key=" an empty one
  int kind = stanzaKeyLine;
  int lineNumber = 0;
};

struct Stanza {
  std::string name;
  std::vector<StanzaLine> lines;
  int lineNumber = 0;
};

// What a handler answers; anything but "next" ends the browse.
constexpr int stanzaNext = 8;
constexpr int stanzaDeclined = 9;
constexpr int stanzaDone = 10;

// The stanza is the handler's own copy, to be changed at will.
using StanzaHandler = int (*)(void* context, void* reserved, Stanza& stanza);

// Offers the stanzas called `stanzaName` (null: all) in file order. 0 once one was offered, else
// rcNoSuchStanza, rcNoSuchFile, or rcFileUnreadable with the reason in errno.
ResultCode xcsBrowseIniCallback(const char* path, std::uint32_t option, const char* stanzaName,
                                StanzaHandler handler, void* context) noexcept;

// True when the two are equal; ASCII case does not count.
bool xcsCompareKeyStrings(std::string_view left, std::string_view right) noexcept;

// The configuration file of a queue manager: a client has none, so this always fails.
ResultCode xcsGetIniFilename(const char* queueManager, char* path, std::uint32_t* option) noexcept;

}  // namespace kx
