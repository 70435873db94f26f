/*
 * Sends messages and notifications to clients ahead of their gets. Requests for messages and
 * control flows change the Stream of a handle and the Consumption of its conversation; nextUnasked
 * then goes through the handles and yields at most one thing to send. A stream sends until the
 * bytes on their way reach what was requested, and the client makes room by reporting what it
 * received. A message under syncpoint also needs a permit, which each message sent withdraws from
 * the whole conversation. Queues are searched and changed under their mutex.
 */
#include "tests/queuemanager/streams.h"

#include <algorithm>
#include <utility>

#include "tests/queuemanager/messages_ahead.h"

namespace standin {

namespace {

enum RequestFlag : std::int32_t {
  ConsumerWaits = 0x01,
  IsCheck = 0x02,
  CheckEndsRequest = 0x04,
  IsOfGet = 0x08,
  SelectionFollows = 0x10,
  WantsProperties = 0x20,
};

enum ConnectionState : std::int32_t { ConnectionSuspended = 0x1, ConnectionStarted = 0x2 };
enum ConsumerState : std::int32_t { ConsumerSuspended = 0x1, ConsumerRegistered = 0x10 };

// ---- What the client sends ----

// None for a handle that only the client still has.
Stream* streamOf(Conversation& conversation, std::int32_t number) {
  Handle* handle = findHandle(conversation, number);
  if (!handle && conversation.consumption.quiesced.contains(number)) return nullptr;
  expect(handle && handle->queues.size() == 1 && handle->queues[0],
         "messages are asked for with a handle that is not that of a queue");
  if (handle->stream) return &*handle->stream;
  // On first use the conversation's socket joins those waiting at the queue, a list that the mutex
  // of the queues guards.
  Stream& stream = handle->stream.emplace();
  stream.queue = handle->queues[0];
  std::lock_guard lock(conversation.core.queues.mutex);
  stream.queue->waiting.push_back(&conversation.socket);
  return &stream;
}

// Reads nothing when the identifier is not there. One of zeros is read, so that the reader moves
// on, but sets no condition.
std::optional<std::string> readIdentifier(FlowReader& reader, bool isThere) {
  if (!isThere) return {};
  auto bytes = reader.bytes(sizeof MessageDescriptor::messageId);
  if (std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte == 0; })) return {};
  return std::string(bytes.begin(), bytes.end());
}

void readSelection(FlowReader& reader, Stream& stream) {
  auto given = reader.structure<SelectionOfRequest>();
  messageDescriptorLength(given.descriptorVersion);
  stream.selectionIndex = given.index;
  stream.descriptorVersion = given.descriptorVersion;
  // Starts from an empty selection, so that no condition of an earlier request lives on.
  Selection& selection = stream.selection = {};
  selection.messageId = readIdentifier(reader, given.matchOptions & MatchMessageId);
  selection.correlationId = readIdentifier(reader, given.matchOptions & MatchCorrelationId);
  selection.groupId = readIdentifier(reader, given.matchOptions & MatchGroupId);
  if (given.matchOptions & MatchSequenceNumber) selection.sequenceNumber = given.sequenceNumber;
  if (given.matchOptions & MatchOffset) selection.offset = given.offset;
  if (!(given.matchOptions & MatchToken)) return;
  auto token = reader.structure<MessageToken>();
  if (token.number != NoMessage) selection.number = token.number;
}

void beginBrowse(Handle& handle) {
  Stream& stream = *handle.stream;
  handle.cursor = NoMessage;
  // With GetBrowseNext as well, the client first gets DiscardingEnds, and the count of bytes on
  // their way starts again at 0.
  if (!(stream.options & GetBrowseNext)) return;
  stream.due = {DiscardingEnds, 0};
  stream.onItsWay = 0;
}

// There is room for one notification only, so a failure replaces whatever was due.
void fail(Stream& stream, std::int32_t reason) {
  stream.isAsked = false;
  stream.due = {StreamFailed, reason};
}

void checkAccess(Handle& handle) {
  bool browses = handle.stream->options & GetAnyBrowse;
  if (handle.options & (browses ? OpenBrowse : OpenInputAnyWay)) return;
  fail(*handle.stream, browses ? ReasonNotOpenForBrowse : ReasonNotOpenForInput);
}

