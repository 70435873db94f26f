/*
 * Turns a coded segment back into its plain form in the session's staging buffer, front to back:
 * the prefix as it is, then the header data, then the message. A decoded header still holds
 * differences, which are undone with the saved structures before the new ones replace these;
 * sender and receiver have to do this for the same headers in the same order. A segment with a
 * compression header but no coded part is put right in place, without lock or buffer. The caller's
 * pointer and length change only after a success.
 */
#include <kxclient/kxi.h>

#include <algorithm>
#include <cstring>

#include "lib/client/compression/compression_functions.h"
#include "lib/client/compression/compression_sample.h"
#include "lib/client/compression/compression_state.h"
#include "lib/client/compression/data_codes.h"
#include "lib/client/compression/segment_compression.h"
#include "lib/client/records/channel_substate.h"
#include "lib/client/records/conversation_results.h"
#include "lib/wire/segment_header.h"

namespace kx {
namespace {

constexpr int probeLengths = 0;
constexpr int probeHeader = 1;
constexpr int probeMessage = 2;
constexpr int probeBareHeader = 6;
constexpr int probeFirstStructure = 20;
constexpr int probeSecondStructure = 25;
constexpr int probeMessageCode = 60;

// A segment that came in, and what it becomes in the staging buffer.
struct Decoding {
  const char* received;
  std::size_t length;
  SegmentHeader tsh;
  const CompressionTurn& turn;
  std::size_t used = 0;  // of the staging buffer

