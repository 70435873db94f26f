/*
 * Builds the segments of a message that is sent ahead, and the single segment of a notification.
 * messageSegments gets from headOf what the first segment alone carries, then deals out the
 * properties and after them the data, segment by segment. A Fault can replace the reason and the
 * stated data length on the way. The message is shared and stays unchanged.
 */
#include "tests/queuemanager/messages_ahead.h"

#include <algorithm>

namespace standin {

namespace {

enum MessageFlag : std::uint16_t { LastOfRequest = 0x01, PropertiesFollow = 0x40 };

void append(Bytes& out, const void* data, std::size_t length) {
  auto from = static_cast<const std::uint8_t*>(data);
  out.insert(out.end(), from, from + length);
}

// Those of the descriptor, for segments and groups, lie one bit further up.
std::uint16_t flagsOf(const MessageAhead& ahead) {
  // The shift moves these five bits to 0x02 up to 0x20, between the two flags of MessageFlag, so
  // none collide: 0x08 in the descriptor becomes 0x10 here.
  constexpr std::int32_t SegmentsAndGroups = 0x1F;
  int flags = (ahead.message->descriptor.messageFlags & SegmentsAndGroups) << 1;
  if (ahead.isLast) flags |= LastOfRequest;
  if (ahead.withProperties) flags |= PropertiesFollow;
  return static_cast<std::uint16_t>(flags);
}

// What only the first segment has: from the reason to the descriptor.
Bytes headOf(const MessageAhead& ahead, const Fault& fault) {
  MessageAheadStart start{fault.result ? fault.result->reason : ahead.reason,
                          numberOr(fault, Field::dataLength, static_cast<std::int32_t>(ahead.length)),
                          static_cast<std::int32_t>(ahead.message->data.size())};
  MessageToken token{ahead.number};
  std::uint16_t flags = flagsOf(ahead);
  Bytes head;
  append(head, &start, sizeof start);
  append(head, &token, sizeof token);
  append(head, &flags, sizeof flags);
  // The length goes in one byte, so a queue name may have at most 255 characters.
  head.push_back(static_cast<std::uint8_t>(ahead.queueName.size()));
  append(head, ahead.queueName.data(), ahead.queueName.size());
  head.resize(head.size() + fillAfter(head.size()));

  // A copy, because version and backout count belong to this delivery and not to the shared
  // message.
  MessageDescriptor descriptor = ahead.message->descriptor;
  descriptor.version = ahead.descriptorVersion;
  descriptor.backoutCount = ahead.backouts;
  append(head, &descriptor, messageDescriptorLength(descriptor.version));
  return head;
}

std::string_view takeFrom(std::string_view& rest, std::size_t& room) {
  std::string_view taken = rest.substr(0, room);
  rest.remove_prefix(taken.size());
  room -= taken.size();
  return taken;
}

}  // namespace

Bytes messageSegments(const Conversation& conversation, std::int32_t handle, const MessageAhead& ahead,
                      const Fault& fault) {
  Bytes head = headOf(ahead, fault);
  std::string block = ahead.withProperties ? propertiesAsSent(ahead.message->properties, fault) : "";
  std::string_view properties = block;
  std::string_view data = std::string_view(ahead.message->data).substr(0, ahead.length);
  MessageAheadPart part{0, handle, ahead.index, ahead.globalIndex, 0, 0, ahead.selectionIndex};
  std::size_t segmentSize = segmentSizeOf(conversation, fault);

  Bytes out;
  // The first pass runs even when there is nothing to send, so an empty message still gets one
  // segment, with both flags set.
  for (bool first = true; first || !properties.empty() || !data.empty(); first = false, ++part.segmentIndex) {
    // The segment size must exceed the headers and the head, as the subtraction is unsigned. With
    // room for 100 bytes, 30 of properties and 150 of data, this segment takes 30 and 70, and
    // dataLength says 70.
    std::size_t room = segmentSize - sizeof(SegmentHeader) - sizeof part - head.size();
    std::string_view ofProperties = takeFrom(properties, room);
    std::string_view ofData = takeFrom(data, room);
    part.dataLength = static_cast<std::int32_t>(ofData.size());

    SegmentHeader header;
    // What takeFrom has left of the room is unused, so a full segment states segmentSize and the
    // last one may state less.
    header.length = bigEndian(static_cast<std::uint32_t>(segmentSize - room));
    header.type = SegmentMessageAhead;
    header.flags = (first ? FlagFirst : 0) | (properties.empty() && data.empty() ? FlagLast : 0);
    header.ccsid = conversation.ccsid;
    append(out, &header, sizeof header);
    append(out, &part, sizeof part);
    append(out, head.data(), head.size());
    append(out, ofProperties.data(), ofProperties.size());
    append(out, ofData.data(), ofData.size());
    // Later segments go without the head and have that much more room.
    head.clear();
  }
  return out;
}

Bytes notificationSegment(const Conversation& conversation, std::int32_t handle, Notification notification) {
  ControlFlow body{1, handle, notification.code, notification.reason};
  return singleSegment(SegmentNotification, FlagFirst | FlagLast, conversation.ccsid, &body, sizeof body);
}

}  // namespace standin
