#include "platform/utilities/property_rules_header.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "platform/common/thread_context.h"

namespace kx {
namespace {

constexpr DataForm rulesHeaderForm{KXENC_NATIVE, KXCCSID_UTF8, {'K', 'X', 'H', 'R', 'F', 'H', '2', ' '}};

void writeUndescribed(char* place, std::string_view entries) {
  MessageHeader header{.StrucId = {'R', 'F', 'H', '2'},
                       .Length = static_cast<std::int32_t>(rulesHeaderLength(entries))};
  std::memcpy(place, &header, sizeof header);
  std::ranges::copy(entries, place + sizeof header);
}

// The header takes over what the descriptor said of the data, and the descriptor tells of the header.
void describe(char* place, KXMD* descriptor) {
  MessageHeader header;
  std::memcpy(&header, place, sizeof header);
  DataForm::of(*descriptor).describe(&header);
  std::memcpy(place, &header, sizeof header);
  rulesHeaderForm.describe(descriptor);
}

}  // namespace

void writeRulesHeader(char* place, std::string_view entries, KXMD* descriptor) {
  writeUndescribed(place, entries);
  describe(place, descriptor);
}

ResultCode readRulesHeaders(std::string_view data, DataForm* form, PropertyArea* properties,
                            std::size_t* length) {
  *length = 0;
  while (form->is(KXFMT_RF_HEADER_2)) {
    const auto header = readMessageHeader(data.substr(*length), *form);
    if (!header) break;
    std::string entries(data.substr(*length + sizeof *header, header->Length - sizeof *header));
    if (!isNativeEncoding(form->Encoding) && !turnPropertyEntries(entries.data(), entries.size(), false))
      break;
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

void zrfConvertAllPropertiesToKXRFH2(const void* properties, std::uint32_t propertiesLength,
                                     std::uint32_t* capacity, void** buffer, std::int32_t* headerLength,
                                     std::int32_t* compCode, std::int32_t* reason) {
  *headerLength = 0;
  const std::string_view entries = propertyEntries(properties, propertiesLength);
  if (entries.empty()) return;

  const std::size_t length = rulesHeaderLength(entries);
  if (length > *capacity) {
    if (xcsReallocMemFn(0, 0, 0, length, 0, buffer) != rcOk) {
      *compCode = KXCC_FAILED;
      *reason = KXRC_STORAGE_SHORTAGE;
      return;
    }
    *capacity = static_cast<std::uint32_t>(length);
  }
  writeUndescribed(static_cast<char*>(*buffer), entries);
  *headerLength = static_cast<std::int32_t>(length);
}

ResultCode zrfInsertKXRFH2(KXMD* descriptor, std::int32_t capacity, void* buffer, std::int32_t* dataLength,
                           std::int32_t headerLength, const void* header) {
  if (*dataLength > capacity - headerLength) return rcOutputTooSmall;
  auto* data = static_cast<char*>(buffer);
  std::memmove(data + headerLength, data, *dataLength);
  std::memcpy(data, header, headerLength);
  describe(data, descriptor);
  *dataLength += headerLength;
  return rcOk;
}

}  // namespace kx
