/*
 * Compares and calculates with the values of a selection. ksiCompareValues sends a string paired
 * with a byte string to compareIdentifier, and every other pair to compareAlike. ksiEvalArithmetic
 * and negated share calculate, which keeps integers apart from reals. Operands that do not fit
 * together are no failure: they give "unknown" or null with rcOk. An error code comes only from an
 * identifier that cannot be read or from a division by zero.
 */
#include "base/src/selection/values.h"

#include <cstring>

#include "platform/common/trace.h"

namespace kx {
namespace {

// Whatever is not real is read through its integer field, so callers check first that the value is
// numeric.
double asReal(const ksiValue& number) {
  return number.type == ValueType::real ? number.real : static_cast<double>(number.integer);
}

bool areIntegers(const ksiValue& x, const ksiValue& y) {
  return x.type == ValueType::integer && y.type == ValueType::integer;
}

template <typename Number>
Truth holds(Relation relation, Number x, Number y) {
  return truthOf(relation == Relation::less ? x < y : x == y);
}

Truth unknownBecause(const char* reason) {
  if (traceIsOn()) xtr_parms("%s", reason);
  return Truth::unknown;
}

Truth incomparable(const char* reason, const ksiValue& x, const ksiValue& y) {
  if (traceIsOn()) xtr_parms("%s: %d %d", reason, static_cast<int>(x.type), static_cast<int>(y.type));
  return Truth::unknown;
}

// The order of the tests matters. "Unknown" is itself a boolean, so it has to be caught before the
// booleans are compared, or two missing properties would count as equal. One unknown operand is
// enough.
Truth compareAlike(const ksiValue& x, const ksiValue& y, Relation relation) {
  if (ksiIsUnknown(x) || ksiIsUnknown(y)) return unknownBecause("Both operands were NULL");
  // Two integers are compared as such, because a double cannot hold each of them: 9007199254740993
  // would become 9007199254740992 and equal it.
  if (areIntegers(x, y)) return holds(relation, x.integer, y.integer);
  if (ksiIsNumeric(x) && ksiIsNumeric(y)) return holds(relation, asReal(x), asReal(y));

  const bool less = relation == Relation::less;
  if (ksiIsBoolean(x) && ksiIsBoolean(y)) {
    return less ? unknownBecause("Cannot use < with two booleans") : truthOf(x.truth == y.truth);
  }
  if (x.type == y.type && (ksiIsString(x) || ksiIsByteString(x))) {
    return less ? unknownBecause("Cannot use < with two strings") : truthOf(x.bytes == y.bytes);
  }
  return incomparable("Cannot compare types", x, y);
}

// Sets the result on every path, also when it returns a failure. A pair that cannot be compared is
// "unknown" with rcOk.
ResultCode compareIdentifier(Truth* result, const ksiValue& text, const ksiValue& bytes, Relation relation,
                             const TextEncoding* encoding) {
  MessageIdentifier identifier{};
  const auto giveUp = [&](const char* reason, ResultCode code = rcOk) {
    *result = incomparable(reason, text, bytes);
    return code;
  };
  if (encoding == nullptr) return giveUp("Cannot compare types when not an ID string");
  if (relation == Relation::less) return giveUp("Cannot compare types using less than");
  // This also makes sure that the memcmp below has enough bytes to read. A longer byte string
  // passes here and is settled by the comparison of lengths.
  if (bytes.bytes.size() < identifier.size()) {
    return giveUp("Cannot compare types when byte string is not 24 bytes in length");
  }
  if (!hasIdentifierPrefix(text.bytes, *encoding)) {
    return giveUp("Cannot compare types when string can't contain 'ID:'");
  }
  std::size_t length = 0;
  if (const ResultCode code = readIdentifier(text.bytes, *encoding, &identifier, &length)) {
    return giveUp("Cannot compare types when string can't be converted to byte string", code);
  }
  *result = truthOf(length == bytes.bytes.size() &&
                    std::memcmp(identifier.data(), bytes.bytes.data(), identifier.size()) == 0);
  return rcOk;
}

// Unsigned numbers wrap where signed ones would overflow.
std::int64_t calculate(std::int64_t x, std::int64_t y, Operator op) {
  // The low 64 bits of a sum, difference or product are the same for signed and unsigned numbers,
  // so the casts change no result that fits.
  const auto left = static_cast<std::uint64_t>(x), right = static_cast<std::uint64_t>(y);
  switch (op) {
    case OP_PLUS: return static_cast<std::int64_t>(left + right);
    case OP_MINUS: return static_cast<std::int64_t>(left - right);
    case OP_TIMES: return static_cast<std::int64_t>(left * right);
    // The most negative number divided by -1 would end the process.
    default: return y == -1 ? static_cast<std::int64_t>(-left) : x / y;
  }
}

double calculate(double x, double y, Operator op) {
  switch (op) {
    case OP_PLUS: return x + y;
    case OP_MINUS: return x - y;
    case OP_TIMES: return x * y;
    default: return x / y;
  }
}

}  // namespace

bool isZero(const ksiValue& value) {
  return ksiIsNumeric(value) && asReal(value) == 0;
}

ResultCode ksiCompareValues(Truth* result, const ksiValue& x, const ksiValue& y, Relation relation,
                            const TextEncoding* identifierEncoding) {
  if (ksiIsString(x) && ksiIsByteString(y))
    return compareIdentifier(result, x, y, relation, identifierEncoding);
  // The operands change places so that the string comes first. That is harmless, as equality is
  // symmetric and "less" gives "unknown" for such a pair.
  if (ksiIsByteString(x) && ksiIsString(y))
    return compareIdentifier(result, y, x, relation, identifierEncoding);
  *result = compareAlike(x, y, relation);
  return rcOk;
}

// Two integers give an integer, so 7 / 2 is 3, while 7 / 2.0 is 3.5. On failure the result is left
// untouched.
ResultCode ksiEvalArithmetic(ksiValue* result, const ksiValue& x, const ksiValue& y, Operator op) {
  if (!ksiIsNumeric(x) || !ksiIsNumeric(y)) {
    *result = ksiValue::null();
    return rcOk;
  }
  // This comes after the test for numbers, so a missing property divided by 0 is null and no
  // failure. A real zero fails too, instead of giving infinity.
  if (op == OP_DIV && isZero(y)) {
    if (y.type == ValueType::integer) {
      xtr_parms("invalid value for longlongValue (%ld) ", y.integer);
    } else {
      xtr_parms("invalid value for doubleValue (%lf) ", y.real);
    }
    return rcEvaluationFailed;
  }
  *result = areIntegers(x, y) ? ksiValue::ofInteger(calculate(x.integer, y.integer, op))
                              : ksiValue::ofReal(calculate(asReal(x), asReal(y), op));
  return rcOk;
}

ksiValue negated(const ksiValue& x) {
  // Subtracting from 0 wraps, so the most negative integer stays as it is.
  if (x.type == ValueType::integer) return ksiValue::ofInteger(calculate(0, x.integer, OP_MINUS));
  if (x.type == ValueType::real) return ksiValue::ofReal(-x.real);
  xtr_parms("Cannot negate a non-numeric value");
  return ksiValue::null();
}

}  // namespace kx
