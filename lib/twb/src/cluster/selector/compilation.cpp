// Checks how predicates, connectives and parentheses follow each other, and makes the selector of them.
#include "lib/twb/src/cluster/selector/compilation.h"

#include "lib/twb/src/cluster/selector/selector.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::rx {
namespace {

using Kind = SelectorElement::Kind;

constexpr char unbalanced[] = "%s:%d: unbalanced parenthesis : %s\n";

// Whatever is not a connective or a lone parenthesis counts as the start of a predicate, NOT
// included. The connectives match in either case.
Kind kindOf(std::string_view token) {
  if (isWord(token, "AND")) return Kind::conjunction;
  if (isWord(token, "OR")) return Kind::disjunction;
  return token == "(" ? Kind::open : token == ")" ? Kind::close : Kind::predicate;
}

bool beginsTerm(Kind kind) {
  return kind == Kind::predicate || kind == Kind::open;
}

// An empty list counts as not ending a term, so a text can't begin with AND, OR or ")".
bool endsWithTerm(const std::vector<SelectorElement>& elements) {
  return !elements.empty() &&
         (elements.back().kind == Kind::predicate || elements.back().kind == Kind::close);
}

const char* misplaced(Kind kind) {
  switch (kind) {
    case Kind::conjunction: return "%s:%d: misplaced 'AND' operation: %s\n";
    case Kind::disjunction: return "%s:%d: misplaced 'OR' operation: %s\n";
    case Kind::open: return "%s:%d: misplaced '(' : %s\n";
    case Kind::close: return "%s:%d: misplaced ')' : %s\n";
    default: return "%s:%d: missing 'AND' or 'OR' operation : %s\n";
  }
}

// Each takes at least one token, so the limit on tokens is one on elements too.
bool msgsel_add_element(Compilation& compilation) {
  std::vector<SelectorElement>& elements = compilation.selector.elements;
  const Kind kind = kindOf(compilation.tokens[compilation.position]);
  // A term must follow a connective, "(" or nothing, and a connective or ")" must follow a term.
  // In "a = 1 b = 2" the second predicate begins a term right after one, so both sides are true
  // and it is refused; in "()" both are false.
  if (beginsTerm(kind) == endsWithTerm(elements))
    return compilation.refuse(misplaced(kind), compilation.given.selector);
  elements.push_back({kind});
  // The position stays put for a predicate, whose parser reads this same token again.
  if (kind == Kind::predicate) return msgsel_parse_predicate(compilation, elements.back().predicate);
  ++compilation.position;
  return true;
}

bool msgsel_compile(Compilation& compilation) {
  if (!splitIntoTokens(compilation)) return false;
  const std::vector<SelectorElement>& elements = compilation.selector.elements;
  std::vector<SelectorLevel>& levels = compilation.selector.levels;
  const char* const text = compilation.given.selector;
  int depth = 0;
  while (!compilation.atEnd()) {
    if (!msgsel_add_element(compilation)) return false;
    // Catches a text that stops after AND, OR or "(".
    if (compilation.atEnd() && !endsWithTerm(elements)) return compilation.refuse(unexpectedEnd, text);
    // A level is added only when a new greatest depth is reached: "((a = 1) OR (b = 2))" ends with
    // three, as the second inner pair reuses the third.
    if (elements.back().kind == Kind::open && ++depth == std::ssize(levels)) levels.emplace_back();
    // Leaves the depth at -1, which the return then refuses as unbalanced.
    if (elements.back().kind == Kind::close && --depth < 0) break;
  }
  return depth == 0 || compilation.refuse(unbalanced, text);
}

void MsgSelFree(SelectorInfoRec* selector) {
  delete selector;
}

}  // namespace

std::shared_ptr<SelectorInfoRec> MsgSelCreate(const vyrMsgSelector* given, std::span<char> errorText) {
  copyText(errorText.data(), errorText.size(), "Not set yet");
  if (given == nullptr || (given->selector == nullptr && given->all_props_filter == nullptr)) {
    copyText(errorText.data(), errorText.size(), "!ms || (!ms->selector && !ms->all_props_filter)");
    return nullptr;
  }
  std::shared_ptr<SelectorInfoRec> selector(new SelectorInfoRec, MsgSelFree);
  // This filter takes precedence: with it set, a selector text is not even parsed.
  if (given->all_props_filter != nullptr) {
    selector->allPropertiesFilter = given->all_props_filter;
    selector->allPropertiesUser = given->all_props_user;
    return selector;
  }
  // The token list goes with this object, but the token texts lie in the selector's arena, so
  // views into them outlast it.
  Compilation compilation{*given, *selector, errorText};
  return msgsel_compile(compilation) ? selector : nullptr;
}

}  // namespace kx::twb::rx
