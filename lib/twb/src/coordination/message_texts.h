// Texts in a message: a length of 16 bits (short) or 32 bits (long), then the bytes without a terminator.
#pragma once

#include <cstring>
#include <string_view>

#include "lib/twb/src/packets/packet_reader.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb::cm {

// A text too long for its length field is too long for every message, and overflows the writer.
inline void writeShortText(PacketWriter& out, std::string_view text) {
  out.u16(static_cast<std::uint16_t>(text.size()));
  out.bytes(text.data(), text.size());
}
inline void writeLongText(PacketWriter& out, std::string_view text) {
  out.u32(static_cast<std::uint32_t>(text.size()));
  out.bytes(text.data(), text.size());
}

// It points into the message, and is empty when that ends early.
inline std::string_view readShortText(PacketReader& in) {
  const Bytes text = in.bytes(in.u16());
  return {reinterpret_cast<const char*>(text.data()), text.size()};
}

// Unlike textOf, it takes the last byte of a field without a terminator too.
template <std::size_t size>
std::string_view wholeTextOf(const char (&field)[size]) {
  return {field, strnlen(field, size)};
}

}  // namespace kx::twb::cm
