/*
 * Takes data payloads apart without copying: the results are spans into the caller's packet and
 * live only as long as it does. The payload head tells whether one piece or a batch follows. Each
 * message is then read in a fixed order, tag, properties, data, because each part's end is the
 * next one's start. The stream's layout must be known beforehand, since the bytes themselves do
 * not say which parts are there.
 */
#include "lib/twb/src/packets/message_reader.h"

#include <limits>

#include "lib/twb/include/vyr_transmitter.h"

namespace kx::twb {
namespace {

constexpr std::uint16_t nameLengthBits = 0x0FFF;
constexpr std::uint32_t longestMessage = std::numeric_limits<std::int32_t>::max();

// A flow name that is part of the data.
struct NamePlace {
  std::size_t offset;
  std::size_t length;
};

// With 0x4005 the 5 bytes that follow are the name. With 0x8005 the next 16 bits are an offset
// into the data, which is not known yet, so the place is returned and readMessage resolves it. If
// both bits are set, the offset form wins.
std::optional<NamePlace> readNameTag(PacketReader& in, MessageParts& parts) {
  const std::uint16_t word = in.u16();
  const std::size_t length = word & nameLengthBits;
  parts.hasFlow = (word & (nameInMessage | nameFollows)) != 0;
  if ((word & nameInMessage) != 0) return NamePlace{in.u16(), length};
  if ((word & nameFollows) != 0) parts.flow = in.bytes(length);
  return {};
}

std::optional<NamePlace> readTag(PacketReader& in, int brisklaneMode, MessageParts& parts) {
  parts.hasFlow = brisklaneMode != VYR_BKL_MODE_DISABLED;
  if (brisklaneMode == VYR_BKL_MODE_LABEL) parts.label = in.u32();
  if (brisklaneMode == VYR_BKL_MODE_BITMAP) parts.flow = in.bytes(in.u8());
  return brisklaneMode == VYR_BKL_MODE_NAME ? readNameTag(in, parts) : std::nullopt;
}

bool readPropertyBlock(PacketReader& in, Bytes& block) {
  // The length is read through a copy of the reader, so the block still begins with its own length
  // word, which PropertyWalk expects.
  block = in.bytes(PacketReader(in).u32());
  PropertyWalk walk(block);
  for (PropertyEntry entry; walk.next(entry);) continue;
  return !walk.broken();
}

std::size_t shortestValue(int type) {
  if (type == VYR_PROPERTY_INT32) return 4;
  return type == VYR_PROPERTY_INT64 || type == VYR_PROPERTY_DOUBLE ? 8 : 0;
}

}  // namespace

std::optional<PayloadHead> readPayloadHead(Bytes payload) {
  PacketReader in(payload);
  // Braces evaluate from left to right, which keeps the reads in wire order; function arguments
  // would not promise that.
  const PayloadHead head{static_cast<PayloadFormat>(in.u8()), in.u16(),
                         static_cast<FragmentFlag>(in.u8()) != FragmentFlag::batch, in.rest()};
  return in.ok() ? std::optional(head) : std::nullopt;
}

std::optional<Piece> readPiece(Bytes rest) {
  PacketReader in(rest);
  const Piece piece{{in.u32()}, in.u32(), in.u32(), in.bytes(in.u16())};
  const bool sound = !piece.bytes.empty() && piece.total <= longestMessage &&
                     std::uint64_t{piece.offset} + piece.bytes.size() <= piece.total;
  return sound ? std::optional(piece) : std::nullopt;
}

bool readMessage(Bytes content, MessageLayout layout, MessageParts& parts) {
  parts = {};
  PacketReader in(content);
  const std::optional<NamePlace> name = readTag(in, layout.brisklaneMode, parts);
  // What follows a name tag of no known form cannot be told apart; such a message is only passed over.
  if (layout.brisklaneMode == VYR_BKL_MODE_NAME && !parts.hasFlow) return in.ok();
  if (layout.properties && !readPropertyBlock(in, parts.propertyBlock)) return false;
  parts.headerLength = static_cast<std::uint32_t>(in.position());
  parts.data = in.rest();
  if (!name || !in.ok()) return in.ok();

  // The offset counts from the start of the data, after the properties. The name stays part of the
  // data as well.
  PacketReader data(parts.data, name->offset);
  parts.flow = data.bytes(name->length);
  return data.ok();
}

bool readBatch(Bytes rest, MessageLayout layout, std::span<MessageParts> messages) {
  // The caller sets the number of messages by the size of the span; bytes after the last one are
  // not looked at.
  PacketReader in(rest);
  for (MessageParts& parts : messages) {
    const Bytes content = in.bytes(in.u16());
    if (!in.ok() || !readMessage(content, layout, parts)) return false;
  }
  return true;
}

// Expects exactly the first headerLength bytes of a message, so that what remains after the tag is
// the property block.
Bytes propertyBlockOf(Bytes header, int brisklaneMode) {
  PacketReader in(header);
  MessageParts parts;
  readTag(in, brisklaneMode, parts);
  return in.rest();
}

PropertyWalk::PropertyWalk(Bytes block) : in_(block) {
  in_.skip(4);  // the block's length
  count_ = in_.u16();
  in_.skip(2);
  broken_ = !in_.ok();
}

bool PropertyWalk::next(PropertyEntry& entry) {
  if (broken_ || read_ == count_) return false;
  ++read_;
  in_.skip(4);  // the entry's length, which name and value give again
  entry.type = static_cast<std::int8_t>(in_.u8());
  entry.typeCode = static_cast<std::int8_t>(in_.u8());
  entry.id = static_cast<std::int16_t>(in_.u16());
  entry.name = in_.bytes(in_.u16());
  entry.value = in_.bytes(in_.u32());
  // Stays set after the first bad entry, so next() keeps returning false; callers need broken() to
  // tell that from the regular end. An INT32 with a 3-byte value is refused here, a longer one is
  // not.
  broken_ = !in_.ok() || entry.name.size() > std::numeric_limits<std::int16_t>::max() ||
            entry.value.size() < shortestValue(entry.type);
  return !broken_;
}

}  // namespace kx::twb
