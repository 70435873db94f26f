// Tries a selection on a message:  kxselect "price > 10 AND name LIKE 'A%'" price=12.5 name=Ada
#include <charconv>
#include <cstdio>

#include "tests/selection/selector.h"

namespace {

using namespace kx;

// Builds one message from the NAME=VALUE arguments, tries the first argument on it as a selection
// and prints the verdict. Each value gets its type from its spelling before it enters the message.
// The exit status is 0 for a match, 1 for no match and 2 for bad usage or a refused selection.
template <typename Number>
bool readWhole(std::string_view text, Number* number) {
  // Parsing stops at the first character that does not fit, so 12x yields 12 with end short of the
  // text, and counts as unread.
  const auto [end, error] = std::from_chars(text.begin(), text.end(), *number);
  return error == std::errc() && end == text.end();
}

Value valueOf(const std::string& text) {
  if (text == "true" || text == "false") return text == "true";
  // Integers go first: 5 becomes an integer, while 5.0 and the overflowing 99999999999999999999
  // fall through to double.
  if (std::int64_t integer; readWhole(text, &integer)) return integer;
  const bool hasDigit = text.find_first_of("0123456789") != text.npos;  // "nan" and "inf" are strings
  if (double real; hasDigit && readWhole(text, &real)) return real;
  return text;
}

const char* meaningOf(ResultCode code) {
  switch (code) {
    case KSI_RC_NO_SELECTION: return "the selection is blank";
    case rcSelectionSyntaxError: return "syntax error (2459)";
    case rcSelectionAlwaysFalse: return "the selection can never be true (2504)";
    case rcSelectionStringInvalid: return "the selection has no length (2519)";
    default: return "unexpected failure (2195)";
  }
}

int usage() {
  std::fputs("usage: kxselect SELECTION [NAME=VALUE]...\n", stderr);
  return 2;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return usage();
  xcsInitialize(initialiseBlockOnly, 0, 0, nullptr, nullptr);  // reads ZVT_TRACE

  Message message;
  for (int place = 2; place < argc; ++place) {
    const std::string pair = argv[place];
    const std::size_t equals = pair.find('=');
    if (equals == pair.npos || equals > longestPropertyName) return usage();
    message.set(pair.substr(0, equals), valueOf(pair.substr(equals + 1)));
  }

  const Selector selector(argv[1]);
  // Asks for the handle, not for rcOk, because a compiled selection may also carry
  // KSI_RC_MATCH_OPTION.
  if (selector.handle() == nullptr) {
    std::printf("refused: %s\n", meaningOf(selector.code()));
    return 2;
  }
  const bool matches = selector.matches(message);
  std::puts(matches ? "match" : "no match");
  return matches ? 0 : 1;
}
