/*
 * Carries the state that one application's conversation holds in the queue manager, and gives it
 * back when the conversation ends. Open objects live in the conversation's handle map, while
 * queues, subscriptions and branches live in the shared Core and are changed here under the mutex
 * of the queues. endConversation runs the whole teardown: the waiting get, the unit of work, the
 * handles, then the branches. The remaining functions work out how many bytes of a structure
 * travel for its version, and begin the replies to verbs.
 */
#include "tests/queuemanager/conversation.h"

#include <algorithm>
#include <utility>

namespace standin {

namespace {

// The caller holds the mutex of the queues.
void releaseQueue(Queues& queues, const Handle& handle, Queue& queue, bool deleting) {
  if (handle.options & OpenInputAnyWay) {
    --queue.inputHandles;
    queue.exclusive = false;
  }
  // A temporary dynamic queue ends with the handle that made it, a permanent one only when the
  // close asks for deletion. Other handles on the queue do not keep its name.
  bool ends = deleting || (handle.madeQueue && !queue.settings.permanent);
  if (queue.dynamic && ends) queues.byName.erase(queue.name);
}

void releaseSubscription(Core& core, const std::shared_ptr<Subscription>& subscription, bool deleting) {
  // A durable subscription outlives its handle, and its managed queue stays with it.
  if ((subscription->options & SubscribeDurable) && !deleting) return;
  std::erase(core.topics.subscriptions, subscription);
  if (subscription->hasManagedQueue()) core.queues.byName.erase(subscription->queue->name);
}

// A socket is there once for each get and each stream of its conversations.
void leaveWaiting(Queue& queue, const ClientSocket& socket) {
  // Takes out one entry only, so the socket's other gets and streams on this queue keep waiting.
  // The entry must exist, because the result of the search is not checked.
  queue.waiting.erase(std::ranges::find(queue.waiting, &socket));
}

void backOutBranches(const Conversation& conversation) {
  Core& core = conversation.core;
  std::lock_guard lock(core.queues.mutex);
  std::erase_if(core.branches, [&](auto& named) {
    Branch& branch = *named.second;
    // The membership is erased before prepared is looked at, so even a prepared branch keeps no
    // pointer to a conversation that is ending.
    if (branch.members.erase(&conversation) == 0 || branch.prepared) return false;
    branch.rollbackOnly = true;
    // With two members, the first to leave only marks the branch for rollback; when the second
    // leaves, the work is backed out and the branch is dropped.
    if (branch.members.empty()) core.queues.backOut(branch.unitOfWork);
    return branch.members.empty();
  });
}

}  // namespace

// The parameter is moved from first, so the later members read the member options, which is
// declared before them.
Core::Core(Options given)
    : options(std::move(given)),
      identifier(options.identifier),
      attributes(options.attributes),
      startTime_(std::chrono::system_clock::now().time_since_epoch().count()) {}

// Byte 0 holds the kind, bytes 4 to 11 the start time and bytes 12 to 19 a running number; the
// rest stays zero. The number separates identifiers within a run, the start time those of
// different runs. The counter is atomic, so no lock is needed.
std::string Core::newIdentifier(char kind) {
  std::string made(24, '\0');
  std::uint64_t number = ++identifiers_;
  made[0] = kind;
  std::memcpy(made.data() + 4, &startTime_, sizeof startTime_);
  std::memcpy(made.data() + 12, &number, sizeof number);
  return made;
}

std::size_t messageDescriptorLength(std::int32_t version) {
  expect(version == 1 || version == 2, "a message descriptor has a wrong version");
  // Each newer version adds fields at the end, so an older one is as long as the offset of the
  // first field it lacks.
  return version == 1 ? offsetof(MessageDescriptor, groupId) : sizeof(MessageDescriptor);
}

std::size_t getOptionsLength(std::int32_t version) {
  switch (version) {
    case 1: return offsetof(GetOptions, matchOptions);
    case 2: return offsetof(GetOptions, messageToken);
    case 3: return offsetof(GetOptions, reserved2);
    case 4: return sizeof(GetOptions);
    default: throw ProtocolError("get options have the version " + std::to_string(version));
  }
}

std::size_t putOptionsLength(std::int32_t version) {
  switch (version) {
    case 1: return offsetof(PutOptions, recsPresent);
    case 2: return offsetof(PutOptions, originalHandle);
    case 3: return sizeof(PutOptions);
    default: throw ProtocolError("put options have the version " + std::to_string(version));
  }
}

std::size_t objectDescriptorLength(std::int32_t version, int level) {
  switch (version) {
    case 1: return offsetof(ObjectDescriptor, recsPresent);
    case 2: return offsetof(ObjectDescriptor, alternateSecurityId);
    case 3:
      // Version 3 also depends on the level: at level 5 it stops before resolvedQName, at level 6
      // before objectString.
      return level < 6 ? offsetof(ObjectDescriptor, resolvedQName) : offsetof(ObjectDescriptor, objectString);
    case 4: return sizeof(ObjectDescriptor);
    default: throw ProtocolError("an object descriptor has the version " + std::to_string(version));
  }
}

Handle* findHandle(Conversation& conversation, std::int32_t handle) {
  auto found = conversation.handles.find(handle);
  return found == conversation.handles.end() ? nullptr : &found->second;
}

Handle& requireHandle(Conversation& conversation, std::int32_t number, std::int32_t options,
                      std::int32_t reason) {
  Handle* handle = findHandle(conversation, number);
  if (!handle) throw VerbRefused{ReasonObjectHandle};
  // One matching option is enough. The caller's reason is used only for a handle that exists but
  // was opened otherwise.
  if (!(handle->options & options)) throw VerbRefused{reason};
  return *handle;
}

std::int32_t addHandle(Conversation& conversation, Handle handle) {
  // Numbers count up from 1001 and are not given again after a close.
  conversation.handles.emplace(++conversation.lastHandle, std::move(handle));
  conversation.core.journal.count(&Counters::handles, 1);
  return conversation.lastHandle;
}

void closeHandle(Conversation& conversation, std::int32_t number, bool deleting) {
  Core& core = conversation.core;
  // Taken out of the map first, the handle keeps its queues alive through shared pointers while
  // their names are erased. The number must be open, as an empty node has no mapped value.
  Handle handle = std::move(conversation.handles.extract(number).mapped());
  {
    std::lock_guard lock(core.queues.mutex);
    for (const auto& queue : handle.queues) {
      if (queue) releaseQueue(core.queues, handle, *queue, deleting);
    }
    if (handle.stream) leaveWaiting(*handle.stream->queue, conversation.socket);
    if (handle.subscription) releaseSubscription(core, handle.subscription, deleting);
  }
  core.journal.count(&Counters::handles, -1);
}

void endApplication(Conversation& conversation, bool disconnected) {
  Core& core = conversation.core;
  stopWaiting(conversation);
  {
    // The block ends the lock before the handles are closed, since closeHandle takes the same
    // mutex itself.
    std::lock_guard lock(core.queues.mutex);
    if (disconnected) {
      core.queues.commit(conversation.unitOfWork);
    } else {
      core.queues.backOut(conversation.unitOfWork);
    }
  }
  while (!conversation.handles.empty()) closeHandle(conversation, conversation.handles.begin()->first, false);
}

void endConversation(Conversation& conversation, bool disconnected) {
  Core& core = conversation.core;
  endApplication(conversation, disconnected);
  backOutBranches(conversation);
  // Counters change once, even when the end comes a second time, such as a closing socket after a
  // disconnect.
  if (!conversation.connected) return;
  conversation.connected = false;
  core.journal.count(&Counters::connections, -1);
  if (!disconnected && !conversation.closedForXa) core.journal.count(&Counters::lost, 1);
}

UnitOfWork* currentUnitOfWork(Conversation& conversation) {
  return conversation.branch ? &conversation.branch->unitOfWork : &conversation.unitOfWork;
}

bool isSyncpoint(const Core& core, std::int32_t options, const Message& message) {
  // This option decides alone, by the message's persistence. Otherwise an explicit choice wins,
  // and with neither option set the default for the product applies.
  if (options & GetSyncpointIfPersistent) return message.descriptor.persistence == 1;
  return (options & GetSyncpoint) || (!(options & GetNoSyncpoint) && core.syncpointByDefault());
}

void stopWaiting(Conversation& conversation) {
  if (!conversation.waitingGet) return;
  {
    std::lock_guard lock(conversation.core.queues.mutex);
    leaveWaiting(*conversation.waitingGet->queue, conversation.socket);
  }
  conversation.waitingGet.reset();
  conversation.core.journal.count(&Counters::waitingGets, -1);
}

std::size_t segmentSizeOf(const Conversation& conversation, const Fault& fault) {
  std::size_t segmentSize = conversation.agreed.maxSegmentSize;
  if (fault.segmentSize != 0) segmentSize = std::min(segmentSize, fault.segmentSize);
  // A limit of 1002 bytes becomes 1000 on a shared socket.
  if (conversation.socket.isShared()) segmentSize -= segmentSize % 4;  // no fill in the middle of a flow
  return segmentSize;
}

ReplyWriter replyTo(const Conversation& conversation, std::uint8_t requestType, Result result,
                    std::int32_t handle, const Fault& fault) {
  ReplyWriter reply(requestType + ReplyToVerb, conversation.ccsid, segmentSizeOf(conversation, fault));
  ApiHeader header{0, result.completionCode, result.reason, handle};
  reply.bytes(&header, sizeof header);
  return reply;
}

// The block tells its own length.
std::string propertiesAsSent(std::string block, const Fault& fault) {
  // A fault changes only the length that the block states; as many bytes as before are sent.
  auto length = numberOr(fault, Field::propertiesLength, static_cast<std::int32_t>(block.size()));
  std::memcpy(block.data() + offsetof(BlockHeader, length), &length, sizeof length);
  return block;
}

void writeProperties(ReplyWriter& reply, const std::string& block, const Fault& fault) {
  std::string sent = propertiesAsSent(block, fault);
  reply.bytes(sent.data(), sent.size());
}

Bytes shortReply(const Conversation& conversation, std::uint8_t requestType, Result result,
                 std::int32_t handle) {
  return replyTo(conversation, requestType, result, handle, {}).finish();
}

}  // namespace standin
