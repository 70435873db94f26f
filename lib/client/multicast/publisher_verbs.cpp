// The open for output and the put of a topic that goes over multicast.
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>
#include <span>
#include <string>
#include <utility>

#include "lib/client/flows/exchange_engine.h"
#include "lib/client/multicast/configuration.h"
#include "lib/client/multicast/handle_events.h"
#include "lib/client/multicast/message_identifier.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/multicast/publication.h"
#include "lib/client/multicast/statistics.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/records/object_handle_record.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// ---- Open ----

void completeRequest(RKXC* connection, RMOH* object, std::string_view topic, cumTxRequest* request) {
  // Runs after the configuration has been read into the request, so what is set here replaces what
  // was read. The handle goes along because the event callback is registered together with it.
  const MulticastInformation& definition = object->Multicast.Definition;
  request->OnEvent = rmcOnHandleEvent;
  request->Handle = object;
  request->Connection = connection;
  request->Topic = topic;
  request->GroupAddress = definition.GroupAddress;
  request->PropertyControl = definition.PropertyControl;
  request->Ccsid = definition.Ccsid;
  request->Encoding = definition.Encoding;
  // These go before the stanza's.
  request->MinimalHistoryKBytes = definition.MinimalHistoryKBytes;
  request->dest_data_port = definition.DataPort;
  request->is_late_join = definition.LateJoin;
  request->heartbeat_interval_milli = definition.HeartbeatMilli;
}

// ---- Checks of a put: each gives the reason to refuse it, or 0 ----

constexpr std::int32_t allowedPutOptions =
    KXPMO_NO_SYNCPOINT | KXPMO_DEFAULT_CONTEXT | KXPMO_NEW_MSG_ID | KXPMO_NEW_CORREL_ID |
    KXPMO_SET_IDENTITY_CONTEXT | KXPMO_SET_ALL_CONTEXT | KXPMO_FAIL_IF_QUIESCING | KXPMO_NO_CONTEXT |
    KXPMO_ASYNC_RESPONSE | KXPMO_SYNC_RESPONSE | KXPMO_RETAIN | KXPMO_MD_FOR_OUTPUT_ONLY | KXPMO_NO_REPLY_TO;

// The sum has 64 bits, so two buffers of 2000000000 bytes give 4000000000 and are refused instead
// of wrapping round. A total of 0 is refused too. A null address is accepted only for a buffer
// without length.
std::int32_t checkData(std::span<const PutBuffer> buffers) {
  std::int64_t length = 0;
  for (const PutBuffer& buffer : buffers) length += buffer.Length;
  if (length <= 0 || length > INT32_MAX) return KXRC_BUFFER_LENGTH_INVALID;
  const auto isMissing = [](const PutBuffer& buffer) { return buffer.Length > 0 && buffer.Data == nullptr; };
  return std::ranges::any_of(buffers, isMissing) ? KXRC_BUFFER_MISSING : KXRC_NONE;
}

// The record count is looked at from version 2 on, because a shorter structure of version 1 need
// not have it. One option bit outside the allowed set is enough to refuse the put.
std::int32_t checkOptions(const KXPMO* options) {
  if (options == nullptr || options->Version > KXPMO_LAST_VERSION) return KXRC_PUT_OPTIONS_INVALID;
  if (options->Version >= 2 && options->RecsPresent != 0) return KXRC_RECORD_COUNT_INVALID;
  return (options->Options & ~allowedPutOptions) != 0 ? KXRC_OPTIONS_INVALID : KXRC_NONE;
}

// Feedback may be 0, the message type may not: it starts at 1. Both end at 999999999.
std::int32_t checkKindOfMessage(const KXMD* descriptor) {
  constexpr std::int32_t highest = 999999999;
  if (descriptor == nullptr) return KXRC_MESSAGE_DESCRIPTOR_INVALID;
  if (descriptor->Feedback < 0 || descriptor->Feedback > highest) return KXRC_FEEDBACK_INVALID;
  return descriptor->MsgType < 1 || descriptor->MsgType > highest ? KXRC_MESSAGE_TYPE_INVALID : KXRC_NONE;
}

// The first check that fails gives the reason. After a 0 from here, the put options and the
// descriptor are known not to be null, and the later steps use them without asking again.
std::int32_t checkArguments(const RMOH& object, const VerbRequest& put, std::span<const PutBuffer> buffers) {
  // A close that the queue manager refused leaves the handle without its publisher.
  if (object.Multicast.Publisher == nullptr) return KXRC_OBJECT_HANDLE_INVALID;
  if (const auto why = checkData(buffers)) return why;
  if (const auto why = checkOptions(put.Pmo)) return why;
  return checkKindOfMessage(put.Md);
}

// Below version 2 the flags are not read, since the caller's structure may end before them. From
// version 2 on, a put with group or segment flags is refused, the group flags being tested first.
std::int32_t checkVersionAndFlags(const KXMD& descriptor) {
  if (descriptor.Version < 0 || descriptor.Version > KXMD_LAST_VERSION)
    return KXRC_MESSAGE_DESCRIPTOR_INVALID;
  if (descriptor.Version < 2) return KXRC_NONE;
  if ((descriptor.MsgFlags & KXMF_GROUP_FLAGS) != 0) return KXRC_MESSAGE_GROUP_FLAGS_REFUSED;
  return (descriptor.MsgFlags & KXMF_SEGMENT_FLAGS) != 0 ? KXRC_MESSAGE_SEGMENT_FLAGS_REFUSED : KXRC_NONE;
}

