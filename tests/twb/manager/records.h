// Records that travel field by field: positions, destinations, uploads and the blocks of a topic map.
#pragma once

#include <map>

#include "tests/twb/harness/bytes.h"

namespace manager {

using harness::Bytes;
using harness::Reader;

// Fields by the names that the library gives them. Those of an inner record stand behind its name:
// "shm_info.size", "hist_msgQ.average", "destination_info.0.dest_address". The inner record's own name holds
// how many there are.
struct Record {
  std::map<std::string, std::int64_t> numbers{};  // those of 1 and 4 bytes have a sign
  std::map<std::string, Bytes> texts{};           // as they travel, so escaped where they are inline

  std::int64_t operator[](const std::string& name) const { return numbers.at(name); }
  void takeOver(const Record& other);
  bool operator==(const Record&) const = default;
};

// A layout is a row of words NAME or NAME:FORM. Without a form the field has 4 bytes. The forms are 1, 2 and
// 8 for other widths, `short` and `long` for texts behind a length of 2 and 4 bytes, `escaped` for a long one
// that is escaped, and `shm`, `destinations` and `histogram` for inner records.
void readFields(Reader& in, std::string_view layout, Record& record);
// As strict, and far quicker.
void checkFields(Reader& in, std::string_view layout);
// Numbers and short texts only. A field that the record lacks goes as 0, or empty.
Bytes writeFields(std::string_view layout, const Record& record);

Bytes readShortText(Reader& in, std::size_t longest = 0xFFFF);
Bytes shortText(std::string_view text);

extern const char* const TransmitterDestinationLayout;
// Null for a type that is no upload.
const char* uploadLayout(int type);

}  // namespace manager
