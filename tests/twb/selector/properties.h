// Property records. They point to the name and the text that they are given.
#pragma once

#include <string_view>

#include "lib/twb/include/vyr.h"

namespace selecting {

// The record is initialised first, and the fields set afterwards replace what that left in them.
// The name goes with its length, so it needs no NUL behind it, but it has to outlive the record.
inline vyrMessageProperty named(std::string_view name, std::int32_t type) {
  vyrMessageProperty property;
  vyrInitStructure(VYR_STRUCT_MESSAGE_PROPERTY, &property, VYR_API_VERSION, nullptr);
  property.type = type;
  property.name = name.data();
  property.name_length = static_cast<std::int16_t>(name.size());
  return property;
}

// The type tells which member of the value is filled, so the two must change together. An empty
// name with an id makes a property that is found by the id alone.
inline vyrMessageProperty number(std::string_view name, std::int32_t value, std::int16_t id = 0) {
  vyrMessageProperty property = named(name, VYR_PROPERTY_INT32);
  property.value.int32 = value;
  property.id = id;
  return property;
}

inline vyrMessageProperty wide(std::string_view name, std::int64_t value) {
  vyrMessageProperty property = named(name, VYR_PROPERTY_INT64);
  property.value.int64 = value;
  return property;
}

inline vyrMessageProperty real(std::string_view name, double value) {
  vyrMessageProperty property = named(name, VYR_PROPERTY_DOUBLE);
  property.value.float64 = value;
  return property;
}

inline vyrMessageProperty text(std::string_view name, std::string_view value) {
  vyrMessageProperty property = named(name, VYR_PROPERTY_BYTES);
  property.value.bytes = value.data();
  property.value_length = static_cast<std::int32_t>(value.size());
  return property;
}

}  // namespace selecting
