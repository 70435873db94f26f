/*
 * Computes the value of a selector tree in three-valued logic by walking it from the root. One
 * recursion serves two uses: matching a message in ksiEvaluateSelector, and folding constant parts
 * in ksiCheckDivide while the tree is still being built. A context passed by reference carries the
 * selection, the message, which is null during folding, and the flag that ends the walk early. A
 * code other than rcOk also ends the walk, and for a message that counts as no match.
 */
#include "base/src/selection/evaluator.h"

#include <new>

#include "base/src/selection/like.h"
#include "base/src/selection/message_values.h"
#include "base/src/selection/tracing.h"

namespace kx {
namespace {

// Second limit beside MAX_RECURSIONS. It bounds the depth that the thread's own record of function
// calls reports, whatever the tree looks like.
constexpr std::uint32_t deepestCallStack = 60;

// One evaluation. It writes nothing into the selection.
struct ksiEvalContext {
  const ksiSelection& selection;
  MessageValues* message;  // null while constants are folded
  bool shortCut = false;   // an OR has made the whole selection true
};

// Declared ahead because evaluateBetween and evaluateOperation recurse into it.
ResultCode ksiEvalInternal(ksiEvalContext& context, const ksiSelector& node, const ksiSelector* parent,
                           int level, ksiValue* result);

// Without a thread control block the call count is taken as 0, so only the tree depth can fail. If
// both limits are reached, the tree is the one reported.
ResultCode checkDepth(int level) {
  const ThreadControlBlock* thread = xihQueryThreadEntry2();
  const std::uint32_t calls = thread != nullptr ? thread->functions.depth() : 0;
  const bool isTreeTooDeep = level >= MAX_RECURSIONS;
  if (!isTreeTooDeep && calls < deepestCallStack) [[likely]]
    return rcOk;
  xtr_parms("Hit the stack limit");
  recordSelectionFailure(
      {"evaluator", __LINE__}, selectionFunctionEvalInternal, 77, rcSelectionTooDeep,
      isTreeTooDeep ? textTooDeep : "KX trace stack limit reached, reduce selector complexity",
      isTreeTooDeep ? MAX_RECURSIONS : static_cast<std::int32_t>(calls), level);
  return rcSelectionTooDeep;
}

// All six are "equal" or "less", perhaps turned round, perhaps denied. So a NaN is both <= and >= anything.
ResultCode evaluateComparison(const ksiEvalContext& context, const ksiSelector& node, const ksiValue& x,
                              const ksiValue& y, Truth* result) {
  // Example: 3 <= 5 is turned and denied, so it asks whether 5 < 3, gets no, and answers yes. 5 >
  // 3 is only turned: it asks whether 3 < 5.
  const Operator op = node.op;
  const bool isTurned = op == OP_GT || op == OP_LE;
  const bool isDenied = op == OP_NE || op == OP_LE || op == OP_GE;
  const Relation relation = op == OP_EQ || op == OP_NE ? Relation::equal : Relation::less;
  // The encoding goes along only for a node that ksiSetNodeTypeFlags has marked in
  // grammar_actions.cpp.
  const ResultCode code = ksiCompareValues(result, isTurned ? y : x, isTurned ? x : y, relation,
                                           node.comparesIdentifier ? &context.selection.encoding : nullptr);
  if (isDenied) *result = ksiBoolNot(*result);
  return code;
}

// An operand that is no boolean makes the whole unknown, whatever the other one says.
Truth evaluateLogic(Operator op, const ksiValue& x, const ksiValue& y) {
  if (!ksiIsBoolean(x) || !ksiIsBoolean(y)) return Truth::unknown;
  return op == OP_AND ? ksiBoolAnd(x.truth, y.truth) : ksiBoolOr(x.truth, y.truth);
}

Truth evaluateLike(const TextEncoding& encoding, const ksiSelector& node, const ksiValue& value,
                   const ksiValue& pattern) {
  if (!ksiIsString(value)) return Truth::unknown;
  // The escape is read straight from the third child, since evaluateOperation evaluates only the
  // first two. makeLike has already refused one whose wide form is not of length one.
  const std::string_view escape = node.child[2] != nullptr ? node.child[2]->tokInfo->value.bytes : "";
  const auto match = encoding.isWide() ? ksiLikeMatchWide : ksiLikeMatch;
  return truthOf(match(pattern.bytes, value.bytes, escape, encoding));
}

// The upper bound is looked at only when the value has reached the lower one.
ResultCode evaluateBetween(ksiEvalContext& context, const ksiSelector& node, int level, const ksiValue& x,
                           const ksiValue& lower, Truth* result) {
  // Tests for being outside and denies that at the end. 5 BETWEEN 1 AND 10 asks 5 < 1 and 10 < 5,
  // gets no twice, and so is true. 0 BETWEEN 1 AND 10 stops after 0 < 1. An unknown first
  // comparison also stops here, even if the upper bound could have decided.
  Truth outside = Truth::unknown;
  ResultCode code = ksiCompareValues(&outside, x, lower, Relation::less, nullptr);
  if (code == rcOk && outside == Truth::no) {
    ksiValue upper;
    // The level is the one the other two operands were given. With no parent passed, a property
    // used as upper bound is fetched with the plain identifier hint.
    code = ksiEvalInternal(context, *node.child[2], nullptr, level, &upper);
    if (code == rcOk) code = ksiCompareValues(&outside, upper, x, Relation::less, nullptr);
  }
  *result = ksiBoolNot(outside);
  return code;
}

// Walks the list through the next links and stops at the first match: 'b' IN ('a', 'b', 'c') never
// looks at 'c'. Without a match the result is that of the last comparison. Entries are not
// evaluated but read from their tokInfo, so each must be a leaf that has one.
ResultCode evaluateIn(const ksiSelector& node, const ksiValue& x, Truth* result) {
  *result = Truth::unknown;
  if (ksiIsUnknown(x)) return rcOk;
  for (const ksiSelector* entry = node.child[1]; entry != nullptr && *result != Truth::yes;
       entry = entry->next) {
    if (const ResultCode code =
            ksiCompareValues(result, x, entry->tokInfo->value, Relation::equal, nullptr)) {
      return code;
    }
  }
  return rcOk;
}

ResultCode applyOperator(ksiEvalContext& context, const ksiSelector& node, int level, const ksiValue& x,
                         const ksiValue& y, ksiValue* result) {
  // The operators with a truth value write only this member and leave the type as it came in.
  // Negation and arithmetic get the whole result instead.
  Truth& truth = result->truth;
  switch (node.op) {
    case OP_NOT: truth = ksiBoolNot(x.truth); return rcOk;
    case OP_NEG: *result = negated(x); return rcOk;
    case OP_ISNULL: truth = truthOf(ksiIsUnknown(x) || x.type == ValueType::null); return rcOk;
    case OP_ISLIKE: truth = evaluateLike(context.selection.encoding, node, x, y); return rcOk;
    case OP_VECTOR: return evaluateIn(node, x, &truth);
    case OP_BETWEEN: return evaluateBetween(context, node, level, x, y, &truth);
    case OP_AND: truth = evaluateLogic(OP_AND, x, y); return rcOk;
    case OP_OR:
      truth = evaluateLogic(OP_OR, x, y);
      // A true OR settles everything only while the operators above it are ORs too. The grammar
      // actions set complex for constructs such as AND and NOT, where the value could still change
      // further up.
      context.shortCut = truth == Truth::yes && !context.selection.complex;
      return rcOk;
    case OP_EQ:
    case OP_NE:
    case OP_LT:
    case OP_GT:
    case OP_LE:
    case OP_GE: return evaluateComparison(context, node, x, y, &truth);
    case OP_PLUS:
    case OP_MINUS:
    case OP_TIMES:
    case OP_DIV: return ksiEvalArithmetic(result, x, y, node.op);
    case OP_NONE: break;
  }
  xtr_parms("unknown Operator = %d", node.op);
  return rcEvaluationFailed;
}

// Both operands are evaluated, also those of AND and OR.
ResultCode evaluateOperation(ksiEvalContext& context, const ksiSelector& node, int level, ksiValue* result) {
  ksiValue operands[2];
  // Stops after two children. A third one, the escape of LIKE or the upper bound of BETWEEN, is
  // left to the operator.
  for (int place = 0; place < 2 && node.child[place] != nullptr; ++place) {
    const ResultCode code = ksiEvalInternal(context, *node.child[place], &node, level, &operands[place]);
    // On a short cut the code is rcOk but *result has not been written, so the caller has to look
    // at the flag before the value.
    if (code != rcOk || context.shortCut) return code;
  }
  const ResultCode code = applyOperator(context, node, level, operands[0], operands[1], result);
  if (traceIsOn()) {
    xtr_parms("Node Val : %d Node Type: %d", static_cast<int>(result->truth), static_cast<int>(result->type));
  }
  return code;
}

// The parent tells in which form it wants a property. *result comes in as "unknown".
ResultCode ksiEvalInternal(ksiEvalContext& context, const ksiSelector& node, const ksiSelector* parent,
                           int level, ksiValue* result) {
  // The level is a copy, so siblings get the same one; the root is checked as level 1.
  if (const ResultCode code = checkDepth(++level)) return code;
  if (node.kind == NodeKind::operation) return evaluateOperation(context, node, level, result);
  if (node.kind == NodeKind::literal) {
    *result = node.tokInfo->value;
    return rcOk;
  }
  // Folding has no message to ask. ksiCheckDivide avoids this case by folding only nodes with an
  // identifier count of 0.
  if (context.message == nullptr) {
    xtr_parms("Invalid context");
    return rcEvaluationFailed;
  }
  *result =
      context.message->ksiFetchProperty(*node.tokInfo, parent ? parent->typeHint : ValueType::identifier,
                                        parent != nullptr && parent->comparesIdentifier);
  return rcOk;
}

ResultCode ksiEvalRoot(ksiEvalContext& context, const ksiSelector& root, ksiValue* result) {
  return ksiEvalInternal(context, root, nullptr, 0, result);
}

bool answer(bool matches, const char* why) {
  if (traceIsOn()) xtr_parms("%s", why);
  return matches;
}

// An evaluation that fails gives the same answer as a selector that is false or unknown: only a
// definite yes selects.
bool selects(const ksiSelection& selection, const PropertySources& sources) {
  MessageValues message(selection, sources);
  ksiEvalContext context{selection, &message};
  ksiValue value;
  if (ksiEvalRoot(context, *selection.root, &value) != rcOk) return answer(false, "Selector did not match");
  // Has to come before the look at value, which may still be unknown when an inner OR ended the
  // walk.
  if (context.shortCut) return answer(true, "Short circuited parsing");
  if (value.truth == Truth::yes) return answer(true, "Selector matched, with TRUE in root");
  return answer(false, "Selector did NOT match, with FALSE in root");
}

// Overwrites the node in place, so pointers to it stay good. If evaluation or allocation fails,
// the node is left as it was.
ResultCode fold(ksiSelection& selection, ksiSelector* node) {
  ksiEvalContext context{selection, nullptr};
  ksiValue value;
  if (const ResultCode code = ksiEvalRoot(context, *node, &value)) return code;
  ksiTokInfo* tokInfo = ksiNewTokInfo(selection);
  if (tokInfo == nullptr) return rcEvaluationFailed;
  // Line and column are carried over because ksiCheckDivide reports them for a zero divisor.
  // Members not named below, such as the children and the height, go back to their defaults.
  tokInfo->value = value;
  *node = {.valueType = value.type, .line = node->line, .column = node->column, .tokInfo = tokInfo};
  return rcOk;
}

}  // namespace

ResultCode ksiCheckDivide(ksiSelection& selection, ksiSelector* node) noexcept {
  // Operands are completed before their operator, so in price / (2 - 2) the divisor is already the
  // literal 0 when the division arrives, and the test below refuses it. In price / size the
  // divisor is known only once there is a message.
  if (node->identifierCount == 0) return fold(selection, node);
  if (node->op != OP_DIV) return rcOk;
  const ksiSelector& divisor = *node->child[1];
  if (divisor.kind != NodeKind::literal || !isZero(divisor.tokInfo->value)) return rcOk;
  xtr_parms(
      "Divide-operator '/' at line %u column %u of selector-string cannot be evaluated, as divisor is zero!",
      divisor.line, divisor.column);
  return rcEvaluationFailed;
}

std::int32_t ksiEvaluateSelector(const KXMD* messageDescriptor, const void* applicationProperties,
                                 std::uint32_t applicationLength, const void* dataProperties,
                                 std::uint32_t dataLength, const ksiSelection* selection) noexcept {
  FunctionTrace trace(componentSelection, selectionFunctionEvaluate);
  if (selection == nullptr) {
    recordSelectionFailure({"evaluator", __LINE__}, selectionFunctionEvaluate, 0, rcSelectionUnexpected,
                           textBadPointer);
    return 0;
  }
  if (traceIsOn()) {
    xtr_data_detail(componentSelection, selectionFunctionEvaluate, "Selection Data",
                    selection->textCopy.data(), selection->textCopy.size());
  }
  // The function is noexcept, so an exception that escaped would end the process. Running out of
  // memory is recorded and answered with 0, as for no match.
  try {
    return trace.result(
        selects(*selection, {messageDescriptor, propertyEntries(applicationProperties, applicationLength),
                             propertyEntries(dataProperties, dataLength)}));
  } catch (const std::bad_alloc&) {
    recordSelectionFailure({"evaluator", __LINE__}, selectionFunctionEvaluate, 56, rcNoStorage,
                           "Could not allocate memory");
    return 0;
  }
}

}  // namespace kx
