/*
 * Walks the parameters of an inquiry twice, on copies of one reader, and fills the Inquiry with
 * the type, the selection and whether a selector list came. The first pass settles the type, and
 * the second checks the filter against it. The caller sets inquiry->type beforehand, since a
 * filter may be met before any type parameter.
 */
#include "lib/kxsc/definitions/inquiry.h"

namespace kx {
namespace {

bool readType(CommandServerContext* context, PcfReader* reader, std::int32_t id, std::int32_t* type) {
  const TakenParameter taken[] = {{id}};
  CommandValues values;
  if (!pcfGetParms(context, reader, 1, {.taken = taken}, &values)) return false;
  *type = values.recorded.front().Value;
  return true;
}

bool walk(CommandServerContext* context, PcfReader reader, const InquiryRules& rules, Inquiry* inquiry) {
  FilterDescriptor filter;
  // Starting afresh keeps the second pass from doubling the selection.
  inquiry->selected.assign(rules.knownSelectors.begin(), rules.knownSelectors.end());
  // The look ahead uses a copy, so the parameter is still unread when a branch hands the reader
  // on.
  while (const auto ahead = PcfReader(reader).next()) {
    bool isRead;
    if (ahead->Type == KXCFT_INTEGER) {
      isRead = readType(context, &reader, rules.typeId, &inquiry->type);
    } else if (ahead->Type == KXCFT_INTEGER_LIST) {
      inquiry->hasSelectorList = true;
      isRead = pcfGetAttrSelectors(context, &reader, idAll, rules.listId, rules.knownSelectors,
                                   &inquiry->selected);
    } else if (ahead->isFilter()) {
      isRead = pcfCheckFilter(context, &reader, rules.filterAttributes(inquiry->type), &filter);
    } else {
      break;
    }
    if (!isRead) return false;
  }
  inquiry->selected.insert(inquiry->selected.end(), {rules.nameId, rules.typeId, filter.Parameter});
  return checkNothingLeft(context, reader);
}

}  // namespace

bool readInquiry(CommandServerContext* context, PcfReader reader, const InquiryRules& rules,
                 Inquiry* inquiry) {
  // Twice, since a filter may stand in front of the type that decides on it.
  return walk(context, reader, rules, inquiry) && walk(context, reader, rules, inquiry);
}

}  // namespace kx
