// A compiled selection: its text, and the tree of nodes that the parser made of it.
#pragma once

#include <array>
#include <deque>
#include <string>
#include <unordered_map>

#include "base/src/selection/selection.h"
#include "base/src/selection/values.h"

namespace kx {

// A text in units of two bytes and of one. UTF-16 is whole only in the first, a byte string is read from the
// second.
struct ksiDynBuf {
  std::u16string wideData;
  std::string byteData;

  void append(char16_t unit) {
    wideData += unit;
    byteData += static_cast<char>(unit);
  }
  std::string_view in(const TextEncoding& encoding) const {
    if (!encoding.isWide()) return byteData;
    return {reinterpret_cast<const char*>(wideData.data()), wideData.size() * sizeof(char16_t)};
  }
};

// What a leaf stands for. All leaves of one name share one.
struct ksiTokInfo {
  ksiValue value;         // its bytes lie in `stringValue`
  ksiDynBuf stringValue;  // of a string or a byte string, or the text of a number
  ksiDynBuf name;
  std::size_t nameIndex = 0;  // among the different names of the selection
};

enum class NodeKind : std::int32_t { literal = 1, identifier = 2, operation = 3 };

struct ksiSelector {
  NodeKind kind = NodeKind::literal;
  ValueType valueType = ValueType::boolean;
  std::int32_t identifierCount = 0;  // here and below; a node without any is a constant
  std::int32_t height = 1;
  std::uint32_t line = 0, column = 0;
  ksiTokInfo* tokInfo = nullptr;  // of a leaf
  Operator op = OP_NONE;
  std::array<ksiSelector*, 3> child{};
  ksiSelector* next = nullptr;                 // in the list of an IN
  ValueType typeHint = ValueType::identifier;  // the type of a comparison's literal
  bool comparesIdentifier = false;             // that literal begins with "ID:"
};

// Owns all that the lexer and the parser made, whether or not it ended up in the tree. So nothing is ever
// freed by a walk of the tree, however deep or long that is.
struct ksiNodeRegistry {
  std::deque<ksiSelector> nodes;
  std::deque<ksiTokInfo> tokInfos;
};

// Which identifier of the descriptor a selection asks for.
enum MatchOption : std::int32_t {
  matchNone = 0,
  matchCorrelationId = 1,
  matchMessageId = 2,
  matchGroupId = 4
};

// Nothing writes to it once `ksiParseSelector` has returned it.
struct ksiSelection {
  std::string textCopy;
  TextEncoding encoding;
  bool stringOrdering = false;

  // The scan, in units of the text
  std::size_t textLength = 0;
  std::size_t scanPosition = 0;
  std::uint32_t line = 1, column = 1;
  bool refersToBody = false;
  bool hasContent = false;                                        // more than white space
  std::unordered_map<std::string_view, ksiTokInfo*> identifiers;  // by the bytes of their `name`

  ksiNodeRegistry registry;
  ksiSelector* root = nullptr;
  bool complex = false;  // while it is not, any OR that is true makes the whole selection true

  // Set when the selection is one identifier of the descriptor and "=". The lexer notes the names that it
  // meets.
  std::int32_t matchOption = matchNone;
  MessageIdentifier matchValue{};
};

// Levels of nesting stay below this.
constexpr std::int32_t MAX_RECURSIONS = 150;
inline constexpr char textTooDeep[] = "Max tree depth of MAX_RECURSIONS reached, reduce selector complexity";

// Each gives null, after a failure record, when memory runs out.
ksiSelection* ksiAllocSelection() noexcept;
ksiTokInfo* ksiNewTokInfo(ksiSelection& selection) noexcept;
// At the place that the scan has reached.
ksiSelector* ksiSelector_new(ksiSelection& selection, NodeKind kind, ValueType valueType) noexcept;
// A literal with a token info of its own.
ksiSelector* ksiNewLiteral(ksiSelection& selection, const ksiValue& value) noexcept;

}  // namespace kx
