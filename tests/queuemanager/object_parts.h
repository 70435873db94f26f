#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tests/queuemanager/conversation.h"

// The object descriptor with what travels beside it, as open and put one carry it.
namespace standin {

struct ObjectParts {
  ObjectDescriptor descriptor = {};
  std::size_t length = 0;  // of the descriptor, by its version
  std::vector<ObjectRecord> objects;
  std::vector<ResponseRecord> responses;
  std::string objectString;
  std::string selectionString;
};

ObjectParts readObject(FlowReader& request, int level);

// Writes the parts back; the place of the descriptor is for writeResolvedString.
ReplyWriter::Place writeObject(ReplyWriter& reply, const ObjectParts& object);

// The resolved object string follows everything else; the descriptor says where.
void writeResolvedString(ReplyWriter& reply, ReplyWriter::Place descriptor, const ObjectParts& object,
                         const std::string& resolved, const Fault& fault);

// What the descriptor names. A queue that cannot be had is missing in the list and has its reason in the
// records.
struct Target {
  Result result;
  std::vector<std::shared_ptr<Queue>> queues;
  std::string topic;
};

// Fills in the resolved names; with the mutex of the queues held.
Target resolveObject(Core& core, ObjectParts& object);

}  // namespace standin
