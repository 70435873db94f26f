/*
 * Expands the rows of keyword_rows.h into two tables, one indexed by Word and one of short forms,
 * and has the compiler build a single trie from both. A WordWalk holds just the index of a node in
 * that trie. Its step moves the index by a character, and wordIn or spelledIn then reads what the
 * node reached spells in a given place.
 */
#include "lib/kxsc/vocabulary/keywords.h"

namespace kx {
namespace {

constexpr Keyword keywords[] = {
    {"", nowhere, stays},
#define KX_WORD(spelling, conditions, leadsTo) {#spelling, conditions, leadsTo},
#define KX_SHORT(spelling, word, conditions)
#define KX_TEXT(name, text) {text, nowhere, stays},
#include "lib/kxsc/vocabulary/keyword_rows.h"
#undef KX_WORD
#undef KX_SHORT
#undef KX_TEXT
};
static_assert(std::size(keywords) == wordCount);

struct ShortForm {
  std::string_view spelling;
  Word word;
  WordPlaces places;
};

constexpr ShortForm shortForms[] = {
#define KX_WORD(spelling, conditions, leadsTo)
#define KX_SHORT(spelling, word, conditions) {#spelling, kw##word, conditions},
#define KX_TEXT(name, text)
#include "lib/kxsc/vocabulary/keyword_rows.h"
#undef KX_WORD
#undef KX_SHORT
#undef KX_TEXT
};

// ---- The trie, which the compiler builds ----

constexpr int letters = 26;
constexpr int digits = 10;
constexpr int characterClasses = letters + digits + 1;
constexpr int noClass = -1;

// Both cases share a class: 'c' and 'C' give 2, '7' gives 26 + 7 = 33, and '_' gives 36, the last.
constexpr int classOf(char character) {
  if (character >= 'A' && character <= 'Z') return character - 'A';
  if (character >= 'a' && character <= 'z') return character - 'a';
  if (character >= '0' && character <= '9') return letters + character - '0';
  return character == '_' ? letters + digits : noClass;
}

constexpr Word firstText = kwBlank;  // from here on they are no words

struct Node {
  std::uint16_t next[characterClasses]{};  // 0, the root, is nobody's next
  Word word = noWord;
  Word shortFor = noWord;
  WordPlaces shortIn = nowhere;
};

template <std::size_t room>
struct Trie {
  Node nodes[room]{};
  std::uint16_t used = 1;

  constexpr Trie() {
    for (std::uint16_t word = 1; word < firstText; ++word) add(keywords[word].spelling).word = Word{word};
    for (const auto& form : shortForms) {
      // A short form may end on the node of a long word, so each has its own field.
      Node& node = add(form.spelling);
      node.shortFor = form.word;
      node.shortIn = form.places;
    }
  }

  // A character without a class would index next at -1, which the compiler refuses while it builds
  // the trie.
  constexpr Node& add(std::string_view spelling) {
    std::uint16_t node = 0;
    for (const char character : spelling) {
      auto& next = nodes[node].next[classOf(character)];
      if (next == 0) next = used++;
      node = next;
    }
    return nodes[node];
  }
};

// Built twice: once with room to spare, to learn its size.
constexpr Trie<Trie<8192>().used> trie;

}  // namespace

const Keyword& keywordOf(Word word) {
  return keywords[word];
}

// After false the walk stands at the root again, so a further step would begin a new spelling.
bool WordWalk::step(char next) {
  const int characterClass = classOf(next);
  node_ = characterClass == noClass ? 0 : trie.nodes[node_].next[characterClass];
  return node_ != 0;
}

Word WordWalk::spelledIn(WordPlaces place) const {
  const Node& node = trie.nodes[node_];
  return (node.shortIn & place) != 0 ? node.shortFor : node.word;
}

Word WordWalk::wordIn(WordPlaces place) const {
  const Node& node = trie.nodes[node_];
  if ((node.shortIn & place) != 0) return node.shortFor;
  // A node that ends no word holds noWord, whose row is known nowhere, so the test fails for it
  // too.
  return (keywords[node.word].places & place) != 0 ? node.word : noWord;
}

}  // namespace kx
