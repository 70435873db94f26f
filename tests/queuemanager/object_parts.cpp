/*
 * Reads an object descriptor with its records and strings, finds what it names, and writes it
 * back. readObject fills the ObjectParts, resolveObject notes the outcome in the same parts, and
 * writeObject sends them in the order in which they were read. writeResolvedString has to come
 * later, since it changes the descriptor already written. The descriptor's version decides what
 * travels with it: records from version 2 on, strings from version 4 on.
 */
#include "tests/queuemanager/object_parts.h"

#include <algorithm>

namespace standin {

namespace {

template <class Record>
std::vector<Record> readRecords(FlowReader& request, std::int32_t count) {
  std::vector<Record> records(static_cast<std::size_t>(count));
  for (Record& record : records) record = request.structure<Record>();
  return records;
}

// It knows no other queue manager.
Result resolveQueue(const Core& core, const std::string& name, const std::string& queueManager,
                    std::vector<std::shared_ptr<Queue>>& queues) {
  bool elsewhere = !queueManager.empty() && queueManager != core.options.name;
  // An entry is added even on failure, null in that case, so that queues keeps the same indexes as
  // the object records. An empty queue manager name means this one.
  queues.push_back(elsewhere ? nullptr : core.queues.find(name));
  if (elsewhere) return failure(ReasonUnknownQueueManager);
  return queues.back() ? Done : failure(ReasonUnknownObject);
}

Result resolveList(const Core& core, ObjectParts& object, std::vector<std::shared_ptr<Queue>>& queues) {
  std::size_t failed = 0;
  // Done even when the client sent no response records; writeObject then leaves them out.
  object.responses.resize(object.objects.size());
  for (std::size_t i = 0; i < object.objects.size(); ++i) {
    const ObjectRecord& record = object.objects[i];
    Result result = resolveQueue(core, textOf(record.objectName), textOf(record.objectQMgrName), queues);
    object.responses[i] = {result.completionCode, result.reason};
    if (result.completionCode != 0) ++failed;
  }
  std::size_t opened = object.objects.size() - failed;
  object.descriptor.returnedWords[0] = static_cast<std::int32_t>(opened);
  object.descriptor.returnedWords[2] = static_cast<std::int32_t>(failed);
  if (failed == 0) return Done;
  // Three records with one failure give the counts 2 and 1 and a warning, so the open goes on with
  // the two queues. Only when none could be had is it a failure.
  return opened == 0 ? failure(ReasonSeeRecords) : warning(ReasonSeeRecords);
}

Result resolveTopic(const Core& core, const ObjectParts& object, std::string& topic) {
  topic = core.topics.resolve(textOf(object.descriptor.objectName), object.objectString);
  return topic.empty() ? failure(ReasonUnknownObject) : Done;
}

}  // namespace

ObjectParts readObject(FlowReader& request, int level) {
  ObjectParts object;
  // Taken before the descriptor is read, because the offsets of its strings count from its
  // beginning.
  std::size_t start = request.position();
  object.length = objectDescriptorLength(request.versionAhead(), level);
  request.expectUncut(object.length);
  object.descriptor = request.checked<ObjectDescriptor>("OD  ", object.length, ReasonObjectDescriptor);
  const ObjectDescriptor& descriptor = object.descriptor;
  // A shorter descriptor ends before the fields that the code below looks at.
  if (descriptor.version < 2) return object;

  expect(descriptor.objectRecPointer == 0 && descriptor.responseRecPointer == 0,
         "an object descriptor holds addresses");
  expect(descriptor.recsPresent >= 0, "an object descriptor has a negative number of records");
  // The offsets only tell whether there are records. These are read straight on from the
  // descriptor, objects before responses, and recsPresent counts both lists, so it must be known
  // not to be negative by now.
  if (descriptor.objectRecOffset != 0)
    object.objects = readRecords<ObjectRecord>(request, descriptor.recsPresent);
  if (descriptor.responseRecOffset != 0)
    object.responses = readRecords<ResponseRecord>(request, descriptor.recsPresent);
  if (descriptor.version < 4) return object;

  object.objectString = request.text(descriptor.objectString, start);
  object.selectionString = request.text(descriptor.selectionString, start);
  return object;
}

ReplyWriter::Place writeObject(ReplyWriter& reply, const ObjectParts& object) {
  // The length is that of the request, so the client gets back the version it sent.
  ReplyWriter::Place descriptor = reply.uncut(&object.descriptor, object.length);
  reply.bytes(object.objects.data(), object.objects.size() * sizeof(ObjectRecord));
  if (object.descriptor.responseRecOffset != 0)  // there was room for them in the request
    reply.bytes(object.responses.data(), object.responses.size() * sizeof(ResponseRecord));
  reply.text(object.objectString);
  reply.text(object.selectionString);
  return descriptor;
}

void writeResolvedString(ReplyWriter& reply, ReplyWriter::Place descriptor, const ObjectParts& object,
                         const std::string& resolved, const Fault& fault) {
  if (object.descriptor.version < 4) return;
  reply.returnText(descriptor, offsetof(ObjectDescriptor, resolvedObjectString),
                   object.descriptor.resolvedObjectString.bufferSize, resolved, fault);
}

Target resolveObject(Core& core, ObjectParts& object) {
  ObjectDescriptor& descriptor = object.descriptor;
  Target target;
  switch (descriptor.objectType) {
    case ObjectNamelist:  // a queue with the attributes of one stands for it
    case ObjectQueue:
      target.result = object.objects.empty() ? resolveQueue(core, textOf(descriptor.objectName),
                                                            textOf(descriptor.objectQMgrName), target.queues)
                                             : resolveList(core, object, target.queues);
      break;
    case ObjectTopic: target.result = resolveTopic(core, object, target.topic); break;
    case ObjectQueueManager: break;
    default: target.result = failure(ReasonUnknownObject);
  }
  // Blank for a topic or the queue manager. A queue that was not found still leaves its null
  // entry, so its name is given back. For a model queue makeDynamicQueue later puts the new name
  // here.
  setText(descriptor.resolvedQName, target.queues.empty() ? "" : textOf(descriptor.objectName));
  setText(descriptor.resolvedQMgrName, core.options.name);
  descriptor.resolvedType = descriptor.objectType;
  return target;
}

}  // namespace standin
