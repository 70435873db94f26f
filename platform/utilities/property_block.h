// The one form in which message properties are kept: with handles, in flows and in front of message data.
//
// A block is a header of 24 bytes and then the entries, all integers in this machine's byte order. An entry
// is 32 bytes of lengths, type and descriptor, then the name, the value, and zero bytes up to a multiple
// of 4.
#pragma once

#include <kxclient/kxi.h>

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "platform/common/result_codes.h"

namespace kx {

constexpr std::size_t longestPropertyName = 65535;

struct Property {
  std::string_view Name{};  // UTF-8
  std::int32_t Type = KXTYPE_STRING;
  std::string_view Value{};
  std::int32_t Ccsid = 0;  // of a string
  KXPD Descriptor = KXPD_DEFAULT;
};

// How long every value of a number type is; -1 for strings and byte strings.
std::int32_t propertyValueLength(std::int32_t type);

// ---- Entries ----

// Gives the entry at the position and moves on to the next one. False at the end, and, short of it, at an
// entry that is damaged.
bool readProperty(std::string_view entries, std::size_t* position, Property* property);

// Whether all entries are sound.
bool arePropertiesReadable(std::string_view entries);
// The bytes of the entry with that name; none when there is no such property.
std::string_view findPropertyEntry(std::string_view entries, std::string_view name);

// Changes the byte order of all entries. False, with the entries spoilt, when one is damaged.
bool turnPropertyEntries(char* entries, std::size_t length, bool areNative);

// ---- Blocks ----

constexpr std::uint32_t propertyBlockHeaderLength = 24;  // the length of a block without properties

// A block that can grow, in memory of the common services. Without memory it is empty.
struct PropertyArea {
  char* Data = nullptr;
  std::uint32_t Capacity = 0;
  std::uint32_t NextInquiry = 0;  // position among the entries where a browsing inquiry goes on
};

// Checks a block that came from outside and brings it into this machine's byte order.
ResultCode zrfByteSwapProperties(void* properties, std::uint32_t available);

std::string_view propertyEntries(const void* properties, std::uint32_t available);
inline std::string_view propertyEntries(const PropertyArea& area) {
  return propertyEntries(area.Data, area.Capacity);
}

inline std::uint32_t propertyBlockLength(const PropertyArea& area) {
  return propertyBlockHeaderLength + static_cast<std::uint32_t>(propertyEntries(area).size());
}

void removeAllProperties(PropertyArea* area);
// The entries are sound, and not the area's own. Without memory the area is left empty.
ResultCode replaceProperties(PropertyArea* area, std::string_view entries);
// Replaces the property of the same name, or adds one.
ResultCode setProperty(PropertyArea* area, const Property& property);
// False when there is none of that name.
bool removeProperty(PropertyArea* area, std::string_view name);

// ---- Properties that travel one by one, as over multicast ----

// Until its properties are all removed, the area refuses names that no application could set.
// Nothing happens to an area without memory.
void verifyProperties(PropertyArea* area);

// Like setProperty: 0, or a code with completion code 2 and its reason. The last is for a block that cannot
// grow beyond the given memory.
ResultCode zrfSetProperty(PropertyArea* area, const Property& property, std::int32_t* compCode,
                          std::int32_t* reason);
// The same for a name that the area does not have, so that nothing is looked for.
ResultCode zrfAddProperty(PropertyArea* area, const Property& property, std::int32_t* compCode,
                          std::int32_t* reason);
ResultCode zrfSetProperty(std::span<char> block, const Property& property, std::int32_t* compCode,
                          std::int32_t* reason);

}  // namespace kx
