/*
 * Converts single texts, and messages in place, between character sets and byte orders. For a
 * message, vpiConvertData first copies what the buffer holds. convertMessage then walks the
 * headers at the front, brings each into the target's byte order and learns from it the form of
 * what follows, and convertString converts the text at the end from the copy into the buffer. If a
 * step gives a reason other than accepted truncation, the copy is put back and the descriptor
 * stays as it was.
 */
#include "platform/utilities/message_data_conversion.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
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

  // The CCSID of the process is filled in here, so a form given as 0 or -3 equals one that names
  // that CCSID outright, and convertString can skip the work.
  TextForm(std::int32_t codedCharSetId, std::int32_t encoding)
      : ccsid(ccsidOrProcess(codedCharSetId)), order(byteOrderOf(encoding)) {}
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
  // The unknown CCSID may be on either side. Converting an empty text from the source to UTF-8
  // settles it: if that works, the target is the unknown one.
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
  // Drops up to three bytes from the end, as an incomplete character of at most four bytes leaves
  // no more. A UTF-8 text that ends with two bytes of a three-byte character fails with cuts of 0
  // and 1 and converts with 2.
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
  // Halves the range between a start that fits and one that is too long. Take ten one-byte
  // characters that become two bytes each, with room for 7 bytes: 5 is too long, 2 and 3 fit, 4 is
  // too long, so 3 remain.
  while (tooLong - fits > 1) {
    const std::size_t middle = fits + (tooLong - fits) / 2;
    *outLength = room;
    const ResultCode code = convertCut(from, to, text.substr(0, middle), out, outLength);
    if (code != rcOk && code != rcOutputTooSmall) return code;
    (code == rcOk ? fits : tooLong) = middle;
  }
  *outLength = room;
  // The last try may have been one that was too long, so the start that fits is converted once
  // more to leave its output and length.
  return convertCut(from, to, text.substr(0, fits), out, outLength);
}

// ---- Headers in front of the data ----

struct Target {
  std::int32_t encoding;
  std::int32_t ccsid;
};

// How converted data are described. Texts in headers keep their character set.
DataForm converted(DataForm form, const Target& target) {
  if (form.is(KXFMT_NONE)) return form;
  form.Encoding = target.encoding;
  if (form.is(KXFMT_STRING)) form.CodedCharSetId = target.ccsid;
  return form;
}

// The length must be a multiple of four, or the last turn would run past the end.
void turnIntegers(char* integers, std::size_t length) {
  for (std::size_t position = 0; position < length; position += 4) {
    std::reverse(integers + position, integers + position + 4);
  }
}

bool turnHeaderBody(char* header, std::size_t length, bool isRules, bool fromNative) {
  if (isRules) {
    return turnPropertyEntries(header + sizeof(MessageHeader), length - sizeof(MessageHeader), fromNative);
  }
  // The fields in front are left to writeMessageHeader; from MsgSeqNumber on, the extension is
  // turned as a row of four-byte integers.
  constexpr std::size_t firstInteger = offsetof(DescriptorExtension, MsgSeqNumber);
  turnIntegers(header + firstInteger, sizeof(DescriptorExtension) - firstInteger);
  return true;
}

