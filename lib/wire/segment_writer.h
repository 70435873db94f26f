// Writes little-endian fields into a buffer of known size. A field that does not fit is left out and
// remembered, so a builder checks once, at its end.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace kx {

class SegmentWriter {
 public:
  SegmentWriter(void* buffer, std::size_t size) : buffer_(static_cast<char*>(buffer)), size_(size) {}

  std::size_t position() const { return position_; }
  std::size_t room() const { return size_ - position_; }
  char* cursor() { return buffer_ + position_; }
  bool complete() const { return !overflowed_; }

  void u8(std::uint8_t value) { raw(&value, sizeof value); }
  void u16(std::uint16_t value) { raw(&value, sizeof value); }
  void u32(std::uint32_t value) { raw(&value, sizeof value); }
  void s32(std::int32_t value) { raw(&value, sizeof value); }
  void s64(std::int64_t value) { raw(&value, sizeof value); }
  void u32BigEndian(std::uint32_t value) { u32(__builtin_bswap32(value)); }

  void raw(const void* data, std::size_t length) {
    if (char* place = take(length); place != nullptr && length > 0) std::memcpy(place, data, length);
  }
  void zeros(std::size_t length) {
    if (char* place = take(length); place != nullptr && length > 0) std::memset(place, 0, length);
  }
  // Text in a field of fixed width; what it does not fill becomes `fill`.
  void text(std::string_view value, std::size_t width, char fill = ' ') {
    char* place = take(width);
    if (place == nullptr) return;
    const std::size_t length = value.size() < width ? value.size() : width;
    std::memcpy(place, value.data(), length);
    std::memset(place + length, fill, width - length);
  }
  // Up to the next multiple of 4, counted from the start of the buffer.
  void align4() { zeros((4 - position_ % 4) % 4); }

  // The next `length` bytes, for the caller to fill; none when they do not fit.
  char* take(std::size_t length) {
    if (length > room()) {
      overflowed_ = true;
      return nullptr;
    }
    char* place = buffer_ + position_;
    position_ += length;
    return place;
  }

 private:
  char* buffer_;
  std::size_t size_;
  std::size_t position_ = 0;
  bool overflowed_ = false;
};

}  // namespace kx
