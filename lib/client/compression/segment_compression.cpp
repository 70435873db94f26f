/*
 * Shortens an outgoing segment in its own buffer. The header data is turned into differences to
 * the structures of the last coded header, coded by runs and put at the beginning of the staging
 * buffer; the message follows there, coded as the session chose. Only then does assemble overwrite
 * the segment, so up to that point it can still go out as it was. The saved structures change just
 * when a coded header is sent, because the receiving side replaces its own when it decodes one.
 */
#include "lib/client/compression/segment_compression.h"

#include <kxclient/kxi.h>

#include <algorithm>
#include <cstring>

#include "lib/client/compression/compression_functions.h"
#include "lib/client/compression/compression_sample.h"
#include "lib/client/compression/compression_state.h"
#include "lib/client/compression/data_codes.h"
#include "lib/client/records/channel_substate.h"
#include "lib/client/records/conversation_results.h"
#include "lib/wire/segment_header.h"

namespace kx {
namespace {

constexpr int levelFast = 3;
constexpr int levelHigh = 7;
constexpr std::size_t farthestMessageStart = 0xFFFF;  // the place for it has two bytes

constexpr int probeStructure = 3;
constexpr int probeLength = 5;
constexpr int probeMessageCode = 50;

// A segment on its way through the coders. A part that did not get shorter has the coded length 0.
struct OutgoingSegment {
  char* data;
  std::size_t length;
  std::size_t prefix = 0;
  bool isFirst = false;
  HeaderData header = {};
  std::size_t codedHeader = 0;
  // Both coded parts lie in the staging buffer, the message right behind the header.
  std::size_t codedMessage = 0;

