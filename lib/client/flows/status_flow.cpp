/*
 * Runs the status verb as one exchange: the application's structure is copied, its two text
 * descriptions are rewritten for travel, and the reply is written back over the application's
 * structure.
 */
#include <algorithm>

#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/returned_texts.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/records/flow_structure_lengths.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {

void statusFlow(VerbCall& call) {
  KXSTS* status = call.verb.Sts;
  if (status == nullptr) return call.refuse(KXRC_STATUS_STRUCTURE_INVALID);
  const std::size_t length = GetSTSLength(status->Version, call.compCode, call.reason);
  if (length == 0) return;

  KXSTS sent = wholeCopy(*status, KXSTS{});
  for (KXCHARV* text : {&sent.ObjectString, &sent.SubName}) describeSentText(call.work, {}, 0, text);
  // A negative size counts as 0, so that it cannot shrink the expected reply: sizes of 100 and -1
  // add 100 bytes to the length of the request.
  const std::size_t texts = std::max(sent.ObjectString.BufferSize, 0) + std::max(sent.SubName.BufferSize, 0);
  RequestParts request;
  request.value(call.verb.StatusType);
  request.structure(sent, length);
  if (!sendRequest(call, request, request.length() + texts)) return;

  ReplyReader reply(call);
  reply.skip(sizeof(std::int32_t));
  // Only the position is noted here; the bytes are read once finish has accepted the reply.
  const std::size_t place = reply.skip(length);
  if (!reply.finish()) return;

  const char* wire = reply.at(place, length);
  fromWire(wire, length, *status);
  if (status->Version < 2) return;
  const KXSTS returned = readWire<KXSTS>(wire, length);
  takeReturnedText(reply, place, returned.ObjectString, status, &status->ObjectString);
  takeReturnedText(reply, place, returned.SubName, status, &status->SubName);
}

}  // namespace kx
