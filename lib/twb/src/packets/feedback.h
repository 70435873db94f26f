// The decoder of what receivers send back: NAK and ACK.
#pragma once

#include <optional>

#include "lib/twb/src/foundation/sequence_number.h"
#include "lib/twb/src/packets/common_header.h"

namespace kx::twb {

struct ReceiverReport {
  std::uint64_t receiver = 0;
  bool mandatory = false;
};

// Its spans point into the packet.
struct Feedback {
  CommonHeader header;
  SequenceNumber sequence{};  // a NAK asks for it; an ACK has everything before it
  Nla source;
  Nla group;
  std::optional<Bytes> nakList;  // whole 32-bit numbers
  std::optional<std::int8_t> handshakeStatus;
  std::optional<ReceiverReport> report;

  std::uint16_t refusedAfi = 0;  // with FeedbackFault::family
  Option refusedOption;          // with FeedbackFault::option
};

enum class FeedbackFault {
  none,
  type,  // another kind of packet, or too short to tell
  checksum,
  family,  // of an NLA, or the packet ends within one
  option,
};

// Checks the whole packet. After a fault only the header, as far as it came, and what was refused mean
// anything.
FeedbackFault decodeFeedback(Bytes packet, bool hasChecksum, Feedback& feedback);

}  // namespace kx::twb
