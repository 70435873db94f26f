#include "lib/client/multicast/received_properties.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <map>
#include <new>
#include <optional>
#include <string>

#include "lib/client/multicast/descriptor_properties.h"
#include "lib/client/readahead/queue_trace.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::string_view nameOfPubOptions = "KXPubOptions";
constexpr std::int32_t noType = 0;  // such a record is skipped
constexpr std::size_t fewProperties = 100;

bool isPredefined(std::int16_t identifier) {
  return identifier >= -1499 && identifier <= -1000;
}

std::string_view bytesOf(const vyrMessageProperty& record) {
  return {static_cast<const char*>(record.value.bytes), static_cast<std::size_t>(record.value_length)};
}

// ---- Descriptor fields ----

// What cannot be converted, or does not fit then, leaves the field as it is.
void takeOriginData(std::string_view text, KXMD* descriptor) {
  char converted[sizeof descriptor->ApplOriginData];
  std::size_t length = sizeof converted;
  if (xcsConvertString(ccsidUtf8, processCcsid(), text.data(), text.size(), converted, &length) == rcOk)
    std::memcpy(descriptor->ApplOriginData, converted, length);
}

// Whether the record was a field of the descriptor.
bool takeDescriptorField(const vyrMessageProperty& record, KXMD* descriptor) {
  const CarriedField* field = std::ranges::find(carriedFields, record.id, &CarriedField::Identifier);
  if (field == std::end(carriedFields)) return false;
  char* place = reinterpret_cast<char*>(descriptor) + field->Offset;
  if (field->Type == carriedInt32) {
    if (record.type != VYR_PROPERTY_INT32) return false;
    std::memcpy(place, &record.value.int32, field->Width);
  } else if (record.type != VYR_PROPERTY_BYTES || bytesOf(record).size() < field->Width) {
    return false;
  } else if (record.id == identifierApplOriginData) {
    takeOriginData(bytesOf(record), descriptor);
  } else {
    std::memcpy(place, record.value.bytes, field->Width);
  }
  return true;
}

// ---- Properties ----

// For what is not in the record as the property has it.
struct PropertyRoom {
  char name[16];
  float narrowed;
};

std::int32_t typeOfInteger(std::int32_t typeCode) {
  switch (typeCode) {
    case carriedBoolean: return KXTYPE_BOOLEAN;
    case carriedInt8: return KXTYPE_INT8;
    case carriedInt16: return KXTYPE_INT16;
    case carriedNull: return KXTYPE_NULL;
    default: return KXTYPE_INT32;
  }
}

// The low bytes of an integer come first.
Property number(std::int32_t type, const void* value) {
  const auto length = static_cast<std::size_t>(propertyValueLength(type));
  return {.Type = type, .Value = {static_cast<const char*>(value), length}};
}

std::optional<Property> valueOf(const vyrMessageProperty& record, PropertyRoom* room) {
  switch (record.type) {
    case VYR_PROPERTY_INT32: return number(typeOfInteger(record.type_code), &record.value.int32);
    case VYR_PROPERTY_INT64: return number(KXTYPE_INT64, &record.value.int64);
    case VYR_PROPERTY_DOUBLE:
      if (record.type_code != carriedFloat32) return number(KXTYPE_FLOAT64, &record.value.float64);
      room->narrowed = static_cast<float>(record.value.float64);
      return number(KXTYPE_FLOAT32, &room->narrowed);
    case VYR_PROPERTY_BYTES:
      if (record.type_code == carriedString) return textProperty({}, bytesOf(record));
      return Property{.Type = KXTYPE_BYTE_STRING, .Value = bytesOf(record)};
    default: return std::nullopt;
  }
}

