/*
 * Allocates selections and the records of their trees, turning a lack of memory into a recorded
 * failure and null. Nodes and token records are entries of the selection's registry, so they are
 * not freed singly.
 */
#include "base/src/selection/selection_record.h"

#include <new>

#include "base/src/selection/tracing.h"

namespace kx {
namespace {

// make must return a pointer. Another exception than std::bad_alloc would end the program, because
// of noexcept.
template <typename Make>
auto madeOrRecorded(Make make) noexcept -> decltype(make()) {
  try {
    return make();
  } catch (const std::bad_alloc&) {
    recordSelectionFailure({"selection_record", __LINE__}, selectionFunctionNewNode, 1, rcNoStorage,
                           textNoMemory);
    return nullptr;
  }
}

}  // namespace

ksiSelection* ksiAllocSelection() noexcept {
  return madeOrRecorded([] { return new ksiSelection; });
}

void ksiFreeSelector(ksiSelection* selection) noexcept {
  const FunctionTrace trace(componentSelection, selectionFunctionFree);
  delete selection;
}

ksiTokInfo* ksiNewTokInfo(ksiSelection& selection) noexcept {
  return madeOrRecorded([&] { return &selection.registry.tokInfos.emplace_back(); });
}

// The node gets the scan's current position, which the lexer replaces for its leaves.
ksiSelector* ksiSelector_new(ksiSelection& selection, NodeKind kind, ValueType valueType) noexcept {
  const ksiSelector node{
      .kind = kind, .valueType = valueType, .line = selection.line, .column = selection.column};
  return madeOrRecorded([&] { return &selection.registry.nodes.emplace_back(node); });
}

ksiSelector* ksiNewLiteral(ksiSelection& selection, const ksiValue& value) noexcept {
  ksiTokInfo* tokInfo = ksiNewTokInfo(selection);
  // If the node fails, the token record stays in the registry, unused.
  ksiSelector* node = tokInfo ? ksiSelector_new(selection, NodeKind::literal, value.type) : nullptr;
  if (node == nullptr) return nullptr;
  tokInfo->value = value;
  node->tokInfo = tokInfo;
  return node;
}

}  // namespace kx
