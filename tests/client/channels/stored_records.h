// Channel definitions as other writers left them in tables, byte by byte.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// Places are byte offsets from the start of the record. Words are copied in the byte order of the
// machine and may lie at any place, but nothing checks that all 4 bytes are inside; text() makes
// the record longer if the value runs over its end.
struct StoredRecord {
  std::string bytes;

  void text(std::size_t place, std::string_view value) { bytes.replace(place, value.size(), value); }
  void word(std::size_t place, std::int32_t value) { std::memcpy(bytes.data() + place, &value, 4); }
  std::int32_t wordAt(std::size_t place) const {
    std::int32_t value;
    std::memcpy(&value, bytes.data() + place, 4);
    return value;
  }
};

struct StoredVersion {
  std::size_t structureLength;
  std::size_t extensionLength;
};

// Indexed by version - 1. Version 11, for example, has 1940 + 132 bytes, so its lists begin at
// 2072.
constexpr StoredVersion storedVersions[] = {{984, 0},    {1312, 0},   {1480, 0},   {1540, 12},
                                            {1552, 72},  {1648, 132}, {1748, 132}, {1840, 132},
                                            {1864, 132}, {1876, 132}, {1940, 132}};

// Six lists, each with nothing but its closing mark.
constexpr std::string_view noExits = "\1\1\1\1\1\1";

// A client connection with what its version has room for.
inline StoredRecord storedRecord(int version, std::string_view channel, std::string_view address,
                                 std::string_view exitLists = noExits, std::string_view peerName = "") {
  const auto& layout = storedVersions[version - 1];
  StoredRecord record{std::string(layout.structureLength + layout.extensionLength, '\0')};
  // The blanks come first, so that a short name is filled up to 20 characters.
  record.text(0, std::string(20, ' '));
  record.text(0, channel);
  record.word(20, version);
  record.word(24, 6);
  record.word(28, 2);
  record.text(96, "*");
  record.text(192, address.substr(0, 20));
  if (version >= 2) record.text(1024, address);
  // Versions 1 to 3 have neither an extension nor lists, and the last two arguments are ignored.
  if (version < 4) return record;

  record.word(1492, static_cast<std::int32_t>(layout.structureLength));
  record.word(1496, 128);
  record.word(1500, 32);
  record.word(layout.structureLength + 8, static_cast<std::int32_t>(exitLists.size()));
  if (version >= 7) record.word(1684, static_cast<std::int32_t>(peerName.size()));
  if (version >= 8) {
    // Words of -1 mark the entries of both compression lists as unused.
    record.text(1748, std::string(8, '\xFF'));
    record.text(1756, std::string(64, '\xFF'));
  }
  record.bytes += exitLists;
  if (version == 4) record.bytes.append(2, '\0');
  record.bytes += peerName;
  return record;
}
