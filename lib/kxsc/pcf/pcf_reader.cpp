/*
 * Reads a command or response message parameter by parameter without going beyond its end. The
 * constructor takes the header and moves to the first parameter, and each call of next takes one
 * whole structure and then reads its fields from that structure alone. Two kinds of failure are
 * kept apart: a structure that does not fit in the message ends the reading and clears complete_,
 * while fields that do not fit in their structure only leave that parameter without data.
 */
#include "lib/kxsc/pcf/pcf_reader.h"

namespace kx {
namespace {

// Type, length, identifier and one more field, at four bytes each.
constexpr std::int32_t shortestParameter = 16;

// Reads the fields behind the identifier, and gives the length of the data that follow them; negative where
// they make no sense.
std::int64_t readFields(SegmentReader& fields, PcfParameter* parameter) {
  const auto type = parameter->Type;
  // The fields are read in the order in which they lie in the structure: operator, character set,
  // then count or length.
  if (parameter->isFilter()) parameter->Operator = fields.s32();
  if (type == KXCFT_STRING || type == KXCFT_STRING_LIST || type == KXCFT_STRING_FILTER)
    parameter->CodedCharSetId = fields.s32();
  switch (type) {
    case KXCFT_INTEGER:
    case KXCFT_INTEGER_FILTER: parameter->Value = fields.s32(); return 0;
    case KXCFT_INTEGER_LIST:
      parameter->Count = fields.s32();
      // Multiplied in 64 bits, so that a huge count cannot overflow into a small length. A
      // negative count gives a negative length, which next refuses.
      return std::int64_t{parameter->Count} * std::int64_t{sizeof(std::int32_t)};
    case KXCFT_STRING_LIST:
      parameter->Count = fields.s32();
      parameter->StringLength = fields.s32();
      if (parameter->Count < 0 || parameter->StringLength < 0) return -1;
      // Strings of no length take no room, so nothing else would limit their number.
      if (parameter->Count > parameter->StrucLength) return -1;
      return std::int64_t{parameter->Count} * parameter->StringLength;
    case KXCFT_STRING:
    case KXCFT_STRING_FILTER:
    case KXCFT_BYTE_STRING:
    case KXCFT_BYTE_STRING_FILTER: return parameter->StringLength = fields.s32();
    default: return 0;
  }
}

}  // namespace

std::int32_t PcfParameter::integerAt(std::int32_t index) const {
  SegmentReader values(Data.data(), Data.size());
  values.seek(static_cast<std::size_t>(index) * sizeof(std::int32_t));
  return values.s32();
}

std::string_view PcfParameter::stringAt(std::int32_t index) const {
  // String 2 of a list with strings of 20 bytes begins at byte 40.
  const auto length = static_cast<std::size_t>(StringLength);
  return Data.substr(static_cast<std::size_t>(index) * length, length);
}

PcfReader::PcfReader(std::string_view message) : reader_(message.data(), message.size()) {
  // Moves by the length that the header states, so a header longer than KXPCF is skipped in full.
  complete_ = reader_.raw(&header_, sizeof header_) && header_.StrucLength >= std::int32_t{sizeof header_} &&
              reader_.seek(static_cast<std::size_t>(header_.StrucLength));
}

std::optional<PcfParameter> PcfReader::next() {
  if (!complete_ || taken_ >= header_.ParameterCount) return std::nullopt;
  ++taken_;
  PcfParameter parameter;
  parameter.Type = reader_.s32();
  parameter.StrucLength = reader_.s32();
  // Wraps round for a length below 8, but is used only after the check against shortestParameter.
  const auto length = static_cast<std::size_t>(parameter.StrucLength) - 2 * sizeof(std::int32_t);
  const char* const rest = parameter.StrucLength < shortestParameter ? nullptr : reader_.take(length);
  complete_ = rest != nullptr;
  if (!complete_) return std::nullopt;

  // Bounded by this structure, so that a wrong length cannot reach into the next parameter.
  // reader_ already stands behind the structure, and reading can go on even if this one is not
  // whole.
  SegmentReader fields(rest, length);
  parameter.Parameter = fields.s32();
  const auto dataLength = readFields(fields, &parameter);
  const char* const data = dataLength < 0 ? nullptr : fields.take(static_cast<std::size_t>(dataLength));
  parameter.IsWhole = data != nullptr && fields.complete();
  if (parameter.IsWhole) parameter.Data = {data, static_cast<std::size_t>(dataLength)};
  return parameter;
}

bool isWholePcfMessage(std::string_view message) {
  PcfReader reader(message);
  while (const auto parameter = reader.next())
    if (!parameter->IsWhole) return false;
  // next gives none both at the proper end and at a structure that is cut off; only complete tells
  // them apart.
  return reader.complete();
}

}  // namespace kx