// ---- What a queue manager would fill in; all of it lies in a descriptor of version 1 ----

// What the system does not tell stays blank.
ProcessIdentity findIdentity(uid_t user) {
  ProcessIdentity identity{user};
  setField(identity.ApplicationName, {});
  std::int32_t length = sizeof identity.ApplicationName;
  xcsQueryValue(valueApplicationName, identity.ApplicationName, &length);

  setField(identity.UserIdentifier, {});
  length = sizeof identity.UserIdentifier;
  xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueUserIdentifier, identity.UserIdentifier, &length);

  length = sizeof identity.AccountingIdentifier;
  // The length is taken over only on success. Otherwise it stays 0, and no byte of the identifier
  // reaches the accounting token.
  if (xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueAccountingIdentifier, identity.AccountingIdentifier,
                              &length) == rcOk)
    identity.AccountingLength = length;
  return identity;
}

// Asks the system at the first put and again when the effective user has changed, so a process
// that switches users does not go on under the old name. The reference points into the Work's
// memory and lasts until the next such change.
const ProcessIdentity& currentIdentity(Work* work) {
  std::optional<ProcessIdentity>& identity = publicationMemory(work).Identity;
  if (const uid_t user = geteuid(); !identity || identity->User != user) identity = findIdentity(user);
  return *identity;
}

void clearPutTime(KXMD* descriptor) {
  setField(descriptor->PutDate, {});
  setField(descriptor->PutTime, {});
}

// No context, context from the caller and context made here exclude one another, and are tested in
// that order. The right to set identity context is tested before them, so a put without that right
// is refused even if it also asks for no context. Setting all context needs its own open option.
std::int32_t setOriginContext(const RMOH& object, std::int32_t options, const ProcessIdentity& identity,
                              KXMD* descriptor) {
  if ((options & KXPMO_SET_IDENTITY_CONTEXT) != 0 && (object.OpenOptions & KXOO_SET_IDENTITY_CONTEXT) == 0)
    return KXRC_NOT_OPEN_FOR_SET_IDENTITY_CONTEXT;
  if ((options & KXPMO_NO_CONTEXT) != 0) {
    setField(descriptor->ApplOriginData, {});
    descriptor->PutApplType = KXAT_NONE;
    clearPutTime(descriptor);
  } else if ((options & KXPMO_SET_ALL_CONTEXT) != 0) {
    if ((object.OpenOptions & KXOO_SET_ALL_CONTEXT) == 0) return KXRC_NOT_OPEN_FOR_SET_ALL_CONTEXT;
    // The caller's values stand; the text is only padded to the width of the field.
    xcsBlankPad(descriptor->ApplOriginData, sizeof descriptor->ApplOriginData);
  } else {
    setField(descriptor->ApplOriginData, {});
    std::ranges::copy(identity.ApplicationName, descriptor->PutApplName);
    descriptor->PutApplType = KXAT_CLIENT;
    // With an asynchronous response the date and the time stay blank, and the clock is not asked.
    if ((options & KXPMO_ASYNC_RESPONSE) != 0)
      clearPutTime(descriptor);
    else
      xcsQueryPutDateTime(descriptor->PutDate, descriptor->PutTime);
  }
  return KXRC_NONE;
}

// Cannot refuse anything, because setOriginContext has already tested the open options for both
// ways of setting context. It must therefore run second.
void setIdentityContext(std::int32_t options, const ProcessIdentity& identity, KXMD* descriptor) {
  const std::span token(descriptor->AccountingToken);
  if ((options & KXPMO_NO_CONTEXT) != 0) {
    setField(descriptor->UserIdentifier, {});
    std::ranges::fill(token, 0);
    setField(descriptor->ApplIdentityData, {});
  } else if ((options & (KXPMO_SET_IDENTITY_CONTEXT | KXPMO_SET_ALL_CONTEXT)) != 0) {
    xcsBlankPad(descriptor->ApplIdentityData, sizeof descriptor->ApplIdentityData);
  } else {
    constexpr unsigned char tokenKind = 11;
    setField(descriptor->ApplIdentityData, {});
    std::ranges::copy(identity.UserIdentifier, descriptor->UserIdentifier);
    // The token starts with the length of the identifier, its characters follow, and the kind
    // stands in the last byte. An identifier of 4 characters gives a first byte of 4 and fills the
    // next four.
    token.front() = static_cast<unsigned char>(identity.AccountingLength);
    std::copy_n(identity.AccountingIdentifier, identity.AccountingLength, token.begin() + 1);
    token.back() = tokenKind;
  }
}

