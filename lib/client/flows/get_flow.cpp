/*
 * Runs a get as one request and one reply. The request carries the message descriptor, a private
 * copy of the get options and the buffer length; the reply returns both structures, then perhaps
 * properties, then the message. The message goes straight into the application's buffer, but the
 * structures and the data length change only after finish has accepted the whole reply. Properties
 * reach the application's message handle last, in a way that depends on the partner's protocol
 * level.
 */
#include <algorithm>
#include <cstring>

#include "lib/client/flows/property_part.h"
#include "lib/client/flows/reply_reader.h"
#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/properties/message_properties.h"
#include "lib/client/records/flow_structure_lengths.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/records/session_record.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

constexpr std::int32_t versionWithoutMessageHandle = 3;

// Both lengths are those of the wire form for the versions that are sent, and the reply is read
// with the same ones.
struct GetParts {
  KXGMO options{};  // as they are sent
  std::size_t optionsLength = 0;
  std::size_t descriptorLength = 0;
};

// A version in the other byte order has a length, too, but such a structure means nothing to the verb.
bool checkStructures(VerbCall& call, GetParts* get) {
  const VerbRequest& verb = call.verb;
  if (verb.Gmo == nullptr) {
    call.refuse(KXRC_GET_OPTIONS_INVALID);
    return false;
  }
  if (verb.Md == nullptr || nativeLength<KXMD>(verb.Md->Version) == 0) {
    call.refuse(KXRC_MESSAGE_DESCRIPTOR_INVALID);
    return false;
  }

  const RSES& session = *call.session;
  // Version and handle are adapted for the partner in this copy, which keeps the changes out of
  // the application's block.
  get->options = wholeCopy(*verb.Gmo, KXGMO{});
  // The handle itself does not travel, just the word whether properties are welcome.
  get->options.MsgHandle = messageHandleOf(*verb.Gmo) != KXHMSG_NONE ? propertiesWelcome : KXHMSG_NONE;
  // Lowers but never raises: version 4 becomes 3, version 2 stays 2.
  if (session.ProtocolLevel < levelOfPropertyParts)
    get->options.Version = std::min(get->options.Version, versionWithoutMessageHandle);
  get->descriptorLength = GetMDLength(session, verb.Md->Version, call.compCode, call.reason);
  // A length of 0 ends the verb, with compCode and reason left to the length function.
  if (get->descriptorLength == 0) return false;
  get->optionsLength = GetGMOLength(session, get->options.Version, call.compCode, call.reason);
  return get->optionsLength != 0;
}

// The message goes into the application's buffer as it comes. A truncated one is longer than its data.
std::int32_t readMessage(ReplyReader& reply, const VerbCall& call) {
  const std::int32_t length = reply.number();
  if (length < 0) {
    reply.refuse();
    return 0;
  }
  // With a message of 500 bytes and a buffer of 200, 200 are copied and 500 is returned. That is
  // accepted as truncation if the completion code is not OK; with OK, the missing 300 bytes make
  // the reply invalid.
  const std::int32_t room = std::min(length, call.verb.BufferLength);
  const std::size_t came = reply.copyUpTo(call.verb.Buffer, static_cast<std::size_t>(room));
  if (*call.compCode == KXCC_OK && came < static_cast<std::size_t>(length)) reply.refuse();
  return length;
}

// From an older partner the properties come in front of the data.
void takePropertyHeaders(VerbCall& call, KXHMSG handle) {
  const VerbRequest& verb = call.verb;
  // DataLength may be larger than the buffer, so the conversion is offered no more than the buffer
  // holds.
  const std::int32_t came = std::min(*verb.DataLength, verb.BufferLength);
  const std::int32_t headers =
      rmpRFH2ToProps(call.connection, handle, verb.Md, verb.Buffer, came, call.compCode, call.reason);
  // For 500 bytes in a buffer of 300 with 100 bytes of headers, ReturnedLength becomes 200 and
  // DataLength 400. If the truncation was not accepted, DataLength stays 500.
  verb.Gmo->ReturnedLength = came - headers;
  // The next get needs room for the headers, too.
  if (*call.reason != KXRC_TRUNCATED_NOT_ACCEPTED) *verb.DataLength -= headers;
}

}  // namespace

void getFlow(VerbCall& call) {
  const VerbRequest& verb = call.verb;
  GetParts get;
  if (!checkStructures(call, &get)) return;

  RequestParts request;
  request.bytes(verb.Md, get.descriptorLength);
  request.bytes(&get.options, get.optionsLength);
  request.value(verb.BufferLength);
  const auto room = static_cast<std::size_t>(verb.BufferLength);
  // The reply brings the structures back with the message behind them, hence the request's length
  // plus the whole buffer.
  if (!sendRequest(call, request, request.length() + room)) return;

  ReplyReader reply(call, ReplyKind::streamed);
  if ((get.options.Options & KXGMO_UNLOCK) != 0) {  // returns nothing
    reply.finish();
    return;
  }
  KXMD descriptor{};
  KXGMO options{};
  reply.copy(&descriptor, get.descriptorLength);
  reply.copy(&options, get.optionsLength);
  PropertyPart properties(call);
  // In the reply the handle field carries flags. A property part has to be read before the
  // message, or its first bytes would be taken for the message length.
  if ((options.MsgHandle & propertiesFollow) != 0) properties.read(reply);
  const std::int32_t length = readMessage(reply, call);
  if (!reply.finish()) return;

  fromWire(&descriptor, get.descriptorLength, *verb.Md);
  fromWire(&options, get.optionsLength, *verb.Gmo);
  *verb.DataLength = length;
  if (call.object != nullptr) keepContext(descriptor, &call.object->LastContext);

  const KXHMSG handle = messageHandleOf(*verb.Gmo);
  if (handle == KXHMSG_NONE) return;
  // Both ways use the descriptor filled above, and the one for older partners also the data
  // length, so neither can come earlier.
  if (call.session->ProtocolLevel < levelOfPropertyParts) return takePropertyHeaders(call, handle);
  properties.giveTo(handle, *verb.Md);
}

}  // namespace kx
