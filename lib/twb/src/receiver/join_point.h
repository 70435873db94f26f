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

struct JoinPoint {
  SequenceNumber sequence;
  int rule = 0;                            // for the log
  std::optional<SequenceNumber> missed{};  // what was asked for, when the trail has passed it
};

// From the stream's first packet, an SPM or a data packet.
JoinPoint chooseJoinPoint(const ReceivedPacket& packet, int feedbackMode, JoinWishes wishes);

}  // namespace kx::twb::rx
