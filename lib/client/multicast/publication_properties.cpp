// Descriptor fields and the properties of message handles as the records that the library sends.
#include <cstring>
#include <limits>
#include <utility>

#include "lib/client/multicast/descriptor_properties.h"
#include "lib/client/multicast/publication.h"
#include "platform/common/code_pages.h"

namespace kx {
namespace {

using Records = std::vector<vyrMessageProperty>;

// The count has 16 bits on the wire.
constexpr std::size_t mostProperties = std::numeric_limits<std::uint16_t>::max();

// ---- Records ----

template <typename Number>
Number numberIn(std::string_view bytes) {
  // Copied because the bytes may lie at any alignment. The view must hold at least as many bytes
  // as the number has.
  Number number;
  std::memcpy(&number, bytes.data(), sizeof number);
  return number;
}

void setValue(CarriedType type, std::int32_t value, vyrMessageProperty* record) {
  record->type = VYR_PROPERTY_INT32;
  record->type_code = type;
  record->value.int32 = value;
}

void setValue(CarriedType type, std::int64_t value, vyrMessageProperty* record) {
  record->type = VYR_PROPERTY_INT64;
  record->type_code = type;
  record->value.int64 = value;
}

void setValue(CarriedType type, double value, vyrMessageProperty* record) {
  record->type = VYR_PROPERTY_DOUBLE;
  record->type_code = type;
  record->value.float64 = value;
}

// Only the address and the length are stored. The bytes must therefore stay in place until the
// submit, unlike the numbers above, which are copied into the record.
void setValue(CarriedType type, std::string_view value, vyrMessageProperty* record) {
  record->type = VYR_PROPERTY_BYTES;
  record->type_code = type;
  record->value.bytes = value.data();
  record->value_length = static_cast<std::int32_t>(value.size());
}

// The pointer holds only until the next record is added, since the vector may then move its
// elements. Fill one record before asking for another.
vyrMessageProperty* addRecord(const vyrMessageProperty& blank, std::int16_t identifier, Records* records) {
  vyrMessageProperty* record = &records->emplace_back(blank);
  record->id = identifier;
  return record;
}

// ---- Descriptor fields ----

std::string_view bytesOf(const KXMD& descriptor, const CarriedField& field) {
  return {reinterpret_cast<const char*>(&descriptor) + field.Offset, field.Width};
}

// The options come before the control: a descriptor for output only gives no field at all, and the
// refusal of a reply queue drops its two fields even where the control asks for all. Under the
// reply control, only the fields marked for replies pass.
bool isWanted(const CarriedField& field, MCPROP control, std::int32_t options) {
  if ((options & KXPMO_MD_FOR_OUTPUT_ONLY) != 0) return false;
  const bool namesReplyQueue =
      field.Identifier == identifierReplyToQ || field.Identifier == identifierReplyToQMgr;
  if (namesReplyQueue && (options & KXPMO_NO_REPLY_TO) != 0) return false;
  return control == MCPROP::all || (control == MCPROP::reply && field.IsForReplies);
}

// What stands behind a text's NUL does not count.
bool isDefault(const CarriedField& field, std::string_view value) {
  // Integers compare by value, texts up to the NUL and byte strings over their whole width. Two
  // empty texts are thus equal whatever follows the NUL, whereas a byte string differs by a single
  // byte at its end.
  const std::string_view usual = bytesOf(multicastDefaultDescriptor, field);
  if (field.Type == carriedInt32) return numberIn<std::int32_t>(value) == numberIn<std::int32_t>(usual);
  return field.Type == carriedString ? std::strncmp(value.data(), usual.data(), field.Width) == 0
                                     : value == usual;
}

// The result goes into the put context and not into a local array, because the record will point
// at it. On success the view is moved there from the descriptor, with the converted length.
bool convertOriginData(cumPutContext* put, std::string_view* value) {
  std::size_t length = sizeof put->OriginData;
  if (xcsConvertString(processCcsid(), ccsidUtf8, value->data(), value->size(), put->OriginData, &length) !=
      rcOk)
    return false;
  *value = {put->OriginData, length};
  return true;
}

std::int32_t cumMDToProperties(MCPROP control, cumPutContext* put, const vyrMessageProperty& blank,
                               Records* records, std::int32_t* compCode, std::int32_t* reason) {
  for (const CarriedField& field : carriedFields) {
    std::string_view value = bytesOf(put->Descriptor, field);
    // A field that has its default value is left out, which saves a record. The default is judged
    // before any conversion, on the bytes as the descriptor has them.
    if (!isWanted(field, control, put->Options) || isDefault(field, value)) continue;
    if (field.Identifier == identifierApplOriginData && !convertOriginData(put, &value))
      return cumFail(KXRC_TEXT_NOT_CONVERTIBLE, compCode, reason);

    vyrMessageProperty* record = addRecord(blank, field.Identifier, records);
    if (field.Type == carriedInt32)
      setValue(field.Type, numberIn<std::int32_t>(value), record);
    else
      setValue(field.Type, value, record);
  }
  // The retain option is no descriptor field, so it gets a record of its own. It goes out even if
  // the options keep every descriptor field back.
  if ((put->Options & KXPMO_RETAIN) != 0)
    setValue(carriedInt32, std::int32_t{KXPMO_RETAIN}, addRecord(blank, identifierPubOptions, records));
  return 0;
}

// ---- Named properties ----

// A browse gives only the ten types, each with a value of its length.
void setNamedValue(const Property& property, vyrMessageProperty* record) {
  const std::string_view value = property.Value;
  // Integers of 8 and 16 bits are widened and marked as 32 bits, so an 8-bit -5 travels as a
  // 32-bit -5 and arrives with the wider type. A 32-bit float travels as a double but keeps its
  // own type code, by which the receiving side narrows it again.
  switch (property.Type) {
    case KXTYPE_STRING: return setValue(carriedString, value, record);
    case KXTYPE_BYTE_STRING: return setValue(carriedByteString, value, record);
    case KXTYPE_BOOLEAN: return setValue(carriedBoolean, numberIn<std::int32_t>(value), record);
    case KXTYPE_INT8: return setValue(carriedInt32, std::int32_t{numberIn<std::int8_t>(value)}, record);
    case KXTYPE_INT16: return setValue(carriedInt32, std::int32_t{numberIn<std::int16_t>(value)}, record);
    case KXTYPE_INT32: return setValue(carriedInt32, numberIn<std::int32_t>(value), record);
    case KXTYPE_INT64: return setValue(carriedInt64, numberIn<std::int64_t>(value), record);
    case KXTYPE_FLOAT32: return setValue(carriedFloat32, double{numberIn<float>(value)}, record);
    case KXTYPE_FLOAT64: return setValue(carriedFloat64, numberIn<double>(value), record);
    default: return setValue(carriedNull, std::int32_t{0}, record);
  }
}

std::int32_t cumHandleToProperties(cumPutContext* put, const vyrMessageProperty& blank, Records* records,
                                   std::int32_t* compCode, std::int32_t* reason) {
  for (;;) {
    // Its own codes, so that the end of the browse leaves a warning of the put standing.
    std::int32_t browseCode = KXCC_OK, browseReason = KXRC_NONE;
    zrfGetNamedProperty(&put->Named, &browseCode, &browseReason);
    if (browseReason == KXRC_PROPERTY_NOT_FOUND) return 0;
    // Whatever else the browse reports, even as a warning, ends the put with that reason.
    if (browseReason != KXRC_NONE) return cumFail(browseReason, compCode, reason);

    const std::string_view name = zstCalculatePropertyName(put->Named);
    // Both limits are tested before the record is added. A name may have 32767 bytes at most, as
    // its length is a signed 16-bit number. The descriptor's records count too: with 10 of them,
    // 65525 named ones fit and the next is refused.
    if (!std::in_range<std::int16_t>(name.size()) || records->size() == mostProperties)
      return cumLibraryFailed(VYR_ERR_BAD_PROPERTY, compCode, reason);
    // The identifier 0 tells the receiving side to take the name from the record instead of
    // deriving it from a number.
    vyrMessageProperty* record = addRecord(blank, 0, records);
    record->name = name.data();
    record->name_length = static_cast<std::int16_t>(name.size());
    setNamedValue(put->Named.Current, record);
  }
}

}  // namespace

std::int32_t cumBuildPutProperties(MCPROP control, cumPutContext* put, Records* records,
                                   std::int32_t* compCode, std::int32_t* reason) {
  // Emptied before the early return below, or the records of the thread's previous put would
  // travel with this message. The storage stays for reuse.
  records->clear();
  if (control == MCPROP::none || control == MCPROP::compat) return 0;
  // Initialised once by the library and then copied for each record, so that a message with many
  // properties needs one such call.
  vyrMessageProperty blank;
  if (int error = 0; vyrInitStructure(VYR_STRUCT_MESSAGE_PROPERTY, &blank, VYR_API_VERSION, &error) != 0)
    return cumLibraryFailed(error, compCode, reason);
  if (const auto code = cumMDToProperties(control, put, blank, records, compCode, reason)) return code;
  return cumHandleToProperties(put, blank, records, compCode, reason);
}

}  // namespace kx
