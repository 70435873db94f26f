// Open, close, inquire and set.
#include <algorithm>

#include "tests/queuemanager/multicast.h"
#include "tests/queuemanager/object_parts.h"
#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

// Version 1 of the parameters ends just before returnedName, so this is its length on the wire.
constexpr std::size_t ShortOpenParameters = offsetof(OpenParameters, returnedName);
constexpr std::int32_t OffersReturnedNames = 1;
// Selectors up to this number stand for integers, those above it for texts; inquire and change
// both divide them here.
constexpr std::int32_t LastIntegerSelector = 2000;
constexpr std::int32_t CurrentDepth = 3;
constexpr std::int32_t MostSelectors = 256;

// From level 11 on the descriptor always comes as version 4, with room for the resolved object string.
void checkOpenDescriptor(const ObjectDescriptor& descriptor, int level) {
  if (level < 11) return;
  expect(descriptor.version == 4, "an object descriptor is not of version 4");
  expect(descriptor.resolvedObjectString.bufferSize >= 1024 && descriptor.resolvedObjectString.ccsid == -3,
         "an object descriptor has no room for the resolved object string");
}

// Below level 9 nothing is read, and writeOpenReply sends nothing in turn. From there on version 1
// is taken, and version 2 if the options offer returned names. Any other version fails, as does a
// stated length that does not fit the version.
OpenParameters readOpenParameters(FlowReader& request, const Conversation& conversation) {
  if (conversation.agreed.level < 9) return {};
  std::int32_t version = request.versionAhead();
  bool longer = version == 2 && (conversation.core.options.capabilities & OffersReturnedNames);
  expect(version == 1 || longer, "\"FOPA\" has a wrong version");
  std::size_t length = longer ? sizeof(OpenParameters) : ShortOpenParameters;
  auto parameters = request.structure<OpenParameters>(length);
  expect(std::memcmp(parameters.eyeCatcher, "FOPA", 4) == 0, "the open request has no \"FOPA\"");
  expect(static_cast<std::size_t>(parameters.length) == length, "\"FOPA\" has a wrong length");
  return parameters;
}

// Puts a new queue in the place of the model.
Result makeDynamicQueue(Core& core, ObjectDescriptor& descriptor, std::shared_ptr<Queue>& queue) {
  std::string name = textOf(descriptor.dynamicQName);
  // A trailing asterisk asks for a generated name: "APP.*" calls newName with "APP.". Without one
  // the name is taken as it is, and refused below if a queue already has it.
  if (name.ends_with('*')) name = core.queues.newName(name.substr(0, name.size() - 1));
  if (core.queues.find(name)) return failure(ReasonObjectExists);
  // A copy, as the model itself stays. It must lose the model flag, or opening the new queue would
  // make yet another one.
  QueueSettings settings = queue->settings;
  settings.model = false;
  // This is the entry in the handle, passed by reference, so the handle now holds the new queue
  // instead of the model.
  queue = core.queues.define(name, settings);
  queue->dynamic = true;
  setText(descriptor.objectName, name);
  setText(descriptor.resolvedQName, name);
  return Done;
}

Result openForInput(Queue& queue, std::int32_t options) {
  bool exclusive = options & OpenInputExclusive;
  // An exclusive handle shuts out all others for input, and an exclusive request needs a queue
  // without input handles. After two shared opens inputHandles is 2; an exclusive one is then
  // refused and changes nothing.
  if (queue.exclusive || (exclusive && queue.inputHandles > 0)) return failure(ReasonObjectInUse);
  queue.exclusive = exclusive;
  ++queue.inputHandles;
  return Done;
}

// With the mutex of the queues held.
Result openTarget(Core& core, ObjectParts& object, Handle& handle) {
  Target target = resolveObject(core, object);
  handle.name = textOf(object.descriptor.objectName);
  handle.objectType = object.descriptor.objectType;
  handle.queues = target.queues;
  handle.topic = target.topic;
  bool input = handle.options & OpenInputAnyWay;
  // A list of several queues cannot be opened for input, even when all of them were found.
  if (input && handle.queues.size() > 1) return failure(ReasonOptions);
  // Past this line there is exactly one queue and it is not null, since a single missing queue
  // gives completion code 2. A list of several keeps its result, which may be a warning, and no
  // queues are made from models in it.
  if (target.result.completionCode == 2 || handle.queues.size() != 1) return target.result;

  std::shared_ptr<Queue>& queue = handle.queues[0];
  if (queue->settings.model) {
    Result made = makeDynamicQueue(core, object.descriptor, queue);
    if (made.completionCode == 2) return made;
    handle.madeQueue = true;
  }
  return input ? openForInput(*queue, handle.options) : Done;
}

