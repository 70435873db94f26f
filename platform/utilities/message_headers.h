// Headers that may stand in front of message data. The message descriptor names the first by its Format, and
// each header names what follows it.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <cstring>

namespace kx {

struct MessageHeader {
  char StrucId[4];
  std::int32_t Version;
  std::int32_t Length;  // of the whole header, a multiple of 4
  std::int32_t Encoding;
  std::int32_t CodedCharSetId;
  char Format[8];
  std::int32_t Reserved;
};

// Rules-and-formatting header: entries of properties follow (property_block.h).
constexpr char rulesHeaderId[] = {'R', 'F', 'H', '2'};

// The fields that a message descriptor of version 1 lacks
struct DescriptorExtension {
  MessageHeader Header;  // "MDE "
  std::uint8_t GroupId[24];
  std::int32_t MsgSeqNumber;
  std::int32_t Offset;
  std::int32_t MsgFlags;
  std::int32_t OriginalLength;
};

constexpr char descriptorExtensionId[] = {'M', 'D', 'E', ' '};
constexpr std::int32_t messageHeaderVersion = 1;

inline bool isFormat(const char (&format)[8], const char* name) {
  return std::memcmp(format, name, sizeof format) == 0;
}

}  // namespace kx
