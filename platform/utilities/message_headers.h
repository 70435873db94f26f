// Headers that may stand in front of message data. The message descriptor names the first by its Format, and
// each header names what follows it.
#pragma once

#include <kxclient/kxi.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <optional>
#include <string_view>

namespace kx {

constexpr std::int32_t messageHeaderVersion = 1;

struct MessageHeader {
  char StrucId[4]{};
  std::int32_t Version = messageHeaderVersion;
  std::int32_t Length = 0;  // of the whole header, a multiple of 4
  std::int32_t Encoding = 0;
  std::int32_t CodedCharSetId = 0;
  char Format[8]{};
  std::int32_t Reserved = 0;
};

// "RFH2", the rules-and-formatting header: entries of properties follow (property_block.h).

// "MDE ": the fields that a message descriptor of version 1 lacks
struct DescriptorExtension {
  MessageHeader Header;
  std::uint8_t GroupId[24];
  std::int32_t MsgSeqNumber;
  std::int32_t Offset;
  std::int32_t MsgFlags;
  std::int32_t OriginalLength;
};

// What a descriptor or a header says of the data behind it.
struct DataForm {
  std::int32_t Encoding;
  std::int32_t CodedCharSetId;
  char Format[8];

  template <typename Description>
  static DataForm of(const Description& description) {
    DataForm form{description.Encoding, description.CodedCharSetId, {}};
    std::ranges::copy(description.Format, form.Format);
    return form;
  }
  template <typename Description>
  void describe(Description* description) const {
    description->Encoding = Encoding;
    description->CodedCharSetId = CodedCharSetId;
    std::ranges::copy(Format, description->Format);
  }
  bool is(const char* format) const { return std::memcmp(Format, format, sizeof Format) == 0; }
};

bool isNativeEncoding(std::int32_t encoding);

// The header at the start of the data, in this machine's byte order. Nothing when it is none that the form
// names, or one that is not understood.
std::optional<MessageHeader> readMessageHeader(std::string_view data, const DataForm& form);
void writeMessageHeader(char* place, const MessageHeader& header, std::int32_t encoding);

}  // namespace kx
