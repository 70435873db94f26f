// Open and close.
#include <algorithm>
#include <cstring>

#include "lib/client/flows/multicast_part.h"
#include "lib/client/flows/object_parts.h"
#include "lib/client/flows/reply_handles.h"
#include "lib/client/flows/returned_texts.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/records/session_record.h"

namespace kx {
namespace {

constexpr std::uint32_t capabilityReturnsNames = 0x1;

// The defaults of an object, and on request its names: the part "FOPA" as it travels.
struct OpenParameters {
  char eyeCatcher[4]{'F', 'O', 'P', 'A'};
  std::int32_t version = 1;
  // 28 bytes are version 1, which ends before name; version 2 is the whole 84.
  std::int32_t length = 28;
  std::int32_t defPersistence = 0;
  std::int32_t defPutResponseType = 0;
  std::int32_t defReadAhead = 0;
  std::int32_t reserved = 0;
  // Version 2
  char name[48]{};
  std::int32_t stringOffset = 0;  // from the start of the part
  std::int32_t stringLength = 0;  // in a request the room for it
};
// The struct travels as raw bytes, and version 1 is simply its first 28, so name has to start
// exactly there.
static_assert(sizeof(OpenParameters) == 84 && offsetof(OpenParameters, name) == 28);

OpenParameters openParameters(const VerbCall& call) {
  const LPOO* block = call.verb.OpenBlock;
  const RSES& session = *call.session;
  OpenParameters parameters;
  // Names are requested when the application's block asks for them and the partner has both the
  // level and the capability. Otherwise version 1 goes out and just the defaults come back.
  if (block == nullptr || block->Version < 3 || (block->Flags & openReturnsNames) == 0 ||
      session.ProtocolLevel < levelOfReturnedNames || (session.CapabilityFlags & capabilityReturnsNames) == 0)
    return parameters;
  parameters.version = 2;
  parameters.length = sizeof parameters;
  parameters.stringLength = block->ReturnedString.BufferSize;
  return parameters;
}

void takeReturnedNames(const ReplyReader& reply, std::size_t place, const OpenParameters& returned,
                       LPOO* block) {
  std::memcpy(block->ReturnedName, returned.name, sizeof block->ReturnedName);
  // Also makes sure that the upper bound of the clamp below is not under its lower one.
  if (returned.stringOffset <= 0 || returned.stringLength <= 0) return;
  KXCHARV& string = block->ReturnedString;
  // Copies what fits but reports the full length: with a buffer of 10 and a string of 25, 10 bytes
  // are copied and StringLength is 25. A negative BufferSize copies nothing.
  const auto length = static_cast<std::size_t>(std::clamp(string.BufferSize, 0, returned.stringLength));
  const char* text = reply.at(place + static_cast<std::size_t>(returned.stringOffset), length);
  // If reply.at gives null for the place, the string is reported as empty.
  string.StringLength = text != nullptr ? returned.stringLength : 0;
  if (text != nullptr && string.StringPtr != nullptr) std::memcpy(string.StringPtr, text, length);
}

// Holds the request and then the reply: parameters is sent from here and overwritten by what comes
// back.
struct OpenParts {
  ObjectParts object;
  OpenParameters parameters;
  std::size_t parametersLength = 0;  // 0 for a queue manager that does not know them
};

bool sendOpen(VerbCall& call, const OpenParts& open) {
  RequestParts request;
  // takeOpenReply reads in this order, too: object, options, parameters.
  addObject(request, open.object);
  request.value(call.verb.OpenOptions);
  request.bytes(&open.parameters, open.parametersLength);
  // The resolved string comes in the reply alone, so its room is added to the request's length.
  const std::size_t resolved = std::max(open.object.sent.ResolvedObjectString.BufferSize, 0);
  return sendRequest(call, request, request.length() + resolved);
}

OpenedObject openedObject(const VerbCall& call, const OpenParts& open, const ReplyReader& reply) {
  const KXOD& asked = open.object.sent;
  // The names are those that were asked for, and the defaults those from the reply. A partner that
  // does not send the parameters leaves the defaults at 0.
  OpenedObject opened{.Descriptor = call.verb.Od,
                      .ServerHandle = reply.objectHandle(),
                      .DefPersistence = open.parameters.defPersistence,
                      .DefPutResponseType = open.parameters.defPutResponseType,
                      .DefReadAhead = open.parameters.defReadAhead};
  std::memcpy(opened.Name, asked.ObjectName, sizeof opened.Name);
  std::memcpy(opened.QMgrName, asked.ObjectQMgrName, sizeof opened.QMgrName);
  return opened;
}

void takeOpenReply(VerbCall& call, OpenParts& open, OfferedQueue& queue) {
  const VerbRequest& verb = call.verb;
  ReplyReader reply(call);
  skipObject(reply, &open.object);
  const std::int32_t options = reply.number();
  const std::size_t parameters = reply.copy(&open.parameters, open.parametersLength);
  const MulticastPart multicast = skipMulticastPart(reply, *call.session);
  // Both checks come before anything is stored, so a broken or refused reply leaves the
  // application's descriptor and handle unchanged.
  if (!reply.finish() || !acceptRoad(call, reply, multicast)) return;

  const std::string_view topic = takeObject(reply, open.object, verb.Od);
  // Just version 2 has the full size, and it is chosen only with an OpenBlock, so the pointer is
  // not null here.
  if (open.parametersLength == sizeof open.parameters)
    takeReturnedNames(reply, parameters, open.parameters, verb.OpenBlock);
  OpenedObject opened = openedObject(call, open, reply);
  // The options are those that the reply gives, which may differ from the ones asked for.
  opened.Options = options;
  RMOH* object = rcafOpenReplyToHandle(call, opened, queue);
  if (object == nullptr) return;
  *verb.ObjectHandle = object->ClientHandle;
  // A re-opened object keeps the definition in its record, since acceptRoad has found the same
  // road.
  if (multicast.length == 0 || reopenedObject(call) != nullptr) return;
  takeMulticastPart(reply, multicast, object);
  rmcOpenOutput(call.work, call.connection, object, topic, call.compCode, call.reason);
  // The handle was already given out. If the multicast side cannot open, it is taken back and the
  // object withdrawn, so that the application has no half-opened object.
  if (!call.failed()) return;
  *verb.ObjectHandle = KXHOBJ_NONE;
  withdrawObject(call, object);
}

bool exchangeClose(VerbCall& call) {
  RequestParts request;
  request.value(call.verb.CloseOptions);
  // No reply is awaited for a request that could not be sent.
  return sendRequest(call, request) && ReplyReader(call).finish();
}

}  // namespace

void openFlow(VerbCall& call) {
  OpenParts open;
  if (!CopyODForFlow(call, true, &open.object)) return;
  open.parameters = openParameters(call);
  // For an older partner the length stays 0, so the part is neither sent nor expected in the
  // reply.
  if (call.session->ProtocolLevel >= levelOfOpenParameters)
    open.parametersLength = static_cast<std::size_t>(open.parameters.length);

  // Made before the request is sent, so that a failure here ends the verb while the queue manager
  // has opened nothing.
  OfferedQueue queue(call, opensForInput(call.verb.OpenOptions), call.verb.OpenOptions);
  if (!call.failed() && sendOpen(call, open)) takeOpenReply(call, open, queue);
}

void closeFlow(VerbCall& call) {
  // The multicast layer has its own part of the object, which ends first.
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  const bool overMulticast = call.object != nullptr && isMulticast(*call.object);
  // The outcome is kept aside, because the exchange that follows reports in the call's own
  // compCode and reason.
  if (overMulticast) rmcClose(call.work, call.connection, call.object, &compCode, &reason);

  // The number of a handle that did not come back with a reconnection may be another object's by now.
  const bool isKnownThere = !overMulticast || call.serverHandle != KXHOBJ_NONE;
  // When the exchange breaks off, IsClosed stays false and the multicast outcome is not reported.
  if (isKnownThere && !exchangeClose(call)) return;
  // Set before the multicast outcome is looked at, since the object is gone even if that side
  // failed.
  call.verb.IsClosed = true;
  // The multicast outcome counts if the queue manager gave no reason, or if the multicast side
  // failed outright. A mere multicast warning does not hide the queue manager's reason.
  if (overMulticast && (*call.reason == KXRC_NONE || compCode == KXCC_FAILED)) {
    *call.compCode = compCode;
    *call.reason = reason;
  }
}

}  // namespace kx