// If message 7 was the last sent and the client reports 6, one is still on its way and no permit
// is given.
void permitConsumers(Consumption& consumption, std::int32_t lastReceived) {
  if (lastReceived == consumption.lastIndex) consumption.hasPermit = true;
}

void endPermits(Conversation& conversation) {
  conversation.consumption.hasPermit = false;
  for (auto& [number, handle] : conversation.handles) {
    if (handle.stream) handle.stream->hasPermit = false;
  }
}

// ---- What goes out; with the mutex of the queues held ----

bool rests(const Conversation& conversation, const Stream& stream) {
  // A stream that serves plain gets does not rest, whatever the state of consumers.
  return stream.isOfConsumer &&
         (!stream.hasConsumer || stream.isSuspended || !conversation.consumption.isRunning);
}

std::optional<Notification> newsFor(const Conversation& conversation, Stream& stream) {
  const Queue& queue = *stream.queue;
  // A new failure of the queue is put into due and leaves with the next line, before other news.
  // Each call returns one piece of news at most; the rest waits for later calls.
  if (std::exchange(stream.knownFailures, queue.failures) != queue.failures)
    fail(stream, queue.failureReason);
  if (stream.due) return std::exchange(stream.due, {});
  if (conversation.core.quiescing && !std::exchange(stream.knowsOfQuiescing, true)) {
    return Notification{Quiescing, ReasonQuiescing};
  }
  // GetsAllowed goes out only after the client was told of the inhibition. A new request clears
  // knowsOfInhibition, so a client that asks again meanwhile is told again.
  if (!queue.getsInhibited) {
    stream.knowsOfInhibition = false;
    if (std::exchange(stream.wasInhibited, false)) return Notification{GetsAllowed, ReasonGetsAllowed};
  } else if (stream.isAsked && !rests(conversation, stream) &&
             !std::exchange(stream.knowsOfInhibition, true)) {
    stream.wasInhibited = true;
    return Notification{GetsInhibited, ReasonGetsInhibited};
  }
  return {};
}

std::uint64_t findNext(const Conversation& conversation, const Handle& handle) {
  const Stream& stream = *handle.stream;
  // With 1000 bytes requested and 999 on their way, one more message goes out whatever its size;
  // at 1000 none does, unless allowsOne is set. A request for 0 bytes gets nothing even then.
  bool hasRoom = stream.requestedBytes > 0 && (stream.allowsOne || stream.onItsWay < stream.requestedBytes);
  if (!stream.isAsked || !hasRoom || rests(conversation, stream) || stream.queue->getsInhibited) {
    return NoMessage;
  }
  // A get at the cursor ignores the selection. Otherwise a browse searches from behind the cursor,
  // and a destructive get from the start of the queue.
  if (stream.options & (GetUnderCursor | GetBrowseUnderCursor)) {
    return findMessage(*stream.queue, {.number = handle.cursor}, 1);
  }
  return findMessage(*stream.queue, stream.selection, stream.options & GetAnyBrowse ? handle.cursor + 1 : 1);
}

MessageAhead describe(const Stream& stream, std::uint64_t number) {
  const QueuedMessage& queued = stream.queue->messages.at(number);
  MessageAhead ahead{.message = queued.message, .number = number, .backouts = queued.backouts};
  ahead.selectionIndex = stream.selectionIndex;
  ahead.descriptorVersion = stream.descriptorVersion;
  ahead.withProperties = stream.wantsProperties && !queued.message->properties.empty();
  if (!stream.knowsName) ahead.queueName = stream.queue->name;
  ahead.length = queued.message->data.size();
  // A limit of 100 cuts a message of 250 bytes to 100 and one of exactly 100 not at all; a
  // negative limit means none. The options decide which of the two reasons goes along.
  if (stream.maxMessageLength >= 0 && ahead.length > static_cast<std::size_t>(stream.maxMessageLength)) {
    ahead.length = static_cast<std::size_t>(stream.maxMessageLength);
    ahead.reason = stream.options & GetAcceptTruncated ? ReasonTruncated : ReasonTruncatedNotAccepted;
  }
  return ahead;
}

