// Writes big-endian fields one after another, never beyond its buffer.
#pragma once

#include <bit>
#include <cstring>

#include "lib/twb/src/packets/packet_format.h"

namespace kx::twb {

// What does not fit is not written, nor anything after it, and ok() turns false.
class PacketWriter {
 public:
  explicit PacketWriter(WritableBytes buffer, std::size_t position = 0)
      : buffer_(buffer), position_(position), ok_(position <= buffer.size()) {}

  void u8(std::uint8_t value) { number(value); }
  void u16(std::uint16_t value) { number(value); }
  void u32(std::uint32_t value) { number(value); }
  void u64(std::uint64_t value) { number(value); }
  void f64(double value) { number(std::bit_cast<std::uint64_t>(value)); }
  void bytes(const void* data, std::size_t length) {
    if (std::uint8_t* place = take(length); place != nullptr && length > 0) std::memcpy(place, data, length);
  }
  void bytes(Bytes data) { bytes(data.data(), data.size()); }
  void zeros(std::size_t length) {
    if (std::uint8_t* place = take(length); place != nullptr && length > 0) std::memset(place, 0, length);
  }
  void skip(std::size_t length) { take(length); }

  // Family, a 16-bit word, and the 4 or 16 bytes.
  void nla(Bytes address, std::uint16_t word = 0) {
    u16(afiOfAddressLength(address.size()));
    u16(word);
    bytes(address);
  }

  // A second writer on the same buffer, for a field that is known only later.
  PacketWriter at(std::size_t position) const { return PacketWriter(buffer_, position); }

  bool ok() const { return ok_; }
  std::size_t position() const { return position_; }
  WritableBytes written() const { return buffer_.first(ok_ ? position_ : 0); }

 private:
  std::uint8_t* take(std::size_t length) {
    ok_ = ok_ && length <= buffer_.size() - position_;
    if (!ok_) return nullptr;
    position_ += length;
    return buffer_.data() + position_ - length;
  }
  template <typename Number>
  void number(Number value) {
    std::uint8_t* place = take(sizeof value);
    if (place == nullptr) return;
    for (std::size_t i = 0; i < sizeof value; ++i)
      place[i] = static_cast<std::uint8_t>(value >> (8 * (sizeof value - 1 - i)));
  }

  WritableBytes buffer_;
  std::size_t position_;
  bool ok_;
};

// A chain of options: PGM_OPT_LENGTH at once, then begin() and the data for each option, then finish().
class OptionWriter {
 public:
  explicit OptionWriter(PacketWriter& out) : out_(out), first_(out.position()), current_(first_) {
    writeHead(PGM_OPT_LENGTH, 0);
  }

  // Gives the position of the option's data. `word` is its bytes 2 and 3.
  std::size_t begin(OptionType type, std::uint16_t word = 0) {
    setLength();
    writeHead(type, word);
    return out_.position();
  }

  // Marks the last option and gives the length of them all.
  std::size_t finish() {
    setLength();
    out_.at(current_).u8(type_ | optionEnd);
    const std::size_t total = out_.position() - first_;
    out_.at(first_ + 2).u16(static_cast<std::uint16_t>(total));
    return total;
  }

 private:
  void writeHead(OptionType type, std::uint16_t word) {
    current_ = out_.position();
    type_ = type;
    out_.u8(type);
    out_.u8(0);
    out_.u16(word);
  }
  void setLength() { out_.at(current_ + 1).u8(static_cast<std::uint8_t>(out_.position() - current_)); }

  PacketWriter& out_;
  std::size_t first_;
  std::size_t current_;
  std::uint8_t type_ = PGM_OPT_LENGTH;
};

}  // namespace kx::twb
