// Where in a stream a receiver begins.
#pragma once

#include "lib/twb/src/packets/received_packet.h"

namespace kx::twb::rx {

// What the topic asks for.
struct JoinWishes {
  bool failover = false;
  std::uint64_t nextMessage = 1;
  std::int32_t backtrack = 0;
};

// For the log.
enum class JoinRule {
  topicIsAhead = 1,
  guessedFromNumbers,
  wholeHistory,
  transmittersMark,
  acknowledging,
  backtracked,
  atLead,
  behindLead,
  atUnrepairablePacket,
};

struct JoinPoint {
  SequenceNumber sequence;
  JoinRule rule{};
  std::optional<SequenceNumber> missed{};  // what was asked for, when the trail has passed it
};

// From the stream's first packet, an SPM or a data packet.
JoinPoint chooseJoinPoint(const ReceivedPacket& packet, int feedbackMode, JoinWishes wishes);

}  // namespace kx::twb::rx