void setDefaults(OpenParameters& parameters, const Handle& handle) {
  parameters.defaultPutResponse = 1;
  // openObject calls this before it looks at the result, so the list may be empty or hold null.
  // The put response of 1 then stays. Of several queues the first one counts.
  if (handle.queues.empty() || !handle.queues[0]) return;
  const QueueSettings& settings = handle.queues[0]->settings;
  parameters.defaultPersistence = settings.defaultPersistence;
  parameters.defaultPutResponse = settings.defaultPutResponse;
  parameters.defaultReadAhead = settings.defaultReadAhead;
}

// The returned text, here the topic, follows everything else; the parameters say where.
void writeReturnedText(ReplyWriter& reply, ReplyWriter::Place place, const OpenParameters& parameters,
                       const std::string& topic, const Fault& fault) {
  if (parameters.version < 2 || parameters.returnedStringLength <= 0 || topic.empty()) return;
  // Counts from the start of the parameters, not of the reply: with the parameters at 500 and the
  // text at 900 it is 400. It has to be taken before reply.text moves the end on.
  auto offset = static_cast<std::int32_t>(reply.offset() - place.offset);
  auto length = static_cast<std::int32_t>(topic.size());
  reply.change(place.at + offsetof(OpenParameters, returnedStringOffset),
               numberOr(fault, Field::returnedTextOffset, offset));
  reply.change(place.at + offsetof(OpenParameters, returnedStringLength),
               numberOr(fault, Field::returnedTextLength, length));
  reply.text(topic);
}

void writeOpenReply(ReplyWriter& reply, const Conversation& conversation, const ObjectParts& object,
                    const Handle& handle, OpenParameters parameters, const Fault& fault) {
  ReplyWriter::Place descriptor = writeObject(reply, object);
  reply.number(handle.options);
  ReplyWriter::Place place;
  if (conversation.agreed.level >= 9) {
    // For a dynamic queue this is the new name, which makeDynamicQueue has put into the
    // descriptor. Version 1 goes without it, as only parameters.length bytes are written.
    std::memcpy(parameters.returnedName, object.descriptor.objectName, sizeof parameters.returnedName);
    place = reply.uncut(&parameters, static_cast<std::size_t>(parameters.length));
  }
  writeMulticastPart(reply, conversation, handle, fault);
  writeResolvedString(reply, descriptor, object, handle.topic, fault);
  writeReturnedText(reply, place, parameters, handle.topic, fault);
}

// The queue manager has no other objects with attributes than queues and itself.
Attributes* attributesOf(Core& core, const Handle& handle) {
  if (handle.objectType == ObjectQueueManager) return &core.attributes;
  return handle.queues.size() == 1 && handle.queues[0] ? &handle.queues[0]->settings.attributes : nullptr;
}

// Integers and texts each stand in the order of their selectors. The texts are joined without
// separators, so only their lengths tell them apart.
struct AttributeValues {
  std::vector<std::int32_t> selectors;
  std::vector<std::int32_t> integers;
  std::string characters;
};

Result inquire(Core& core, const Handle& handle, AttributeValues& values, std::size_t integerRoom) {
  const Attributes* attributes = attributesOf(core, handle);
  if (!attributes) return failure(ReasonSelector);
  Result result = Done;
  for (std::int32_t selector : values.selectors) {
    if (selector > LastIntegerSelector) {
      auto text = attributes->texts.find(selector);
      if (text == attributes->texts.end()) return failure(ReasonSelector);
      values.characters += text->second;
      continue;
    }
    auto integer = attributes->integers.find(selector);
    // The depth is counted from the queue at this moment, so it needs no entry among the integers,
    // and the iterator may be at the end when it is asked for.
    bool depth = selector == CurrentDepth && !handle.queues.empty();
    if (!depth && integer == attributes->integers.end()) return failure(ReasonSelector);
    // Going on instead of stopping still gathers the texts and checks the later selectors. With
    // room for one integer, selectors for two integers and a text give one integer, the text and a
    // warning.
    if (values.integers.size() == integerRoom) {
      result = warning(ReasonTooFewIntegers);
      continue;
    }
    values.integers.push_back(depth ? static_cast<std::int32_t>(handle.queues[0]->messages.size())
                                    : integer->second);
  }
  return result;
}

