/*
 * Looks up the properties of a message on demand and keeps the results for the evaluation.
 * ksiFetchProperty answers from a table and calls ksiGetPropertyValue on the first request, which
 * turns the typed result into a value of the language.
 */
#include "base/src/selection/message_values.h"

#include "base/src/selection/tracing.h"

namespace kx {

MessageValues::MessageValues(const ksiSelection& selection, const PropertySources& message)
    : selection_(selection), message_(message), table_(2 * selection.identifiers.size(), &memory_) {}

// The table has its full size from the start, so returned references hold as long as this object.
// nameIndex must be below the number of identifiers.
const ksiValue& MessageValues::ksiFetchProperty(const ksiTokInfo& identifier, ValueType hint,
                                                bool asIdentifier) {
  // Name 3 has place 6 as text and 7 as bytes. The hint is no part of the key.
  Place& place = table_[2 * identifier.nameIndex + asIdentifier];
  if (!place) place = ksiGetPropertyValue(identifier.name.in(selection_.encoding), hint, asIdentifier);
  return *place;
}

ksiValue MessageValues::ksiGetPropertyValue(std::string_view name, ValueType hint, bool asIdentifier) {
  TypedValue found;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  zrfGetProperty2(message_, name, selection_.encoding.ccsid, asIdentifier, &found, &compCode, &reason);
  if (traceIsOn()) {
    xtr_data_detail(componentSelection, selectionFunctionGetProperty, "Looking for property ", name.data(),
                    name.size());
    xtr_parms("TypeHint:%d TokenInfoTypeFlags:%u", static_cast<int>(hint), asIdentifier);
    xtr_parms("PropType %d", static_cast<int>(found.type));
  }
  // A missing property is an ordinary case and goes unrecorded.
  if (compCode != KXCC_OK && reason != KXRC_PROPERTY_NOT_FOUND) {
    recordSelectionFailure({"message_values", __LINE__}, selectionFunctionGetProperty, 40, reason,
                           "zrfGetProperty2 bad RC");
  }

  using Type = TypedValue::Type;
  switch (found.type) {
    case Type::string:
      // found ends with this call, so the converted text moves into a list whose elements keep
      // their addresses when more are added.
      if (found.converted) found.data = convertedTexts_.emplace_front(std::move(*found.converted));
      return ksiValue::ofBytes(ValueType::string, found.data);
    case Type::byteString: return ksiValue::ofBytes(ValueType::byteString, found.data);
    case Type::boolean: return ksiValue::of(truthOf(found.integer == 1));
    case Type::int8:
    case Type::int16:
    case Type::int32:
    case Type::int64: return ksiValue::ofInteger(found.integer);
    case Type::float32:
    case Type::float64: return ksiValue::ofReal(found.real);
    case Type::null: break;
  }
  return ksiValue::of(Truth::unknown);
}

}  // namespace kx
