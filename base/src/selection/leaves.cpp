/*
 * Makes the leaves of a selector tree: literals that keep their own text, and identifiers whose
 * names have passed the platform's checks. Leaves with the same name share one record within a
 * selection. A refused name gives null, while lack of memory throws std::bad_alloc, so a caller
 * has to handle both.
 */
#include "base/src/selection/leaves.h"

#include <new>

namespace kx {
namespace {

template <typename Record>
Record* required(Record* made) {
  if (made == nullptr) throw std::bad_alloc();
  return made;
}

bool passesNameChecks(ksiSelection& selection, std::string_view name) {
  using KnownNameCheck = void (*)(std::string_view, bool*, std::int32_t*, std::int32_t*);
  // Indexed by the numeric value of the name encoding, so the order must follow that enum. The
  // first slot holds no function and must never be picked.
  constexpr KnownNameCheck byEncoding[] = {nullptr,
                                           zrfCheckForKnownASCIIName,
                                           zrfCheckForKnownEBCDICName,
                                           zrfCheckForKnownUTF8Name,
                                           zrfCheckForKnownLUCS2Name,
                                           zrfCheckForKnownBUCS2Name};
  const TextEncoding& encoding = selection.encoding;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  byEncoding[static_cast<int>(encoding.nameEncoding)](name, &selection.refersToBody, &compCode, &reason);
  if (compCode != KXCC_OK) return false;
  zrfValidatePropertyName(encoding.ccsid, encoding.nameEncoding, name, &selection.refersToBody, &compCode,
                          &reason);
  // A name that refers to the message body is refused even when both checks succeed.
  return compCode == KXCC_OK && !selection.refersToBody;
}

MatchOption matchOptionOf(std::string_view name, NameEncoding encoding) {
  if (name == correlationIdName.in(encoding)) return matchCorrelationId;
  if (name == messageIdName.in(encoding)) return matchMessageId;
  return name == groupIdName.in(encoding) ? matchGroupId : matchNone;
}

ksiTokInfo* sharedTokInfo(ksiSelection& selection, ksiDynBuf name) {
  const auto known = selection.identifiers.find(name.in(selection.encoding));
  if (known != selection.identifiers.end()) return known->second;

  ksiTokInfo* tokInfo = required(ksiNewTokInfo(selection));
  tokInfo->value.type = ValueType::identifier;
  tokInfo->name = std::move(name);
  // The size is read before the insertion, so names are numbered from 0 in order of first use: a,
  // b, a gives 0, 1, 0.
  tokInfo->nameIndex = selection.identifiers.size();
  // The key comes from the stored name, since the parameter has been moved from.
  selection.identifiers.emplace(tokInfo->name.in(selection.encoding), tokInfo);
  return tokInfo;
}

}  // namespace

ksiSelector* makeLiteralLeaf(ksiSelection& selection, ValueType type, ksiDynBuf text) {
  ksiSelector* leaf = required(ksiNewLiteral(selection, {.type = type}));
  ksiTokInfo& tokInfo = *leaf->tokInfo;
  tokInfo.stringValue = std::move(text);
  // Taken after the move, so that the view looks into the buffer that the record owns.
  tokInfo.value.bytes = type == ValueType::string ? tokInfo.stringValue.in(selection.encoding)
                                                  : std::string_view(tokInfo.stringValue.byteData);
  return leaf;
}

ksiSelector* makeIdentifierLeaf(ksiSelection& selection, ksiDynBuf name) {
  const std::string_view bytes = name.in(selection.encoding);
  if (!passesNameChecks(selection, bytes)) return nullptr;
  // Options add up over all names. This and the checks use bytes, which looks into name, so they
  // come before the move below.
  selection.matchOption |= matchOptionOf(bytes, selection.encoding.nameEncoding);

  ksiSelector* leaf = required(ksiSelector_new(selection, NodeKind::identifier, ValueType::identifier));
  // Operators sum this count, and any above 0 keeps ksiCheckDivide from folding them.
  leaf->identifierCount = 1;
  leaf->tokInfo = sharedTokInfo(selection, std::move(name));
  return leaf;
}

}  // namespace kx
