// Put and put one.
#include <algorithm>
#include <cstring>

#include "lib/client/flows/asynchronous_put.h"
#include "lib/client/flows/object_parts.h"
#include "lib/client/flows/property_part.h"
#include "lib/client/flows/verb_checks.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/flow_structure_lengths.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"
#include "platform/utilities/message_headers.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

constexpr std::int32_t passedContext = KXPMO_PASS_IDENTITY_CONTEXT | KXPMO_PASS_ALL_CONTEXT;
constexpr std::int32_t versionWithoutMessageHandles = 2;

struct PutParts {
  std::size_t descriptorLength = 0;
  KXPMO options{};  // as they are sent
  std::size_t optionsLength = 0;
  PutMsgRecords records;
  std::size_t recordsLength = 0;
  std::size_t responsesLength = 0;
  std::span<const char> properties;
  std::size_t messageLength = 0;
  bool asynchronous = false;
};

bool measureMessage(VerbCall& call, PutParts* put) {
  std::int64_t length = 0;
  for (std::int32_t i = 0; i < call.verb.PutBufferCount; ++i) {
    if (call.verb.PutBuffers[i].Length < 0) {
      call.refuse(KXRC_BUFFER_LENGTH_INVALID);
      return false;
    }
    length += call.verb.PutBuffers[i].Length;
  }
  if (length > call.session->Definition->Cd.MaxMsgLength) call.refuse(KXRC_DATA_LENGTH_INVALID);
  put->messageLength = static_cast<std::size_t>(length);
  return !call.failed();
}

// A version in the other byte order has a length, too, but such a structure means nothing to the verb.
bool checkStructures(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  if (verb.Pmo == nullptr || nativeLength<KXPMO>(verb.Pmo->Version) == 0) {
    call.refuse(KXRC_PUT_OPTIONS_INVALID);
    return false;
  }
  rcafCheckPutOptions(call.connection, *verb.Pmo, call.compCode, call.reason);
  const bool hasDescriptor =
      verb.Md != nullptr ? nativeLength<KXMD>(verb.Md->Version) != 0 : hasMessageHandles(*verb.Pmo);
  if (!call.failed() && !hasDescriptor) call.refuse(KXRC_MESSAGE_DESCRIPTOR_INVALID);
  return !call.failed();
}

// No message handle travels, but a mark in its place.
void markMessageHandles(const RSES& session, PutParts* put) {
  KXPMO& options = put->options;
  if (!hasMessageHandles(options)) return;
  if (session.ProtocolLevel < levelOfPropertyParts) {
    options.Version = versionWithoutMessageHandles;
    options.NewMsgHandle = KXHMSG_NONE;
  }
  options.OriginalMsgHandle = put->properties.empty() ? KXHMSG_NONE : propertiesFollow;
  if (options.NewMsgHandle != KXHMSG_NONE) options.NewMsgHandle = propertiesWelcome;
}

bool measureStructures(VerbCall& call, PutParts* put) {
  const VerbRequest& verb = call.verb;
  const RSES& session = *call.session;
  put->options = wholeCopy(*verb.Pmo, KXPMO{});
  markMessageHandles(session, put);
  put->descriptorLength = GetMDLength(session, verb.Md->Version, call.compCode, call.reason);
  if (put->descriptorLength == 0) return false;
  put->optionsLength = GetPMOLength(session, put->options.Version, call.compCode, call.reason);
  return put->optionsLength != 0 &&
         ResolvePMORecords(session, *verb.Pmo, &put->records, call.compCode, call.reason) == KXRC_NONE;
}

// The queue manager knows the object, whose context is passed on, by its own handle.
bool translateContextHandle(VerbCall& call, KXPMO* options) {
  if ((options->Options & passedContext) == 0) return true;
  const RMOH* object =
      rccFindObjectHandle(call.work, call.connection, &options->ContextHandle, call.compCode, call.reason);
  if (object == nullptr) {
    call.refuse(KXRC_CONTEXT_HANDLE_INVALID);
    return false;
  }
  options->ContextHandle = object->ServerHandle;
  return true;
}

bool buildOptions(VerbCall& call, PutParts* put) {
  if (!translateContextHandle(call, &put->options)) return false;
  put->options.Options =
      rcffCheckAsyncPut(call, put->records, &put->asynchronous) & ~KXPMO_MD_FOR_OUTPUT_ONLY;
  if (call.failed()) return false;

  const auto count = static_cast<std::size_t>(put->records.Count);
  if (put->records.Records != nullptr)
    put->recordsLength = count * putMsgRecLength(put->options.PutMsgRecFields);
  if (put->records.Responses != nullptr) put->responsesLength = count * sizeof(KXResponseRecord);
  const auto behindOptions = static_cast<std::int32_t>(put->optionsLength);
  const auto behindRecords = static_cast<std::int32_t>(put->optionsLength + put->recordsLength);
  put->options.PutMsgRecOffset = put->records.Records != nullptr ? behindOptions : 0;
  put->options.ResponseRecOffset = put->records.Responses != nullptr ? behindRecords : 0;
  return true;
}

