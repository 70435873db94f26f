// Reads big-endian fields one after another, never beyond the bytes that arrived.
#pragma once

#include <bit>

#include "lib/twb/src/packets/packet_format.h"

namespace kx::twb {

// A read beyond the end gives 0 or nothing, as does every read after it, and ok() turns false.
class PacketReader {
 public:
  explicit PacketReader(Bytes packet, std::size_t position = 0) : packet_(packet) { skip(position); }

  std::uint8_t u8() { return number<std::uint8_t>(); }
  std::uint16_t u16() { return number<std::uint16_t>(); }
  std::uint32_t u32() { return number<std::uint32_t>(); }
  std::uint64_t u64() { return number<std::uint64_t>(); }
  double f64() { return std::bit_cast<double>(u64()); }
  Bytes bytes(std::size_t length) {
    ok_ = ok_ && length <= remaining();
    if (!ok_) return {};
    position_ += length;
    return packet_.subspan(position_ - length, length);
  }
  void skip(std::size_t length) { bytes(length); }
  Bytes rest() { return bytes(remaining()); }

  bool ok() const { return ok_; }
  std::size_t position() const { return position_; }
  std::size_t remaining() const { return ok_ ? packet_.size() - position_ : 0; }

 private:
  template <typename Number>
  Number number() {
    Number value = 0;
    for (const std::uint8_t byte : bytes(sizeof value)) value = static_cast<Number>(value << 8 | byte);
    return value;
  }

  Bytes packet_;
  std::size_t position_ = 0;
  bool ok_ = true;
};

// A network-layer address as it stands in SPM, NAK, NCF and ACK.
struct Nla {
  std::uint16_t afi = 0;
  std::uint16_t word = 0;  // in the source NLA of a NAK or ACK: the MBU destination that speaks
  Bytes address;           // empty when the family is unknown or the packet ends first
};

inline Nla readNla(PacketReader& in) {
  Nla nla;
  nla.afi = in.u16();
  nla.word = in.u16();
  nla.address = in.bytes(addressLengthOfAfi(nla.afi));
  return nla;
}

struct Option {
  std::uint8_t type = 0;    // without the end bit
  std::uint8_t length = 0;  // as it was sent, head included
  std::uint16_t word = 0;   // bytes 2 and 3
  Bytes data;
};

// Walks a chain of options up to its last one, or the 17th:
//   for (Option option; walk.next(option);) ...;  if (walk.broken()) ...
class OptionWalk {
 public:
  explicit OptionWalk(Bytes options) : in_(options) {}

  // At a broken option it gives false, and `option` holds its type and length.
  bool next(Option& option) {
    if (ended_ || broken_) return false;
    const std::uint8_t type = in_.u8();
    option.type = type & optionTypeBits;
    option.length = in_.u8();
    option.word = in_.u16();
    option.data = option.length < optionHeadLength ? Bytes{} : in_.bytes(option.length - optionHeadLength);
    broken_ = !in_.ok() || option.length < optionHeadLength;
    ended_ = (type & optionEnd) != 0 || ++count_ == mostOptions;
    return !broken_;
  }

  // An option was shorter than its head or longer than what was left, or the chain had no end.
  bool broken() const { return broken_; }

 private:
  PacketReader in_;
  int count_ = 0;
  bool ended_ = false;
  bool broken_ = false;
};

}  // namespace kx::twb
