// The bounded reader of command and response messages.
#pragma once

#include <kxclient/kxi_commands.h>

#include <cstdint>
#include <optional>
#include <string_view>

#include "lib/wire/segment_reader.h"
#include "platform/common/text.h"

namespace kx {

// The identifiers of integers begin with 1, and those of strings behind them.
constexpr std::int32_t lastIntegerId = 2000;
constexpr std::int32_t lastStringId = 4000;
constexpr std::int32_t firstBytesId = 7001;
constexpr std::int32_t lastBytesId = 7035;

// A parameter of any type. Fields that its type does not have are 0.
struct PcfParameter {
  std::int32_t Type = 0;
  std::int32_t StrucLength = 0;
  std::int32_t Parameter = 0;
  std::int32_t Operator = 0;
  std::int32_t CodedCharSetId = 0;
  std::int32_t Value = 0;         // of an integer or its filter
  std::int32_t Count = 0;         // of a list
  std::int32_t StringLength = 0;  // of a string, of bytes, of their filters, of each string of a list

  // False, and without data, when the fields promise more than the structure holds or are negative.
  bool IsWhole = false;
  std::string_view Data;  // in the message

  bool isFilter() const { return Type >= KXCFT_INTEGER_FILTER && Type <= KXCFT_BYTE_STRING_FILTER; }
  std::string_view text() const { return fieldText(Data.data(), Data.size()); }

  // Of a list that is whole, below Count.
  std::int32_t integerAt(std::int32_t index) const;
  std::string_view stringAt(std::int32_t index) const;
};

class PcfReader {
 public:
  explicit PcfReader(std::string_view message);

  // All zero for a message that is shorter than a header.
  const KXPCF& header() const { return header_; }

  // None behind the last one, and where the message ends before it.
  std::optional<PcfParameter> next();

  // False once the header or a parameter has turned out to lie beyond the message's end.
  bool complete() const { return complete_; }
  std::size_t left() const { return reader_.left(); }

 private:
  SegmentReader reader_;
  KXPCF header_{};
  std::int32_t taken_ = 0;
  bool complete_ = false;
};

// Whether the message holds all that it says, down to the data of each parameter.
bool isWholePcfMessage(std::string_view message);

}  // namespace kx
