// Message handles: properties and a descriptor that an application keeps between messages.
//
// A handle belongs to a connection or to the process. Functions take the context of the connection, or null
// where there is none, and look into that of the process as well.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <mutex>
#include <string_view>

#include "platform/utilities/message_handle_context.h"
#include "platform/utilities/property_block.h"

namespace kx {

struct MessageHandle {
  KXHMSG Number;  // unique in the process
  PropertyArea Properties;
  KXMD Descriptor;  // of version 2
  // Registrations whose messages come with this handle, which is not deleted meanwhile
  std::int32_t Consumers = 0;
  HandleContext* Context = nullptr;
  MessageHandle* Next = nullptr;
};

// A handle that no other thread touches while this exists.
class MessageHandleHold {
 public:
  explicit operator bool() const { return handle_; }
  MessageHandle* operator->() const { return handle_; }
  MessageHandle* get() const { return handle_; }

 private:
  friend MessageHandleHold zstAcquireMessageHandle(KXHMSG, HandleContext*, std::int32_t*, std::int32_t*);

  std::unique_lock<std::recursive_mutex> connection_;
  std::unique_lock<std::recursive_mutex> process_;
  MessageHandle* handle_ = nullptr;
};

// Empty, with 2, 2460, for a handle that does not exist.
MessageHandleHold zstAcquireMessageHandle(KXHMSG handle, HandleContext* connection, std::int32_t* compCode,
                                          std::int32_t* reason);

void zstCreateMessageHandle(HandleContext* connection, KXHMSG* handle, std::int32_t* compCode,
                            std::int32_t* reason);
void zstDeleteMessageHandle(HandleContext* connection, KXHMSG* handle, std::int32_t* compCode,
                            std::int32_t* reason);
// All handles of a connection that ends.
void zstDeleteMessageHandleResources(HandleContext* connection);

// Properties go, the descriptor stays.
void zstResetMessageHandle(MessageHandle* handle);

// Completes a descriptor of version 1 with default values.
void storeDescriptor(MessageHandle* handle, const KXMD& descriptor);

struct MergedProperties {
  const void* Data = nullptr;
  std::uint32_t Length = 0;
  bool ToFree = false;
};

// The properties that go with a put: those of `original`, replaced by those of `changed` where the names are
// the same. One of the two may be none. The result may be a handle's own block, to be read while the handle
// is held; else the caller frees it with the common services. Gives the descriptor to send, too.
MergedProperties zstMergeMessageHandles(const MessageHandle* original, const MessageHandle* changed,
                                        KXMD* descriptor, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