  std::size_t messageStart() const { return prefix + header.length; }
  std::size_t messageLength() const { return length - messageStart(); }
  // A segment that is not coded at all keeps its form.
  bool isCoded() const { return codedHeader != 0 || codedMessage != 0; }
  // Later segments of a flow carry no compression header, so their message starts right behind the
  // prefix.
  std::size_t codedMessageStart() const {
    if (!isFirst) return prefix;
    return prefix + compressionHeaderLength + (codedHeader != 0 ? codedHeader : header.length);
  }
  std::size_t codedLength() const {
    return codedMessageStart() + (codedMessage != 0 ? codedMessage : messageLength());
  }
};

// The differences take the place of the structures while they are coded.
void codeHeader(const CompressionTurn& turn, OutgoingSegment* segment) {
  const bool isWanted = turn.choices().HeaderCode == KXCOMPRESS_SYSTEM;
  if (!isWanted) xtr_parms("Header compression not required");
  if (!isWanted || !segment->header.mayBeCoded || segment->header.length <= compressionHeaderLength) return;

  const SavedStructures& saved = turn.state().Saved;
  // The room is smaller than the plain header by the length of the compression header, so that
  // both together take no more than the plain header did.
  std::size_t coded = segment->header.length - compressionHeaderLength;
  exchangeDifferences(saved, segment->header.regions, segment->data);
  const auto code =
      rcmRLEEncode(segment->data + segment->prefix, turn.staging().data, segment->header.length, &coded);
  // Undone whether or not the coding worked: a plain header must go out as it was, and
  // saveStructures later copies the structures from this buffer.
  exchangeDifferences(saved, segment->header.regions, segment->data);
  if (code == rcOk) {
    segment->codedHeader = coded;
  } else {
    xtr_parms("Compression didn't save");
  }
}

ResultCode codeMessage(const CompressionTurn& turn, OutgoingSegment* segment) {
  const char* message = segment->data + segment->messageStart();
  const std::size_t length = segment->messageLength();
  const std::uint8_t choice = turn.choices().MessageCode;
  xtr_parms("CurMsgComp=%d", choice);
  if (length == 0 || choice == KXCOMPRESS_NONE) return rcOk;

  // The whole segment must get shorter.
  const std::size_t added = segment->isFirst && segment->codedHeader == 0 ? compressionHeaderLength : 0;
  if (length <= added + 1) return rcOk;
  // With an uncoded header the message has to earn the compression header, too. In a later segment
  // a message of 1000 bytes gets room for 999, so a result is at least one byte shorter.
  std::size_t coded = length - added - 1;
  char* staged = turn.staging().data + segment->codedHeader;
  int code = 0;
  switch (choice) {
    case KXCOMPRESS_RLE: code = rcmRLEEncode(message, staged, length, &coded); break;
    case KXCOMPRESS_ZLIB_FAST: code = rcmZlibCompress(message, staged, length, &coded, levelFast); break;
    case KXCOMPRESS_ZLIB_HIGH: code = rcmZlibCompress(message, staged, length, &coded, levelHigh); break;
    default:
      return segmentFailure(compressionCompressSegment, probeMessageCode, stateNotAllowed, segment->data,
                            segment->length, choice, length);
  }
  // A coder's failure, such as a lack of room, is no error here: the coded length stays 0 and the
  // message goes out plain.
  if (code == 0) segment->codedMessage = coded;
  return rcOk;
}

// Puts the coded parts into the segment, and moves the others to their new places.
void assemble(const CompressionTurn& turn, const OutgoingSegment& segment) {
  const char* staged = turn.staging().data;
  char* header = segment.data + segment.prefix + compressionHeaderLength;
  char* message = segment.data + segment.codedMessageStart();
  // At least one part is coded, so at most one of these two moves takes place. The header may move
  // up over the message, because that is already in the staging buffer.
  if (segment.isFirst && segment.codedHeader == 0)
    std::memmove(header, segment.data + segment.prefix, segment.header.length);
  if (segment.codedMessage == 0)
    std::memmove(message, segment.data + segment.messageStart(), segment.messageLength());
  std::memcpy(header, staged, segment.codedHeader);
  std::memcpy(message, staged + segment.codedHeader, segment.codedMessage);

  auto& marks = reinterpret_cast<unsigned char&>(segment.data[tshFlags2]);
  if (segment.codedHeader != 0) marks |= flowHeaderCompressed;
  if (segment.codedMessage != 0) marks |= flowDataCompressed;
  if (!segment.isFirst) return;
  marks |= flowCompressionHeader;
  // Counted from the segment's beginning and written high byte first: 291 becomes 01 23.
  const auto start = static_cast<std::uint16_t>(segment.codedMessageStart());
  xtr_parms("HeaderLength field set to %u", start);
  SegmentWriter lengths(segment.data + segment.prefix, compressionHeaderLength);
  lengths.u8(static_cast<std::uint8_t>(start >> 8));
  lengths.u8(static_cast<std::uint8_t>(start));
  lengths.u8(0);
  // Written even when the message stayed plain; flowDataCompressed tells the two cases apart.
  lengths.u8(turn.choices().MessageCode);
}

ResultCode compress(const RSES& session, const CompressionTurn& turn, OutgoingSegment* segment) {
  const auto tsh = readSegmentHeader(segment->data, segment->length);
  xtr_parms("Compressing SegmentType : 0x%.2X", tsh.Type);
  segment->isFirst = (tsh.Flags1 & flowFirst) != 0;
  segment->prefix = prefixLength(tsh.Type, tsh.Flags1);
  // In a shorter segment the message length would wrap around.
  ResultCode code = segment->length < segment->prefix ? stateNotAllowed : rcOk;
  if (code == rcOk && segment->isFirst)
    code = findHeaderData(session, segment->data, segment->length, &segment->header);
  if (code != rcOk) {
    return segmentFailure(compressionCompressSegment, code == badDataReceived ? probeStructure : probeLength,
                          code, segment->data, segment->length, segment->length, segment->messageStart());
  }
  xtr_parms("MessageLength:%zu TshUsed:%zu ExcludeLength:%zu RLELength:%zu", segment->messageLength(),
            segment->length, segment->prefix, segment->header.length);
  if (segment->isFirst) codeHeader(turn, segment);
  return codeMessage(turn, segment);
}

}  // namespace

std::int32_t rcmCompressSegment(Work* work, char* data, std::uint32_t* length) {
  FunctionTrace trace(componentCommunications, compressionCompressSegment);
  const ChannelSubstate substate(work, substateCompression);
  const CompressionTurn turn(work);
  if (turn.result() != rcOk) return trace.result(turn.result());
  RSES& session = *work->pSess;
  // Made after the turn, so that waiting for the lock is not timed.
  const CompressionSample sample(session, turn.state());

  OutgoingSegment segment{data, *length};
  const auto code = compress(session, turn, &segment);
  if (code != rcOk) return trace.result(code);
  session.StatusEntry->Compression.noteCodes(
      segment.codedHeader != 0 ? KXCOMPRESS_SYSTEM : KXCOMPRESS_NONE,
      segment.codedMessage != 0 ? turn.choices().MessageCode : KXCOMPRESS_NONE);
  std::size_t sent = segment.length;
  if (segment.codedMessage == 0) xtr_parms("Message compression not required");
  // The segment still has its plain form here, so leaving it needs no undoing. A start above
  // 0xFFFF does not fit into the compression header.
  if (!segment.isCoded() || segment.codedMessageStart() > farthestMessageStart) {
    xtr_parms("Removing compression fields as no compression performed");
  } else {
    sent = segment.codedLength();
    // Has to come before assemble, which writes over the plain structures.
    if (segment.codedHeader != 0) saveStructures(&turn.state().Saved, segment.header.regions, data);
    assemble(turn, segment);
  }
  if (session.ConvPerSocket != 0) {
    // 501 becomes 504. An uncoded segment is filled as well, so the buffer needs up to three bytes
    // of room behind a length that is not a multiple of four.
    const std::size_t filled = (sent + 3) & ~std::size_t{3};
    std::memset(data + sent, 0, filled - sent);
    sent = filled;
  }
  xtr_parms("Transmission length revised from %u to %zu bytes", *length, sent);
  *length = static_cast<std::uint32_t>(sent);
  sample.end(segment.length, sent);
  return rcOk;
}

}  // namespace kx