Result change(Core& core, const Handle& handle, const AttributeValues& values) {
  Attributes* attributes = attributesOf(core, handle);
  if (!attributes) return failure(ReasonSelector);
  // Changes are made in a copy that replaces the attributes at the end, so a selector that fails
  // halfway leaves all of them as they were.
  Attributes changed = *attributes;
  std::size_t nextInteger = 0;
  std::size_t nextCharacter = 0;
  for (std::int32_t selector : values.selectors) {
    if (selector <= LastIntegerSelector) {
      auto integer = changed.integers.find(selector);
      if (integer == changed.integers.end()) return failure(ReasonSelector);
      if (nextInteger == values.integers.size()) return failure(ReasonIntegerCount);
      integer->second = values.integers[nextInteger++];
      continue;
    }
    auto text = changed.texts.find(selector);
    if (text == changed.texts.end()) return failure(ReasonSelector);
    // A text takes as many characters as it has now and so keeps its length: texts of 48 and 12
    // take characters 0 to 47 and 48 to 59.
    std::size_t length = text->second.size();
    if (nextCharacter + length > values.characters.size()) return failure(ReasonCharacterLength);
    text->second = values.characters.substr(nextCharacter, length);
    nextCharacter += length;
  }
  *attributes = std::move(changed);
  return Done;
}

std::vector<std::int32_t> readNumbers(FlowReader& request, std::int32_t count) {
  // Comes before the vector is made, whose size is taken from the request.
  expect(count >= 0 && count <= MostSelectors, "a wrong number of selectors or integer attributes");
  std::vector<std::int32_t> numbers(static_cast<std::size_t>(count));
  for (std::int32_t& number : numbers) number = request.number();
  return numbers;
}

template <class Values>
void writeCount(ReplyWriter& reply, Values& values, Field field, const Fault& fault) {
  std::int32_t count = numberOr(fault, field, static_cast<std::int32_t>(values.size()));
  // A fault may state another count. If isPromised accepts it, the values are cut or filled up to
  // match, so 3 values and a count of 5 gain two fillers; otherwise the number alone differs. This
  // has to happen before the values are written, which follow all three counts.
  if (isPromised(count, values.size())) values.resize(static_cast<std::size_t>(count), '*');
  reply.number(count);
}

}  // namespace

Bytes openObject(Conversation& conversation, const Flow& request, const Fault& fault) {
  FlowReader reader(request);
  ObjectParts object = readObject(reader, conversation.agreed.level);
  checkOpenDescriptor(object.descriptor, conversation.agreed.level);
  Handle handle;
  handle.options = reader.number();
  OpenParameters parameters = readOpenParameters(reader, conversation);
  // The request is read to its end before anything is opened, so a malformed one leaves no trace
  // in the queues.
  reader.expectEnd();

  Result result;
  {
    // One lock covers finding and opening, so no other conversation can take the queue in between.
    // The definition is a pointer into the shared topics and has to be copied into the handle
    // before the lock goes.
    std::lock_guard lock(conversation.core.queues.mutex);
    result = openTarget(conversation.core, object, handle);
    setDefaults(parameters, handle);
    const MulticastDefinition* multicast = multicastDefinitionOf(conversation, handle.topic);
    if (multicast && (handle.options & OpenOutput)) handle.multicast = *multicast;
  }
  // A warning goes on and gets a handle, as with a list of which only some queues were found.
  if (result.completionCode == 2) return shortReply(conversation, request.type, result);

  std::int32_t number = addHandle(conversation, handle);
  ReplyWriter reply = replyTo(conversation, request.type, result, number, fault);
  writeOpenReply(reply, conversation, object, handle, parameters, fault);
  return reply.finish();
}

