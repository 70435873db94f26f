/*
 * Finds the variable parts of interface structures. For a structure in the application's memory,
 * an offset or an address becomes array pointers, and a refusal goes out through the completion
 * code and reason. For a descriptor in a block, each text and the object records are measured
 * against the length of the block, and what does not fit is left out. The descriptors made from a
 * block point into it, so the block must outlive them.
 */
#include "lib/client/flows/structure_records.h"

#include <algorithm>
#include <cstring>

#include "lib/client/records/session_record.h"
#include "lib/wire/structure_wire_forms.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// The reason to refuse the structure, or 0. The two members tell where its own array is.
template <typename Structure, typename Record>
std::int32_t findArrays(const RSES& session, const Structure& structure, std::int32_t versionRefused,
                        std::int32_t Structure::*offset, Record* Structure::*address,
                        RecordArrays<Record>* found) {
  *found = {};
  // An older structure ends in front of these fields.
  if (nativeLength<Structure>(structure.Version) <= offsetof(Structure, RecsPresent)) return KXRC_NONE;
  // Tested before the count, so a structure new enough to have these fields is refused on such a
  // session even with a count of 0.
  if ((session.Flags & sessionLaterVersions) == 0) return versionRefused;
  if (structure.RecsPresent == 0) return KXRC_NONE;
  if (structure.RecsPresent < 0) return KXRC_RECORD_COUNT_INVALID;
  // An offset and an address together are ambiguous. Neither of them passes here, and gives a null
  // array with a count above 0.
  if (structure.*offset != 0 && structure.*address != nullptr) return KXRC_OBJECT_RECORDS_INVALID;
  if (structure.ResponseRecOffset != 0 && structure.ResponseRecPtr != nullptr)
    return KXRC_RESPONSE_RECORDS_INVALID;
  *found = {structure.RecsPresent, recordsAt(&structure, structure.*offset, structure.*address),
            recordsAt(&structure, structure.ResponseRecOffset, structure.ResponseRecPtr)};
  return KXRC_NONE;
}

// Without a refusal the reason becomes 0 but the completion code is not touched, so a failure
// already in it stays.
std::int32_t answer(std::int32_t refusal, std::int32_t* compCode, std::int32_t* reason) {
  if (refusal != KXRC_NONE) *compCode = KXCC_FAILED;
  *reason = refusal;
  return refusal;
}

// The string with its text in the block; empty when it has no place there.
KXCHARV stringIn(char* block, std::int64_t length, KXCHARV string) {
  const KXCHARV none{nullptr, 0, 0, 0, string.CodedCharSetId};
  const std::int64_t room = length - string.StringOffset;
  // An offset equal to the length leaves a room of 0 and passes, but then only an empty string
  // fits.
  if (string.StringOffset <= 0 || room < 0) return none;

  char* text = block + string.StringOffset;
  // A negative length means text up to a null character. The search ends with the block, so text
  // without one gets the whole room.
  if (string.StringLength < 0) string.StringLength = static_cast<std::int32_t>(strnlen(text, room));
  // Both sizes must fit: in a block of 500 bytes, offset 480 leaves room for 20, so a text of 12
  // with a BufferSize of 24 is left out.
  if (std::max(string.BufferSize, string.StringLength) > room) return none;
  return {text, 0, string.BufferSize, string.StringLength, string.CodedCharSetId};
}

}  // namespace

std::int32_t ResolveODRecords(const RSES& session, KXOD& descriptor, ObjectRecords* records,
                              std::int32_t* compCode, std::int32_t* reason) {
  std::int32_t refusal = findArrays(session, descriptor, KXRC_OBJECT_DESCRIPTOR_INVALID,
                                    &KXOD::ObjectRecOffset, &KXOD::ObjectRecPtr, records);
  // Put options may have a count without arrays, but an object descriptor may not. The result is
  // emptied again, since records go only with a reason of 0.
  if (records->Count > 0 && records->Records == nullptr && records->Responses == nullptr) {
    *records = {};
    refusal = KXRC_RECORD_COUNT_INVALID;
  }
  return answer(refusal, compCode, reason);
}

std::int32_t ResolvePMORecords(const RSES& session, const KXPMO& options, PutMsgRecords* records,
                               std::int32_t* compCode, std::int32_t* reason) {
  return answer(findArrays(session, options, KXRC_PUT_OPTIONS_INVALID, &KXPMO::PutMsgRecOffset,
                           &KXPMO::PutMsgRecPtr, records),
                compCode, reason);
}

// The length is that of the whole block with its texts, not of the descriptor alone.
KXSD ResolveSDStrings(void* block, std::size_t length) {
  KXSD descriptor = readWire<KXSD>(block, length);
  for (KXCHARV* string : {&descriptor.ObjectString, &descriptor.SubName, &descriptor.SubUserData,
                          &descriptor.SelectionString, &descriptor.ResolvedObjectString})
    *string = stringIn(static_cast<char*>(block), static_cast<std::int64_t>(length), *string);
  return descriptor;
}

KXOD ResolveODStrings(void* block, std::size_t length) {
  char* start = static_cast<char*>(block);
  KXOD descriptor = readWire<KXOD>(block, length);
  for (KXCHARV* string :
       {&descriptor.ObjectString, &descriptor.SelectionString, &descriptor.ResolvedObjectString})
    *string = stringIn(start, static_cast<std::int64_t>(length), *string);

  // Worked out in 64 bits, since the count comes from the block and its product with the record
  // size could overflow 32 bits.
  const std::int64_t recordsEnd =
      descriptor.ObjectRecOffset + descriptor.RecsPresent * std::int64_t{sizeof(KXObjectRecord)};
  const bool hasRecords = descriptor.ObjectRecOffset > 0 && descriptor.RecsPresent > 0 &&
                          recordsEnd <= static_cast<std::int64_t>(length);
  descriptor.ObjectRecPtr =
      hasRecords ? reinterpret_cast<KXObjectRecord*>(start + descriptor.ObjectRecOffset) : nullptr;
  if (!hasRecords) descriptor.RecsPresent = 0;
  // The descriptor is now a copy away from the block, so offsets no longer count from it;
  // recordsAt would also prefer an offset to the address.
  descriptor.ObjectRecOffset = descriptor.ResponseRecOffset = 0;
  return descriptor;
}

}  // namespace kx