void addMessage(RequestParts& request, const VerbRequest& verb, const PutParts& put) {
  request.bytes(verb.Md, put.descriptorLength);
  request.structure(put.options, put.optionsLength);
  request.bytes(put.records.Records, put.recordsLength);
  request.bytes(put.records.Responses, put.responsesLength);
  request.bytes(put.properties.data(), put.properties.size());
  request.value(static_cast<std::int32_t>(put.messageLength));
  request.message(verb.PutBuffers, verb.PutBufferCount, put.messageLength);
}

// The reply has the same parts without the message, and of a put one first those of the object.
void takeReply(VerbCall& call, PutParts& put, ObjectParts& object, PropertyPart* properties) {
  const VerbRequest& verb = call.verb;
  const bool isPut1 = verb.Type == requestPut1;
  ReplyReader reply(call);
  if (isPut1) skipObject(reply, &object);
  const std::size_t descriptor = reply.skip(put.descriptorLength);
  char options[longestWireLength<KXPMO>]{};
  reply.copy(options, put.optionsLength);
  const std::size_t records = reply.skip(put.recordsLength);
  const std::size_t responses = reply.skip(put.responsesLength);
  if (put.options.NewMsgHandle == propertiesWelcome &&
      (readWire<KXPMO>(options, put.optionsLength).NewMsgHandle & propertiesFollow) != 0)
    properties->read(reply);
  if (!reply.finish()) return;

  if (isPut1) takeObject(reply, object, verb.Od);
  fromWire(reply.at(descriptor, put.descriptorLength), put.descriptorLength, *verb.Md);
  fromWire(options, put.optionsLength, *verb.Pmo);
  if (put.recordsLength > 0)
    std::memcpy(put.records.Records, reply.at(records, put.recordsLength), put.recordsLength);
  if (put.responsesLength > 0)
    std::memcpy(put.records.Responses, reply.at(responses, put.responsesLength), put.responsesLength);
}

// `returned` takes the properties that come back; a put without message handles needs none.
void exchangePut(VerbCall& call, PutParts& put, ObjectParts& object, PropertyPart* returned) {
  if (!measureStructures(call, &put) || !buildOptions(call, &put)) return;

  const bool isPut1 = call.verb.Type == requestPut1;
  RequestParts request;
  if (isPut1) addObject(request, object);
  addMessage(request, call.verb, put);
  const std::size_t resolved = isPut1 ? std::max(object.sent.ResolvedObjectString.BufferSize, 0) : 0;
  if (!sendRequest(call, request, request.length() - put.properties.size() - put.messageLength + resolved))
    return;

  if (!put.asynchronous) return takeReply(call, put, object, returned);
  rcffEmulatePutContext(call, put.records);
  call.session->ReceivedLast = 1;
}

// ---- With message handles ----

// The request as it goes, with a descriptor of its own and perhaps other data.
struct MergedRequest {
  VerbRequest verb;
  KXMD descriptor{};
  PutBuffer withHeader{};
};

void mergeHandles(VerbCall& call, KXMD* callers, MergedRequest* merged, PutParts* put) {
  VerbRequest& verb = merged->verb;
  verb.Md = &merged->descriptor;
  if (call.session->ProtocolLevel >= levelOfPropertyParts) {
    put->properties =
        rmpMergePutProps(call.work, call.connection, *verb.Pmo, callers, verb.Md, call.compCode, call.reason);
    return;
  }
  merged->withHeader = rmpPreparePutProps(call.work, call.connection, *verb.Pmo, callers, verb.Md,
                                          {verb.PutBuffers, static_cast<std::size_t>(verb.PutBufferCount)},
                                          call.compCode, call.reason);
  if (merged->withHeader.Data == nullptr) return;
  verb.PutBuffers = &merged->withHeader;
  verb.PutBufferCount = 1;
}

// The application hears nothing of a header in front of its data.
void returnDescriptor(MergedRequest& merged, KXMD* callers) {
  if (merged.withHeader.Data != nullptr) DataForm::of(*callers).describe(&merged.descriptor);
  merged.descriptor.Version = callers->Version;
  std::memcpy(callers, &merged.descriptor, nativeLength<KXMD>(callers->Version));
}

void putWithHandles(VerbCall& call, PutParts& put, ObjectParts& object) {
  KXMD* callers = call.verb.Md;
  MergedRequest merged{call.verb};
  VerbCall sent{call.work,     call.connection, call.session, merged.verb,
                call.compCode, call.reason,     call.object,  call.serverHandle};
  PropertyPart returned(call);
  mergeHandles(call, callers, &merged, &put);
  if (!sent.failed() && measureMessage(sent, &put)) exchangePut(sent, put, object, &returned);
  call.failure = sent.failure;
  if (call.failed()) return;
  if (returned.hasCome()) returned.giveTo(call.verb.Pmo->NewMsgHandle, merged.descriptor);
  if (callers != nullptr) returnDescriptor(merged, callers);
}

}  // namespace

void putFlow(VerbCall& call) {
  PutParts put;
  ObjectParts object;
  const bool isPut1 = call.verb.Type == requestPut1;
  if (!measureMessage(call, &put) || (isPut1 && !CopyODForFlow(call, false, &object)) ||
      !checkStructures(call))
    return;
  if (hasMessageHandles(*call.verb.Pmo)) return putWithHandles(call, put, object);
  exchangePut(call, put, object, nullptr);
}

}  // namespace kx
