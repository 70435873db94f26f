/*
 * Turns plain segments into the two forms used on a shared socket, and back. The control form
 * differs from the plain one in its first bytes alone, while the addressed form also carries a
 * conversation and a request and so grows by AddressGrowth. Socket actions are built as plain
 * segments first and read from them too, so an address has to be taken off before anything else
 * looks at a segment.
 */
#include "tests/queuemanager/shared_socket.h"

#include <unistd.h>

#include "tests/queuemanager/segments.h"

namespace standin {

namespace {

Bytes actionSegment(const SocketAction& action, std::uint16_t ccsid) {
  SocketActionData data{action.conversation, 0, static_cast<std::int32_t>(action.action), action.parameter1,
                        action.parameter2};
  std::uint8_t flags = action.answerWanted ? FlagAnswerWanted : 0;
  return singleSegment(SegmentSocketAction, flags, ccsid, &data, sizeof data);
}

}  // namespace

Bytes socketAction(const SocketAction& action, std::uint16_t ccsid) {
  return control(actionSegment(action, ccsid));
}

// Unlike socketAction, this leaves the segment in its plain form. The conversation goes out twice,
// as the one addressed by the action and as parameter 2.
Bytes startedSegment(std::uint32_t conversation, std::uint16_t ccsid) {
  auto thread = static_cast<std::uint32_t>(gettid());
  return actionSegment({Action::conversationStarted, conversation, thread, conversation}, ccsid);
}

Bytes strayReply(Address address) {
  ApiHeader header;
  std::uint8_t type = static_cast<std::uint8_t>(Step::commit) + ReplyToVerb;
  return addressed(singleSegment(type, FlagFirst | FlagLast, 0, &header, sizeof header), address);
}

Bytes control(Bytes segment) {
  std::memcpy(segment.data(), ControlForm.data(), ControlForm.size());
  return segment;
}

// Takes several segments back to back and gives each its own address. Each length field has to
// cover exactly its segment, since it is also the step to the next one.
Bytes addressed(std::span<const std::uint8_t> segments, Address address) {
  Bytes out;
  out.reserve(segments.size() + 2 * (AddressGrowth + 3));
  while (!segments.empty()) {
    std::size_t length = bigEndian(headerOf(segments).length);
    // A plain length of 30 is filled up to 32, and the new length field counts the fill as well as
    // the address.
    std::size_t filled = length + fillAfter(length);
    AddressedStart start{{},
                         bigEndian(static_cast<std::uint32_t>(filled + AddressGrowth)),
                         bigEndian(address.conversation),
                         bigEndian(address.request)};
    std::memcpy(start.eyeCatcher, AddressedForm.data(), AddressedForm.size());
    auto begin = reinterpret_cast<const std::uint8_t*>(&start);
    out.insert(out.end(), begin, begin + sizeof start);
    out.insert(out.end(), segments.begin() + PlainStart,
               segments.begin() + static_cast<std::ptrdiff_t>(length));
    out.resize(out.size() + filled - length);
    segments = segments.subspan(length);
  }
  return out;
}

Address takeAddress(std::span<std::uint8_t>& segment) {
  AddressedStart start;
  // Copied out first, because the plain header written below overlaps the end of the address.
  // Nothing behind the header moves, and any fill stays part of the segment.
  std::memcpy(&start, segment.data(), sizeof start);
  segment = segment.subspan(AddressGrowth);
  std::uint32_t length = bigEndian(static_cast<std::uint32_t>(segment.size()));
  std::memcpy(segment.data(), PlainForm.data(), PlainForm.size());
  std::memcpy(segment.data() + offsetof(SegmentHeader, length), &length, sizeof length);
  return {bigEndian(start.conversation), bigEndian(start.request)};
}

SocketAction readSocketAction(std::span<const std::uint8_t> segment) {
  SocketActionData data;
  expect(segment.size() == sizeof(SegmentHeader) + sizeof data, "a socket action has a wrong length");
  std::memcpy(&data, segment.data() + sizeof(SegmentHeader), sizeof data);
  expect(data.request == 0, "a socket action names a request");
  bool answerWanted = headerOf(segment).flags & FlagAnswerWanted;
  return {static_cast<Action>(data.action), data.conversation, data.parameter1, data.parameter2,
          answerWanted};
}

}  // namespace standin
