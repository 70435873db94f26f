// Message handles and their properties, as an application uses them.
#pragma once

#include <map>
#include <string>

#include "tests/client/verbs/application.h"

// Sets and reads message properties through the client's verbs, so that tests can compare whole
// PropertyMaps. newHandle creates a handle and fills it by way of setProperty; propertiesOf walks
// a handle with repeated KXINQMP calls and collects name, type and bytes. Equality compares the
// type and the raw bytes, without any conversion.
struct TypedValue {
  std::int32_t type;
  std::string bytes;
  bool operator==(const TypedValue&) const = default;
};
using PropertyMap = std::map<std::string, TypedValue>;

// Refers to the caller's characters without copying them, so they have to outlive the result.
inline KXCHARV propertyName(std::string_view name) {
  return {const_cast<char*>(name.data()), 0, 0, static_cast<std::int32_t>(name.size()), KXCCSID_UTF8};
}

inline Answer setProperty(KXHCONN hconn, KXHMSG handle, std::string_view name, const TypedValue& value) {
  KXSMPO options = KXSMPO_DEFAULT;
  KXCHARV text = propertyName(name);
  KXPD descriptor = KXPD_DEFAULT;
  Answer answer;
  KXSETMP(hconn, handle, &options, &text, &descriptor, value.type,
          static_cast<std::int32_t>(value.bytes.size()), value.bytes.data(), &answer.compCode,
          &answer.reason);
  return answer;
}

inline KXHMSG newHandle(KXHCONN hconn, const PropertyMap& properties = {}) {
  KXCMHO options = KXCMHO_DEFAULT;
  KXHMSG handle = KXHMSG_NONE;
  Answer answer;
  KXCRTMH(hconn, &options, &handle, &answer.compCode, &answer.reason);
  EXPECT_EQ(answer, done);
  for (const auto& [name, value] : properties)
    EXPECT_EQ(setProperty(hconn, handle, name, value), done) << name;
  return handle;
}

inline PropertyMap propertiesOf(KXHCONN hconn, KXHMSG handle) {
  PropertyMap properties;
  KXCHARV any = propertyName("%");
  std::string name(1000, '\0'), value(200000, '\0');
  // The first inquiry takes the default options, each later one KXIMPO_NEXT, until the properties
  // run out.
  for (KXIMPO options = KXIMPO_DEFAULT;; options.Options = KXIMPO_NEXT) {
    options.ReturnedName = {name.data(), 0, static_cast<std::int32_t>(name.size()), 0, KXCCSID_UTF8};
    KXPD descriptor = KXPD_DEFAULT;
    std::int32_t type = 0, length = 0;
    Answer answer;
    KXINQMP(hconn, handle, &options, &any, &descriptor, &type, static_cast<std::int32_t>(value.size()),
            value.data(), &length, &answer.compCode, &answer.reason);
    // Running out is the one expected end; another answer fails the test, and what was read so far
    // is returned.
    if (answer != done) {
      EXPECT_EQ(answer, failed(KXRC_PROPERTY_NOT_FOUND));
      return properties;
    }
    properties[name.substr(0, options.ReturnedName.StringLength)] = {type, value.substr(0, length)};
  }
}
