// One object handle of the application: an opened object, a subscription, or a subscription's managed queue.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <cstring>

#include "lib/client/records/multicast_record.h"

namespace kx {

struct ProxyQueue;

// Bits of RMOH::Flags.
constexpr std::uint32_t objectLogicallyDeleted = 0x1;
constexpr std::uint32_t objectDeliversToQueue = 0x2;  // a subscription that its DestinationHandle counts

enum class ObjectKind : std::int32_t {
  opened = 1,
  multicastPublisher = 4,
  subscription = 8,  // and its managed queue
  multicastSubscription = 10,
  multicastLocalQueue = 12,
};

// Who sent a message, kept for puts that pass it on.
struct MessageContext {
  char ApplIdentityData[32]{};
  std::int32_t PutApplType = 0;
  char PutApplName[28]{};
  char ApplOriginData[4]{};
};

inline void keepContext(const KXMD& descriptor, MessageContext* context) {
  std::memcpy(context->ApplIdentityData, descriptor.ApplIdentityData, sizeof context->ApplIdentityData);
  context->PutApplType = descriptor.PutApplType;
  std::memcpy(context->PutApplName, descriptor.PutApplName, sizeof context->PutApplName);
  std::memcpy(context->ApplOriginData, descriptor.ApplOriginData, sizeof context->ApplOriginData);
}

struct RMOH {
  char EyeCatcher[4]{'R', 'M', 'O', 'H'};
  std::uint32_t Flags = 0;
  std::int32_t ServerHandle = -1;
  std::int32_t ClientHandle = -1;
  std::uint32_t OpenOptions = 0;
  std::int32_t DefPersistence = 0;
  std::int32_t DefPutResponseType = 0;
  std::int32_t DefReadAhead = 0;
  std::int32_t RecsPresent = 0;
  MessageContext LastContext;  // of the message that was got last
  ProxyQueue* Proxy = nullptr;
  RMOH* Subscription = nullptr;   // of a managed queue
  RMOH* ManagedQueue = nullptr;   // of a subscription
  std::int32_t CloseOptions = 0;  // of one that is logically deleted
  ObjectKind Kind = ObjectKind::opened;
  char ObjectName[48]{};
  char ObjectQMgrName[48]{};
  std::int32_t DestinationHandle = -1;  // of a subscription: the queue that the application passed
  std::int32_t Subscriptions = 0;       // of a queue: those that deliver to it, while the handle is there,
  std::int32_t SubscriptionsBack = 0;   // and so many of them after a reconnection
  std::int64_t RegistrationTime = 0;    // microseconds since 1970-01-01
  std::int32_t SubExpiry = 0;
  // Copies of the descriptors as the application gave them. Each is one block from xcsGetMemFn, with all that
  // it points to behind it; freed with the record.
  KXOD* ObjectDescriptor = nullptr;
  KXSD* SubscriptionDescriptor = nullptr;
  MulticastState Multicast;
};

inline bool isMulticast(const RMOH& object) {
  return object.Kind != ObjectKind::opened && object.Kind != ObjectKind::subscription;
}

}  // namespace kx