  // The next part is written here, into at most room() bytes, and `used` is raised afterwards.
  char* end() const { return turn.staging().data + used; }
  std::size_t room() const { return turn.staging().size - used; }
  bool isFirst() const { return (tsh.Flags1 & flowFirst) != 0; }
  ResultCode fail(int probe, ResultCode code, std::size_t number1, std::size_t number2) const {
    return segmentFailure(compressionDecompressSegment, probe, code, received, length, number1, number2);
  }
};

ResultCode copyPlain(Decoding* segment, std::size_t from, std::size_t to) {
  const std::size_t length = to - from;
  // Checked before the copy, as the lengths come from the segment. `to` must not lie before
  // `from`, or the length wraps around.
  if (length > segment->room()) return segment->fail(probeLengths, badDataReceived, length, segment->room());
  std::memcpy(segment->end(), segment->received + from, length);
  segment->used += length;
  return rcOk;
}

// A put whose structures did not fit into one segment; its sender left them as they were.
bool isSpanned(const RSES& session, const Decoding& segment) {
  // The sender codes the header of such a segment just when the segment has the full length, so
  // the decoded length tells. On a shared socket that length is rounded down to a multiple of
  // four, 32766 to 32764.
  std::size_t largest = session.MaxSize;
  if (session.ConvPerSocket != 0) largest &= ~std::size_t{3};
  return isPut(segment.tsh.Type) && segment.used >= largest;
}

ResultCode decodeHeader(const RSES& session, Decoding* segment, std::size_t from, std::size_t to) {
  std::size_t decoded = segment->room();
  const auto code = rcmRLEDecode(segment->received + from, segment->end(), to - from, &decoded);
  if (code != rcOk) return segment->fail(probeHeader, code, to - from, segment->room());
  // The prefix is already in the buffer, so this is now the length from the segment's beginning
  // that isSpanned and findDeltaRegions need.
  segment->used += decoded;
  if (isSpanned(session, *segment)) {
    xtr_parms("KXPUT/1/_REPLY header spanned transmission segment");
    return rcOk;
  }
  DeltaRegions regions;
  char* plain = segment->turn.staging().data;
  // Works although the structures are still differences: their lengths are fixed or follow from
  // the version, which is sent unchanged.
  if (findDeltaRegions(session, plain, segment->used, regions) != rcOk) {
    // findPair enters the first region once it is measured, so an empty one means that the first
    // structure failed.
    const int probe = regions[0].length == 0 ? probeFirstStructure : probeSecondStructure;
    return segment->fail(probe, badDataReceived, segment->used, 0);
  }
  SavedStructures& saved = segment->turn.state().Saved;
  // The differences refer to the older structures, so these may be replaced only after this step.
  exchangeDifferences(saved, regions, plain);
  saveStructures(&saved, regions, plain);
  return rcOk;
}

ResultCode decodeMessage(Decoding* segment, std::size_t from) {
  const std::size_t length = segment->length - from;
  xtr_parms("Compressed message data (%zu bytes)", length);
  if (length == 0) return rcOk;
  if ((segment->tsh.Flags2 & flowDataCompressed) == 0) {
    xtr_parms("Message decompression not required");
    return copyPlain(segment, from, segment->length);
  }
  const char* message = segment->received + from;
  std::size_t decoded = segment->room();
  // The session's choice decides; the code byte in the compression header is not read.
  const std::uint8_t choice = segment->turn.partnersMessageCode();
  int code = 0;
  switch (choice) {
    case KXCOMPRESS_RLE: code = rcmRLEDecode(message, segment->end(), length, &decoded); break;
    case KXCOMPRESS_ZLIB_FAST:
    case KXCOMPRESS_ZLIB_HIGH: code = rcmZlibUncompress(message, segment->end(), length, &decoded); break;
    default: return segment->fail(probeMessageCode, stateNotAllowed, choice, length);
  }
  if (code != 0) return segment->fail(probeMessage, code, length, segment->room());
  segment->used += decoded;
  xtr_parms("Uncompressed message data (%zu bytes)", decoded);
  return rcOk;
}

ResultCode decode(const RSES& session, Decoding* segment) {
  const std::size_t prefix = prefixLength(segment->tsh.Type, segment->tsh.Flags1);
  const bool isFirst = segment->isFirst();
  const bool hasLengths = (segment->tsh.Flags2 & flowCompressionHeader) != 0;
  const bool isHeaderCoded = (segment->tsh.Flags2 & flowHeaderCompressed) != 0;
  const std::size_t headerStart = prefix + (isFirst ? compressionHeaderLength : 0);
  // A first segment has a compression header and later ones have none, and header data is in the
  // first alone. Marks that say otherwise end the decoding before anything is copied.
  if (segment->length < headerStart || hasLengths != isFirst || (isHeaderCoded && !isFirst))
    return segment->fail(probeLengths, stateNotAllowed, segment->length, headerStart);
  if (const auto code = copyPlain(segment, 0, prefix); code != rcOk) return code;
  xtr_parms(isFirst ? "FIRST NewTsh(%p) ExcludeLength(%zu)" : "NewTsh(%p)ExcludeLength(%zu)",
            static_cast<const void*>(segment->turn.staging().data), prefix);

  std::size_t messageStart = prefix;
  if (isFirst) {
    // The compression header is left out of the copy, so its mark goes, too.
    segment->turn.staging().data[tshFlags2] &= static_cast<char>(~flowCompressionHeader);
    SegmentReader lengths(segment->received + prefix, compressionHeaderLength, byteOrderBigEndian);
    messageStart = lengths.u16();
    // The start was read from the segment. A value before the header's start or behind the
    // segment's end would make the lengths computed from it wrap around.
    if (messageStart < headerStart || messageStart > segment->length)
      return segment->fail(probeLengths, stateNotAllowed, messageStart, headerStart);
    if (!isHeaderCoded) xtr_parms("Header decompression not required");
    const auto code = isHeaderCoded ? decodeHeader(session, segment, headerStart, messageStart)
                                    : copyPlain(segment, headerStart, messageStart);
    if (code != rcOk) return code;
  }
  return decodeMessage(segment, messageStart);
}

// The sender reserved the place and then found nothing worth coding.
ResultCode removeBareHeader(char* segment, const SegmentHeader& tsh, std::uint32_t* length) {
  xtr_parms("Just removing CSH for SegmentType : 0x%x", tsh.Type);
  const std::size_t prefix = prefixLength(tsh.Type, flowFirst);
  const std::size_t end = prefix + compressionHeaderLength;
  if (*length < end)
    return segmentFailure(compressionDecompressSegment, probeBareHeader, stateNotAllowed, segment, *length,
                          *length, prefix);
  segment[tshFlags2] &= static_cast<char>(~flowCompressionHeader);
  // The rest moves down over the compression header; the two ranges may overlap, hence memmove.
  std::memmove(segment + prefix, segment + end, *length - end);
  *length -= compressionHeaderLength;
  return rcOk;
}

ResultCode decompress(Work* work, char** data, std::uint32_t* length) {
  const ChannelSubstate substate(work, substateCompression);
  const auto tsh = readSegmentHeader(*data, *length);
  // No coded part is marked, so neither the lock nor the staging buffer is needed.
  if ((tsh.Flags2 & flowCompressed) == flowCompressionHeader) return removeBareHeader(*data, tsh, length);
  const CompressionTurn turn(work);
  if (turn.result() != rcOk) return turn.result();
  const RSES& session = *work->pSess;
  const CompressionSample sample(session, turn.state());
  xtr_parms("Decompressing SegmentType : 0x%.2X", tsh.Type);

  Decoding segment{*data, *length, tsh, turn};
  if (const auto code = decode(session, &segment); code != rcOk) return code;
  // On a shared socket the fill of the coded segment has been decoded, too.
  if (session.ConvPerSocket != 0) segment.used &= ~std::size_t{3};
  // A segment of 1000 bytes that was coded into 501 arrives with 504; decoding its runs gives
  // 1003, and the rounding leads back to 1000. This relies on plain lengths that are multiples of
  // four.
  xtr_parms("ConvPerSocket(%u) NewTshUsed(%zu)", session.ConvPerSocket, segment.used);
  const bool isMessageCoded = (tsh.Flags2 & flowDataCompressed) != 0;
  session.StatusEntry->Compression.noteCodes(
      (tsh.Flags2 & flowHeaderCompressed) != 0 ? KXCOMPRESS_SYSTEM : KXCOMPRESS_NONE,
      isMessageCoded ? turn.partnersMessageCode() : KXCOMPRESS_NONE);
  xtr_parms("Transmission length increase from %u to %zu bytes", *length, segment.used);
  // Needs the coded length, so it comes before `*length` is overwritten.
  sample.end(segment.used, *length);
  *data = turn.staging().data;
  *length = static_cast<std::uint32_t>(segment.used);
  return rcOk;
}

}  // namespace

std::int32_t rcmDecompressSegment(Work* work, char** segment, std::uint32_t* length) {
  FunctionTrace trace(componentCommunications, compressionDecompressSegment);
  xtr_parms("*ppTsh(%p) *pTshUsed(%u)", static_cast<void*>(*segment), *length);
  const auto code = decompress(work, segment, length);
  xtr_parms("*ppTsh(%p) *pTshUsed(%u)", static_cast<void*>(*segment), *length);
  return trace.result(code);
}

}  // namespace kx