Bytes closeObject(Conversation& conversation, const Flow& request, const Fault&) {
  FlowReader reader(request);
  std::int32_t options = reader.number();
  reader.expectEnd();
  ApiHeader header = apiHeaderOf(request);
  std::set<std::int32_t>& quiesced = conversation.consumption.quiesced;
  // A handle closed by an earlier quiesce is gone, so this must come before findHandle, which
  // would lead to a refusal. The number is good for one such further close.
  if (quiesced.erase(header.handle) != 0) return shortReply(conversation, request.type, Done);
  Handle* handle = findHandle(conversation, header.handle);
  if (!handle) throw VerbRefused{ReasonObjectHandle};

  // A close request carries the index of the last message received in the field of the completion
  // code. If the stream's lastIndex is 7 and the client has 5, the handle stays open and a further
  // close is needed. If it has 7, the handle is closed and its number kept in quiesced.
  std::int32_t lastReceived = header.completionCode;
  if ((options & CloseQuiesce) && handle->stream && handle->stream->lastIndex != lastReceived) {
    handle->stream->isAsked = false;
  } else {
    closeHandle(conversation, header.handle, options & CloseDelete);
    if (options & CloseQuiesce) quiesced.insert(header.handle);
  }
  return shortReply(conversation, request.type, Done);
}

Bytes inquireAttributes(Conversation& conversation, const Flow& request, const Fault& fault) {
  FlowReader reader(request);
  std::int32_t selectorCount = reader.number();
  std::int32_t integerRoom = reader.number();
  std::int32_t characterRoom = reader.number();
  // Both are cast to an unsigned size further down, where a negative number would count as huge
  // room.
  expect(integerRoom >= 0 && characterRoom >= 0, "an inquire has negative lengths");
  AttributeValues values{readNumbers(reader, selectorCount), {}, {}};
  reader.expectEnd();

  const Handle& handle =
      requireHandle(conversation, apiHeaderOf(request).handle, OpenInquire, ReasonNotOpenForInquire);
  Result result;
  {
    std::lock_guard lock(conversation.core.queues.mutex);
    result = inquire(conversation.core, handle, values, static_cast<std::size_t>(integerRoom));
  }
  if (result.completionCode == 2) return shortReply(conversation, request.type, result);
  // Too little room for texts refuses the verb, while too little room for integers has only given
  // a warning.
  if (values.characters.size() > static_cast<std::size_t>(characterRoom))
    throw VerbRefused{ReasonCharacterLength};

  // References, so that the values written below are those that writeCount has cut or filled up.
  auto& [selectors, integers, characters] = values;
  ReplyWriter reply = replyTo(conversation, request.type, result, 0, fault);
  writeCount(reply, selectors, Field::selectorCount, fault);
  writeCount(reply, integers, Field::integerCount, fault);
  writeCount(reply, characters, Field::characterLength, fault);
  reply.bytes(selectors.data(), selectors.size() * sizeof(std::int32_t));
  reply.bytes(integers.data(), integers.size() * sizeof(std::int32_t));
  reply.bytes(characters.data(), characters.size());
  return reply.finish();
}

Bytes setAttributes(Conversation& conversation, const Flow& request, const Fault&) {
  FlowReader reader(request);
  std::int32_t selectorCount = reader.number();
  std::int32_t integerCount = reader.number();
  std::int32_t characterLength = reader.number();
  AttributeValues values{readNumbers(reader, selectorCount), readNumbers(reader, integerCount), {}};
  auto characters = reader.bytes(static_cast<std::size_t>(characterLength));
  values.characters.assign(characters.begin(), characters.end());
  reader.expectEnd();

  const Handle& handle =
      requireHandle(conversation, apiHeaderOf(request).handle, OpenSet, ReasonNotOpenForSet);
  // Held until change is done, so an inquire, which takes the same mutex, sees the attributes from
  // before or after but none half set.
  std::lock_guard lock(conversation.core.queues.mutex);
  return shortReply(conversation, request.type, change(conversation.core, handle, values));
}

}  // namespace standin
