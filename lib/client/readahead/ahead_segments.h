// What the queue manager sends without a request for each: messages and notifications.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "lib/wire/segment_reader.h"

namespace kx {

// What only the first segment of a message has. The views lie in the segment.
struct MessageStart {
  std::int32_t ReasonCode = 0;
  std::int32_t MsgLength = 0;
  std::int32_t ActMsgLength = 0;
  std::string_view MsgToken;
  std::uint16_t MsgFlags = 0;
  std::string_view ResolvedQName;  // empty: the same as before
  std::string_view Descriptor;
  std::size_t PropertiesLength = 0;  // of the whole block; 0 = none
};

struct MessageSegment {
  std::int32_t Hobj = 0;
  std::uint32_t MsgIndex = 0;
  std::uint32_t GlobalMsgIndex = 0;
  std::int32_t SegmentDataLength = 0;
  std::uint16_t SegmentIndex = 0;
  std::uint16_t SelectionIndex = 0;
  bool IsFirst = false;
  bool IsLast = false;
  MessageStart Start;
  // What the property block still lacks, as far as it fits, then SegmentDataLength bytes of data.
  std::string_view Rest;
};

enum class SegmentFault { none, badDescriptor, badLength };

// Checks all that a segment tells by itself.
SegmentFault readMessageSegment(std::string_view segment, std::uint8_t flags, MessageSegment* message);

enum class NotificationCode : std::int32_t {
  getInhibited = 1,
  getAllowed = 2,
  queueManagerQuiescing = 7,
  discardingEnds = 12,
  streamFailed = 14,
  transactionPaused = 16,
};

struct Notification {
  std::int32_t Hobj;
  NotificationCode Code;
  std::int32_t Reason;
};

std::optional<Notification> readNotification(std::string_view segment);

}  // namespace kx
