// Runs a compiled selector over the properties of a message, in three-valued logic.
#include <algorithm>

#include "lib/twb/src/cluster/selector/compiled_selector.h"
#include "lib/twb/src/cluster/selector/selector.h"
#include "lib/twb/src/receiver/brisklane.h"

namespace kx::twb::rx {
namespace {

using Operator = SelectorOperator;
using Operand = SelectorOperand;
using Properties = std::span<const vyrMessageProperty>;
using Text = std::string_view;

Truth truthOf(bool condition) {
  return condition ? Truth::yes : Truth::no;
}

// ---- Operands ----

// Of a property that comes twice, the later.
const vyrMessageProperty* msgsel_find_property(const PropertyReference& wanted, Properties properties) {
  // An identifier, when there is one, decides alone and the name is not looked at.
  for (std::size_t i = properties.size(); i-- > 0;) {
    const vyrMessageProperty& property = properties[i];
    if (wanted.code != 0
            ? property.id == wanted.code
            : Text(property.name, static_cast<std::uint16_t>(property.name_length)) == wanted.name)
      return &property;
  }
  return nullptr;
}

// A text points into the message, so the result is never kept.
Operand resolved(const Operand& operand, Properties properties) {
  const auto* reference = std::get_if<PropertyReference>(&operand);
  if (reference == nullptr) return operand;
  const vyrMessageProperty* property = msgsel_find_property(*reference, properties);
  // A missing property becomes the empty operand, which IS NULL looks for and the other tests turn
  // into unknown.
  if (property == nullptr) return {};
  switch (property->type) {
    // Numbers of all three types become double, the type of number literals, so one comparison
    // serves them all.
    case VYR_PROPERTY_INT32: return static_cast<double>(property->value.int32);
    case VYR_PROPERTY_INT64: return static_cast<double>(property->value.int64);
    case VYR_PROPERTY_DOUBLE: return property->value.float64;
    default:
      return Text(static_cast<const char*>(property->value.bytes),
                  static_cast<std::size_t>(property->value_length));
  }
}

// ---- Predicates ----

template <typename Value>
Truth testEquality(const Value& left, Operator operation, const Operand& right) {
  // A right side of another type, or a missing one, is neither equal nor unequal but unknown.
  // Otherwise the two conditions must agree: for 5 <> 6 both are false, which gives yes.
  const auto* other = std::get_if<Value>(&right);
  if (other == nullptr || (operation != Operator::equal && operation != Operator::notEqual))
    return Truth::unknown;
  return truthOf((left == *other) == (operation == Operator::equal));
}

// Flow names and selectors have the same patterns.
bool msgsel_like_match(Text value, Text pattern) {
  return flow_like_match(value, pattern);
}

Truth testText(Text left, Operator operation, const Operand& right) {
  // For 'C' NOT IN ('A','B') nothing is found and the operator is not IN, so the two sides agree
  // and the result is yes.
  if (const auto* list = std::get_if<TextList>(&right))
    return truthOf((std::ranges::find(*list, left) != list->end()) == (operation == Operator::in));
  // The right side must hold a text here, or std::get throws. The parser sees to it by accepting
  // only a quoted literal after LIKE.
  if (operation == Operator::like || operation == Operator::notLike)
    return truthOf(msgsel_like_match(left, std::get<Text>(right)) == (operation == Operator::like));
  return testEquality(left, operation, right);
}

Truth testNumber(double left, Operator operation, const Operand& right) {
  // Both bounds belong to the range: 5 BETWEEN 5 AND 10 is yes, and 5 NOT BETWEEN 5 AND 10 is no.
  // With the bounds swapped, BETWEEN holds for no number.
  if (const auto* range = std::get_if<NumberRange>(&right))
    return truthOf(operation == Operator::between ? left >= range->low && left <= range->high
                                                  : left < range->low || left > range->high);
  const auto* other = std::get_if<double>(&right);
  if (other == nullptr) return Truth::unknown;
  switch (operation) {
    case Operator::greater: return truthOf(left > *other);
    case Operator::greaterOrEqual: return truthOf(left >= *other);
    case Operator::less: return truthOf(left < *other);
    case Operator::lessOrEqual: return truthOf(left <= *other);
    default: return testEquality(left, operation, right);
  }
}

Truth askFilter(const SelectorPredicate& predicate, Properties properties) {
  const vyrMessageProperty* property =
      msgsel_find_property(std::get<PropertyReference>(predicate.left), properties);
  // The filter is not called for a property that the message lacks.
  if (property == nullptr) return Truth::unknown;
  const auto& filter = std::get<vyrAppFilter>(predicate.right);
  const int answer = filter.filter(property, filter.user);
  // An answer other than 0 or 1 counts as unknown.
  return answer == 0 || answer == 1 ? truthOf(answer == 1) : Truth::unknown;
}

Truth test(const SelectorPredicate& predicate, Properties properties) {
  const Operator operation = predicate.operation;
  // Comes before the operands are resolved, because the filter takes the whole property and not
  // just its value.
  if (operation == Operator::byFilter) return askFilter(predicate, properties);
  const Operand left = resolved(predicate.left, properties);
  // The one test that gives yes or no, not unknown, for a missing property.
  if (operation == Operator::isNull || operation == Operator::isNotNull)
    return truthOf(std::holds_alternative<std::monostate>(left) == (operation == Operator::isNull));

  const Operand right = resolved(predicate.right, properties);
  if (const auto* number = std::get_if<double>(&left)) return testNumber(*number, operation, right);
  if (const auto* text = std::get_if<Text>(&left)) return testText(*text, operation, right);
  // No property resolves to a bool, so this is for the literals TRUE and FALSE, alone or compared.
  if (const auto* flag = std::get_if<bool>(&left))
    return operation == Operator::none ? truthOf(*flag) : testEquality(*flag, operation, right);
  return Truth::unknown;
}

Truth msgsel_eval_element(const SelectorPredicate& predicate, Properties properties) {
  const Truth value = test(predicate, properties);
  // NOT leaves unknown as it is, so a negated test on a missing property does not select the
  // message.
  return predicate.negated && value != Truth::unknown ? truthOf(value == Truth::no) : value;
}

// AND and OR have the same precedence: a level is folded from left to right.
void msgsel_combine(SelectorLevel& level, Truth value) {
  // No settles an AND and yes settles an OR. A settling value always replaces the result, unknown
  // replaces it unless it is already settled, and other values leave it alone. Folding from the
  // left, yes OR yes AND no ends as no, since the AND applies to all before it.
  const Truth decisive = level.joinsByAnd ? Truth::no : Truth::yes;
  if (level.result == Truth::unset || value == decisive ||
      (value == Truth::unknown && level.result != decisive))
    level.result = value;
}

}  // namespace

bool MsgSelEvaluate(SelectorInfoRec& selector, Properties properties) {
  if (selector.allPropertiesFilter != nullptr)
    return selector.allPropertiesFilter(properties.data(), static_cast<std::int32_t>(properties.size()),
                                        selector.allPropertiesUser) != 0;
  // A selector without elements selects every message.
  if (selector.elements.empty()) return true;

  using Kind = SelectorElement::Kind;
  // The levels are scratch space inside the selector and are written on each run, so one selector
  // can serve only one evaluation at a time.
  auto level = selector.levels.begin();
  *level = {};
  // Nothing is cut short: each predicate is evaluated, and its filter asked, even when the result
  // is already settled.
  for (const SelectorElement& element : selector.elements) {
    switch (element.kind) {
      case Kind::predicate: msgsel_combine(*level, msgsel_eval_element(element.predicate, properties)); break;
      case Kind::conjunction: level->joinsByAnd = true; break;
      case Kind::disjunction: level->joinsByAnd = false; break;
      // The reset clears what an earlier pair of parentheses at this depth left behind.
      // Compilation has made a level for each depth.
      case Kind::open: *++level = {}; break;
      case Kind::close:
        --level;
        // After the step back, level[1] is the pair just closed, and its result joins the outer
        // level like that of a single predicate.
        msgsel_combine(level[0], level[1].result);
        break;
    }
  }
  // Unknown does not select the message.
  return level->result == Truth::yes;
}

}  // namespace kx::twb::rx
