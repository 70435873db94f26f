#pragma once

#include "tests/queuemanager/conversation.h"

// What the queue manager does for each verb. A function takes the request apart, acts and returns the reply,
// which is empty when none is due: after an asynchronous put, and while a get waits.
namespace standin {

// Chooses the function by the type of the request.
Bytes answerVerb(Conversation& conversation, const Flow& request, const Fault& fault);

Bytes connectApplication(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes disconnectApplication(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes openObject(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes closeObject(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes inquireAttributes(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes setAttributes(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes putMessage(Conversation& conversation, const Flow& request, const Fault& fault);  // put and put one
Bytes getMessage(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes endUnitOfWork(Conversation& conversation, const Flow& request,
                    const Fault& fault);  // commit and back out
Bytes subscribe(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes requestPublication(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes reportStatus(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes answerTransaction(Conversation& conversation, const Flow& request, const Fault& fault);
Bytes serveProvider(Conversation& conversation, const Flow& request, const Fault& fault);

// Tries the waiting get again; empty as long as it has to go on waiting.
Bytes retryGet(Conversation& conversation);

inline ApiHeader apiHeaderOf(const Flow& request) {
  ApiHeader header;
  std::memcpy(&header, request.bytes.data() + sizeof(SegmentHeader), sizeof header);
  return header;
}

}  // namespace standin
