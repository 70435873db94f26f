// Get, with its wait.
#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

constexpr std::int64_t PropertiesWelcome = 2;  // in the message handle of a request
constexpr std::int64_t PropertiesFollow = 1;   // added to it in a reply

// What one search brings. Without a message, completion code 2 is a refusal, while the default 0
// means that nothing matched and the get may wait.
struct Found {
  Result result;
  std::shared_ptr<const Message> message;  // none when there is nothing to get
  std::uint64_t number = NoMessage;
  std::int32_t backouts = 0;
};

// The version ahead is read before each structure because the structure's length depends on it.
// Both lengths are kept, since the reply returns structures of the same size.
GetRequest readGet(const Flow& request) {
  FlowReader reader(request);
  GetRequest get;
  get.handle = apiHeaderOf(request).handle;
  get.descriptorLength = messageDescriptorLength(reader.versionAhead());
  get.descriptor = reader.checked<MessageDescriptor>("MD  ", get.descriptorLength, ReasonMessageDescriptor);
  get.optionsLength = getOptionsLength(reader.versionAhead());
  get.options = reader.checked<GetOptions>("GMO ", get.optionsLength, ReasonGetOptions);
  get.bufferLength = reader.number();
  reader.expectEnd();
  expect(get.bufferLength >= 0, "a get has a negative buffer length");
  expect(get.options.messageHandle == 0 || get.options.messageHandle == PropertiesWelcome,
         "a message handle was sent");
  return get;
}

// An identifier of zeros sets no condition, even when its match option is given.
std::optional<std::string> wanted(bool asked, const std::uint8_t (&identifier)[24]) {
  if (!asked || isZero(identifier)) return {};
  return std::string(identifier, identifier + sizeof identifier);
}

Selection selectionOf(const GetRequest& get, const Handle& handle) {
  const GetOptions& options = get.options;
  const MessageDescriptor& descriptor = get.descriptor;
  // Version 1 options match by message and correlation identifier, whatever matchOptions holds.
  std::int32_t match = options.version == 1 ? MatchMessageId | MatchCorrelationId : options.matchOptions;
  Selection selection;
  selection.messageId = wanted(match & MatchMessageId, descriptor.messageId);
  selection.correlationId = wanted(match & MatchCorrelationId, descriptor.correlationId);
  selection.groupId = wanted(match & MatchGroupId, descriptor.groupId);
  if (match & MatchSequenceNumber) selection.sequenceNumber = descriptor.sequenceNumber;
  if (match & MatchOffset) selection.offset = descriptor.offset;
  // The first eight bytes of a token are the message's number, as writeGetReply puts them there.
  if (match & MatchToken)
    std::memcpy(&selection.number.emplace(), options.messageToken, sizeof(std::uint64_t));
  // The cursor replaces all other conditions, so identifiers in the descriptor don't matter here.
  if (options.options & (GetUnderCursor | GetBrowseUnderCursor)) selection = {.number = handle.cursor};
  return selection;
}

// With the mutex of the queues held.
Found take(Conversation& conversation, Handle& handle, GetRequest& get) {
  std::int32_t options = get.options.options;
  const std::shared_ptr<Queue>& queue = handle.queues[0];
  // Both refusals come before the search, so they hold even if a message is there, and they also
  // end a waiting get when retryGet comes through here.
  if (queue->getsInhibited) return {failure(ReasonGetsInhibited), nullptr};
  if (conversation.core.quiescing && (options & GetFailIfQuiescing))
    return {failure(ReasonQuiescing), nullptr};
  // With the cursor at 5, browse next searches from 6; everything else starts at 1.
  std::uint64_t from = options & GetBrowseNext ? handle.cursor + 1 : 1;
  std::uint64_t number = findMessage(*queue, selectionOf(get, handle), from);
  if (number == NoMessage) return {};

  setText(get.options.resolvedQName, queue->name);
  const QueuedMessage& queued = queue->messages.at(number);
  Found found{Done, queued.message, number, queued.backouts};
  // Take 100 bytes of data and a buffer of 40: without GetAcceptTruncated the get returns here
  // with a warning, the message still queued and the cursor unmoved. With it, the message is taken
  // or browsed as usual.
  if (found.message->data.size() > static_cast<std::size_t>(get.bufferLength)) {
    bool accepted = options & GetAcceptTruncated;
    found.result = warning(accepted ? ReasonTruncated : ReasonTruncatedNotAccepted);
    if (!accepted) return found;
  }
  // Browsing only moves the cursor; the message stays in the queue.
  if (options & GetAnyBrowse) {
    handle.cursor = number;
    return found;
  }
  bool syncpoint = isSyncpoint(conversation.core, options, *found.message);
  conversation.core.queues.take(queue, number, syncpoint ? currentUnitOfWork(conversation) : nullptr);
  // Kept in the handle because the message has just left the queue.
  if (handle.options & OpenSaveContext) handle.context = found.message->descriptor;
  return found;
}

