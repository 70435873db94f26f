#include "platform/utilities/message_data_conversion.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <new>
#include <string_view>

#include "platform/common/code_pages.h"
#include "platform/utilities/message_headers.h"
#include "platform/utilities/property_block.h"

namespace kx {
namespace {

// What the encoding and the CCSID of a text say.
struct TextForm {
  std::int32_t ccsid;
  ByteOrder order;

  TextForm(std::int32_t codedCharSetId, std::int32_t encoding)
      : ccsid(codedCharSetId == KXCCSID_PROCESS || codedCharSetId == KXCCSID_DEFAULT ? processCcsid()
                                                                                     : codedCharSetId),
        order(byteOrderOf(encoding)) {}
  bool operator==(const TextForm&) const = default;
};

ResultCode convert(const TextForm& from, const TextForm& to, std::string_view text, char* out,
                   std::size_t* outLength) {
  return convertText(from.ccsid, from.order, to.ccsid, to.order, text.data(), text.size(), out, outLength);
}

// The reason for a text that does not convert at all.
std::int32_t reasonFor(ResultCode code, const TextForm& from) {
  if (code == rcNoStorage) return KXRC_STORAGE_SHORTAGE;
  if (code != rcUnknownCcsid) return KXRC_SOURCE_CCSID_INVALID;
  std::size_t nothing = 0;
  const TextForm known(ccsidUtf8, KXENC_NATIVE);
  const bool sourceKnown = convert(from, known, {}, nullptr, &nothing) == rcOk;
  return sourceKnown ? KXRC_TARGET_CCSID_INVALID : KXRC_SOURCE_CCSID_INVALID;
}

// ---- Texts that may end too early ----

constexpr std::size_t longestCharacter = 4;  // in bytes, of any character set

// The same for a text whose last character may be incomplete: that one is left out.
ResultCode convertCut(const TextForm& from, const TextForm& to, std::string_view text, char* out,
                      std::size_t* outLength) {
  const std::size_t room = *outLength;
  ResultCode code = rcNotConvertible;
  for (std::size_t cut = 0; cut < longestCharacter && cut <= text.size() && code == rcNotConvertible; ++cut) {
    *outLength = room;
    code = convert(from, to, text.substr(0, text.size() - cut), out, outLength);
  }
  return code;
}

// Converts as much of the text as there is room for.
ResultCode convertStart(const TextForm& from, const TextForm& to, std::string_view text, char* out,
                        std::size_t* outLength) {
  const std::size_t room = *outLength;
  std::size_t fits = 0, tooLong = text.size();
  while (tooLong - fits > 1) {
    const std::size_t middle = fits + (tooLong - fits) / 2;
    *outLength = room;
    const ResultCode code = convertCut(from, to, text.substr(0, middle), out, outLength);
    if (code != rcOk && code != rcOutputTooSmall) return code;
    (code == rcOk ? fits : tooLong) = middle;
  }
  *outLength = room;
  return convertCut(from, to, text.substr(0, fits), out, outLength);
}

// ---- Headers in front of the data ----

// What a descriptor or a header says of the data behind it.
struct DataForm {
  std::int32_t encoding;
  std::int32_t ccsid;
  char format[8];

