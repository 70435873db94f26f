#include "platform/utilities/message_handles.h"

#include <atomic>
#include <new>

#include "platform/common/thread_context.h"
#include "platform/utilities/connection_handle_numbers.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

std::atomic<KXHMSG> lastNumber{KXHMSG_NONE};

// The place of the pointer to the handle, or to none at the end of the list.
MessageHandle** findIn(HandleContext* context, KXHMSG number) {
  MessageHandle** place = &context->First;
  while (*place && (*place)->Number != number) place = &(*place)->Next;
  return place;
}

void free(MessageHandle* handle) {
  xcsFreeMemFn(0, 0, 0, handle->Properties.Data);
  delete handle;
}

void fail(std::int32_t failure, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = failure;
}

}  // namespace

MessageHandleHold zstAcquireMessageHandle(KXHMSG handle, HandleContext* connection, std::int32_t* compCode,
                                          std::int32_t* reason) {
  MessageHandleHold hold;
  if (connection) {
    hold.connection_ = std::unique_lock(connection->Lock);
    hold.handle_ = *findIn(connection, handle);
  }
  if (!hold.handle_) {
    HandleContext* process = &zutCommonAnchor().MessageHandles;
    hold.process_ = std::unique_lock(process->Lock);
    hold.handle_ = *findIn(process, handle);
  }
  if (!hold.handle_) fail(KXRC_MESSAGE_HANDLE_INVALID, compCode, reason);
  return hold;
}

void zstCreateMessageHandle(HandleContext* connection, KXHMSG* handle, std::int32_t* compCode,
                            std::int32_t* reason) {
  auto* made = new (std::nothrow) MessageHandle{};
  if (!made) return fail(KXRC_STORAGE_SHORTAGE, compCode, reason);
  made->Number = ++lastNumber;
  made->Context = connection ? connection : &zutCommonAnchor().MessageHandles;
  storeDescriptor(made, KXMD_DEFAULT);

  const std::lock_guard lock(made->Context->Lock);
  made->Next = made->Context->First;
  made->Context->First = made;
  *handle = made->Number;
}

void zstDeleteMessageHandle(HandleContext* connection, KXHMSG* handle, std::int32_t* compCode,
                            std::int32_t* reason) {
  const MessageHandleHold hold = zstAcquireMessageHandle(*handle, connection, compCode, reason);
  if (!hold) return;
  if (hold->Consumers > 0) return fail(KXRC_OBJECT_IN_USE, compCode, reason);
  *findIn(hold->Context, *handle) = hold->Next;
  free(hold.get());
  *handle = KXHMSG_UNUSABLE;
}

void zstDeleteMessageHandleResources(HandleContext* connection) {
  const std::lock_guard lock(connection->Lock);
  while (MessageHandle* handle = connection->First) {
    connection->First = handle->Next;
    free(handle);
  }
}

void zstResetMessageHandle(MessageHandle* handle) {
  removeAllProperties(&handle->Properties);
}

void storeDescriptor(MessageHandle* handle, const KXMD& descriptor) {
  handle->Descriptor = wholeCopy(descriptor, KXMD_DEFAULT);
  handle->Descriptor.Version = KXMD_LAST_VERSION;
}

MergedProperties zstMergeMessageHandles(const MessageHandle* original, const MessageHandle* changed,
                                        KXMD* descriptor, std::int32_t* compCode, std::int32_t* reason) {
  *descriptor = (changed ? changed : original)->Descriptor;
  const auto ownProperties = [](const PropertyArea& area) {
    return MergedProperties{area.Data, propertyBlockLength(area), false};
  };
  const bool onlyOriginal = !changed || propertyEntries(changed->Properties).empty();
  const bool onlyChanged = !original || propertyEntries(original->Properties).empty();
  if (onlyOriginal && original) return ownProperties(original->Properties);
  if (onlyChanged) return ownProperties(changed->Properties);

  PropertyArea merged;
  for (const MessageHandle* handle : {original, changed}) {
    const std::string_view entries = propertyEntries(handle->Properties);
    Property property;
    for (std::size_t position = 0; readProperty(entries, &position, &property);) {
      if (setProperty(&merged, property) == rcOk) continue;
      xcsFreeMemFn(0, 0, 0, merged.Data);
      fail(KXRC_STORAGE_SHORTAGE, compCode, reason);
      return {};
    }
  }
  return {merged.Data, propertyBlockLength(merged), true};
}

}  // namespace kx
