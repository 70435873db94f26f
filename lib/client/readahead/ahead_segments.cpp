/*
 * Takes message segments and notifications apart, field by field in the order in which they
 * travel. Single reads are not tested: the reader is asked once, after a run of fields, whether
 * the segment held them all, so no value counts before that. Only the first segment of a message
 * has the start with lengths, name and descriptor. What follows the fields that are read stays
 * together as the rest.
 */
#include "lib/client/readahead/ahead_segments.h"

#include "lib/client/readahead/proxy_queue.h"
#include "lib/wire/protocol.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

constexpr std::size_t reservedLength = 4;

// An empty view can mean a length of 0 or a segment that was too short; complete() tells which.
std::string_view take(SegmentReader& reader, std::size_t length) {
  const char* place = reader.take(length);
  return place != nullptr ? std::string_view(place, length) : std::string_view();
}

// A number further on, without moving the reader. 0 when the segment ends before.
std::int32_t numberAhead(SegmentReader reader, std::size_t distance) {
  return reader.skip(distance) ? reader.s32() : 0;
}

bool isLength(std::int32_t length) {
  return length >= 0 && length <= largestMessageLength;
}

SegmentFault readStart(SegmentReader& reader, MessageStart* start) {
  start->ReasonCode = reader.s32();
  start->MsgLength = reader.s32();
  start->ActMsgLength = reader.s32();
  start->MsgToken = take(reader, sizeof ProxyMessage::MsgToken);
  start->MsgFlags = reader.u16();
  start->ResolvedQName = take(reader, reader.u8());
  // The name has any length up to 255, so the reader moves on to the next multiple of four, where
  // the descriptor begins.
  reader.align4();
  // A message that is cut says so.
  const bool isWhole = start->ActMsgLength == start->MsgLength || start->ReasonCode != KXRC_NONE;
  // Lengths of 1000 and 5000 without a reason are refused; with one, they pass as a cut message.
  if (!reader.complete() || start->ResolvedQName.size() > sizeof ProxyMessage::ResolvedQName ||
      !isLength(start->MsgLength) || start->ActMsgLength < 0 || !isWhole)
    return SegmentFault::badLength;

  // The version decides how long the descriptor is, so it is read ahead while the reader stays at
  // the start.
  const std::size_t descriptorLength = nativeLength<KXMD>(numberAhead(reader, offsetof(KXMD, Version)));
  if (descriptorLength == 0) return SegmentFault::badDescriptor;
  // If the segment ends within the descriptor, the last check in readMessageSegment finds it.
  start->Descriptor = take(reader, descriptorLength);
  if ((start->MsgFlags & messageHasProperties) == 0) return SegmentFault::none;

  // The length is the last field of the part's header. The reader does not move, so the whole part
  // stays in the rest.
  const std::int32_t length = numberAhead(reader, propertyPartHeaderLength - sizeof length);
  start->PropertiesLength = static_cast<std::size_t>(length);
  // A negative length became huge in the cast above, but isLength looks at the signed number and
  // refuses it.
  return isLength(length) && start->PropertiesLength >= propertyPartHeaderLength ? SegmentFault::none
                                                                                 : SegmentFault::badLength;
}

}  // namespace

SegmentFault readMessageSegment(std::string_view segment, std::uint8_t flags, MessageSegment* message) {
  SegmentReader reader(segment.data(), segment.size());
  reader.skip(tshLength + reservedLength);
  message->Hobj = reader.s32();
  message->MsgIndex = reader.u32();
  message->GlobalMsgIndex = reader.u32();
  message->SegmentDataLength = reader.s32();
  message->SegmentIndex = reader.u16();
  message->SelectionIndex = reader.u16();
  message->IsFirst = (flags & flowFirst) != 0;
  message->IsLast = (flags & flowLast) != 0;
  if (message->IsFirst)
    if (const auto fault = readStart(reader, &message->Start); fault != SegmentFault::none) return fault;

  message->Rest = take(reader, reader.left());
  // The sign is tested before the cast. Bytes beyond the stated data length are accepted.
  const bool holdsData = message->SegmentDataLength >= 0 &&
                         static_cast<std::size_t>(message->SegmentDataLength) <= message->Rest.size();
  return reader.complete() && holdsData ? SegmentFault::none : SegmentFault::badLength;
}

std::optional<Notification> readNotification(std::string_view segment) {
  SegmentReader reader(segment.data(), segment.size());
  reader.skip(tshLength + reservedLength);
  // Braces make the three reads run from left to right, in wire order; function arguments would
  // not promise that.
  const Notification notification{reader.s32(), NotificationCode{reader.s32()}, reader.s32()};
  return reader.complete() ? std::optional(notification) : std::nullopt;
}

}  // namespace kx