  explicit DataForm(const auto& description)
      : encoding(description.Encoding), ccsid(description.CodedCharSetId) {
    std::ranges::copy(description.Format, format);
  }
  bool is(const char* name) const { return isFormat(format, name); }
  bool isHeader() const { return is(KXFMT_RF_HEADER_2) || is(KXFMT_MD_EXTENSION); }
};

struct Target {
  std::int32_t encoding;
  std::int32_t ccsid;
};

// Writes down that the data behind a descriptor or a header were converted. Texts in headers keep their
// character set.
void describeConverted(auto* description, const Target& target) {
  const DataForm form(*description);
  if (form.is(KXFMT_NONE)) return;
  description->Encoding = target.encoding;
  if (form.is(KXFMT_STRING)) description->CodedCharSetId = target.ccsid;
}

bool isNative(std::int32_t encoding) {
  return byteOrderOf(encoding) != ByteOrder::bigEndian;
}

void turnIntegers(std::initializer_list<std::int32_t*> integers) {
  for (std::int32_t* integer : integers) *integer = static_cast<std::int32_t>(__builtin_bswap32(*integer));
}

void turnHeader(MessageHeader* header) {
  turnIntegers({&header->Version, &header->Length, &header->Encoding, &header->CodedCharSetId});
}

bool turnHeaderBody(char* header, std::int32_t length, bool isRules, bool fromNative) {
  if (isRules) {
    return turnPropertyEntries(header + sizeof(MessageHeader), length - sizeof(MessageHeader), fromNative);
  }
  DescriptorExtension extension;
  std::memcpy(&extension, header, sizeof extension);
  turnIntegers({&extension.MsgSeqNumber, &extension.Offset, &extension.MsgFlags, &extension.OriginalLength});
  std::memcpy(header, &extension, sizeof extension);
  return true;
}

// Brings one header into the target's byte order and goes on to what it describes. 0 for one that is not
// understood, else its length.
std::size_t convertHeader(char* start, std::size_t available, DataForm* form, const Target& target) {
  if (available < sizeof(MessageHeader)) return 0;
  const bool isRules = form->is(KXFMT_RF_HEADER_2);
  const bool fromNative = isNative(form->encoding), toNative = isNative(target.encoding);
  MessageHeader header;
  std::memcpy(&header, start, sizeof header);
  if (!fromNative) turnHeader(&header);
  const std::int32_t length = header.Length;
  if (!std::ranges::equal(header.StrucId, isRules ? rulesHeaderId : descriptorExtensionId) ||
      header.Version != messageHeaderVersion || length < static_cast<std::int32_t>(sizeof header) ||
      static_cast<std::size_t>(length) > available ||
      (!isRules && length != static_cast<std::int32_t>(sizeof(DescriptorExtension)))) {
    return 0;
  }
  if (fromNative != toNative && !turnHeaderBody(start, length, isRules, fromNative)) return 0;

  *form = DataForm(header);
  describeConverted(&header, target);
  if (!toNative) turnHeader(&header);
  std::memcpy(start, &header, sizeof header);
  return length;
}

// ---- Messages ----

struct Message {
  char* buffer;
  std::size_t bufferSize;
  std::string_view original;  // a copy of what the buffer held
  bool isCut;                 // the buffer holds only the start of the message
  bool acceptTruncated;
};

// Converts the text behind the headers. Gives a reason; the message is converted with 0 and 2079.
std::int32_t convertString(const Message& message, std::size_t start, const TextForm& from,
                           const TextForm& to, std::size_t* length) {
  const std::string_view text = message.original.substr(start);
  if (from == to) {
    *length = text.size();
    return KXRC_NONE;
  }
  char* out = message.buffer + start;
  *length = message.bufferSize - start;
  ResultCode code =
      message.isCut ? convertCut(from, to, text, out, length) : convert(from, to, text, out, length);
  if (code == rcOutputTooSmall && message.acceptTruncated) {
    *length = message.bufferSize - start;
    code = convertStart(from, to, text, out, length);
    if (code == rcOk) return KXRC_TRUNCATED_ACCEPTED;
  }
  if (code == rcOk) return KXRC_NONE;
  return code == rcOutputTooSmall ? KXRC_CONVERTED_DATA_TOO_BIG : reasonFor(code, from);
}

std::int32_t convertMessage(const Message& message, DataForm form, const Target& target,
                            std::size_t* length) {
  std::size_t position = 0;
  while (form.isHeader()) {
    const std::size_t header =
        convertHeader(message.buffer + position, message.original.size() - position, &form, target);
    if (header == 0) return KXRC_NOT_CONVERTED;
    position += header;
  }
  *length = message.original.size();
  if (form.is(KXFMT_NONE)) return KXRC_NONE;
  if (!form.is(KXFMT_STRING)) return KXRC_NOT_CONVERTED;

  std::size_t textLength = 0;
  const std::int32_t reason = convertString(message, position, TextForm(form.ccsid, form.encoding),
                                            TextForm(target.ccsid, target.encoding), &textLength);
  *length = position + textLength;
  return reason;
}

}  // namespace

void vxtConvertCharsFn(std::int32_t sourceCcsid, std::int32_t sourceEncoding, std::int32_t sourceLength,
                       const void* source, std::int32_t targetCcsid, std::int32_t targetEncoding,
                       std::int32_t targetLength, void* target, std::int32_t* dataLength,
                       std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  if (sourceLength < 0 || targetLength < 0) {
    *reason = KXRC_BUFFER_LENGTH_INVALID;
    return;
  }
  const TextForm from(sourceCcsid, sourceEncoding), to(targetCcsid, targetEncoding);
  std::size_t length = targetLength;
  const std::string_view text(static_cast<const char*>(source), sourceLength);
  const ResultCode code = convert(from, to, text, static_cast<char*>(target), &length);
  if (code == rcOk || code == rcOutputTooSmall) *dataLength = static_cast<std::int32_t>(length);
  if (code == rcOk) *compCode = KXCC_OK;
  *reason = code == rcOk               ? KXRC_NONE
            : code == rcOutputTooSmall ? KXRC_CONVERTED_STRING_TOO_BIG
                                       : reasonFor(code, from);
}

void vpiConvertData(std::int32_t encoding, std::int32_t ccsid, bool acceptTruncated, KXMD* descriptor,
                    void* buffer, std::int32_t bufferSize, std::int32_t* dataLength, std::int32_t* compCode,
                    std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (isFormat(descriptor->Format, KXFMT_NONE)) return;

  auto* data = static_cast<char*>(buffer);
  const std::size_t room = std::max(0, bufferSize);
  const std::size_t inBuffer = std::min<std::size_t>(std::max(0, *dataLength), room);
  const std::unique_ptr<char[]> original(new (std::nothrow) char[inBuffer]);
  if (!original) {
    *compCode = KXCC_WARNING;
    *reason = KXRC_NOT_CONVERTED;
    return;
  }
  std::copy_n(data, inBuffer, original.get());

  const Message message{.buffer = data,
                        .bufferSize = room,
                        .original = {original.get(), inBuffer},
                        .isCut = *dataLength > bufferSize,
                        .acceptTruncated = acceptTruncated};
  const Target target{encoding, ccsid};
  std::size_t length = 0;
  *reason = convertMessage(message, DataForm(*descriptor), target, &length);
  if (*reason != KXRC_NONE) *compCode = KXCC_WARNING;
  if (*reason != KXRC_NONE && *reason != KXRC_TRUNCATED_ACCEPTED) {
    std::copy_n(original.get(), inBuffer, data);
    return;
  }
  describeConverted(descriptor, target);
  *dataLength = static_cast<std::int32_t>(length);
}

}  // namespace kx
