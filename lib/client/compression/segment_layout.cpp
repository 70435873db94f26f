/*
 * Finds out which bytes of a segment are prefix, header data and message, and where the structures
 * lie that are coded as differences. The sender asks findHeaderData for the extent of the header;
 * the receiver calls findDeltaRegions on a header that is decoded but still holds differences.
 * Both must come to the same regions, so these are found from bytes that the differences leave
 * alone. exchangeDifferences and saveStructures then work on the regions, against structures that
 * both sides keep alike.
 */
#include "lib/client/compression/segment_layout.h"

#include <kxclient/kxi.h>

#include <algorithm>
#include <cstring>

#include "lib/client/compression/data_codes.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/flow_structure_lengths.h"
#include "lib/client/records/session_record.h"
#include "lib/wire/segment_header.h"
#include "lib/wire/structure_wire_forms.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::size_t messagePrefix = 48;
constexpr std::size_t messageHeader = 428;
constexpr std::size_t asyncMessagePrefix = 52;
constexpr std::size_t queueNameLength = 82;  // offset in an asynchronous message; the name follows
constexpr std::size_t identifierAndVersion = 8;
constexpr std::size_t lengthField = 4;  // of the buffer or the message, behind the structures

// Partners keep areas of the same size, and reckon with the same longest structures of a put. Anything longer
// needs a protocol level from which on they know it.
constexpr std::size_t longestPutStructures = 540;
static_assert(longestWireLength<KXMD> + longestWireLength<KXPMO> <= longestPutStructures);
// saveStructures copies as many bytes as a structure has on the wire; without these limits a
// longer one would run into what lies behind its place.
static_assert(longestWireLength<KXMD> <= sizeof(SavedStructures::PutDescriptor) &&
              longestWireLength<KXPMO> <= sizeof(SavedStructures::PutOptions) &&
              longestWireLength<KXMD> <= sizeof(SavedStructures::GetDescriptor) &&
              longestWireLength<KXGMO> <= sizeof(SavedStructures::GetOptions));

constexpr std::size_t roundedUp(std::size_t length) {
  // 81 becomes 84, and 84 stays.
  return (length + 3) & ~std::size_t{3};
}

// Lengths and counts are read from the segment; -1 would turn into a huge size without this.
std::size_t notNegative(std::int32_t value) {
  return static_cast<std::size_t>(std::max(value, 0));
}

constexpr std::uint8_t requestOf(std::uint8_t type) {
  // Lets one case serve a request and its reply. Types outside the range of replies come back
  // unchanged.
  const bool isReply = type >= replyTo(requestConnect) && type <= replyTo(requestSubscriptionRequest);
  return isReply ? type - replyTo(0) : type;
}

using LengthQuery = std::size_t (*)(const RSES&, std::int32_t, std::int32_t*, std::int32_t*);

// A structure of the first segment of a flow.
ResultCode measure(const RSES& session, const char* segment, std::size_t used, LengthQuery query,
                   std::size_t start, std::size_t* length) {
  // Identifier and version must be there before the version can be read. stateNotAllowed means
  // that the structure reaches beyond the segment, badDataReceived that the query rejected it;
  // findPutHeader depends on this difference.
  if (start + identifierAndVersion > used) return stateNotAllowed;
  std::int32_t version = 0;
  std::memcpy(&version, segment + start + sizeof version, sizeof version);
  std::int32_t compCode = KXCC_OK;
  std::int32_t reason = KXRC_NONE;
  *length = query(session, version, &compCode, &reason);
  if (compCode != KXCC_OK) return badDataReceived;
  return start + *length <= used ? rcOk : stateNotAllowed;
}

// The object descriptor of a put one, with its records and strings.
struct ObjectArea {
  std::size_t length = 0;
  std::size_t resolvedString = 0;  // travels at the end of the header data
  bool isRegular = true;           // the partner can compute its length
};

