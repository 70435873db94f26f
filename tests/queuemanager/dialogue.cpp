/*
 * Runs the exchange of segments with one client conversation. What arrives enters through
 * takeSegment, passes the receive exit and decompression, and is sorted by type; the segments of a
 * verb are gathered until the request is whole. Replies leave through deliver, which applies the
 * faults, compresses, runs the send exit and adds the header, in that order. What may not go out
 * yet waits in lateReplies, which other traffic may overtake, or in heldBack, which keeps its
 * order. The caller asks nextTime when to call goOn, which sends what is due and tries a waiting
 * get again.
 */
#include "tests/queuemanager/dialogue.h"

#include <algorithm>
#include <utility>

#include "tests/queuemanager/channel_exits.h"
#include "tests/queuemanager/messages_ahead.h"
#include "tests/queuemanager/multicast.h"
#include "tests/queuemanager/session_start.h"
#include "tests/queuemanager/streams.h"
#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

constexpr std::size_t LongestRequest = 128 * 1024 * 1024;
constexpr std::uint32_t NoRequest = 1;  // the identifier of what nobody waits for

SegmentCoder& coderOf(Dialogue& dialogue) {
  // The coder is made once, from the data agreed at that moment, and is used in both directions
  // from then on.
  if (dialogue.coder) return *dialogue.coder;
  const InitialData& agreed = dialogue.conversation.agreed;
  // Only the first entry of each list counts; an empty one means no compression.
  auto chosen = [](auto& list) { return list[0] == EmptyEntry ? std::uint8_t{NoCompression} : list[0]; };
  return dialogue.coder.emplace(chosen(agreed.headerCompression), chosen(agreed.messageCompression),
                                agreed.maxSegmentSize, agreed.conversationsPerSocket != 0);
}

void send(const Conversation& conversation, std::span<const std::uint8_t> reply,
          std::optional<std::size_t> breakOffAfter) {
  // With a reply of 100 bytes and a break after 40, the client gets 40 bytes and then the end of
  // the socket. A break beyond the end sends the whole reply before the socket is shut down.
  if (breakOffAfter) reply = reply.first(std::min(reply.size(), *breakOffAfter));
  conversation.socket.send(reply);
  if (breakOffAfter) conversation.socket.shutDown();
}

void sendInOrder(Dialogue& dialogue, Bytes bytes, std::optional<std::size_t> breakOffAfter,
                 std::chrono::milliseconds delay = {}) {
  // Even without a delay of their own, bytes queue up behind those already held back.
  if (delay.count() == 0 && dialogue.heldBack.empty())
    return send(dialogue.conversation, bytes, breakOffAfter);
  // Delays add up along the queue: if the last entry is due in 100 ms, a new one with a delay of
  // 50 ms is due in 150 ms.
  Clock::time_point from = dialogue.heldBack.empty() ? Clock::now() : dialogue.heldBack.back().due;
  dialogue.heldBack.push_back({std::move(bytes), from + delay, breakOffAfter});
}

Bytes substitute(Conversation& conversation, Bytes reply, const Fault& fault) {
  if (fault.status) return statusSegment(conversation.ccsid, *fault.status);
  if (!fault.securityMessage) return reply;
  // The real reply waits here until takeSecurity releases it, or until the client breaks off the
  // exchange with a status.
  conversation.answerAfterSecurity = std::move(reply);
  return securitySegment(conversation.ccsid, *fault.securityMessage);
}

// The answer that agrees on sharing still has the header of a socket that is not shared.
Bytes withItsHeader(const Dialogue& dialogue, std::uint32_t request, Bytes reply) {
  const Conversation& conversation = dialogue.conversation;
  if (conversation.socket.isShared()) return addressed(reply, {dialogue.identifier, request});
  bool shares = headerOf(reply).type == SegmentInitial && conversation.agreed.conversationsPerSocket != 0;
  // The socket counts as shared from here on, yet this reply is returned without the address that
  // all later segments carry.
  if (shares) conversation.socket.share();
  return reply;
}

