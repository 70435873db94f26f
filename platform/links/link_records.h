// Links that carry records. One thread at a time sends, and one at a time receives.
#pragma once

#include <cstdint>
#include <span>

#include "platform/links/local_link.h"

namespace kx {

enum class RecordKind : std::uint8_t {
  none = 0,  // the partner is gone, or has sent what is no record
  opening = 1,
  answer = 2,
  data = 3,
  turn = 4,
  normalEnd = 5,
  abnormalEnd = 6,
};

struct RecordLink {
  Descriptor Socket;
  std::uint32_t DataLeft = 0;  // of the data record that is being read
};

enum class CallOutcome { accepted, userRefused, nobodyListens, systemFailed };

CallOutcome callOverLink(const LinkAddress& address, std::span<const char> opening, RecordLink* link);

// Waits for a caller whose opening fills the room given, and accepts it. False when the listener has failed
// or was shut down.
bool acceptOverLink(const LinkListener& listener, std::span<char> opening, RecordLink* link);

// False when the partner is gone.
bool sendRecord(const RecordLink& link, RecordKind kind, std::span<const char> body = {});

// Waits for the next record, unless data are left of the last one. A data record's bytes stay for takeData.
RecordKind nextRecord(RecordLink* link, std::uint32_t longestData);

// Fills the room from the data that are left, as far as they go. False when they break off.
bool takeData(RecordLink* link, std::span<char> room, std::uint32_t* count);

// After a failed send: the end that the partner has sent, if nothing unread stands before it.
RecordKind endThatWaits(const RecordLink& link);

// Tells the partner, if that needs no waiting, and wakes whoever waits on the link.
void endLink(const RecordLink& link, RecordKind end);

}  // namespace kx
