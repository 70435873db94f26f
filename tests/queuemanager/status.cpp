/*
 * Reports how the asynchronous puts of a conversation have gone since the last report: counts,
 * first problem and the object concerned, written into the structure that the client sent.
 */
#include <utility>

#include "tests/queuemanager/verbs.h"

namespace standin {

Bytes reportStatus(Conversation& conversation, const Flow& request, const Fault& fault) {
  FlowReader reader(request);
  std::int32_t type = reader.number();
  // The version is looked at before the structure is read, because it decides whether the object
  // string at the end is present.
  bool longer = reader.versionAhead() == 2;
  std::size_t length = longer ? sizeof(StatusStructure) : offsetof(StatusStructure, objectString);
  auto status = reader.structure<StatusStructure>(length);
  reader.expectEnd();
  if (type != 0) throw VerbRefused{ReasonOptions};

  // Taking the counts also resets them, so this comes after the checks: a refused request loses
  // nothing.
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

}  // namespace standin