Bytes asItTravels(Dialogue& dialogue, std::uint32_t request, Bytes segments) {
  // Before the initial data are agreed there is nothing to choose a coder from, and asking for one
  // would fix the wrong choice for good.
  if (dialogue.conversation.started) segments = coderOf(dialogue).compress(std::move(segments));
  return withItsHeader(dialogue, request, throughSendExit(dialogue.conversation, std::move(segments)));
}

void setResult(Bytes& reply, Result result) {
  // Overwrites the completion code and the reason in one copy, which relies on Result laying them
  // out as ApiHeader does. The reply must still be uncompressed and hold a whole first part.
  std::memcpy(reply.data() + sizeof(SegmentHeader) + offsetof(ApiHeader, completionCode), &result,
              sizeof result);
}

void shorten(Bytes& segment, std::size_t length) {
  segment.resize(length);
  // The stated length is made to match, so the client sees a short but complete segment. Below
  // PlainStart the header is left as it was cut.
  std::uint32_t stated = bigEndian(static_cast<std::uint32_t>(length));
  if (length >= PlainStart) {
    std::memcpy(segment.data() + offsetof(SegmentHeader, length), &stated, sizeof stated);
  }
}

Bytes process(Conversation& conversation, const Flow& request, const Fault& fault) {
  switch (request.type) {
    case SegmentInitial: return answerInitialData(conversation, request.bytes, fault);
    // An empty result means that nothing is sent now. For a get it means that the get waits.
    case SegmentUserIdentifier: takeUserIdentifier(conversation, request.bytes); return {};
    case SegmentAuthentication: return answerAuthentication(conversation, request.bytes);
    default: return answerVerb(conversation, request, fault);
  }
}

bool isUnanswered(const Dialogue& dialogue, std::uint32_t request) {
  // A request is open while its reply is delayed or its get still waits.
  return dialogue.lateReplies.contains(request) ||
         (dialogue.conversation.waitingGet && dialogue.waitingRequest == request);
}

void takeRequest(Dialogue& dialogue, std::uint32_t number, const Flow& request) {
  Conversation& conversation = dialogue.conversation;
  // On a socket that is not shared, the client must answer a heartbeat before it sends its next
  // request.
  expect(dialogue.heartbeats.unanswered == 0 || conversation.socket.isShared(),
         "a heartbeat was not answered");
  expect(!isUnanswered(dialogue, number), "a request comes before the reply to the last one");
  expect(conversation.started || request.type == SegmentInitial, "a request comes before the initial data");
  Fault fault = conversation.core.faults.take(request.type);
  // The request is then never carried out, unlike with a close after processing, where only the
  // reply is missing.
  if (fault.close == Close::beforeProcessing) return conversation.socket.shutDown();
  Bytes reply = process(conversation, request, fault);
  if (reply.empty() && static_cast<Step>(request.type) == Step::get) {
    // Kept so that goOn can give the late answer the number of its request. The fault is not
    // applied here, because goOn reads it from the waiting get.
    dialogue.waitingRequest = number;
    return beginInterval(dialogue.heartbeats, conversation);
  }
  deliver(dialogue, number, std::move(reply), fault);
}

