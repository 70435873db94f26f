#include "platform/utilities/property_block.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <limits>

#include "platform/common/code_pages.h"
#include "platform/common/thread_context.h"
#include "platform/utilities/property_lookup.h"

namespace kx {
namespace {

static_assert(std::endian::native == std::endian::little, "blocks travel in little-endian form");

constexpr std::uint32_t blockVersion = 1;
constexpr std::uint32_t blockVersionMask = 0x00FFFFFF;
constexpr std::uint32_t blockIsNative = 0x01000000;
constexpr std::uint32_t blockIsVerified = 0x04000000;

struct BlockHeader {
  char Identifier[4]{'Z', 'R', 'F', 'P'};
  std::uint32_t Version = blockVersion | blockIsNative;
  std::uint32_t Length = propertyBlockHeaderLength;
  std::uint32_t Reserved[3]{};
};
static_assert(sizeof(BlockHeader) == propertyBlockHeaderLength);

struct EntryHeader {
  std::uint32_t Length;
  std::uint16_t NameLength;
  std::uint16_t TypeCode;
  std::uint32_t ValueLength;
  std::int32_t Ccsid;
  std::int32_t Options;
  std::int32_t Support;
  std::int32_t Context;
  std::int32_t CopyOptions;
};
static_assert(sizeof(EntryHeader) == 32);

constexpr std::int32_t anyLength = -1;
// By type code; a type of the verbs is the bit one above its code.
constexpr std::int32_t valueLengths[] = {anyLength, 4, anyLength, 1, 2, 4, 8, 4, 8, 0};

constexpr std::uint16_t typeCode(std::int32_t type) {
  return static_cast<std::uint16_t>(std::countr_zero(static_cast<std::uint32_t>(type)) - 1);
}

template <typename Record>
Record readAt(const char* place) {
  Record record;
  std::memcpy(&record, place, sizeof record);
  return record;
}

// The widths of an entry header's integers, in order.
void turnEntryHeader(char* header) {
  for (const std::size_t width : {4, 2, 2, 4, 4, 4, 4, 4, 4}) {
    std::reverse(header, header + width);
    header += width;
  }
}

std::size_t entryLength(const Property& property) {
  return (sizeof(EntryHeader) + property.Name.size() + property.Value.size() + 3) / 4 * 4;
}

void writeEntry(char* entry, const Property& property) {
  const std::size_t length = entryLength(property);
  const EntryHeader header{
      .Length = static_cast<std::uint32_t>(length),
      .NameLength = static_cast<std::uint16_t>(property.Name.size()),
      .TypeCode = typeCode(property.Type),
      .ValueLength = static_cast<std::uint32_t>(property.Value.size()),
      .Ccsid = property.Ccsid,
      .Options = property.Descriptor.Options,
      .Support = property.Descriptor.Support,
      .Context = property.Descriptor.Context,
      .CopyOptions = property.Descriptor.CopyOptions,
  };
  std::memcpy(entry, &header, sizeof header);
  char* end = std::ranges::copy(property.Name, entry + sizeof header).out;
  end = std::ranges::copy(property.Value, end).out;
  std::fill(end, entry + length, '\0');
}

struct Place {
  std::size_t position;
  std::size_t length;  // 0 for the end of the entries
};

Place findProperty(std::string_view entries, std::string_view name) {
  Property property;
  std::size_t next = 0;
  for (std::size_t position = 0; readProperty(entries, &next, &property); position = next) {
    if (property.Name == name) return {position, next - position};
  }
  return {entries.size(), 0};
}

ResultCode makeRoom(PropertyArea* area, std::size_t length) {
  constexpr std::size_t smallestCapacity = 512;
  if (length <= area->Capacity) return rcOk;
  if (length > std::numeric_limits<std::int32_t>::max()) return rcNoStorage;

  const std::size_t capacity = std::max(smallestCapacity, length + length / 2);
  void* data = area->Data;
  if (const ResultCode code = xcsReallocMemFn(0, 0, 0, capacity, 0, &data)) return code;
  const bool isNew = !area->Data;
  area->Data = static_cast<char*>(data);
  area->Capacity = static_cast<std::uint32_t>(capacity);
  if (isNew) removeAllProperties(area);
  return rcOk;
}

// Gives an entry another length; the contents are the caller's. 0 as the old or the new length stands for an
// entry that is not there.
ResultCode resizeEntry(PropertyArea* area, std::size_t position, std::size_t oldLength,
                       std::size_t newLength) {
  const std::size_t entriesLength = propertyEntries(*area).size();
  const std::size_t length = propertyBlockHeaderLength + entriesLength - oldLength + newLength;
  if (const ResultCode code = makeRoom(area, length)) return code;

  char* entry = area->Data + propertyBlockHeaderLength + position;
  std::memmove(entry + newLength, entry + oldLength, entriesLength - position - oldLength);
  const auto newBlockLength = static_cast<std::uint32_t>(length);
  std::memcpy(area->Data + offsetof(BlockHeader, Length), &newBlockLength, sizeof newBlockLength);
  if (area->NextInquiry > position) {
    area->NextInquiry += static_cast<std::uint32_t>(newLength - oldLength);
  }
  return rcOk;
}

// In the place of an old entry, or at the end.
ResultCode writeProperty(PropertyArea* area, Place old, const Property& property) {
  if (const ResultCode code = resizeEntry(area, old.position, old.length, entryLength(property))) return code;
  writeEntry(area->Data + propertyBlockHeaderLength + old.position, property);
  return rcOk;
}

}  // namespace

std::int32_t propertyValueLength(std::int32_t type) {
  return valueLengths[typeCode(type)];
}

bool readProperty(std::string_view entries, std::size_t* position, Property* property) {
  if (*position > entries.size()) return false;
  const std::string_view rest = entries.substr(*position);
  if (rest.size() < sizeof(EntryHeader)) return false;
  const auto header = readAt<EntryHeader>(rest.data());
  if (header.Length > rest.size() || header.Length % 4 != 0 || header.TypeCode >= std::size(valueLengths) ||
      sizeof header + header.NameLength + std::uint64_t{header.ValueLength} > header.Length) {
    return false;
  }
  const std::int32_t valueLength = valueLengths[header.TypeCode];
  if (valueLength != anyLength && header.ValueLength != static_cast<std::uint32_t>(valueLength)) return false;

  property->Name = rest.substr(sizeof header, header.NameLength);
  property->Type = 2 << header.TypeCode;
  property->Value = rest.substr(sizeof header + header.NameLength, header.ValueLength);
  property->Ccsid = header.Ccsid;
  property->Descriptor = KXPD_DEFAULT;
  property->Descriptor.Options = header.Options;
  property->Descriptor.Support = header.Support;
  property->Descriptor.Context = header.Context;
  property->Descriptor.CopyOptions = header.CopyOptions;
  *position += header.Length;
  return true;
}

bool arePropertiesReadable(std::string_view entries) {
  Property property;
  std::size_t position = 0;
  while (readProperty(entries, &position, &property)) {
  }
  return position == entries.size();
}

std::string_view findPropertyEntry(std::string_view entries, std::string_view name) {
  const Place place = findProperty(entries, name);
  return entries.substr(place.position, place.length);
}

bool turnPropertyEntries(char* entries, std::size_t length, bool areNative) {
  std::size_t next = 0;
  while (next < length) {
    char* entry = entries + next;
    if (length - next < sizeof(EntryHeader)) return false;
    if (!areNative) turnEntryHeader(entry);
    Property property;
    if (!readProperty({entries, length}, &next, &property)) return false;
    if (propertyValueLength(property.Type) != anyLength) {
      char* value = entries + (property.Value.data() - entries);
      std::reverse(value, value + property.Value.size());
    }
    if (areNative) turnEntryHeader(entry);
  }
  return true;
}

ResultCode zrfByteSwapProperties(void* properties, std::uint32_t available) {
  if (available < sizeof(BlockHeader)) return rcBadLength;
  auto* block = static_cast<char*>(properties);
  auto header = readAt<BlockHeader>(block);
  const bool isNative = (header.Version & blockVersionMask) == blockVersion;
  if (!isNative) {
    header.Version = __builtin_bswap32(header.Version);
    header.Length = __builtin_bswap32(header.Length);
    if ((header.Version & blockVersionMask) != blockVersion) return rcBadLength;
  }
  if (header.Length < sizeof header || header.Length > available) return rcBadLength;

  char* entries = block + sizeof header;
  const std::size_t length = header.Length - sizeof header;
  const bool good =
      isNative ? arePropertiesReadable({entries, length}) : turnPropertyEntries(entries, length, false);
  if (!good) return rcBadLength;
  header.Version |= blockIsNative;
  std::memcpy(block, &header, sizeof header);
  return rcOk;
}

std::string_view propertyEntries(const void* properties, std::uint32_t available) {
  if (!properties || available < sizeof(BlockHeader)) return {};
  const auto* block = static_cast<const char*>(properties);
  const std::uint32_t length = std::min(readAt<BlockHeader>(block).Length, available);
  if (length < sizeof(BlockHeader)) return {};
  return {block + sizeof(BlockHeader), length - sizeof(BlockHeader)};
}

void removeAllProperties(PropertyArea* area) {
  area->NextInquiry = 0;
  const BlockHeader header;
  if (area->Data) std::memcpy(area->Data, &header, sizeof header);
}

ResultCode replaceProperties(PropertyArea* area, std::string_view entries) {
  removeAllProperties(area);
  if (const ResultCode code = resizeEntry(area, 0, 0, entries.size())) return code;
  std::ranges::copy(entries, area->Data + propertyBlockHeaderLength);
  return rcOk;
}

ResultCode setProperty(PropertyArea* area, const Property& property) {
  if (property.Name.size() > longestPropertyName) return rcBadLength;
  return writeProperty(area, findProperty(propertyEntries(*area), property.Name), property);
}

bool removeProperty(PropertyArea* area, std::string_view name) {
  const Place old = findProperty(propertyEntries(*area), name);
  return old.length != 0 && resizeEntry(area, old.position, old.length, 0) == rcOk;
}

// ---- Properties that travel one by one ----

namespace {

ResultCode refuse(ResultCode code, std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
  return code;
}

bool isVerified(const PropertyArea& area) {
  return area.Data != nullptr && (readAt<BlockHeader>(area.Data).Version & blockIsVerified) != 0;
}

// 0, or why no application could set a property of that name.
std::int32_t checkName(std::string_view name) {
  bool refersToBody = false;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  zrfValidatePropertyName(ccsidUtf8, NameEncoding::utf8, name, &refersToBody, &compCode, &reason);
  return reason;
}

template <typename FindPlace>
ResultCode setTravelled(PropertyArea* area, const Property& property, const FindPlace& findPlace,
                        std::int32_t* compCode, std::int32_t* reason) {
  if (property.Name.size() > longestPropertyName)
    return refuse(rcBadLength, KXRC_PROPERTY_NAME_TOO_BIG, compCode, reason);
  if (const std::int32_t why = isVerified(*area) ? checkName(property.Name) : KXRC_NONE)
    return refuse(rcBadLength, why, compCode, reason);
  const ResultCode code = writeProperty(area, findPlace(propertyEntries(*area)), property);
  return code == rcOk ? rcOk : refuse(code, KXRC_STORAGE_SHORTAGE, compCode, reason);
}

}  // namespace

void verifyProperties(PropertyArea* area) {
  if (area->Data == nullptr) return;
  auto header = readAt<BlockHeader>(area->Data);
  header.Version |= blockIsVerified;
  std::memcpy(area->Data, &header, sizeof header);
}

ResultCode zrfSetProperty(PropertyArea* area, const Property& property, std::int32_t* compCode,
                          std::int32_t* reason) {
  const auto replace = [&](std::string_view entries) { return findProperty(entries, property.Name); };
  return setTravelled(area, property, replace, compCode, reason);
}

ResultCode zrfAddProperty(PropertyArea* area, const Property& property, std::int32_t* compCode,
                          std::int32_t* reason) {
  const auto append = [](std::string_view entries) { return Place{entries.size(), 0}; };
  return setTravelled(area, property, append, compCode, reason);
}

ResultCode zrfSetProperty(std::span<char> block, const Property& property, std::int32_t* compCode,
                          std::int32_t* reason) {
  PropertyArea area{block.data(), static_cast<std::uint32_t>(block.size())};
  const std::size_t replaced = findPropertyEntry(propertyEntries(area), property.Name).size();
  if (propertyBlockLength(area) - replaced + entryLength(property) > block.size())
    return refuse(rcOutputTooSmall, KXRC_STORAGE_SHORTAGE, compCode, reason);
  return zrfSetProperty(&area, property, compCode, reason);
}

}  // namespace kx
