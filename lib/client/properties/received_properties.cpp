// Properties and descriptor of a message that has come, on their way into a message handle.
#include <algorithm>
#include <cstring>

#include "lib/client/properties/message_properties.h"
#include "lib/client/records/connection_record.h"
#include "platform/utilities/message_handle_properties.h"
#include "platform/utilities/message_handles.h"
#include "platform/utilities/message_headers.h"

namespace kx {
namespace {

// Stores the descriptor, then overlays the five fields that a descriptor extension carries, so
// that the handle holds them in one structure.
void rmpBuildMDv2(MessageHandle* handle, const KXMD& descriptor, const DescriptorExtension* extension) {
  storeDescriptor(handle, descriptor);
  // The extension counts only when the descriptor's format announces it and its own identifier
  // agrees. Otherwise the descriptor stays as just stored.
  if (extension == nullptr || !DataForm::of(descriptor).is(KXFMT_MD_EXTENSION) ||
      std::memcmp(extension->Header.StrucId, "MDE ", sizeof extension->Header.StrucId) != 0)
    return;
  KXMD& kept = handle->Descriptor;
  std::ranges::copy(extension->GroupId, kept.GroupId);
  kept.MsgSeqNumber = extension->MsgSeqNumber;
  kept.Offset = extension->Offset;
  kept.MsgFlags = extension->MsgFlags;
  kept.OriginalLength = extension->OriginalLength;
}

// False when the part is damaged, or the handle cannot grow.
bool takeProperties(MessageHandle* handle, std::span<char> part) {
  // Must come first: subspan beyond the end of the part would be undefined.
  if (part.size() < sizeof(PropertyPartHeader)) return false;
  const std::span<char> block = part.subspan(sizeof(PropertyPartHeader));
  const auto length = static_cast<std::uint32_t>(block.size());
  // The order matters: the entries can only be read once the block is in this machine's byte
  // order, and a failed swap leaves the handle's properties alone.
  return zrfByteSwapProperties(block.data(), length) == rcOk &&
         replaceProperties(&handle->Properties, propertyEntries(block.data(), length)) == rcOk;
}

}  // namespace

void notePropertiesDropped(std::int32_t* compCode, std::int32_t* reason) {
  // A warning or failure that is already there stays, with its reason.
  if (*compCode != KXCC_OK) return;
  *compCode = KXCC_WARNING;
  *reason = KXRC_PROPERTIES_DROPPED;
}

void rmpCheckGetHandle(RKXC* connection, KXHMSG handle, std::int32_t* compCode, std::int32_t* reason) {
  // The hold is dropped at once and only the codes count. The handle can therefore still vanish
  // before the message comes, which rmpSetReceivedProps allows for.
  zstAcquireMessageHandle(handle, &connection->MessageHandles, compCode, reason);
}

void rmpCopyHandleMD(RKXC* connection, KXHMSG handle, KXMD* descriptor, std::int32_t* compCode,
                     std::int32_t* reason) {
  const auto held = zstAcquireMessageHandle(handle, &connection->MessageHandles, compCode, reason);
  if (held) *descriptor = held->Descriptor;
}

void rmpSetReceivedProps(RKXC* connection, std::span<char> part, KXHMSG handle, const KXMD* descriptor,
                         const DescriptorExtension* extension, std::int32_t* compCode, std::int32_t* reason) {
  // Codes of its own, so that a missing handle does not turn a get that has its message into a
  // failure.
  std::int32_t ownCompCode = KXCC_OK, ownReason = KXRC_NONE;
  const auto held = zstAcquireMessageHandle(handle, &connection->MessageHandles, &ownCompCode, &ownReason);
  if (!held) return notePropertiesDropped(compCode, reason);  // another thread has just deleted it
  // Before anything is taken over, so that properties of an earlier message do not remain when the
  // part is empty or damaged.
  zstResetMessageHandle(held.get());
  if (!part.empty() && !takeProperties(held.get(), part)) notePropertiesDropped(compCode, reason);
  // Done even when the properties were dropped.
  if (descriptor != nullptr) rmpBuildMDv2(held.get(), *descriptor, extension);
}

void rmpResetGetHandle(RKXC* connection, KXHMSG handle, const KXMD* descriptor,
                       const DescriptorExtension* extension, std::int32_t* compCode, std::int32_t* reason) {
  // An empty part clears the handle without a warning of its own.
  rmpSetReceivedProps(connection, {}, handle, descriptor, extension, compCode, reason);
}

std::int32_t rmpRFH2ToProps(RKXC* connection, KXHMSG handle, KXMD* descriptor, void* data,
                            std::int32_t length, std::int32_t* compCode, std::int32_t* reason) {
  KXBMHO options = KXBMHO_DEFAULT;
  options.Options = KXBMHO_REMOVE_HEADER;
  // Starts at the full length, so a call that changes nothing reports 0 bytes taken. With 500
  // bytes of which 420 are left, the answer is 80.
  std::int32_t left = length, ownCompCode = KXCC_OK, ownReason = KXRC_NONE;
  // Gives the call a real address when the caller has no data.
  char noData;
  zstKXRFH2ToProperties(&connection->MessageHandles, handle, &options, descriptor, length,
                        data != nullptr ? data : &noData, &left, &ownCompCode, &ownReason);
  // Only a failure counts as dropped properties; a warning of the conversion is not passed on.
  if (ownCompCode == KXCC_FAILED) notePropertiesDropped(compCode, reason);
  return length - left;
}

}  // namespace kx