void takeVerbSegment(Dialogue& dialogue, std::uint32_t number, const SegmentHeader& header,
                     std::span<const std::uint8_t> segment) {
  bool first = header.flags & FlagFirst;
  bool last = header.flags & FlagLast;
  bool filled = dialogue.conversation.socket.isShared();
  expect(!filled || segment.size() % 4 == 0, "the length of a segment is no multiple of 4");
  auto partial = dialogue.partialRequests.find(number);
  // Wrong in both directions: a first segment while the request is still being gathered, and a
  // continuation of a request that never began.
  expect(first == (partial == dialogue.partialRequests.end()),
         "the segments of a request are not marked as they must be");
  // Journalled once for each request, at its first segment.
  if (first) dialogue.conversation.core.journal.request(header.type, segment);
  // A request in a single segment is handled in place, without being copied.
  if (first && last) return takeRequest(dialogue, number, {header.type, segment, {}, filled});

  if (first) {
    expect(segment.size() >= FirstPart, "the first segment of a request is too short");
    std::size_t announced = bigEndian(apiHeaderOf({header.type, segment, {}}).callLength);
    partial = dialogue.partialRequests.emplace(number, PartialRequest{header.type}).first;
    // The announced length comes from the client, so it is only a hint for the reservation and is
    // capped; the buffer still grows with what really arrives.
    partial->second.bytes.reserve(std::min(announced, LongestRequest));
  } else {
    expect(header.type == partial->second.type, "the segments of a request have different types");
    // Remembers where each continuation begins in the gathered bytes. After a first segment of
    // 1000 bytes, the cut for the second is 1000. The first segment keeps its header, later ones
    // lose theirs.
    partial->second.cuts.push_back(partial->second.bytes.size());
    segment = segment.subspan(sizeof header);
  }
  Bytes& gathered = partial->second.bytes;
  gathered.insert(gathered.end(), segment.begin(), segment.end());
  if (!last) return;
  // Removed from the map before it is processed, so the number is free again, while this local
  // owns the bytes until the request is done.
  PartialRequest request = std::move(dialogue.partialRequests.extract(partial).mapped());
  takeRequest(dialogue, number, {header.type, request.bytes, std::move(request.cuts), filled});
}

// The client ends the session, or its part of a security exchange. At the lowest levels a session ends
// without a disconnect.
void takeStatus(Conversation& conversation, const SegmentHeader& header) {
  if (header.flags & FlagChannelEnds) {
    // Up to level 3 this counts as a disconnect and commits the unit of work. Above it, an
    // application that has not disconnected is taken as lost, and its work is backed out.
    endConversation(conversation, conversation.agreed.level <= 3);
    // A shared socket may still carry other conversations, so it stays open.
    if (!conversation.socket.isShared()) conversation.socket.shutDown();
    return;
  }
  // Any other status is accepted only during a security exchange, and drops the answer that was
  // held back.
  expect(!conversation.answerAfterSecurity.empty(), "a status comes that does not end the session");
  conversation.answerAfterSecurity.clear();
}

// The other end of the client's exit answers until it has nothing to say any more.
void takeSecurity(Dialogue& dialogue, std::uint32_t request, std::span<const std::uint8_t> segment) {
  Conversation& conversation = dialogue.conversation;
  const auto& exit = conversation.core.options.exits.security;
  std::optional<Bytes> answer;
  if (exit) answer = exit(readSecurityMessage(segment));
  // The exchange goes on for as long as the exit returns an answer; the held reply stays where it
  // is meanwhile.
  if (answer) return deliver(dialogue, request, securitySegment(conversation.ccsid, *answer), {});
  Bytes held = std::exchange(conversation.answerAfterSecurity, {});
  expect(exit || !held.empty(), "a security message comes without being asked for");
  // With nothing held back, an empty status closes the exchange. No fault is passed, so the one
  // that began the exchange is not applied again.
  deliver(dialogue, request, held.empty() ? statusSegment(conversation.ccsid, {}) : std::move(held), {});
}

// ---- Messages that are sent ahead ----

// The notification goes behind so many bytes of the plain segments.
void insert(Bytes& segments, std::size_t at, const Bytes& notification) {
  segments.insert(segments.begin() + static_cast<std::ptrdiff_t>(at), notification.begin(),
                  notification.end());
}

std::size_t lengthOfSegments(std::span<const std::uint8_t> segments, int count) {
  std::size_t length = 0;
  // Steps along by the length each segment states. With segments of 100 and 60 bytes, a count of 1
  // gives 100, and a larger count stops at 160.
  for (; count > 0 && length < segments.size(); --count) {
    length += bigEndian(headerOf(segments.subspan(length)).length);
  }
  return length;
}

