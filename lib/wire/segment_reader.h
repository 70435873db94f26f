// Reads fields of a received segment. Everything that lies beyond the received bytes reads as zero and marks
// the reader as failed, so a parser checks once, at its end, and before it uses a length.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "lib/wire/protocol.h"

namespace kx {

class SegmentReader {
 public:
  SegmentReader(const void* segment, std::size_t length, std::uint8_t byteOrder = byteOrderLittleEndian)
      : segment_(static_cast<const char*>(segment)),
        length_(length),
        swapped_(byteOrder != byteOrderLittleEndian) {}

  std::size_t length() const { return length_; }
  std::size_t position() const { return position_; }
  std::size_t left() const { return length_ - position_; }
  bool complete() const { return !failed_; }
  bool holds(std::size_t offset, std::size_t length) const {
    return offset <= length_ && length <= length_ - offset;
  }

  bool seek(std::size_t offset) {
    if (offset > length_) return fail();
    position_ = offset;
    return true;
  }
  bool skip(std::size_t length) { return take(length) != nullptr; }
  // Up to the next multiple of 4, counted from the start of the segment; a segment may end before it.
  void align4() { position_ = std::min((position_ + 3) & ~std::size_t{3}, length_); }

  std::uint8_t u8() { return field<std::uint8_t>(); }
  std::uint16_t u16() {
    const auto value = field<std::uint16_t>();
    return swapped_ ? __builtin_bswap16(value) : value;
  }
  std::uint32_t u32() {
    const auto value = field<std::uint32_t>();
    return swapped_ ? __builtin_bswap32(value) : value;
  }
  std::int32_t s32() { return static_cast<std::int32_t>(u32()); }
  std::uint32_t u32BigEndian() { return __builtin_bswap32(field<std::uint32_t>()); }

  bool raw(void* out, std::size_t length) {
    const char* place = take(length);
    if (place == nullptr) return false;
    if (length > 0) std::memcpy(out, place, length);
    return true;
  }
  // The next `length` bytes in place; none when the segment ends before.
  const char* take(std::size_t length) {
    if (length > left()) {
      fail();
      return nullptr;
    }
    const char* place = segment_ + position_;
    position_ += length;
    return place;
  }

 private:
  template <typename T>
  T field() {
    T value{};
    raw(&value, sizeof value);
    return value;
  }
  bool fail() {
    failed_ = true;
    return false;
  }

  const char* segment_;
  std::size_t length_;
  std::size_t position_ = 0;
  bool swapped_;
  bool failed_ = false;
};

}  // namespace kx
