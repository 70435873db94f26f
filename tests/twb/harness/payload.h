// What data packets carry: batches and pieces of messages, and the head before a message's data.
#pragma once

#include <map>

#include "tests/twb/harness/options.h"

namespace harness {

enum class Format : std::uint8_t { plain = 0, tagged = 10, withProperties = 11 };
enum class Part : std::uint8_t { batch = 0, last = 1, first = 2, middle = 3 };

struct Payload {
  Format format = Format::plain;
  Part part = Part::batch;
  std::vector<Bytes> contents{};  // the whole messages of a batch, or the one piece

  // Of a piece
  std::uint32_t firstSequence = 0;
  std::uint32_t total = 0;
  std::uint32_t offset = 0;
};
Bytes encode(const Payload& payload);
Payload payloadOf(const Packet& packet);

// The payloads of a message whose first packet has the given number.
std::vector<Payload> splitMessage(const Bytes& content, std::size_t pieceSize, std::uint32_t firstSequence,
                                  Format format = Format::plain);

// The content of a message is its tag, its property block and its data, joined with +.
Bytes labelTag(std::uint32_t label);
Bytes bitmapTag(const Bytes& bitmap);
Bytes nameTag(const std::string& name);
Bytes nameInsideTag(std::uint16_t length, std::uint16_t offset);

struct Property {
  enum class Kind : std::uint8_t { int32 = 1, int64 = 2, real = 3, bytes = 4 };
  Kind kind = Kind::int32;
  std::string name{};
  Bytes value{};  // as it travels: u32(7), u64(7), "text"
  std::uint8_t smallAttribute = 0;
  std::uint16_t largeAttribute = 0;

  bool operator==(const Property&) const = default;
};
Bytes propertyBlock(const std::vector<Property>& properties);

// A content taken apart.
struct Message {
  std::uint32_t label = 0;
  Bytes bitmap{};
  std::string name{};
  bool nameIsInside = false;
  std::vector<Property> properties{};
  Bytes data{};
  std::uint64_t number = 0;        // 0 in a stream without message numbers
  std::uint32_t lastSequence = 0;  // of the packet that ends it
  std::uint32_t firstSequence = 0;
  Bytes head{};  // tag and property block, as they travel
};
Message readContent(std::string_view content, std::uint8_t modeByte, Format format);

// Turns the data packets of one stream into its messages. Packets may come twice and in any order; messages
// come out in order, from the packet `firstSequence` on. Pieces that do not fit together throw.
class Assembler {
 public:
  explicit Assembler(std::uint32_t firstSequence = 1) : next_(firstSequence) {}

  // Any packet of the stream: an SPM tells of its tags.
  void add(const Packet& packet);

  std::uint32_t awaited() const { return next_; }
  // The first numbers up to the lead that have not come.
  std::vector<std::uint32_t> missing(std::uint32_t lead, std::size_t most) const;
  std::vector<Message>& messages() { return messages_; }

 private:
  void takeInOrder(const Packet& packet);
  void takePiece(const Packet& packet, const Payload& piece, std::uint64_t number);
  void finish(const Bytes& content, Format format, std::uint64_t number);

  std::uint32_t next_;
  std::uint8_t mode_ = 0;
  std::map<std::uint32_t, Packet> early_;
  std::optional<Payload> unfinished_;  // the first piece, grown by those that followed
  std::uint64_t unfinishedNumber_ = 0;
  std::vector<Message> messages_;
};

}  // namespace harness
