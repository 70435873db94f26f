/*
 * Builds the selector tree bottom up as the parser recognises each rule, and folds constant parts
 * on the way. An operator node is made first and then completed with its operands, which is where
 * counts, height, folding and the depth limit are dealt with. For comparisons these are two
 * separate steps, so that type hints can be set in between. Several actions also set the
 * selection's complex flag, which tells the evaluator that a true OR need not decide the whole.
 */
#include "base/src/selection/grammar_actions.h"

#include <locale.h>

#include <algorithm>
#include <cstdlib>

#include "base/src/selection/evaluator.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

using Operands = std::array<ksiSelector*, 3>;

ksiSelector* newOperation(ksiSelection& s, Operator op, ValueType type) {
  ksiSelector* node = ksiSelector_new(s, NodeKind::operation, type);
  if (node != nullptr) node->op = op;
  return node;
}

// Gives the node its operands and folds it. What the evaluator could never reach is refused here, where the
// application hears of it.
ksiSelector* complete(ksiSelection& s, ksiSelector* node, const Operands& operands) {
  // A node that could not be made arrives as null, so callers can nest newOperation in this call
  // without a check.
  if (node == nullptr) return nullptr;
  node->child = operands;
  for (const ksiSelector* operand : operands) {
    if (operand == nullptr) continue;
    // For IN only the first list entry is an operand here; the others hang on its next link and
    // are not counted.
    node->identifierCount += operand->identifierCount;
    node->height = std::max(node->height, operand->height + 1);
  }
  // Needs the identifier count from the loop above, and comes before the height test because
  // folding resets the height. So 1 + 2 + 3 becomes 3 + 3 and then 6, and a long constant sum
  // never grows tall.
  if (ksiCheckDivide(s, node) != rcOk) return nullptr;
  if (node->height < MAX_RECURSIONS) return node;
  xtr_parms("%s", textTooDeep);
  return nullptr;
}

// A negated condition becomes a separate NOT node around the finished one, which is itself folded
// and counted towards the height.
ksiSelector* makeCondition(ksiSelection& s, Operator op, const Operands& operands,
                           Sense sense = Sense::plain) {
  ksiSelector* condition = complete(s, newOperation(s, op, ValueType::boolean), operands);
  return condition != nullptr && sense == Sense::negated ? makeCondition(s, OP_NOT, {condition}) : condition;
}

// The mark makes the evaluator fetch the property in identifier form and hand the encoding to the
// comparison. It has to be set before the node is completed, since completing may already evaluate
// it.
void ksiSetNodeTypeFlags(const ksiSelection& s, ksiSelector* comparison, const ksiTokInfo& literal) {
  comparison->comparesIdentifier = hasIdentifierPrefix(literal.value.bytes, s.encoding);
  xtr_parms("SelectorNodeTypeFlags: %u", comparison->comparesIdentifier);
}

int baseOf(ValueType type) {
  return type == ValueType::hexadecimalText ? 16 : type == ValueType::octalText ? 8 : 10;
}

}  // namespace

// Only traces. The refusal itself reaches the caller through the result of yyparse.
void yyerror(const ksiSelection& s, const char* message) noexcept {
  xtr_parms("SQL parser error message: %s", message);
  xtr_parms("Error occurred at token before character: %zu", s.scanPosition);
}

void setRoot(ksiSelection& s, ksiSelector* root) noexcept {
  s.root = root;
}

// Leaves complex alone: in a tree of nothing but ORs, one true branch makes the root true.
ksiSelector* makeOr(ksiSelection& s, ksiSelector* left, ksiSelector* right) noexcept {
  return makeCondition(s, OP_OR, {left, right});
}

ksiSelector* makeAnd(ksiSelection& s, ksiSelector* left, ksiSelector* right) noexcept {
  // In (a OR b) AND c, a true left side must not end the evaluation before c is looked at.
  s.complex = true;
  return makeCondition(s, OP_AND, {left, right});
}

ksiSelector* makeNot(ksiSelection& s, ksiSelector* condition) noexcept {
  s.complex = true;
  return makeCondition(s, OP_NOT, {condition});
}

ksiSelector* ksiNewBoolLiteral(ksiSelection& s, Truth truth) noexcept {
  return ksiNewLiteral(s, ksiValue::of(truth));
}

ksiSelector* makeLike(ksiSelection& s, ksiSelector* identifier, Sense sense, ksiSelector* pattern,
                      ksiSelector* escape) noexcept {
  s.complex = true;
  // Checked here because evaluateLike uses the escape as it finds it. Null means that the text
  // gave none.
  if (escape != nullptr && escape->tokInfo->stringValue.wideData.size() != 1) return nullptr;
  return makeCondition(s, OP_ISLIKE, {identifier, pattern, escape}, sense);
}

