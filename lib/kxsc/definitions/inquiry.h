// What a DISPLAY asks for behind its name: a type, attributes and a filter, in any order.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "lib/kxsc/definitions/filters.h"

namespace kx {

struct InquiryRules {
  std::int32_t nameId;
  std::int32_t typeId;
  std::int32_t listId;
  std::span<const std::int32_t> knownSelectors;
  std::function<std::vector<TakenParameter>(std::int32_t type)> filterAttributes;
};

struct Inquiry {
  std::int32_t type;
  bool hasSelectorList = false;
  std::vector<std::int32_t> selected{};  // name, type and the attribute of the filter are always among them
};

// From the parameter behind the name on. False: the command has failed.
bool readInquiry(CommandServerContext* context, PcfReader reader, const InquiryRules& rules,
                 Inquiry* inquiry);

}  // namespace kx
