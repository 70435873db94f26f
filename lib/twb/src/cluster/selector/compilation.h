// What the steps of a compilation share. Each gives false, with the reason written, for a text that it
// refuses.
#pragma once

#include <algorithm>
#include <cstdio>
#include <source_location>

#include "lib/twb/src/cluster/selector/compiled_selector.h"

namespace kx::twb::rx {

// The format of a refusal, and the line that refuses.
struct Complaint {
  Complaint(const char* text, std::source_location place = std::source_location::current())
      : format(text), line(static_cast<int>(place.line())) {}

  const char* format;
  int line;
};

struct Compilation {
  const vyrMsgSelector& given;
  SelectorInfoRec& selector;
  std::span<char> errorText;
  std::vector<std::string_view> tokens{};  // in the arena, and terminated
  std::size_t position = 0;

  bool atEnd() const { return position == tokens.size(); }

  template <typename... Arguments>
  bool refuse(Complaint complaint, Arguments... arguments) const {
    std::snprintf(errorText.data(), errorText.size(), complaint.format, "MsgSel", complaint.line,
                  arguments...);
    return false;
  }
};

inline constexpr char unexpectedEnd[] = "%s:%d: unexpected end of string : %s\n";

// The word is in capitals. No locale has a say.
inline bool isWord(std::string_view token, std::string_view word) {
  return std::ranges::equal(token, word, {}, [](char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; });
}

template <typename Item>
Item* msgsel_arena_alloc(SelectorInfoRec& selector, std::size_t count) {
  return static_cast<Item*>(selector.arena.allocate(count * sizeof(Item), alignof(Item)));
}

bool splitIntoTokens(Compilation& compilation);
// Reads from the current token on.
bool msgsel_parse_predicate(Compilation& compilation, SelectorPredicate& predicate);

}  // namespace kx::twb::rx