void sendUnasked(Dialogue& dialogue, Unasked unasked) {
  Conversation& conversation = dialogue.conversation;
  const Fault& fault = unasked.fault;
  if (fault.close != Close::never) return conversation.socket.shutDown();
  if (fault.noReply) return;
  // Compressed before the notifications are put in, so these travel plain and the coder never sees
  // them.
  Bytes bytes = coderOf(dialogue).compress(std::move(unasked.segments));
  if (fault.between) {
    insert(bytes, lengthOfSegments(bytes, 1),
           notificationSegment(conversation, unasked.handle, *fault.between));
  }
  if (fault.behind)
    insert(bytes, bytes.size(), notificationSegment(conversation, unasked.handle, *fault.behind));
  bytes = withItsHeader(dialogue, NoRequest, throughSendExit(conversation, std::move(bytes)));
  // Measured once the headers are on but before an edit or a cut can change the stated lengths. A
  // notification in between belongs to the part before the pause, hence two segments.
  std::size_t beforePause = fault.pause.count() > 0 ? lengthOfSegments(bytes, fault.between ? 2 : 1) : 0;
  if (fault.edit) fault.edit(bytes);
  if (fault.shortenTo) shorten(bytes, *fault.shortenTo);
  if (beforePause == 0 ||
      beforePause >= std::min(bytes.size(), fault.breakOffAfter.value_or(bytes.size() + 1))) {
    return sendInOrder(dialogue, std::move(bytes), fault.breakOffAfter, fault.delay);
  }

  auto middle = bytes.begin() + static_cast<std::ptrdiff_t>(beforePause);
  std::optional<std::size_t> breakOffAfter = fault.breakOffAfter;
  // The break counts from the start of the whole: after 200 bytes, with 120 before the pause, it
  // comes 80 bytes into the second part.
  if (breakOffAfter) *breakOffAfter -= beforePause;
  sendInOrder(dialogue, {bytes.begin(), middle}, {}, fault.delay);
  sendInOrder(dialogue, {middle, bytes.end()}, breakOffAfter, fault.pause);
}

// Nothing that is compressed against the last structures may overtake a late reply. Messages go together, so
// that a client reads many at once.
void sendWhatMayGo(Dialogue& dialogue) {
  Conversation& conversation = dialogue.conversation;
  // Late replies were compressed when they were made, so they hold up messages only if the coder
  // works against earlier structures.
  if (!conversation.connected || (!dialogue.lateReplies.empty() && coderOf(dialogue).codesStructures()))
    return;
  // A fault on one message may shut the socket down, which ends the loop before another message is
  // fetched.
  while (!conversation.socket.isShutDown()) {
    std::optional<Unasked> next = nextUnasked(conversation);
    if (!next) break;
    conversation.socket.gather(true);
    sendUnasked(dialogue, std::move(*next));
  }
  // Turned off on every way out of the loop, or the gathered segments would have no end.
  conversation.socket.gather(false);
}

// None when the socket closes instead.
std::optional<Fault> beginStep(Conversation& conversation, std::uint8_t step, std::uint32_t request,
                               std::span<const std::uint8_t> segment) {
  // Messages travel ahead only on a shared socket from level 9 on, and only for a connected
  // application.
  expect(conversation.connected && conversation.socket.isShared() && conversation.agreed.level >= 9,
         "a flow for messages that are sent ahead comes where there are none");
  // NoRequest marks a flow that nobody waits for; any other number must ask for an answer.
  expect(request == NoRequest || (headerOf(segment).flags & FlagAnswerWanted),
         "a flow that wants no answer comes with the identifier of a request");
  conversation.core.journal.request(step, segment);
  Fault fault = conversation.core.faults.take(step);
  if (fault.close != Close::beforeProcessing) return fault;
  conversation.socket.shutDown();
  return {};
}

Bytes answerIfWanted(const Conversation& conversation, std::span<const std::uint8_t> segment) {
  return headerOf(segment).flags & FlagAnswerWanted ? statusSegment(conversation.ccsid, {}) : Bytes();
}