void countAsSent(Conversation& conversation, Stream& stream, MessageAhead& ahead) {
  stream.onItsWay +=
      static_cast<std::int64_t>(messageDescriptorLength(stream.descriptorVersion) + ahead.length);
  // With 900 of 1000 requested bytes on their way, 150 more for descriptor and data make 1050, so
  // this message is the last and the client has to ask again. A truncation that was not accepted
  // ends the request too.
  ahead.isLast = stream.onItsWay >= stream.requestedBytes || ahead.reason == ReasonTruncatedNotAccepted;
  ahead.index = ++stream.lastIndex;
  ahead.globalIndex = ++conversation.consumption.lastIndex;
  stream.isAsked = !ahead.isLast;
  // The one message allowed beyond the limit is now spent, and the next pause will be announced
  // anew.
  stream.allowsOne = stream.knowsOfPause = false;
  stream.knowsName = true;
  endPermits(conversation);
}

// A message, a notification or nothing.
struct Next {
  std::optional<MessageAhead> message = {};
  std::optional<Notification> notification = {};
};

Next takeNext(Conversation& conversation, Handle& handle) {
  Stream& stream = *handle.stream;
  // Held from the search until the message is taken, so that no other conversation can take it in
  // between.
  std::lock_guard lock(conversation.core.queues.mutex);
  if (auto news = newsFor(conversation, stream)) return {.notification = news};
  std::uint64_t number = findNext(conversation, handle);
  if (number == NoMessage) return {};

  MessageAhead ahead = describe(stream, number);
  // A message whose truncation is not accepted is still sent, cut, but stays on the queue, and the
  // cursor does not move.
  bool stays = ahead.reason == ReasonTruncatedNotAccepted;
  if (!stays && (stream.options & GetAnyBrowse)) {
    handle.cursor = number;
  } else if (!stays) {
    bool syncpoint = isSyncpoint(conversation.core, stream.options, *ahead.message);
    bool permitted = stream.hasPermit || (stream.isOfConsumer && conversation.consumption.hasPermit);
    // Without a permit the message stays on the queue. The client hears of the pause once; later
    // calls return nothing until knowsOfPause is cleared.
    if (syncpoint && !permitted) {
      if (std::exchange(stream.knowsOfPause, true)) return {};
      return {.notification = Notification{PausedByTransaction, 0}};
    }
    conversation.core.queues.take(stream.queue, number,
                                  syncpoint ? currentUnitOfWork(conversation) : nullptr);
    if (handle.options & OpenSaveContext) handle.context = ahead.message->descriptor;
  }
  countAsSent(conversation, stream, ahead);
  return {.message = std::move(ahead)};
}

std::optional<Unasked> nextOf(Conversation& conversation, std::int32_t number, Handle& handle) {
  if (!handle.stream) return {};
  Next next = takeNext(conversation, handle);
  if (!next.message && !next.notification) return {};
  auto step = static_cast<std::uint8_t>(next.message ? Step::messageAhead : Step::notification);
  // The fault is taken only when something goes out, so that looking in vain does not use it up.
  Unasked unasked{{}, conversation.core.faults.take(step), number};
  unasked.segments = next.message ? messageSegments(conversation, number, *next.message, unasked.fault)
                                  : notificationSegment(conversation, number, *next.notification);
  // A long message may fill several segments; the journal gets the first, whose length its own
  // header gives.
  auto first = std::span(unasked.segments).first(bigEndian(headerOf(unasked.segments).length));
  conversation.core.journal.request(step, first);
  // Only messages move the turn on. A notification leaves it where it was.
  if (next.message) conversation.consumption.lastServed = number;
  return unasked;
}

}  // namespace

RequestForMessages readRequestForMessages(std::span<const std::uint8_t> segment) {
  Flow flow{SegmentRequestMessages, segment, {}};
  auto request = FlowReader(flow, sizeof(SegmentHeader)).structure<RequestForMessages>();
  expect(request.version == 1, "a request for messages has a wrong version");
  // The flag in the request and the one in the segment header have to agree in both directions.
  expect(bool(request.flags & IsCheck) == bool(headerOf(segment).flags & FlagAnswerWanted),
         "a check does not ask for an answer, or another request for messages does");
  expect(request.receivedBytes >= 0, "a negative number of bytes was received");
  return request;
}

ControlFlow readControlFlow(std::span<const std::uint8_t> segment) {
  Flow flow{SegmentNotification, segment, {}};
  FlowReader reader(flow, sizeof(SegmentHeader));
  auto control = reader.structure<ControlFlow>();
  reader.expectEnd();
  expect(control.version == 1, "a control flow has a wrong version");
  expect(control.type > 0 && control.type <= FlowReconnected, "a control flow has an unknown type");
  // A consumer state has to name a handle, and every other type has to carry -1.
  expect((control.handle == -1) == (control.type != FlowConsumerState), "a control flow has a wrong handle");
  return control;
}

