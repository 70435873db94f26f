// What a stream has delivered, and what follows from it for a packet that comes. A failover topic has one
// more record, for the message numbers that its streams share, and goes by that alone. All of this needs the
// context lock.
#pragma once

#include <cstdint>
#include <optional>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/foundation/sequence_number.h"

namespace kx::twb::rx {

struct twbLateJoin;
struct twbMsljStream;

struct Progress {
  struct Mark {
    SequenceNumber packet;
    std::uint64_t message = 0;  // its last one, filtered or not
  };

  std::optional<std::uint64_t> start;  // the message that a start position names
  std::optional<Mark> stored;          // the last that the store has delivered
  std::uint64_t lastMessage = 0;       // that was delivered, or else the start
  std::uint64_t missing = 0;           // messages that the store has passed over, until that is told
  bool hasDelivered = false;           // to the application; only then is there a position to record
  bool comesBack = false;              // after a time-out, until its first new message

  void beginBehind(std::uint64_t message) { start = lastMessage = message; }
  // What comes live behind it is owed, also when the store lacks it.
  bool hasBeginning() const { return start || stored; }
  // How many messages are missing before this one.
  std::uint64_t missingBefore(std::uint64_t message) const {
    return hasBeginning() && message > lastMessage + 1 ? message - lastMessage - 1 : 0;
  }
};

// False when the receiver has counted the messages itself, from wherever it began.
bool hasTransmittersNumbers(const twbLateJoin& context, const vyrPacket& live);

// Live, held and stored packets ask the same two questions.

// Takes out what has been delivered. False when nothing is left.
bool keepWhatIsNew(twbLateJoin& context, twbMsljStream& stream, vyrPacket& packet);

// True when no message is missing between the last delivered one and the packet, which holds something new.
// Where the transmitter does not number its messages, nobody can tell.
bool isNext(const twbLateJoin& context, const Progress& progress, const vyrPacket& packet);

void noteStored(twbLateJoin& context, twbMsljStream& stream, const vyrPacket& stored);

}  // namespace kx::twb::rx
