// Takes the payload of a data packet apart, and each message in it: Brisklane tag, property block, data.
#pragma once

#include <optional>
#include <string_view>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/foundation/sequence_number.h"
#include "lib/twb/src/packets/packet_reader.h"

namespace kx::twb {

// ---- Payload ----

struct PayloadHead {
  PayloadFormat format{};
  std::size_t count = 0;
  bool isPiece = false;
  Bytes rest;
};

// A part of a message that did not fit into one packet.
struct Piece {
  SequenceNumber firstPacket;
  std::uint32_t total = 0;
  std::uint32_t offset = 0;
  Bytes bytes;
};

std::optional<PayloadHead> readPayloadHead(Bytes payload);

// None for a piece that is empty or lies beyond its packet or its message, and for a total that no
// transmitter sends.
std::optional<Piece> readPiece(Bytes rest);

// ---- Messages ----

// What stands in front of the data of each message of a stream.
struct MessageLayout {
  int brisklaneMode = VYR_BKL_MODE_DISABLED;
  bool properties = false;
};

struct MessageParts {
  std::uint32_t label = 0;  // host order
  bool hasFlow = false;     // false also for a name tag that names nothing
  Bytes flow;               // the bitmap or the name
  Bytes propertyBlock;
  Bytes data;
  std::uint32_t headerLength = 0;
};

// False when any part, down to a property's value, lies outside what should hold it.
bool readMessage(Bytes content, MessageLayout layout, MessageParts& parts);

// Fills all of `messages` from a batch. False when one of them is not there or not sound.
bool readBatch(Bytes rest, MessageLayout layout, std::span<MessageParts> messages);

// The property block in the header of a message that was read before; empty when there is none.
Bytes propertyBlockOf(Bytes header, int brisklaneMode);

// ---- Properties ----

struct PropertyEntry {
  std::int8_t type = 0;
  std::int8_t typeCode = 0;
  std::int16_t id = 0;
  Bytes name;
  Bytes value;
};

//   for (PropertyEntry entry; walk.next(entry);) ...;  if (walk.broken()) ...
class PropertyWalk {
 public:
  explicit PropertyWalk(Bytes block);

  std::size_t count() const { return count_; }
  bool next(PropertyEntry& entry);
  bool broken() const { return broken_; }

 private:
  PacketReader in_;
  std::size_t count_ = 0;
  std::size_t read_ = 0;
  bool broken_ = false;
};

}  // namespace kx::twb