std::string_view nameOf(const vyrMessageProperty& record, PropertyRoom* room) {
  if (record.id == 0) return {record.name, static_cast<std::uint16_t>(record.name_length)};
  const char* kind = isPredefined(record.id) ? "KX_" : record.id < 0 ? "TWB_" : "TWB";
  std::snprintf(room->name, sizeof room->name, "kx.%s%d", kind, std::abs(record.id));
  return room->name;
}

// None for a record that is to be skipped.
std::optional<Property> propertyOf(const vyrMessageProperty& record, PropertyRoom* room) {
  if (record.id == identifierPubOptions && record.type == VYR_PROPERTY_INT32) {
    Property options = number(KXTYPE_INT32, &record.value.int32);
    options.Name = nameOfPubOptions;
    return options;
  }
  std::optional<Property> property = valueOf(record, room);
  if (!property) return property;
  property->Name = nameOf(record, room);
  // A message that is published again brings those that it was received with.
  if (property->Name == nameOfTopicString || property->Name == nameOfSubUserData ||
      property->Name == nameOfPubOptions)
    property.reset();
  return property;
}

// Of several with one name the last counts, in the place of the first. To look for each name among all
// others, as a few may, would keep this thread busy for long with the many properties of a forged message.
void joinRepeatedNames(std::vector<vyrMessageProperty>* records) {
  std::map<std::string, vyrMessageProperty*> places;
  for (vyrMessageProperty& record : *records) {
    PropertyRoom room;
    const std::optional<Property> property = propertyOf(record, &room);
    if (!property) continue;
    const auto [place, isNew] = places.emplace(property->Name, &record);
    if (isNew) continue;
    *place->second = record;
    record.type = noType;
  }
}

void resetArea(PropertyArea* area) {
  if (area->Data == nullptr) return;
  static const bool verifies = numberFromEnvironment("ZVT_VERIFY_PROPERTIES", 0) > 0;
  if (traceIsOn()) xtr_parms("Initialising properties to default values");
  removeAllProperties(area);
  if (verifies) verifyProperties(area);
}

// 0, or the library's error code. A record that it does not fill, or that is a field of the descriptor, is
// left without a type.
int fetchRecords(const vyrMessage& message, KXMD* descriptor, std::vector<vyrMessageProperty>* records) try {
  std::int32_t carried = 0;
  int error = 0;
  if (vyrRxGetMessageProperties(&message, &carried, nullptr, 0, &error) != VYR_SUCCESS) return error;
  records->assign(static_cast<std::size_t>(carried), {});
  if (vyrRxGetMessageProperties(&message, &carried, records->data(), carried, &error) != VYR_SUCCESS)
    return error;
  for (vyrMessageProperty& record : *records)
    if (isPredefined(record.id) && takeDescriptorField(record, descriptor)) record.type = noType;
  if (records->size() > fewProperties) joinRepeatedNames(records);
  return 0;
} catch (const std::bad_alloc&) {
  return VYR_ERR_MEMORY;
}

}  // namespace

std::int32_t cumBuildReceivedProperties(cumTopic* topic, const vyrMessage& message, KXMD* descriptor,
                                        std::int32_t* compCode, std::int32_t* reason) {
  PropertyArea* area = &topic->Properties;
  resetArea(area);
  const Property topicString = textProperty(nameOfTopicString, message.stream_info->topic_name);
  if (const auto code = zrfSetProperty(area, topicString, compCode, reason)) return code;
  if (topic->PropertyControl == MCPROP::compat) return 0;

  if (const int error = fetchRecords(message, descriptor, &topic->Records))
    return cumLibraryFailed(error, compCode, reason);
  const auto set = topic->Records.size() > fewProperties
                       ? zrfAddProperty
                       : static_cast<decltype(&zrfAddProperty)>(zrfSetProperty);
  for (const vyrMessageProperty& record : topic->Records) {
    PropertyRoom room;
    if (const std::optional<Property> property = propertyOf(record, &room))
      if (const auto code = set(area, *property, compCode, reason)) return code;
  }
  return 0;
}

}  // namespace kx
