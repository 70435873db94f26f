/*
 * Stores property entries behind a header that takes over the descriptor's account of the data,
 * and reads a chain of such headers back, each handing that account to the form for what follows.
 */
#include "platform/utilities/property_rules_header.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace kx {
namespace {

constexpr DataForm rulesHeaderForm{KXENC_NATIVE, KXCCSID_UTF8, {'K', 'X', 'H', 'R', 'F', 'H', '2', ' '}};

}  // namespace

void writeRulesHeader(char* place, std::string_view entries, KXMD* descriptor) {
  MessageHeader header{.StrucId = {'R', 'F', 'H', '2'},
                       .Length = static_cast<std::int32_t>(rulesHeaderLength(entries))};
  // The header takes over what the descriptor said of the data.
  DataForm::of(*descriptor).describe(&header);
  std::memcpy(place, &header, sizeof header);
  std::ranges::copy(entries, place + sizeof header);
  // Must come last: the header is filled from what the descriptor said before.
  rulesHeaderForm.describe(descriptor);
}

ResultCode readRulesHeaders(std::string_view data, DataForm* form, PropertyArea* properties,
                            std::size_t* length) {
  *length = 0;
  while (form->is(KXFMT_RF_HEADER_2)) {
    const auto header = readMessageHeader(data.substr(*length), *form);
    if (!header) break;
    // A copy, because turnPropertyEntries works in place and the data are only a view.
    std::string entries(data.substr(*length + sizeof *header, header->Length - sizeof *header));
    if (!isNativeEncoding(form->Encoding) && !turnPropertyEntries(entries.data(), entries.size(), false))
      break;
    // Checked as a whole before the first property is set, so a damaged header adds nothing and is
    // not counted in *length.
    if (!arePropertiesReadable(entries)) break;

    Property property;
    for (std::size_t position = 0; readProperty(entries, &position, &property);) {
      if (const ResultCode code = setProperty(properties, property)) return code;
    }
    *length += header->Length;
    *form = DataForm::of(*header);
  }
  return rcOk;
}

}  // namespace kx