ksiSelector* makeIsNull(ksiSelection& s, ksiSelector* identifier, Sense sense) noexcept {
  s.complex = true;
  return makeCondition(s, OP_ISNULL, {identifier}, sense);
}

ksiSelector* makeBetween(ksiSelection& s, ksiSelector* tested, Sense sense, ksiSelector* lower,
                         ksiSelector* upper) noexcept {
  // The order matters: evaluateBetween takes the third operand as the upper bound.
  return makeCondition(s, OP_BETWEEN, {tested, lower, upper}, sense);
}

ksiSelector* makeIn(ksiSelection& s, ksiSelector* identifier, Sense sense, ksiSelector* list) noexcept {
  s.complex = true;
  // Made plain first, so that the hint below lands on the IN node and not on a NOT around it. The
  // evaluator takes the hint from the direct parent of the property.
  ksiSelector* in = makeCondition(s, OP_VECTOR, {identifier, list});
  if (in == nullptr) return nullptr;
  in->typeHint = ValueType::string;
  return sense == Sense::negated ? makeCondition(s, OP_NOT, {in}) : in;
}

ksiSelector* chain(ksiSelector* first, ksiSelector* rest) noexcept {
  // Replaces any link that first had, so first must be a single entry, not a list.
  first->next = rest;
  return first;
}

ksiSelector* makeComparison(ksiSelection& s, Operator op) noexcept {
  return newOperation(s, op, ValueType::boolean);
}

ksiSelector* makeStringOrdering(ksiSelection& s, Operator op) noexcept {
  return s.stringOrdering ? makeComparison(s, op) : nullptr;
}

ksiSelector* compare(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                     ksiSelector* right) noexcept {
  return complete(s, comparison, {left, right});
}

// An OR inside an operand does not decide the whole selection.
ksiSelector* compareConditions(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                               ksiSelector* right) noexcept {
  s.complex = true;
  return compare(s, left, comparison, right);
}

ksiSelector* compareWithString(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                               ksiSelector* right) noexcept {
  comparison->typeHint = ValueType::string;
  // The string may stand on either side, as in 'ID:41' = JMSMessageID. The side chosen must be a
  // leaf, since its tokInfo is used unchecked.
  ksiSetNodeTypeFlags(s, comparison, *(left->valueType == ValueType::string ? left : right)->tokInfo);
  return compare(s, left, comparison, right);
}

ksiSelector* compareNumbers(ksiSelection& s, ksiSelector* left, ksiSelector* comparison,
                            ksiSelector* right) noexcept {
  // An operation that was not folded has no tokInfo, and then the hint stays at its default.
  // Otherwise the left side gives the type, except for an identifier against an integer: a = 5 and
  // 5 = a both hint integer, while a = 5.5 hints identifier.
  if (left->tokInfo != nullptr && right->tokInfo != nullptr) {
    const bool rightTells =
        left->valueType == ValueType::identifier && right->valueType == ValueType::integer;
    comparison->typeHint = (rightTells ? right : left)->valueType;
  }
  return compare(s, left, comparison, right);
}

ksiSelector* makeArithmetic(ksiSelection& s, ksiSelector* left, Operator op, ksiSelector* right) noexcept {
  s.complex = true;
  return complete(s, newOperation(s, op, ValueType::numeric), {left, right});
}

ksiSelector* makeNegation(ksiSelection& s, ksiSelector* operand) noexcept {
  return complete(s, newOperation(s, OP_NEG, ValueType::numeric), {operand});
}

// The tree's shape already holds the grouping, so only the flag is set.
ksiSelector* parenthesised(ksiSelection& s, ksiSelector* sum) noexcept {
  s.complex = true;
  return sum;
}

// The sign goes into the text, since the most negative integer has no positive twin.
ksiSelector* ksiConvertNumericLiteral(ksiSelector* literal, Sense sense) noexcept {
  // The application's locale may have a decimal comma.
  static const locale_t plainLocale = newlocale(LC_ALL_MASK, "C", nullptr);
  if (plainLocale == nullptr) return nullptr;

  ksiTokInfo& tokInfo = *literal->tokInfo;
  char* text = tokInfo.stringValue.byteData.data();
  // Overwrites the first character, so the text must begin with a place kept for the sign. Read
  // with its sign, -9223372036854775808 fits, while its digits alone would exceed the largest
  // integer.
  if (sense == Sense::negated) text[0] = '-';
  tokInfo.value =
      tokInfo.value.type == ValueType::realText
          ? ksiValue::ofReal(strtod_l(text, nullptr, plainLocale))
          : ksiValue::ofInteger(strtoll_l(text, nullptr, baseOf(tokInfo.value.type), plainLocale));
  // The type changes from a text form to a number, and the leaf has to follow because
  // compareNumbers reads it there.
  literal->valueType = tokInfo.value.type;
  return literal;
}

}  // namespace kx