// Changes copies of the descriptor and options only, since the message itself is shared and const.
// The order of the parts is that of the request, with properties, length and data behind them.
Bytes writeGetReply(const Conversation& conversation, const GetRequest& get, const Found& found,
                    const Fault& fault) {
  const Message& message = *found.message;
  std::size_t sent = std::min(message.data.size(), static_cast<std::size_t>(get.bufferLength));
  MessageDescriptor descriptor = message.descriptor;
  // The version must fit descriptorLength, which was worked out from the request's version, not
  // from the one the message was put with.
  descriptor.version = get.descriptor.version;
  descriptor.backoutCount = found.backouts;
  GetOptions options = get.options;
  options.groupStatus = options.segmentStatus = options.segmentation = ' ';
  std::memcpy(options.messageToken, &found.number, sizeof found.number);
  options.returnedLength = static_cast<std::int32_t>(sent);
  bool properties = options.messageHandle == PropertiesWelcome && !message.properties.empty();
  // 2 becomes 3 when properties follow; otherwise the handle goes back as it came.
  if (properties) options.messageHandle |= PropertiesFollow;

  ReplyWriter reply = replyTo(conversation, static_cast<std::uint8_t>(Step::get), found.result, 0, fault);
  reply.bytes(&descriptor, get.descriptorLength);
  reply.bytes(&options, get.optionsLength);
  if (properties) writeProperties(reply, message.properties, fault);
  // The whole length, even when less is sent: for 100 bytes and a buffer of 40, this says 100 and
  // returnedLength says 40.
  reply.number(numberOr(fault, Field::dataLength, static_cast<std::int32_t>(message.data.size())));
  reply.bytes(message.data.data(), sent);
  return reply.finish();
}

// A get under the cursor that isn't a browse removes its message, so it needs a handle open for
// input. Exactly one queue is required because take reads queues[0].
Handle& handleFor(Conversation& conversation, const GetRequest& get) {
  bool browse = get.options.options & GetAnyBrowse;
  Handle& handle = requireHandle(conversation, get.handle, browse ? OpenBrowse : OpenInputAnyWay,
                                 browse ? ReasonNotOpenForBrowse : ReasonNotOpenForInput);
  if (handle.queues.size() != 1) throw VerbRefused{ReasonNotOpenForInput};
  return handle;
}

// A negative interval waits without end: retryGet never finds the clock past this time.
Clock::time_point endOfWait(std::int32_t interval) {
  return interval < 0 ? Clock::time_point::max() : Clock::now() + std::chrono::milliseconds(interval);
}

}  // namespace

// Returns the reply, or nothing when the get has to wait. In that case waitingGet holds all that
// retryGet needs to finish it later.
Bytes getMessage(Conversation& conversation, const Flow& request, const Fault& fault) {
  GetRequest get = readGet(request);
  Handle& handle = handleFor(conversation, get);
  const std::shared_ptr<Queue>& queue = handle.queues[0];
  bool underCursor = get.options.options & (GetUnderCursor | GetBrowseUnderCursor);
  // A get under a cursor names one message, so it fails at once instead of waiting for others.
  bool waits = (get.options.options & GetWait) && !underCursor;
  Found found;
  {
    std::lock_guard lock(conversation.core.queues.mutex);
    found = take(conversation, handle, get);
    if (found.result.completionCode == 2) throw VerbRefused{found.result.reason};
    // Registered under the same lock as the search, so no message can be queued under this mutex
    // between the two and go unnoticed.
    if (!found.message && waits) queue->waiting.push_back(&conversation.socket);
  }
  if (found.message) return writeGetReply(conversation, get, found, fault);
  if (!waits) throw VerbRefused{underCursor ? ReasonNoMessageUnderCursor : ReasonNoMessage};
  // The fault is kept too, because it applies to the reply that retryGet writes.
  conversation.waitingGet = WaitingGet{get, fault, queue, endOfWait(get.options.waitInterval)};
  conversation.core.journal.count(&Counters::waitingGets, 1);
  return {};
}

// Needs a waitingGet. An empty return means that the wait goes on; any reply, even a refusal, ends
// it.
Bytes retryGet(Conversation& conversation) {
  WaitingGet& waiting = *conversation.waitingGet;
  GetRequest& get = waiting.request;
  Found found;
  {
    std::lock_guard lock(conversation.core.queues.mutex);
    found = take(conversation, *findHandle(conversation, get.handle), get);
  }
  bool refused = found.result.completionCode == 2;
  // The clock is read after the search, so a message found past the deadline is still delivered.
  if (!found.message && !refused && Clock::now() < waiting.until) return {};
  Bytes reply = found.message ? writeGetReply(conversation, get, found, waiting.fault)
                              : shortReply(conversation, static_cast<std::uint8_t>(Step::get),
                                           refused ? found.result : failure(ReasonNoMessage));
  // Comes last because get and waiting refer into the conversation's waitingGet.
  stopWaiting(conversation);
  return reply;
}

}  // namespace standin
