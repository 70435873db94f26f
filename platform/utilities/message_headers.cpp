#include "platform/utilities/message_headers.h"

#include "platform/common/code_pages.h"

namespace kx {
namespace {

void turnIntegers(MessageHeader* header) {
  for (std::int32_t* integer :
       {&header->Version, &header->Length, &header->Encoding, &header->CodedCharSetId}) {
    *integer = static_cast<std::int32_t>(__builtin_bswap32(*integer));
  }
}

}  // namespace

bool isNativeEncoding(std::int32_t encoding) {
  return byteOrderOf(encoding) != ByteOrder::bigEndian;
}

std::optional<MessageHeader> readMessageHeader(std::string_view data, const DataForm& form) {
  const bool isRules = form.is(KXFMT_RF_HEADER_2);
  if ((!isRules && !form.is(KXFMT_MD_EXTENSION)) || data.size() < sizeof(MessageHeader)) return {};
  MessageHeader header;
  std::memcpy(&header, data.data(), sizeof header);
  if (!isNativeEncoding(form.Encoding)) turnIntegers(&header);

  const std::string_view identifier(header.StrucId, sizeof header.StrucId);
  const std::size_t smallest = isRules ? sizeof(MessageHeader) : sizeof(DescriptorExtension);
  if (identifier != (isRules ? "RFH2" : "MDE ") || header.Version != messageHeaderVersion ||
      header.Length < 0 || header.Length % 4 != 0) {
    return {};
  }
  const std::size_t length = header.Length;
  if (length < smallest || length > data.size()) return {};
  return header;
}

void writeMessageHeader(char* place, const MessageHeader& header, std::int32_t encoding) {
  MessageHeader written = header;
  if (!isNativeEncoding(encoding)) turnIntegers(&written);
  std::memcpy(place, &written, sizeof written);
}

}  // namespace kx