// Brings one header into the target's byte order and goes on to what it describes. 0 for one that is not
// understood, else its length.
std::size_t convertHeader(char* start, std::size_t available, DataForm* form, const Target& target) {
  const auto header = readMessageHeader({start, available}, *form);
  const bool fromNative = isNativeEncoding(form->Encoding);
  // The header is read before its body is turned, as its length is needed for that. With the same
  // byte order on both sides the body stays as it is.
  if (!header || (fromNative != isNativeEncoding(target.encoding) &&
                  !turnHeaderBody(start, header->Length, form->is(KXFMT_RF_HEADER_2), fromNative))) {
    return 0;
  }
  *form = DataForm::of(*header);
  // The form handed on tells how the bytes that follow are now, which the next step needs; the
  // header written to the buffer already tells how they will be.
  MessageHeader written = *header;
  converted(*form, target).describe(&written);
  writeMessageHeader(start, written, target.encoding);
  return header->Length;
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
  // Reads from the copy, since the output overwrites the same bytes of the buffer.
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
  while (form.is(KXFMT_RF_HEADER_2) || form.is(KXFMT_MD_EXTENSION)) {
    const std::size_t header =
        convertHeader(message.buffer + position, message.original.size() - position, &form, target);
    // Headers before this one may already be turned in the buffer; the caller puts the copy back.
    if (header == 0) return KXRC_NOT_CONVERTED;
    position += header;
  }
  *length = message.original.size();
  if (form.is(KXFMT_NONE)) return KXRC_NONE;
  if (form.is(KXFMT_ADMIN)) {
    // Such data are not converted here, so they pass only when they already have the wanted form.
    const bool isAsWanted = form.Encoding == target.encoding &&
                            ccsidOrProcess(form.CodedCharSetId) == ccsidOrProcess(target.ccsid);
    return isAsWanted ? KXRC_NONE : KXRC_NOT_CONVERTED;
  }
  if (!form.is(KXFMT_STRING) && !form.is(KXFMT_COMMAND_1)) return KXRC_NOT_CONVERTED;

  std::size_t textLength = 0;
  const std::int32_t reason = convertString(message, position, TextForm(form.CodedCharSetId, form.Encoding),
                                            TextForm(target.ccsid, target.encoding), &textLength);
  *length = position + textLength;
  return reason;
}

}  // namespace

std::int32_t ccsidOrProcess(std::int32_t ccsid) {
  return ccsid == KXCCSID_PROCESS || ccsid == KXCCSID_DEFAULT ? processCcsid() : ccsid;
}

void vxtConvertCharsFn(std::int32_t sourceCcsid, std::int32_t sourceEncoding, std::int32_t sourceLength,
                       const void* source, std::int32_t targetCcsid, std::int32_t targetEncoding,
                       std::int32_t targetLength, void* target, std::int32_t* dataLength,
                       std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  // Checked before the lengths become unsigned, where a negative one would turn into a huge size.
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

// Starts with as many bytes as the text has and goes round again with the length that the
// conversion asked for. The text must not lie in `converted`, which is resized and written while
// the text is read.
bool convertWholeText(std::int32_t sourceCcsid, std::int32_t sourceEncoding, std::string_view text,
                      std::int32_t targetCcsid, std::int32_t targetEncoding, std::string* converted) {
  const TextForm from(sourceCcsid, sourceEncoding), to(targetCcsid, targetEncoding);
  std::size_t length = text.size();
  ResultCode code = rcOutputTooSmall;
  while (code == rcOutputTooSmall) {
    converted->resize(length);
    code = convert(from, to, text, converted->data(), &length);
  }
  converted->resize(length);
  return code == rcOk;
}

void vpiConvertData(std::int32_t encoding, std::int32_t ccsid, bool acceptTruncated, KXMD* descriptor,
                    void* buffer, std::int32_t bufferSize, std::int32_t* dataLength, std::int32_t* compCode,
                    std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  const DataForm form = DataForm::of(*descriptor);
  // Data without a format are left alone, and so are the descriptor and *dataLength.
  if (form.is(KXFMT_NONE)) return;

  auto* data = static_cast<char*>(buffer);
  const std::size_t room = std::max(0, bufferSize);
  // The message may be longer than the buffer: of 500 bytes with a buffer of 200, 200 are copied
  // and isCut is set. Negative sizes count as 0.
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
  *reason = convertMessage(message, form, target, &length);
  if (*reason != KXRC_NONE) *compCode = KXCC_WARNING;
  // Truncated data count as converted, so they stay and the descriptor is updated below.
  if (*reason != KXRC_NONE && *reason != KXRC_TRUNCATED_ACCEPTED) {
    std::copy_n(original.get(), inBuffer, data);
    return;
  }
  converted(form, target).describe(descriptor);
  *dataLength = static_cast<std::int32_t>(length);
}

}  // namespace kx