// Version and flags are tested before anything is written to the descriptor. The identity is
// fetched ahead of both context steps, which share it.
std::int32_t completeDescriptor(Work* work, const RMOH& object, std::int32_t options, KXMD* descriptor) {
  if (const auto why = checkVersionAndFlags(*descriptor)) return why;
  if (const auto why = giveIdentifiers(work, options, descriptor)) return why;
  const ProcessIdentity& identity = currentIdentity(work);
  if (const auto why = setOriginContext(object, options, identity, descriptor)) return why;
  setIdentityContext(options, identity, descriptor);
  // Only the symbolic value is replaced, by the default that the object handle holds. An explicit
  // persistence of the caller stands.
  if (descriptor->Persistence == KXPER_AS_Q_DEF) descriptor->Persistence = object.DefPersistence;
  return KXRC_NONE;
}

// ---- Put ----

// The block of the handles' properties. A descriptor that is for output only becomes that of the handles.
std::string mergeHandles(RKXC* connection, const VerbRequest& put, std::int32_t* compCode,
                         std::int32_t* reason) {
  // Without handles the block is empty, and the put then has no named properties.
  if (!hasMessageHandles(*put.Pmo)) return {};
  KXMD merged = KXMD_DEFAULT;
  std::string block = rmpMergePutHandles(connection, *put.Pmo, put.Md, &merged, compCode, reason);
  if (*compCode == KXCC_FAILED) return {};
  // The merged descriptor is tested as well, since its version and flags come from the handles and
  // not from the caller. The block is still returned after a refusal, so the caller must look at
  // the completion code and not at the block.
  if (const auto why = checkVersionAndFlags(merged)) cumFail(why, compCode, reason);
  return block;
}

// A single buffer is used where it lies, without a copy. Several are appended to the string in
// their order, so the string must live as long as the view. An empty list does not get here,
// because its total length of 0 was refused.
std::string_view wholeMessage(std::span<const PutBuffer> buffers, std::string* joined) {
  const auto bytesOf = [](const PutBuffer& buffer) {
    return std::string_view(static_cast<const char*>(buffer.Data), static_cast<std::size_t>(buffer.Length));
  };
  if (buffers.size() == 1) return bytesOf(buffers.front());
  for (const PutBuffer& buffer : buffers) joined->append(bytesOf(buffer));
  return *joined;
}

std::int32_t publish(Work* work, RKXC* connection, const RMOH& object, const VerbRequest& put,
                     std::int32_t* compCode, std::int32_t* reason) {
  const std::span buffers(put.PutBuffers, static_cast<std::size_t>(put.PutBufferCount));
  // Must come first: merging the handles already follows the pointers to the options and the
  // descriptor.
  if (const auto why = checkArguments(object, put, buffers)) return cumFail(why, compCode, reason);
  const std::string block = mergeHandles(connection, put, compCode, reason);
  if (*compCode == KXCC_FAILED) return rcAdapterFailed;
  const std::int32_t options = put.Pmo->Options;
  // Works on the caller's own descriptor, and after the merge, which may have put the handles'
  // descriptor there. The caller thus finds the identifiers and the context of the message in it
  // afterwards.
  if (const auto why = completeDescriptor(work, object, options, put.Md))
    return cumFail(why, compCode, reason);

  // The property cursor runs over the block, which is why the block is a local of this function
  // and outlives the context.
  cumPutContext context{
      KXMD_DEFAULT, options, {propertyEntries(block.data(), static_cast<std::uint32_t>(block.size()))}};
  // The length is that of version 1, so a caller's shorter structure is not read past its end. The
  // fields behind it keep their defaults.
  std::memcpy(&context.Descriptor, put.Md, nativeLength<KXMD>(1));  // no later field travels
  std::string joined;
  return cumBuildPutMessage(work, *object.Multicast.Publisher, wholeMessage(buffers, &joined), &context,
                            compCode, reason);
}

}  // namespace

std::int32_t rmcOpenOutput(Work* work, RKXC* connection, RMOH* object, std::string_view topic,
                           std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, multicastOpenOutput);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  cumTxRequest request;
  if (const auto code = rmcReadTxConfig(work, &request, compCode, reason)) return trace.result(code);
  completeRequest(connection, object, topic, &request);

  // Events look at the kind from the moment that the publisher is there.
  const ObjectKind asOpened = std::exchange(object->Kind, ObjectKind::multicastPublisher);
  // If no transmitter comes about, the handle gets its former kind back and can be treated as it
  // was before the open.
  if (const auto code = cumCreateTransmitter(&object->Multicast.Publisher, request, compCode, reason)) {
    object->Kind = asOpened;
    return trace.result(code);
  }
  // Only a handle that has its publisher is registered for statistics.
  rmcRegisterStats(connection, object);
  return 0;
}

std::int32_t rmcPut(Work* work, RKXC* connection, RMOH* object, const VerbRequest& put,
                    std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, multicastPut);
  // Copying, joining and converting the data and collecting the records all allocate. The
  // exception ends here and becomes a reason code, as the other failures do.
  try {
    return trace.result(publish(work, connection, *object, put, compCode, reason));
  } catch (const std::bad_alloc&) {
    return trace.result(cumFail(KXRC_STORAGE_SHORTAGE, compCode, reason));
  }
}

}  // namespace kx