ResultCode measureObject(const RSES& session, const char* segment, std::size_t used, ObjectArea* area) {
  const auto code = measure(session, segment, used, GetODLength, verbHeaderLength, &area->length);
  if (code != rcOk) return code;
  // What the version lacks reads as zero.
  const auto object = readWire<KXOD>(segment + verbHeaderLength, area->length);
  // Each entry counts twice, as an object record and as a response record. The sum is not checked
  // against the segment here; measuring the structure behind it does that.
  if (object.RecsPresent > 0) {
    area->length += notNegative(object.RecsPresent) * (sizeof(KXObjectRecord) + sizeof(KXResponseRecord));
    area->isRegular = object.ObjectRecOffset != 0 && object.ResponseRecOffset != 0;
  }
  // Each string is filled to four bytes on its own: lengths 5 and 8 take 8 + 8 = 16.
  area->length += roundedUp(notNegative(object.ObjectString.StringLength)) +
                  roundedUp(notNegative(object.SelectionString.StringLength));
  const KXCHARV& resolved = object.ResolvedObjectString;
  area->resolvedString = roundedUp(notNegative(std::min(resolved.BufferSize, resolved.StringLength)));
  return rcOk;
}

// Two structures, one behind the other.
ResultCode findPair(const RSES& session, const char* segment, std::size_t used, std::size_t start,
                    LengthQuery optionsLength, std::size_t savedDescriptor, std::size_t savedOptions,
                    DeltaRegions& regions) {
  std::size_t length = 0;
  auto code = measure(session, segment, used, GetMDLength, start, &length);
  if (code != rcOk) return code;
  // Entered before the second structure is measured, so that decodeHeader can tell which one
  // failed. The first eight bytes are left out of the difference, or the receiver could not
  // measure the structure.
  regions[0] = {start, length, savedDescriptor, identifierAndVersion};
  start += length;
  code = measure(session, segment, used, optionsLength, start, &length);
  if (code != rcOk) return code;
  regions[1] = {start, length, savedOptions, identifierAndVersion};
  return rcOk;
}

ResultCode findPutRegions(const RSES& session, const char* segment, std::size_t used, std::size_t start,
                          DeltaRegions& regions) {
  return findPair(session, segment, used, start, GetPMOLength, offsetof(SavedStructures, PutDescriptor),
                  offsetof(SavedStructures, PutOptions), regions);
}

// Behind the put options lie their records.
std::size_t endOfRecords(const char* segment, const DeltaRegion& region) {
  const std::size_t end = region.start + region.length;
  const auto options = readWire<KXPMO>(segment + region.start, region.length);
  if (options.RecsPresent <= 0) return end;
  // The offset counts from the beginning of the options. If the records would end before the
  // structure does, the structure's end counts.
  const std::size_t responses = region.start + notNegative(options.ResponseRecOffset);
  return std::max(end, responses + notNegative(options.RecsPresent) * sizeof(KXResponseRecord));
}

// A put whose structures do not all fit into its first segment. Nothing is coded by differences then, and the
// partner recognises that by the segment's length: it is the largest there is.
HeaderData spannedHeader(const RSES& session, std::size_t used, std::uint8_t type) {
  xtr_parms("%s/_REPLY header spanned transmission segment",
            requestOf(type) == requestPut1 ? "KXPUT1" : "KXPUT");
  // Everything behind the prefix counts as header, so no message is left to code. Below the full
  // length the receiver could not tell that there are no differences, so the header then stays
  // plain.
  return {.length = used - verbHeaderLength, .regions = {}, .mayBeCoded = used == session.MaxSize};
}

ResultCode findPutHeader(const RSES& session, const char* segment, std::size_t used, const SegmentHeader& tsh,
                         HeaderData* header) {
  ObjectArea object;
  std::size_t start = verbHeaderLength;
  if (requestOf(tsh.Type) == requestPut1) {
    const auto code = measureObject(session, segment, used, &object);
    if (code != rcOk) return code;
    start += object.length;
    // Goes by the longest put structures, not by their real length: with a MaxSize of 4096, an
    // object area that ends at 3556 or later counts as spanned.
    if (!object.isRegular || start + longestPutStructures >= session.MaxSize) {
      *header = spannedHeader(session, used, tsh.Type);
      return rcOk;
    }
  }
  const auto code = findPutRegions(session, segment, used, start, header->regions);
  if (code == badDataReceived) return code;
  // Regions that reach beyond the segment are no error yet, as the put may go on in its next
  // segment.
  std::size_t end = used + 1;  // somewhere behind the segment
  if (code == rcOk) end = endOfRecords(segment, header->regions[1]) + object.resolvedString + lengthField;
  const bool isCut = end > used && (tsh.Flags1 & flowLast) == 0;
  // A header that just fills the largest segment counts as spanned as well, because the receiver
  // goes by the length alone and would take it for one.
  if (isCut || end >= session.MaxSize) {
    *header = spannedHeader(session, used, tsh.Type);
    return rcOk;
  }
  header->length = end - verbHeaderLength;
  // If the end still lies behind the segment, this was the last one of its flow and the rest
  // cannot follow.
  return end <= used ? rcOk : stateNotAllowed;
}

}  // namespace