// None when nothing goes out now. A fault may leave nothing of the reply but the end of the socket.
std::optional<Bytes> withItsFaults(Dialogue& dialogue, std::uint32_t request, Bytes reply,
                                   const Fault& fault) {
  Conversation& conversation = dialogue.conversation;
  // The request has taken effect by now, but the client learns only that the socket is gone.
  if (fault.close == Close::afterProcessing) conversation.socket.shutDown();
  if (fault.close == Close::afterProcessing || fault.noReply) return {};
  // Must come before compression, which may change the bytes of the header that is overwritten.
  if (fault.result && reply.size() >= FirstPart) setResult(reply, *fault.result);
  reply = substitute(conversation, std::move(reply), fault);
  if (reply.empty()) return {};
  reply = asItTravels(dialogue, request, std::move(reply));
  // Edits and cuts work on the bytes as they travel, after compression, the send exit and the
  // header.
  if (fault.edit) fault.edit(reply);
  if (fault.shortenTo) shorten(reply, *fault.shortenTo);
  for (int i = 0; i < fault.heartbeats; ++i) sendHeartbeat(dialogue.heartbeats, conversation);
  if (!fault.keyReset) return reply;
  // Finished but kept back: only the request for a new key goes out now, and takePlainSegment
  // sends the reply once the client says that the key is reset. A delay or a break in the same
  // fault then has no effect.
  dialogue.replyAfterKeyReset = std::move(reply);
  send(conversation,
       withItsHeader(dialogue, request, singleSegment(SegmentRenegotiate, 0, conversation.ccsid)), {});
  return {};
}

// Also when it comes late, the answer to a check stays behind the messages that were sent before it.
void deliverInOrder(Dialogue& dialogue, std::uint32_t request, Bytes answer, const Fault& fault) {
  // An empty answer sends nothing, unless the fault puts a status or a security message in its
  // place.
  if (auto bytes = withItsFaults(dialogue, request, std::move(answer), fault))
    sendInOrder(dialogue, std::move(*bytes), fault.breakOffAfter, fault.delay);
}

void takeRequestForMessages(Dialogue& dialogue, std::uint32_t request,
                            std::span<const std::uint8_t> segment) {
  Conversation& conversation = dialogue.conversation;
  std::optional<Fault> fault = beginStep(conversation, SegmentRequestMessages, request, segment);
  if (!fault) return;
  takeRequestForMessages(conversation, segment);
  // Messages that the request allows go out before its answer, so the client has them all when the
  // answer comes.
  sendWhatMayGo(dialogue);
  Bytes answer = answerIfWanted(conversation, segment);
  if (!answer.empty()) endCheck(conversation, readRequestForMessages(segment));
  deliverInOrder(dialogue, request, std::move(answer), *fault);
}

void takeControlFlow(Dialogue& dialogue, std::uint32_t request, std::span<const std::uint8_t> segment) {
  constexpr int FirstControlStep = 0x60;
  Conversation& conversation = dialogue.conversation;
  ControlFlow flow = readControlFlow(segment);
  auto fault =
      beginStep(conversation, static_cast<std::uint8_t>(FirstControlStep + flow.type), request, segment);
  if (!fault) return;
  takeControlFlow(conversation, flow);
  deliverInOrder(dialogue, request, answerIfWanted(conversation, segment), *fault);
}

void takePlainSegment(Dialogue& dialogue, std::uint32_t request, const SegmentHeader& header,
                      std::span<const std::uint8_t> segment) {
  if (isVerb(header.type)) return takeVerbSegment(dialogue, request, header, segment);
  if (header.type == SegmentRequestMessages) return takeRequestForMessages(dialogue, request, segment);
  if (header.type == SegmentNotification) return takeControlFlow(dialogue, request, segment);
  // Verbs, requests for messages and control flows have returned above and are journalled on their
  // own paths, so nothing is written twice.
  dialogue.conversation.core.journal.request(header.type, segment);
  switch (header.type) {
    case SegmentInitial:
    case SegmentUserIdentifier:
    case SegmentAuthentication: return takeRequest(dialogue, request, {header.type, segment, {}});
    case SegmentStatus:
      // The flags must match exactly; any other status belongs to the end of a session or a
      // security exchange.
      if (header.flags != FlagKeyIsReset) return takeStatus(dialogue.conversation, header);
      expect(!dialogue.replyAfterKeyReset.empty(), "a key is reset without being asked for");
      // Already compressed and addressed, so it goes straight to the socket.
      return send(dialogue.conversation, std::exchange(dialogue.replyAfterKeyReset, {}), {});
    case SegmentSecurity: return takeSecurity(dialogue, request, segment);
    case SegmentStatistics:
      expect(request == NoRequest, "statistics come with the identifier of a request");
      return takeStatistics(dialogue.conversation, segment);
    default: throw ProtocolError("a segment has the type " + std::to_string(header.type));
  }
}

}  // namespace