void takeRequestForMessages(Conversation& conversation, std::span<const std::uint8_t> segment) {
  RequestForMessages request = readRequestForMessages(segment);
  // Comes before the return for a handle that is closed here, because the client's report counts
  // for the whole conversation.
  if (request.flags & ConsumerWaits) permitConsumers(conversation.consumption, request.lastReceived);
  Stream* stream = streamOf(conversation, request.handle);
  if (!stream) return;
  Flow flow{SegmentRequestMessages, segment, {}};
  FlowReader reader(flow, sizeof(SegmentHeader) + sizeof request);
  if (request.flags & SelectionFollows) readSelection(reader, *stream);
  reader.expectEnd();

  stream->isAsked = true;
  stream->isOfConsumer = stream->hasConsumer && !(request.flags & IsOfGet);
  // A new selection lets one message through even while earlier ones still fill the room.
  stream->allowsOne = request.flags & SelectionFollows;
  stream->wantsProperties = request.flags & WantsProperties;
  stream->requestedBytes = request.requestedBytes;
  stream->maxMessageLength = request.maxMessageLength;
  stream->options = request.options;
  // With 5000 bytes on their way and 1200 reported, 3800 remain. The floor of 0 is needed because
  // beginBrowse may have reset the count before the client reports older bytes.
  stream->onItsWay = std::max<std::int64_t>(stream->onItsWay - request.receivedBytes, 0);
  stream->knowsOfInhibition = false;
  Handle& handle = *findHandle(conversation, request.handle);
  if (request.options & GetBrowseFirst) beginBrowse(handle);
  // A get brings a permit only if nothing is on its way any more, so the count has to be up to
  // date by now.
  if (request.flags & IsOfGet) {
    stream->hasPermit = stream->onItsWay == 0;
    stream->knowsOfPause = false;
  }
  // Comes last, because a failure has to undo isAsked and replace the notification that
  // beginBrowse may have made due.
  checkAccess(handle);
}

void endCheck(Conversation& conversation, const RequestForMessages& check) {
  // Permits end for all handles, even if the one checked is already closed here.
  endPermits(conversation);
  Stream* stream = streamOf(conversation, check.handle);
  if (stream && (check.flags & CheckEndsRequest)) stream->isAsked = false;
}

void takeControlFlow(Conversation& conversation, const ControlFlow& flow) {
  Consumption& consumption = conversation.consumption;
  switch (flow.type) {
    case FlowConnectionState:
      // Only started without suspended counts as running: 0x2 does, 0x3 and 0 do not.
      consumption.isRunning = (flow.value & (ConnectionStarted | ConnectionSuspended)) == ConnectionStarted;
      if (!consumption.isRunning) endPermits(conversation);
      return;
    case FlowConsumerState:
      if (Stream* stream = streamOf(conversation, flow.handle)) {
        stream->hasConsumer = flow.value & ConsumerRegistered;
        stream->isSuspended = flow.value & ConsumerSuspended;
      }
      return;
    case FlowPending: return permitConsumers(consumption, flow.value);
    case FlowCheck: return endPermits(conversation);
    case FlowReconnected: return;
    default: throw ProtocolError("a control flow has an unknown type");
  }
}

void cancelStream(Conversation& conversation, std::int32_t handle, std::int32_t reason) {
  // An unknown handle refuses the verb here, where streamOf would report a protocol error. Once
  // the handle is found, streamOf does not return null.
  if (!findHandle(conversation, handle)) throw VerbRefused{ReasonObjectHandle};
  fail(*streamOf(conversation, handle), reason);
}

std::optional<Unasked> nextUnasked(Conversation& conversation) {
  auto& handles = conversation.handles;
  // The search starts behind the handle served last and wraps round: with handles 1, 2 and 3 and 2
  // served last, the order is 3, 1, 2. The handle served last may be gone by now, and without
  // handles the loop does not run.
  auto next = handles.upper_bound(conversation.consumption.lastServed);
  for (std::size_t left = handles.size(); left > 0; --left, ++next) {
    if (next == handles.end()) next = handles.begin();
    if (auto unasked = nextOf(conversation, next->first, next->second)) return unasked;
  }
  return {};
}

}  // namespace standin
