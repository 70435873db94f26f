// Puts messages together from their pieces.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "lib/twb/src/packets/message_reader.h"
#include "lib/twb/src/receiver/packet_buffer.h"

namespace kx::twb::rx {

// Which bytes of a message have come. Pieces in order need no memory.
class ReceivedRanges {
 public:
  // False, and nothing is added, when one of these bytes has come before.
  bool add(std::uint32_t begin, std::uint32_t end);

 private:
  struct Range {
    std::uint32_t begin, end;
  };
  std::uint32_t fromStart_ = 0;
  std::vector<Range> later_;  // in order, and apart from each other
};

struct Reassembly {
  SequenceNumber firstPacket;  // tells the messages of a stream apart
  std::uint32_t total = 0;
  BufferHold buffer;
  std::uint32_t bytes = 0;
  std::uint32_t pieces = 0;
  ReceivedRanges received{};
  std::uint64_t expiry = 0;

  // Whether its end, guessed from the pieces so far, lies more than `slack` packets behind the trail.
  bool isBehind(SequenceNumber trail, std::int64_t slack) const {
    return std::int64_t{firstPacket - trail} + total / (bytes / pieces) + slack < 0;
  }
};

// Each has at least one piece.
using FragmentQueue = std::vector<Reassembly>;

struct PieceResult {
  enum Outcome {
    stored,
    refused,  // it names another total, or overlaps
    noMemory,
  };
  Outcome outcome = stored;
  std::optional<Reassembly> completed{};  // has left the queue
};

// `receiveTime` becomes the message's, unless that has one.
PieceResult addPiece(FragmentQueue& queue, const Piece& piece, double receiveTime,
                     std::uint64_t now) noexcept;

}  // namespace kx::twb::rx
