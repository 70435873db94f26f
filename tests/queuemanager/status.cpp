// The status verb, and the one service-provider verb that this queue manager offers.
#include <utility>

#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

constexpr std::int32_t ReserveTags = 6;
constexpr std::int32_t TagsGranted = 255;

BlockHeader readBlock(FlowReader& reader, const char* eyeCatcher) {
  FlowReader ahead = reader;
  BlockHeader header = ahead.structure<BlockHeader>();
  expect(std::memcmp(header.eyeCatcher, eyeCatcher, 4) == 0,
         "a service-provider structure has a wrong eye-catcher");
  expect(header.length >= static_cast<std::int32_t>(sizeof header),
         "a service-provider structure is too short");
  reader.bytes(static_cast<std::size_t>(header.length));
  return header;
}

// A structure that gives its own length.
void writeBlock(ReplyWriter& reply, const void* block, std::size_t size, std::int32_t length) {
  Bytes sent(static_cast<const std::uint8_t*>(block), static_cast<const std::uint8_t*>(block) + size);
  if (isPromised(length, size)) sent.resize(static_cast<std::size_t>(length));
  std::memcpy(sent.data() + offsetof(BlockHeader, length), &length, sizeof length);
  reply.bytes(sent.data(), sent.size());
}

}  // namespace

Bytes reportStatus(Conversation& conversation, const Flow& request, const Fault& fault) {
  FlowReader reader(request);
  std::int32_t type = reader.number();
  bool longer = reader.versionAhead() == 2;
  std::size_t length = longer ? sizeof(StatusStructure) : offsetof(StatusStructure, objectString);
  auto status = reader.structure<StatusStructure>(length);
  reader.expectEnd();
  if (type != 0) throw VerbRefused{ReasonOptions};

  AsynchronousPuts puts = std::exchange(conversation.asynchronousPuts, {});
  status.completionCode = puts.firstProblem.completionCode;
  status.reason = puts.firstProblem.reason;
  status.counters[0] = puts.done;
  status.counters[1] = puts.warned;
  status.counters[2] = puts.failed;
  status.objectType = puts.object.type;
  setText(status.objectName, puts.object.name);
  setText(status.objectQMgrName, "");
  setText(status.resolvedObjectName, puts.object.name);
  setText(status.resolvedQMgrName, conversation.core.options.name);
  ReplyWriter reply = replyTo(conversation, request.type, Done, 0, fault);
  reply.number(type);
  ReplyWriter::Place place = reply.uncut(&status, length);
  if (longer) {
    reply.returnText(place, offsetof(StatusStructure, objectString), status.objectString.bufferSize,
                     puts.object.topic, fault);
  }
  return reply.finish();
}

Bytes serveProvider(Conversation& conversation, const Flow& request, const Fault& fault) {
  FlowReader reader(request);
  std::int32_t verb = reader.number();
  std::int32_t outputVersion = reader.number();
  std::int32_t outputLength = reader.number();
  if (verb != ReserveTags) throw VerbRefused{ReasonNotSupported};
  BlockHeader user = readBlock(reader, "SPRU");
  readBlock(reader, "SPRI");
  reader.expectEnd();
  expect(outputVersion == 1 && outputLength == sizeof(TagRange), "the output structure is not \"SPRO\"");

  TagRange range = {{{'S', 'P', 'R', 'O'}, 1, sizeof(TagRange)}, 0, 0, {}, 0};
  range.count = numberOr(fault, Field::tagCount, TagsGranted);
  range.incrementOffset = numberOr(fault, Field::tagIncrementOffset, sizeof range.firstTag);
  std::memcpy(range.firstTag, conversation.core.newIdentifier('T').data(), sizeof range.firstTag);
  ReplyWriter reply = replyTo(conversation, request.type, Done, 0, fault);
  reply.number(verb);
  reply.number(outputVersion);
  reply.number(outputLength);
  writeBlock(reply, &user, sizeof user, numberOr(fault, Field::userBlockLength, user.length));
  writeBlock(reply, &range, sizeof range, numberOr(fault, Field::outputBlockLength, sizeof range));
  return reply.finish();
}

}  // namespace standin
