#pragma once

#include <array>
#include <span>

#include "tests/queuemanager/segments.h"

// Compressed segments.
namespace standin {

// As the initial data name them; SystemCompression is for structures, the others are for messages.
enum CompressionCode : std::uint8_t {
  NoCompression = 0,
  RunLengthCompression = 1,
  FastCompression = 2,
  HighCompression = 4,
  SystemCompression = 8,
  EmptyEntry = 0xFF,  // of a list of these codes
};

// Of one conversation. The structures at the head of a flow are coded by what has changed since the last ones
// of their kind, whichever way those went.
class SegmentCoder {
 public:
  SegmentCoder() = default;
  SegmentCoder(std::uint8_t headerCode, std::uint8_t messageCode, std::size_t maxSegmentSize, bool isFilled)
      : headerCode_(headerCode),
        messageCode_(messageCode),
        maxSegmentSize_(maxSegmentSize),
        isFilled_(isFilled) {}

  // The segment as it was before it was compressed, until the next call. Throws a ProtocolError where it is
  // damaged, or compressed in another way than agreed.
  std::span<const std::uint8_t> decompress(std::span<const std::uint8_t> segment);

  // All segments of a reply. Where nothing gets shorter they stay as they are.
  Bytes compress(Bytes reply);

  // Then they must go out in the order in which they were compressed.
  bool codesStructures() const { return headerCode_ != NoCompression; }

 private:
  // Part of a segment that is coded against what is saved.
  struct Structure {
    std::size_t at;
    std::size_t length;
    std::size_t saved;
    std::size_t from = 8;  // identifier and version stay as they are
  };

  std::span<const std::uint8_t> takeHeader(std::span<const std::uint8_t> segment, std::size_t prefix);
  void takeMessage(std::span<const std::uint8_t> coded, bool isCoded);
  Bytes compressSegment(Bytes segment);
  std::size_t codeHeader(const Bytes& segment, std::size_t prefix, Bytes& out);
  void codeMessage(std::span<const std::uint8_t> message, Bytes& out) const;

  static bool holdsStructures(const Bytes& reply);
  static std::vector<Structure> structuresOf(std::span<const std::uint8_t> segment);
  static std::size_t headerEnd(std::span<const std::uint8_t> segment,
                               const std::vector<Structure>& structures);
  void exchangeDifference(std::span<std::uint8_t> segment, const Structure& structure) const;
  void save(std::span<const std::uint8_t> segment, const Structure& structure);

  std::uint8_t headerCode_ = NoCompression;
  std::uint8_t messageCode_ = NoCompression;
  std::size_t maxSegmentSize_ = 0;
  bool isFilled_ = false;
  std::array<std::uint8_t, 1024> saved_ = {};
  Bytes plain_;
};

}  // namespace standin
