#include "tests/twb/harness/payload.h"

namespace harness {
namespace {

constexpr std::uint16_t NameFollows = 0x4000;
constexpr std::uint16_t NameIsInside = 0x8000;
constexpr std::size_t BlockHead = 8;

void require(bool condition, const char* complaint) {
  if (!condition) throw Malformed(complaint);
}

// A length that counts its own four bytes, and what it covers.
Bytes withOwnLength(const Bytes& bytes) {
  return u32(bytes.size() + 4) + bytes;
}

Reader takeWithOwnLength(Reader& in) {
  const std::size_t length = in.u32();
  require(length >= BlockHead, "a property length is too small");
  return Reader(in.take(length - 4));
}

std::vector<Property> readProperties(Reader& content) {
  Reader block = takeWithOwnLength(content);
  std::vector<Property> properties(block.u16());
  require(block.u16() == 0, "a reserved field is not 0");
  for (Property& property : properties) {
    Reader in = takeWithOwnLength(block);
    property.kind = static_cast<Property::Kind>(in.u8());
    property.smallAttribute = in.u8();
    property.largeAttribute = in.u16();
    property.name = in.bytes(in.u16());
    property.value = in.bytes(in.u32());
    in.expectEnd();
  }
  block.expectEnd();
  return properties;
}

}  // namespace

Bytes encode(const Payload& payload) {
  Bytes bytes = u8(static_cast<int>(payload.format)) + u16(payload.contents.size()) +
                u8(static_cast<int>(payload.part));
  if (payload.part != Part::batch)
    bytes += u32(payload.firstSequence) + u32(payload.total) + u32(payload.offset);
  for (const Bytes& content : payload.contents) bytes += u16(content.size()) + content;
  return bytes;
}

Payload payloadOf(const Packet& packet) {
  Reader in(packet.payload);
  Payload payload;
  payload.format = static_cast<Format>(in.u8());
  const std::size_t count = in.u16();
  payload.part = static_cast<Part>(in.u8());
  require(payload.part <= Part::middle, "unknown fragment flag");
  require(count >= 1 && count <= (payload.part == Part::batch ? 256 : 1), "wrong message count");
  if (payload.part != Part::batch) {
    payload.firstSequence = in.u32();
    payload.total = in.u32();
    payload.offset = in.u32();
  }
  while (payload.contents.size() < count) payload.contents.push_back(in.bytes(in.u16()));
  in.expectEnd();
  return payload;
}

std::vector<Payload> splitMessage(const Bytes& content, std::size_t pieceSize, std::uint32_t firstSequence,
                                  Format format) {
  std::vector<Payload> pieces;
  const auto total = static_cast<std::uint32_t>(content.size());
  for (std::uint32_t offset = 0; offset < total; offset += pieceSize) {
    const Part part = offset + pieceSize >= total ? Part::last : offset == 0 ? Part::first : Part::middle;
    pieces.push_back({format, part, {content.substr(offset, pieceSize)}, firstSequence, total, offset});
  }
  return pieces;
}

Bytes labelTag(std::uint32_t label) {
  return u32(label);
}

Bytes bitmapTag(const Bytes& bitmap) {
  return u8(bitmap.size()) + bitmap;
}

Bytes nameTag(const std::string& name) {
  return u16(name.size() | NameFollows) + name;
}

Bytes nameInsideTag(std::uint16_t length, std::uint16_t offset) {
  return u16(length | NameIsInside) + u16(offset);
}

Bytes propertyBlock(const std::vector<Property>& properties) {
  Bytes block = u16(properties.size()) + u16(0);
  for (const Property& property : properties) {
    block += withOwnLength(u8(static_cast<int>(property.kind)) + u8(property.smallAttribute) +
                           u16(property.largeAttribute) + u16(property.name.size()) + property.name +
                           u32(property.value.size()) + property.value);
  }
  return withOwnLength(block);
}

Message readContent(std::string_view content, std::uint8_t modeByte, Format format) {
  Reader in(content);
  Message message;
  std::size_t nameLength = 0, nameOffset = 0;
  switch (modeByte & mode::Name) {
    case mode::Label: message.label = in.u32(); break;
    case mode::Bitmap: message.bitmap = in.bytes(in.u8()); break;
    case mode::Name: {
      const std::uint16_t word = in.u16();
      nameLength = word & ~(NameFollows | NameIsInside);
      message.nameIsInside = (word & NameIsInside) != 0;
      require(message.nameIsInside != ((word & NameFollows) != 0),
              "a name tag does not say where the name is");
      if (message.nameIsInside) {
        nameOffset = in.u16();
      } else {
        message.name = in.bytes(nameLength);
      }
    }
  }
  if (format == Format::withProperties) message.properties = readProperties(in);
  message.data = in.rest();
  message.head = content.substr(0, content.size() - message.data.size());
  if (message.nameIsInside) {
    in.take(nameOffset);
    message.name = in.bytes(nameLength);
  }
  return message;
}

void Assembler::add(const Packet& packet) {
  if (packet.has(OptionType::streamInfo) || packet.has(OptionType::unicastInfo))
    mode_ = streamInfoOf(packet).mode;
  if (!packet.isData() || static_cast<std::int32_t>(packet.sequence - next_) < 0) return;
  early_.emplace(packet.sequence, packet);
  for (; const auto waiting = early_.extract(next_); ++next_) takeInOrder(waiting.mapped());
}

std::vector<std::uint32_t> Assembler::missing(std::uint32_t lead, std::size_t most) const {
  std::vector<std::uint32_t> numbers;
  for (auto number = next_; static_cast<std::int32_t>(lead - number) >= 0 && numbers.size() < most; ++number)
    if (!early_.contains(number)) numbers.push_back(number);
  return numbers;
}

void Assembler::takeInOrder(const Packet& packet) {
  const Payload payload = payloadOf(packet);
  std::uint64_t number = packet.has(OptionType::messageInfo) ? messageInfoOf(packet).first : 0;
  if (payload.part != Part::batch) return takePiece(packet, payload, number);
  require(!unfinished_, "a batch comes between the pieces of a message");
  for (const Bytes& content : payload.contents) finish(content, payload.format, number == 0 ? 0 : number++);
}

void Assembler::takePiece(const Packet& packet, const Payload& piece, std::uint64_t number) {
  if (!unfinished_) {
    require(piece.part != Part::middle && piece.offset == 0 && piece.firstSequence == packet.sequence,
            "a message does not begin with its first piece");
    unfinished_ = piece;
    unfinishedNumber_ = number;
  } else {
    require(piece.part != Part::first && piece.offset == unfinished_->contents[0].size() &&
                piece.firstSequence == unfinished_->firstSequence && piece.total == unfinished_->total,
            "a piece does not continue its message");
    unfinished_->contents[0] += piece.contents[0];
  }
  if (piece.part != Part::last) return;
  require(unfinished_->contents[0].size() == piece.total, "the pieces do not add up to their message");
  finish(unfinished_->contents[0], unfinished_->format, unfinishedNumber_);
  unfinished_.reset();
}

void Assembler::finish(const Bytes& content, Format format, std::uint64_t number) {
  Message message = readContent(content, mode_, format);
  message.number = number;
  message.lastSequence = next_;
  message.firstSequence = unfinished_ ? unfinished_->firstSequence : next_;
  messages_.push_back(std::move(message));
}

}  // namespace harness
