// The values of the language and what its operators do with them. Logic has three values.
#pragma once

#include <cstdint>
#include <string_view>

#include "base/src/selection/encodings.h"

namespace kx {

enum class ValueType : std::int32_t {
  real = -1,
  integer = -2,
  string = -3,
  boolean = -4,
  byteString = -5,
  // A number's text, until the parser knows its sign
  decimalText = -6,
  octalText = -7,
  hexadecimalText = -8,
  realText = -9,
  identifier = 0,
  numeric = 1,  // of an arithmetic node: integer or real, as the message has it
  null = 3,     // arithmetic on what is no number
};

enum class Truth : std::int32_t { yes = 0, no = 1, unknown = 2 };

enum Operator : std::int32_t {
  OP_NONE = 0,
  OP_NOT = 1,
  OP_NEG = 2,
  OP_ISNULL = 3,
  OP_ISLIKE = 4,
  OP_VECTOR = 5,  // IN
  OP_NE = 40,
  OP_GT = 41,
  OP_LT = 42,
  OP_GE = 43,
  OP_LE = 44,
  OP_EQ = 45,
  OP_AND = 46,
  OP_OR = 47,
  OP_PLUS = 48,
  OP_MINUS = 49,
  OP_TIMES = 50,
  OP_DIV = 51,
  OP_BETWEEN = 52,
};

// It owns nothing. A missing property is the boolean "unknown".
struct ksiValue {
  ValueType type = ValueType::boolean;
  Truth truth = Truth::unknown;  // also of every value that is no boolean
  std::int64_t integer = 0;
  double real = 0;
  std::string_view bytes{};  // of a byte string, or of a string in the selection's encoding

  static ksiValue of(Truth truth) { return {.truth = truth}; }
  static ksiValue ofInteger(std::int64_t number) { return {.type = ValueType::integer, .integer = number}; }
  static ksiValue ofReal(double number) { return {.type = ValueType::real, .real = number}; }
  static ksiValue ofBytes(ValueType type, std::string_view bytes) { return {.type = type, .bytes = bytes}; }
  static ksiValue null() { return {.type = ValueType::null}; }
};

inline bool ksiIsNumeric(const ksiValue& value) {
  return value.type == ValueType::integer || value.type == ValueType::real;
}
inline bool ksiIsString(const ksiValue& value) {
  return value.type == ValueType::string;
}
inline bool ksiIsByteString(const ksiValue& value) {
  return value.type == ValueType::byteString;
}
inline bool ksiIsBoolean(const ksiValue& value) {
  return value.type == ValueType::boolean;
}
inline bool ksiIsUnknown(const ksiValue& value) {
  return ksiIsBoolean(value) && value.truth == Truth::unknown;
}
bool isZero(const ksiValue& value);

constexpr Truth truthOf(bool fact) {
  return fact ? Truth::yes : Truth::no;
}

constexpr Truth ksiBoolNot(Truth x) {
  return x == Truth::unknown ? x : truthOf(x == Truth::no);
}

constexpr Truth ksiBoolAnd(Truth x, Truth y) {
  if (x == Truth::no || y == Truth::no) return Truth::no;
  return x == y ? x : Truth::unknown;
}

constexpr Truth ksiBoolOr(Truth x, Truth y) {
  return ksiBoolNot(ksiBoolAnd(ksiBoolNot(x), ksiBoolNot(y)));
}

// An evaluation that cannot go on, such as after a division by zero.
constexpr ResultCode rcEvaluationFailed = -1;

enum class Relation { equal, less };

// Values of different kinds give "unknown". Only with `identifierEncoding` is a string that begins with "ID:"
// read as the byte string that it spells; one that spells none is the only failure.
ResultCode ksiCompareValues(Truth* result, const ksiValue& x, const ksiValue& y, Relation relation,
                            const TextEncoding* identifierEncoding);

// Integers wrap.
ResultCode ksiEvalArithmetic(ksiValue* result, const ksiValue& x, const ksiValue& y, Operator op);
ksiValue negated(const ksiValue& x);

}  // namespace kx
