/*
 * Refuses puts and gets whose options name a message handle, by setting the completion code to
 * failed, and copies the descriptor kept with a handle to a caller.
 */
#include "lib/client/properties/message_properties.h"

#include "lib/client/records/connection_record.h"
#include "platform/utilities/message_handles.h"

namespace kx {

namespace {

void refuse(std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = KXRC_MESSAGE_HANDLE_INVALID;
}

}  // namespace

void checkMessageHandles(const KXPMO* pmo, std::int32_t* compCode, std::int32_t* reason) {
  // The version goes first, since the handle fields only count from version 3 on.
  if (pmo->Version >= 3 && (pmo->OriginalMsgHandle != 0 || pmo->NewMsgHandle != 0)) refuse(compCode, reason);
}

void checkMessageHandles(const KXGMO* gmo, std::int32_t* compCode, std::int32_t* reason) {
  if (gmo->Version >= 4 && gmo->MsgHandle != 0) refuse(compCode, reason);
}

void rmpReleaseGetHandles(RKXC* connection, KXHMSG handle, KXMD* descriptor, std::int32_t* compCode,
                          std::int32_t* reason) {
  // Without a hold the caller's descriptor stays untouched.
  const auto held = zstAcquireMessageHandle(handle, &connection->MessageHandles, compCode, reason);
  if (held) *descriptor = held->Descriptor;
}

}  // namespace kx
