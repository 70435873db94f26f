// The handles that an open or a subscribe gives the application, made from what the queue manager answered.
#pragma once

#include <cstdint>

#include "lib/client/flows/verb_call.h"

namespace kx {

struct ProxyQueue;

// Which objects have messages to read ahead.
constexpr bool opensForInput(std::int32_t openOptions) {
  return (openOptions & (KXOO_INPUT_AS_Q_DEF | KXOO_INPUT_SHARED | KXOO_INPUT_EXCLUSIVE | KXOO_BROWSE)) != 0;
}
constexpr bool subscribesToManagedQueue(std::int32_t subscribeOptions) {
  const bool isMade = (subscribeOptions & (KXSO_CREATE | KXSO_ALTER)) != 0;
  return (isMade && (subscribeOptions & KXSO_MANAGED) != 0) || (subscribeOptions & KXSO_RESUME) != 0;
}
constexpr std::int32_t managedQueueOptions = KXOO_INPUT_SHARED | KXOO_BROWSE;

// The queue for messages that are sent ahead. It is made before the object is opened, and goes again unless
// the object takes it.
class OfferedQueue {
 public:
  OfferedQueue(VerbCall& call, bool wanted, std::int32_t openOptions);
  ~OfferedQueue();
  OfferedQueue(const OfferedQueue&) = delete;
  OfferedQueue& operator=(const OfferedQueue&) = delete;

  void giveTo(RMOH* object);

 private:
  Work* work_;
  ProxyQueue* queue_ = nullptr;
  bool isOwned_ = false;
};

struct OpenedObject {
  const KXOD* Descriptor = nullptr;  // with what the reply brought
  std::int32_t Options = 0;
  std::int32_t ServerHandle = 0;
  char Name[48]{};  // as the application asked for it
  char QMgrName[48]{};
  std::int32_t DefPersistence = 0;
  std::int32_t DefPutResponseType = 0;
  std::int32_t DefReadAhead = 0;
};

struct SubscribedObjects {
  const KXSD* Descriptor = nullptr;  // with what the reply brought
  std::int32_t Options = 0;          // as the request had them
  std::int32_t ServerSubscription = 0;
  std::int32_t ServerQueue = 0;
  std::int32_t SentQueue = 0;     // the queue manager's handle that the request named
  std::int32_t Destination = -1;  // the same queue as the application knows it
  std::int32_t DefReadAhead = 0;  // of a managed queue
};

// The application's object that the verb only gives back to the queue manager, or null. The event handler's
// own opens also come while the connection is re-established.
const RMOH* reopenedObject(const VerbCall& call);

// Both enter the new objects in the connection's table, where they get the application's handles. While the
// connection is re-established, the objects that are there take the queue manager's new handles instead.
//
// The record of the object or of the subscription. Null when the verb has ended; the queue manager then has
// its handles back.
RMOH* rcafOpenReplyToHandle(VerbCall& call, const OpenedObject& opened, OfferedQueue& offered);
RMOH* rcafSubReplyToHandles(VerbCall& call, const SubscribedObjects& subscribed, OfferedQueue& offered);

// Takes back an object that has no partner, before the application has heard of it: the record goes with its
// queue, and the queue manager closes its handle.
void withdrawObject(VerbCall& call, RMOH* object);

}  // namespace kx