bool isPut(std::uint8_t type) {
  return requestOf(type) == requestPut || requestOf(type) == requestPut1;
}

// The prefix is not coded, so the receiver can tell its length from type and flags before it
// decodes anything.
std::size_t prefixLength(std::uint8_t type, std::uint8_t flags) {
  if (type == segmentMessage) return messagePrefix;
  if (type == segmentAsyncMessage) return asyncMessagePrefix;
  if ((flags & flowFirst) == 0) return tshLength;
  switch (requestOf(type)) {
    case requestConnect:
    case requestOpen:
    case requestGet:
    case requestPut:
    case requestPut1:
    case requestStatus:
    case requestSubscribe: return verbHeaderLength;
    default: return tshLength;
  }
}

void exchangeDifferences(const SavedStructures& saved, const DeltaRegions& regions, char* segment) {
  constexpr std::uint32_t empty = 0;
  for (const DeltaRegion& region : regions) {
    const char* structure = reinterpret_cast<const char*>(&saved) + region.saved;
    // A saved structure that begins with four zero bytes is taken as not filled yet, and the new
    // one then goes over whole.
    if (region.length == 0 || std::memcmp(structure, &empty, sizeof empty) == 0) continue;
    rcmXorDelta(segment + region.start, structure, region.length, region.unchanged);
  }
}

// The segment must hold the plain structures here, not their differences. Behind a shorter
// structure the older bytes stay, on both sides alike.
void saveStructures(SavedStructures* saved, const DeltaRegions& regions, const char* segment) {
  for (const DeltaRegion& region : regions)
    std::memcpy(reinterpret_cast<char*>(saved) + region.saved, segment + region.start, region.length);
}

ResultCode findDeltaRegions(const RSES& session, const char* segment, std::size_t length,
                            DeltaRegions& regions) {
  const auto type = readSegmentHeader(segment, length).Type;
  switch (type) {
    case segmentMessage:
      regions[0] = {messagePrefix, messageHeader, 0, 0};
      return messagePrefix + messageHeader <= length ? rcOk : stateNotAllowed;
    case segmentAsyncMessage: {
      if (length <= queueNameLength) return stateNotAllowed;
      const auto name = static_cast<unsigned char>(segment[queueNameLength]);
      // A name length of 10 gives 82 + 1 + 10 = 93, rounded up to 96.
      const std::size_t start = roundedUp(queueNameLength + 1 + name);
      const auto code = measure(session, segment, length, GetMDLength, start, &regions[0].length);
      regions[0] = {start, regions[0].length, offsetof(SavedStructures, GetDescriptor), identifierAndVersion};
      return code;
    }
    case requestGet:
    case replyTo(requestGet):
      return findPair(session, segment, length, verbHeaderLength, GetGMOLength,
                      offsetof(SavedStructures, GetDescriptor), offsetof(SavedStructures, GetOptions),
                      regions);
    case requestPut:
    case replyTo(requestPut): return findPutRegions(session, segment, length, verbHeaderLength, regions);
    case requestPut1:
    case replyTo(requestPut1): {
      ObjectArea object;
      const auto code = measureObject(session, segment, length, &object);
      if (code != rcOk) return code;
      return findPutRegions(session, segment, length, verbHeaderLength + object.length, regions);
    }
    default: return rcOk;
  }
}

ResultCode findHeaderData(const RSES& session, const char* segment, std::size_t length, HeaderData* header) {
  const auto tsh = readSegmentHeader(segment, length);
  const std::size_t prefix = prefixLength(tsh.Type, tsh.Flags1);
  if (length < prefix) return stateNotAllowed;
  if (isPut(tsh.Type)) return findPutHeader(session, segment, length, tsh, header);
  const auto code = findDeltaRegions(session, segment, length, header->regions);
  if (code != rcOk) return code;
  const DeltaRegion& last = header->regions[1].length != 0 ? header->regions[1] : header->regions[0];
  // Segments without regions are header to their end, which leaves no message to code. For
  // segmentMessage the end is 48 + 428 = 476.
  std::size_t end = last.length != 0 ? last.start + last.length : length;
  if (requestOf(tsh.Type) == requestGet) end += lengthField;
  header->length = end - prefix;
  return end <= length ? rcOk : stateNotAllowed;
}

}  // namespace kx
