/*
 * Carries an object descriptor with its records and strings into a request and out of the reply.
 * CopyODForFlow comes first and fixes the private copy, the lengths and the views of the
 * application's data. addObject writes the pieces, skipObject notes where they lie in the reply,
 * and takeObject copies the results to the application once the reply is complete. The request and
 * the skipping follow the same order with the same lengths, so a change to one needs the same
 * change to the other.
 */
#include "lib/client/flows/object_parts.h"

#include <algorithm>
#include <cstring>

#include "lib/client/flows/returned_texts.h"
#include "lib/client/records/flow_structure_lengths.h"
#include "lib/client/records/session_record.h"
#include "platform/utilities/structure_lengths.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

constexpr std::int32_t leastResolvedRoom = 1024;
constexpr std::int32_t versionWithStrings = 4;

// Without an array the length is 0, whatever Count says; the offsets, the request and the reply
// all rely on that.
std::size_t recordsLength(const ObjectRecords& records) {
  return records.Records != nullptr ? records.Count * sizeof(KXObjectRecord) : 0;
}
std::size_t responsesLength(const ObjectRecords& records) {
  return records.Responses != nullptr ? records.Count * sizeof(KXResponseRecord) : 0;
}

void useLatestVersion(KXOD* sent) {
  sent->Version = std::max(sent->Version, versionWithStrings);
  KXCHARV& resolved = sent->ResolvedObjectString;
  // A room of 100 is raised to 1024, one of 4000 stays. The name can thus come back even when the
  // application left no room for it, since takeObject also returns it to its caller.
  resolved.BufferSize = std::max(resolved.BufferSize, leastResolvedRoom);
  resolved.CodedCharSetId = KXCCSID_DEFAULT;
}

// Everything lies behind the descriptor, in the order in which it is sent.
void setOffsets(const Work* work, ObjectParts* object) {
  KXOD& sent = object->sent;
  // Offsets count from the start of the descriptor, and 0 stands for an absent array. With a
  // length of 400, records of 192 bytes and no responses, the records are at 400 and the object
  // string starts from 592.
  std::size_t offset = object->length;
  sent.ObjectRecOffset = object->records.Records != nullptr ? static_cast<std::int32_t>(offset) : 0;
  offset += recordsLength(object->records);
  sent.ResponseRecOffset = object->records.Responses != nullptr ? static_cast<std::int32_t>(offset) : 0;
  offset += responsesLength(object->records);

  // The result is the offset for the next text, so it has to agree with how addObject lays out the
  // texts.
  const std::int32_t selection =
      describeSentText(work, object->objectString, static_cast<std::int32_t>(offset), &sent.ObjectString);
  describeSentText(work, object->selectionString, selection, &sent.SelectionString);
  describeSentText(work, {}, 0, &sent.ResolvedObjectString);
}

}  // namespace

bool CopyODForFlow(VerbCall& call, bool latest, ObjectParts* object) {
  KXOD* descriptor = call.verb.Od;
  const RSES& session = *call.session;
  if (descriptor == nullptr) {
    call.refuse(KXRC_OBJECT_DESCRIPTOR_INVALID);
    return false;
  }
  // The application's own version has to be valid even if a newer one is sent.
  object->length = GetODLength(session, descriptor->Version, call.compCode, call.reason);
  if (object->length == 0) return false;
  if (ResolveODRecords(session, *descriptor, &object->records, call.compCode, call.reason) != KXRC_NONE)
    return false;

  // Members that the application's version lacks get their default values.
  object->sent = wholeCopy(*descriptor, KXOD KXOD_DEFAULT);
  // An older descriptor ends before these members, so they must not be read.
  if (descriptor->Version >= versionWithStrings) {
    object->objectString = stringText(descriptor, descriptor->ObjectString);
    object->selectionString = stringText(descriptor, descriptor->SelectionString);
  }
  latest = latest && session.ProtocolLevel >= levelOfResolvedStrings;
  // Has to be settled before setOffsets, as everything else starts behind the descriptor. A
  // version 2 descriptor gets the length of version 4 here.
  if (latest) object->length = wireLength<KXOD>(std::max(descriptor->Version, versionWithStrings));
  setOffsets(call.work, object);
  // Comes after setOffsets, which describes the resolved string as empty; here it gets its room.
  if (latest) useLatestVersion(&object->sent);
  return true;
}

void addObject(RequestParts& request, const ObjectParts& object) {
  request.structure(object.sent, object.length);
  request.bytes(object.records.Records, recordsLength(object.records));
  request.bytes(object.records.Responses, responsesLength(object.records));
  request.text(object.objectString);
  request.text(object.selectionString);
}

void skipObject(ReplyReader& reply, ObjectParts* object) {
  object->descriptorPlace = reply.skip(object->length);
  object->recordsPlace = reply.skip(recordsLength(object->records));
  object->responsesPlace = reply.skip(responsesLength(object->records));
  // The strings come back at the size that was sent, and are passed over without being copied.
  reply.skipText(object->objectString.size());
  reply.skipText(object->selectionString.size());
}

std::string_view takeObject(const ReplyReader& reply, const ObjectParts& object, KXOD* descriptor) {
  const char* wire = reply.at(object.descriptorPlace, object.length);
  // The wire form may be newer than the application's descriptor, so the resolved string is looked
  // up in this copy.
  const KXOD returned = readWire<KXOD>(wire, object.length);
  fromWire(wire, object.length, *descriptor);
  if (const std::size_t length = recordsLength(object.records))
    std::memcpy(object.records.Records, reply.at(object.recordsPlace, length), length);
  if (const std::size_t length = responsesLength(object.records))
    std::memcpy(object.records.Responses, reply.at(object.responsesPlace, length), length);
  if (descriptor->Version >= versionWithStrings)
    takeReturnedText(reply, object.descriptorPlace, returned.ResolvedObjectString, descriptor,
                     &descriptor->ResolvedObjectString);
  // Returned even if the application's version has no member for it; the open flow needs it as the
  // topic.
  return returnedText(reply, object.descriptorPlace, returned.ResolvedObjectString);
}

}  // namespace kx