void deliver(Dialogue& dialogue, std::uint32_t request, Bytes reply, const Fault& fault) {
  auto bytes = withItsFaults(dialogue, request, std::move(reply), fault);
  if (!bytes) return;
  if (fault.delay.count() > 0) {
    // A delayed reply waits under its request's number instead of in heldBack, so replies to other
    // requests can overtake it.
    dialogue.lateReplies[request] = {std::move(*bytes), Clock::now() + fault.delay, fault.breakOffAfter};
    return;
  }
  sendInOrder(dialogue, std::move(*bytes), fault.breakOffAfter);
}

void takeSegment(Dialogue& dialogue, std::uint32_t request, std::span<const std::uint8_t> segment) {
  SegmentHeader header = headerOf(segment);
  // Owns what the exit may put in place of the segment, so it must live until the segment has been
  // processed.
  Bytes changed;
  segment = throughReceiveExit(dialogue.conversation, segment, changed);
  // The header was read before the exit ran, so the exit cannot change how the segment is
  // decompressed or sorted.
  if (header.compression != 0) segment = coderOf(dialogue).decompress(segment);
  takePlainSegment(dialogue, request, header, segment);
  sendWhatMayGo(dialogue);
}

std::optional<Clock::time_point> nextTime(const Dialogue& dialogue) {
  std::optional<Clock::time_point> next;
  // The first time added stands in for the missing one, so the earliest wins. No time at all means
  // that goOn has nothing to wait for.
  auto add = [&next](Clock::time_point time) { next = std::min(time, next.value_or(time)); };
  for (const auto& [request, late] : dialogue.lateReplies) add(late.due);
  // The front is enough, because each entry is due no earlier than the one before it.
  if (!dialogue.heldBack.empty()) add(dialogue.heldBack.front().due);
  for (const auto& [number, handle] : dialogue.conversation.handles) {
    // The latest possible time sets no deadline but still tells the caller that something is
    // awaited.
    if (handle.stream) add(Clock::time_point::max());  // when its queue wakes the socket
  }
  if (dialogue.conversation.waitingGet) {
    add(dialogue.conversation.waitingGet->until);
    add(dialogue.heartbeats.next);
  }
  return next;
}

void goOn(Dialogue& dialogue) {
  Conversation& conversation = dialogue.conversation;
  // Late replies go first; once they are gone, messages that they held up may follow in the same
  // call.
  std::erase_if(dialogue.lateReplies, [&](const auto& numbered) {
    const LateReply& late = numbered.second;
    if (Clock::now() < late.due) return false;
    send(conversation, late.bytes, late.breakOffAfter);
    return true;
  });
  // Stops at the first entry that is not due, which keeps the order.
  for (auto& held = dialogue.heldBack; !held.empty() && held.front().due <= Clock::now(); held.pop_front()) {
    send(conversation, held.front().bytes, held.front().breakOffAfter);
  }
  sendWhatMayGo(dialogue);
  if (!conversation.waitingGet) return;
  // Copied before the retry, since the waiting get may be gone once it is answered.
  Fault fault = conversation.waitingGet->fault;
  Bytes reply = retryGet(conversation);
  if (!reply.empty()) return deliver(dialogue, dialogue.waitingRequest, std::move(reply), fault);
  // Reached only while the get still waits, so the client can tell a long wait from a dead
  // connection.
  sendHeartbeatWhenDue(dialogue.heartbeats, conversation);
}

}  // namespace standin
