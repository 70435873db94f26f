// What a selector text is compiled to: its predicates, connectives and parentheses in the order of the text.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <string_view>
#include <variant>
#include <vector>

#include "lib/twb/include/vyr_transmitter.h"

namespace kx::twb::rx {

// By its identifier, unless that is 0.
struct PropertyReference {
  std::int32_t code;
  std::string_view name;
};

struct NumberRange {
  double low, high;
};

using TextList = std::span<const std::string_view>;

// The first stands for an operand that is not there, and for a property that a message lacks.
using SelectorOperand = std::variant<std::monostate, PropertyReference, bool, double, std::string_view,
                                     NumberRange, TextList, vyrAppFilter>;

enum class SelectorOperator {
  none,
  equal,
  greater,
  greaterOrEqual,
  less,
  lessOrEqual,
  notEqual,
  between,
  notBetween,
  in,
  notIn,
  like,
  notLike,
  isNull,
  isNotNull,
  byFilter,
};

struct SelectorPredicate {
  bool negated = false;
  SelectorOperand left{};
  SelectorOperator operation = SelectorOperator::none;
  SelectorOperand right{};
};

struct SelectorElement {
  enum class Kind { predicate, conjunction, disjunction, open, close };

  Kind kind;
  SelectorPredicate predicate{};
};

enum class Truth : std::int8_t { unset = -2, unknown = -1, no = 0, yes = 1 };

// One depth of parentheses during an evaluation.
struct SelectorLevel {
  Truth result = Truth::unset;
  bool joinsByAnd = false;
};

struct SelectorInfoRec {
  decltype(vyrMsgSelector::all_props_filter) allPropertiesFilter = nullptr;
  void* allPropertiesUser = nullptr;

  std::pmr::monotonic_buffer_resource arena;  // holds the texts and lists that the elements point to
  std::vector<SelectorElement> elements;      // their parentheses are balanced
  std::vector<SelectorLevel> levels{1};       // one more than they go deep
};

}  // namespace kx::twb::rx
