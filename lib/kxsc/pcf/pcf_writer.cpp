/*
 * Builds a message in one growing buffer: begin writes the header, and each method for a parameter
 * has add append a structure, then copies its data into the room that add returns. The count in
 * the header is raised with each structure, so message gives a consistent message between any two
 * calls. The fields are written in the order in which PcfReader takes them.
 */
#include "lib/kxsc/pcf/pcf_writer.h"

#include <algorithm>

#include "lib/kxsc/pcf/identifiers.h"

namespace kx {
namespace {

std::int32_t lengthOf(const auto& range) {
  return static_cast<std::int32_t>(range.size());
}

}  // namespace

void PcfWriter::begin(const KXPCF& header) {
  KXPCF empty = header;
  // add counts each parameter from here, so a count taken over from another message would be too
  // high.
  empty.ParameterCount = 0;
  // Overwritten before the resize, after which the old parameters could no longer be reached.
  if (!message_.empty()) explicit_bzero(message_.data(), message_.size());
  message_.resize(sizeof empty);
  setHeader(empty);
}

KXPCF PcfWriter::header() const {
  KXPCF header;
  std::memcpy(&header, message_.data(), sizeof header);
  return header;
}

void PcfWriter::setHeader(const KXPCF& header) {
  std::memcpy(message_.data(), &header, sizeof header);
}

char* PcfWriter::add(std::int32_t type, std::initializer_list<std::int32_t> fields, std::size_t dataLength) {
  const auto fixedLength = (2 + fields.size()) * sizeof(std::int32_t);
  // The structure's length is rounded up to a multiple of four, while the length field keeps the
  // true size. A string of 5 bytes takes 20 bytes of fixed part and 8 of room, so 28 in all.
  const auto length = fixedLength + ((dataLength + 3) & ~std::size_t{3});
  const auto start = message_.size();
  // The buffer may move here. The pointer that add returns therefore holds only until the next
  // parameter or begin, and no text handed in may be a view of this same message.
  message_.resize(start + length);
  const std::int32_t head[] = {type, static_cast<std::int32_t>(length)};
  char* const place = message_.data() + start;
  std::memcpy(place, head, sizeof head);
  std::memcpy(place + sizeof head, fields.begin(), fixedLength - sizeof head);

  auto counted = header();
  ++counted.ParameterCount;
  setHeader(counted);
  return place + fixedLength;
}

void PcfWriter::integer(std::int32_t id, std::int32_t value) {
  add(KXCFT_INTEGER, {id, value}, 0);
}

void PcfWriter::integerList(std::int32_t id, std::span<const std::int32_t> values) {
  char* const room = add(KXCFT_INTEGER_LIST, {id, lengthOf(values)}, values.size_bytes());
  // An empty span may have no data pointer, which memcpy must not be given.
  if (!values.empty()) std::memcpy(room, values.data(), values.size_bytes());
}

void PcfWriter::string(std::int32_t id, std::string_view text, std::int32_t ccsid) {
  std::ranges::copy(text, add(KXCFT_STRING, {id, ccsid, lengthOf(text)}, text.size()));
}

void PcfWriter::stringList(std::int32_t id, std::span<const std::string_view> texts, std::size_t length,
                           std::size_t spare) {
  // The spare bytes lengthen the structure but are in neither count nor string length, so a reader
  // passes over them.
  char* room = add(KXCFT_STRING_LIST, {id, 0, lengthOf(texts), static_cast<std::int32_t>(length)},
                   texts.size() * length + spare);
  for (const auto text : texts) {
    // copy takes at most `length` characters and returns how many: with a length of 8, "ABC" gets
    // 5 blanks, and a text of 10 is cut to 8.
    std::fill(room + text.copy(room, length), room + length, ' ');
    room += length;
  }
}

void PcfWriter::bytes(std::int32_t id, std::string_view value) {
  std::ranges::copy(value, add(KXCFT_BYTE_STRING, {id, lengthOf(value)}, value.size()));
}

void PcfWriter::integerFilter(std::int32_t id, std::int32_t comparison, std::int32_t value) {
  add(KXCFT_INTEGER_FILTER, {id, comparison, value}, 0);
}

void PcfWriter::stringFilter(std::int32_t id, std::int32_t comparison, std::string_view text) {
  // The 0 is the character set, which in a string filter lies between operator and length.
  std::ranges::copy(text, add(KXCFT_STRING_FILTER, {id, comparison, 0, lengthOf(text)}, text.size()));
}

void PcfWriter::bytesFilter(std::int32_t id, std::int32_t comparison, std::string_view value) {
  std::ranges::copy(value, add(KXCFT_BYTE_STRING_FILTER, {id, comparison, lengthOf(value)}, value.size()));
}

// Adds both parameters to what the writer holds already; the caller chooses the header beforehand.
void writeEscapeText(PcfWriter* writer, std::string_view text) {
  writer->integer(idEscapeType, escapeOfCommandText);
  writer->string(idEscapeText, text);
}

}  // namespace kx
