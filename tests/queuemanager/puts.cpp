// Put and put one.
#include <ctime>

#include "tests/queuemanager/command_server.h"
#include "tests/queuemanager/object_parts.h"
#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

constexpr std::int64_t PropertiesFollow =
    1;  // in the original handle of a request, and as a bit in the new one of a reply
constexpr std::int64_t PropertiesWelcome = 2;  // in the new handle of a request

struct PutRequest {
  bool one = false;
  ObjectParts object;  // of a put one
  MessageDescriptor descriptor;
  std::size_t descriptorLength = 0;
  PutOptions options = {};
  std::size_t optionsLength = 0;
  std::vector<Bytes> records;  // with the fields that the options select
  std::vector<ResponseRecord> responses;
  std::string properties;
  std::string data;
  std::string topic;  // where it was published
};

std::size_t recordLength(std::int32_t fields) {
  return (fields & RecordMessageId ? 24 : 0) + (fields & RecordCorrelationId ? 24 : 0) +
         (fields & RecordGroupId ? 24 : 0) + (fields & RecordFeedback ? 4 : 0) +
         (fields & RecordAccountingToken ? 32 : 0);
}

std::string asString(std::span<const std::uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

void readRecords(FlowReader& reader, PutRequest& put) {
  const PutOptions& options = put.options;
  if (options.version < 2) return;
  expect(options.putRecPointer == 0 && options.responseRecPointer == 0, "put options hold addresses");
  expect(options.recsPresent >= 0, "put options have a negative number of records");
  for (std::int32_t i = 0; options.putRecOffset != 0 && i < options.recsPresent; ++i) {
    auto record = reader.bytes(recordLength(options.recordFields));
    put.records.emplace_back(record.begin(), record.end());
  }
  for (std::int32_t i = 0; options.responseRecOffset != 0 && i < options.recsPresent; ++i) {
    put.responses.push_back(reader.structure<ResponseRecord>());
  }
}

void readProperties(FlowReader& reader, PutRequest& put) {
  const PutOptions& options = put.options;
  if (options.version < 3) return;
  expect(options.originalHandle == 0 || options.originalHandle == PropertiesFollow,
         "a message handle was sent");
  expect(options.newHandle == 0 || options.newHandle == PropertiesWelcome, "a message handle was sent");
  if (options.originalHandle == 0) return;
  FlowReader ahead = reader;
  BlockHeader header = ahead.structure<BlockHeader>();
  expect(std::memcmp(header.eyeCatcher, "MPH ", 4) == 0 && header.length > 0,
         "message properties have a wrong header");
  put.properties = asString(reader.bytes(static_cast<std::size_t>(header.length)));
}

PutRequest readPut(const Flow& request, int level) {
  FlowReader reader(request);
  PutRequest put;
  put.one = static_cast<Step>(request.type) == Step::putOne;
  if (put.one) put.object = readObject(reader, level);
  put.descriptorLength = messageDescriptorLength(reader.versionAhead());
  put.descriptor = reader.structure<MessageDescriptor>(put.descriptorLength);
  put.optionsLength = putOptionsLength(reader.versionAhead());
  reader.expectUncut(put.optionsLength);
  put.options = reader.structure<PutOptions>(put.optionsLength);
  readRecords(reader, put);
  readProperties(reader, put);
  std::int32_t length = reader.number();
  expect(length >= 0, "a message has a negative length");
  put.data = asString(reader.bytes(static_cast<std::size_t>(length)));
  reader.expectEnd();
  return put;
}

// The context of a message: who it is from, and which program put it when.
constexpr std::size_t Identity = offsetof(MessageDescriptor, userIdentifier);
constexpr std::size_t Origin = offsetof(MessageDescriptor, putApplicationType);
constexpr std::size_t ContextEnd = offsetof(MessageDescriptor, groupId);

void copyContext(MessageDescriptor& to, const MessageDescriptor& from, std::size_t begin, std::size_t end) {
  std::memcpy(reinterpret_cast<char*>(&to) + begin, reinterpret_cast<const char*>(&from) + begin,
              end - begin);
}

MessageDescriptor emptyContext() {
  MessageDescriptor context;
  setText(context.userIdentifier, "");
  setText(context.identityData, "");
  setText(context.putApplicationName, "");
  setText(context.putDate, "");
  setText(context.putTime, "");
  setText(context.originData, "");
  return context;
}

MessageDescriptor contextOf(const Conversation& conversation) {
  MessageDescriptor context = emptyContext();
  const ConnectRequest& identity = conversation.identity;
  setText(context.userIdentifier, conversation.userId);
  std::memcpy(context.accountingToken, identity.accountingToken, sizeof context.accountingToken);
  context.putApplicationType = identity.applicationType;
  std::memcpy(context.putApplicationName, identity.applicationName, sizeof context.putApplicationName);

  std::time_t now = std::time(nullptr);
  std::tm utc;
  gmtime_r(&now, &utc);
  char text[sizeof context.putDate + sizeof context.putTime + 1];
  std::strftime(text, sizeof text, "%Y%m%d%H%M%S00", &utc);
  std::memcpy(context.putDate, text, sizeof context.putDate);
  std::memcpy(context.putTime, text + sizeof context.putDate, sizeof context.putTime);
  return context;
}

const MessageDescriptor& savedContext(Conversation& conversation, std::int32_t handle) {
  const Handle* source = findHandle(conversation, handle);
  if (!source || !source->context) throw VerbRefused{ReasonContextHandle};
  return *source->context;
}

void setContext(Conversation& conversation, const PutOptions& options, MessageDescriptor& descriptor) {
  if (options.options & PutSetAllContext) return;
  if (options.options & PutNoContext) return copyContext(descriptor, emptyContext(), Identity, ContextEnd);
  if (options.options & PutPassAllContext) {
    return copyContext(descriptor, savedContext(conversation, options.contextHandle), Identity, ContextEnd);
  }
  MessageDescriptor own = contextOf(conversation);
  copyContext(descriptor, own, Origin, ContextEnd);
  if (options.options & PutSetIdentityContext) return;
  bool passed = options.options & PutPassIdentityContext;
  copyContext(descriptor, passed ? savedContext(conversation, options.contextHandle) : own, Identity, Origin);
}

void setIdentifier(Core& core, std::uint8_t (&identifier)[24], char kind) {
  std::memcpy(identifier, core.newIdentifier(kind).data(), sizeof identifier);
}

// What the queue manager fills in whatever the destination is.
void completeDescriptor(Conversation& conversation, PutRequest& put) {
  MessageDescriptor& descriptor = put.descriptor;
  std::int32_t options = put.options.options;
  setContext(conversation, put.options, descriptor);
  if ((options & PutNewMessageId) || isZero(descriptor.messageId)) {
    setIdentifier(conversation.core, descriptor.messageId, 'M');
  }
  if (options & PutNewCorrelationId) setIdentifier(conversation.core, descriptor.correlationId, 'R');
  if (descriptor.ccsid == 0) descriptor.ccsid = conversation.ccsid;
  if (descriptor.priority < 0) descriptor.priority = 0;
  descriptor.backoutCount = 0;
}

// A destination's own fields, and the identifiers that it gets when it asks for them.
MessageDescriptor descriptorFor(Core& core, const PutRequest& put, Bytes& record) {
  MessageDescriptor descriptor = put.descriptor;
  if (record.empty()) return descriptor;
  std::uint8_t* at = record.data();
  auto exchange = [&](std::int32_t field, auto& value) {
    if (!(put.options.recordFields & field)) return;
    std::memcpy(&value, at, sizeof value);
    if (field == RecordMessageId &&
        ((put.options.options & PutNewMessageId) || isZero(descriptor.messageId))) {
      setIdentifier(core, descriptor.messageId, 'M');
      std::memcpy(at, &value, sizeof value);
    }
    at += sizeof value;
  };
  exchange(RecordMessageId, descriptor.messageId);
  exchange(RecordCorrelationId, descriptor.correlationId);
  exchange(RecordGroupId, descriptor.groupId);
  exchange(RecordFeedback, descriptor.feedback);
  exchange(RecordAccountingToken, descriptor.accountingToken);
  return descriptor;
}

bool isSyncpoint(const Core& core, std::int32_t options) {
  return (options & PutSyncpoint) || (!(options & PutNoSyncpoint) && core.syncpointByDefault());
}

void putOnQueues(Core& core, PutRequest& put, const Handle& to, UnitOfWork* unitOfWork) {
  for (std::size_t i = 0; i < to.queues.size(); ++i) {
    if (!to.queues[i]) continue;
    auto message = std::make_shared<Message>();
    message->descriptor = i < put.records.size() ? descriptorFor(core, put, put.records[i]) : put.descriptor;
    message->properties = put.properties;
    message->data = i + 1 < to.queues.size() ? put.data : std::move(put.data);
    if (const auto& server = core.options.commandServer; server && server->serves(*to.queues[i])) {
      server->take(*message);
    } else {
      core.queues.put(to.queues[i], std::move(message), unitOfWork);
    }
  }
}

void publish(Core& core, PutRequest& put, UnitOfWork* unitOfWork) {
  auto message =
      std::make_shared<const Message>(Message{std::move(put.data), put.properties, put.descriptor});
  core.topics.publish(core.queues, put.topic, message, unitOfWork);
  if (put.options.options & PutRetain) core.topics.retained[put.topic] = message;
}

// Opens the object of a put one for this put only.
Handle targetOf(Core& core, ObjectParts& object) {
  Target target = resolveObject(core, object);
  if (target.result.completionCode == 2) throw VerbRefused{target.result.reason};
  Handle handle;
  handle.objectType = object.descriptor.objectType;
  handle.queues = std::move(target.queues);
  handle.topic = std::move(target.topic);
  return handle;
}

Result storeMessage(Conversation& conversation, PutRequest& put, std::int32_t handle) {
  Core& core = conversation.core;
  if (std::memcmp(put.descriptor.eyeCatcher, "MD  ", 4) != 0) return failure(ReasonMessageDescriptor);
  if (std::memcmp(put.options.eyeCatcher, "PMO ", 4) != 0) return failure(ReasonPutOptions);
  std::lock_guard lock(core.queues.mutex);
  try {
    Handle to = put.one ? targetOf(core, put.object)
                        : requireHandle(conversation, handle, OpenOutput, ReasonNotOpenForOutput);
    completeDescriptor(conversation, put);
    bool toQueue = !to.queues.empty() && to.queues[0];
    if (put.descriptor.persistence == 2) {
      put.descriptor.persistence = toQueue ? to.queues[0]->settings.defaultPersistence : 0;
    }
    setText(put.options.resolvedQName, toQueue ? to.queues[0]->name : "");
    setText(put.options.resolvedQMgrName, core.options.name);
    put.options.returnedWords[0] = 1;
    UnitOfWork* unitOfWork =
        isSyncpoint(core, put.options.options) ? currentUnitOfWork(conversation) : nullptr;
    if (to.topic.empty()) {
      putOnQueues(core, put, to, unitOfWork);
    } else {
      put.topic = to.topic;
      publish(core, put, unitOfWork);
    }
    return Done;
  } catch (const VerbRefused& refused) {
    return failure(refused.reason);
  }
}

NamedObject destinationOf(Conversation& conversation, const PutRequest& put, std::int32_t handle) {
  const ObjectDescriptor& object = put.object.descriptor;
  if (put.one) return {object.objectType, textOf(object.objectName), put.topic};
  const Handle* opened = findHandle(conversation, handle);
  return opened ? NamedObject{opened->objectType, opened->name, opened->topic} : NamedObject{};
}

void noteAsynchronous(AsynchronousPuts& puts, Result result, NamedObject object) {
  std::int32_t* counters[] = {&puts.done, &puts.warned, &puts.failed};
  ++*counters[result.completionCode];
  if (result.completionCode == 0 || puts.firstProblem.completionCode != 0) return;
  puts.firstProblem = result;
  puts.object = std::move(object);
}

Bytes writePutReply(const Conversation& conversation, std::uint8_t type, Result result, PutRequest& put,
                    const Fault& fault) {
  ReplyWriter reply = replyTo(conversation, type, result, 0, fault);
  ReplyWriter::Place object;
  if (put.one) object = writeObject(reply, put.object);
  reply.bytes(&put.descriptor, put.descriptorLength);
  bool propertiesBack = put.options.newHandle == PropertiesWelcome && !put.properties.empty();
  if (propertiesBack) put.options.newHandle |= PropertiesFollow;
  reply.uncut(&put.options, put.optionsLength);
  for (const Bytes& record : put.records) reply.bytes(record.data(), record.size());
  reply.bytes(put.responses.data(), put.responses.size() * sizeof(ResponseRecord));
  if (propertiesBack) writeProperties(reply, put.properties, fault);
  if (put.one) writeResolvedString(reply, object, put.object, put.topic, fault);
  return reply.finish();
}

}  // namespace

Bytes putMessage(Conversation& conversation, const Flow& request, const Fault& fault) {
  PutRequest put = readPut(request, conversation.agreed.level);
  std::int32_t handle = apiHeaderOf(request).handle;
  Result result = isRefused(fault) ? *fault.result : storeMessage(conversation, put, handle);
  if (put.options.options & PutAsynchronous) {
    noteAsynchronous(conversation.asynchronousPuts, result, destinationOf(conversation, put, handle));
    return {};
  }
  if (result.completionCode == 2) return shortReply(conversation, request.type, result);
  return writePutReply(conversation, request.type, result, put, fault);
}

}  // namespace standin
