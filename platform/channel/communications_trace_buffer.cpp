/*
 * Keeps a thread's latest traffic in a ring of records and decides how much of it may be seen.
 * cciCommsTrace makes the ring at first use and asks tracedLength how many bytes may show; append
 * then drops old records until there is room and writes a header, the bytes shown and blanks for
 * the rest. The ring has no lock, so a work area must not be traced into by two threads at once.
 */
#include "platform/channel/communications_trace_buffer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

#include "platform/channel/secret_traffic.h"

namespace kx {
namespace {

// ---- What may be shown ----

constexpr std::uint32_t plainHeaderLength = 28;
constexpr std::uint32_t sharedHeaderLength = 36;  // "TSHM"
constexpr std::uint32_t segmentLengthOffset = 4;
// Counted back from the header's end: the part starts at 28 - 20 = 8 in the plain header and at 36
// - 20 = 16 in the shared one. Byte order and segment type are then its bytes 0 and 1 in both.
constexpr std::uint32_t commonHeaderPart = 20;  // both headers end alike, from the byte order on
constexpr char littleEndian = 2;
constexpr char securityMessage = 6;
constexpr std::uint32_t securityLengthField = 4;  // in front of the message
constexpr char connectionAuthentication = 10;
constexpr char xaOpen = '\xA3', xaClose = '\xA4';
constexpr std::uint32_t apiHeaderLength = 16;   // in front of their xa_info
constexpr std::uint32_t userLengthOffset = 16;  // in the authentication data, which the user follows
constexpr std::uint32_t userOffset = 24;
constexpr std::uint32_t longestUserShown = 1024;

bool beginsWith(const char* bytes, std::string_view ascii, std::string_view ebcdic) {
  const std::string_view eyeCatcher(bytes, 4);
  return eyeCatcher == ascii || eyeCatcher == ebcdic;
}

// The bytes 00 00 01 2C give 300 with the big end first, and 2C 01 00 00 give 300 with the small
// end first.
std::uint32_t readNumber(const char* bytes, bool smallEndFirst) {
  std::uint32_t number = 0;
  for (int i = 0; i < 4; ++i)
    number = number << 8 | static_cast<unsigned char>(bytes[smallEndFirst ? 3 - i : i]);
  return number;
}

std::uint32_t headerLengthOf(const char* segment, std::uint32_t length) {
  // The length is tested first, so that beginsWith reads only bytes that are there. The second
  // text is the same eye-catcher in EBCDIC.
  if (length >= plainHeaderLength && beginsWith(segment, "TSH ", "\xE3\xE2\xC8\x40"))
    return plainHeaderLength;
  if (length >= sharedHeaderLength && beginsWith(segment, "TSHM", "\xE3\xE2\xC8\xD4"))
    return sharedHeaderLength;
  return 0;
}

// Where the password of a connection authentication begins, an xa_info, or what a security exit says; the
// length for any other segment.
std::uint32_t secretOffset(int direction, const char* segment, std::uint32_t length) {
  const std::uint32_t header = headerLengthOf(segment, length);
  if (header == 0) return length;
  const char* common = segment + header - commonHeaderPart;
  if (common[1] == securityMessage) return std::min(length, header + securityLengthField);
  if (common[1] == xaOpen || common[1] == xaClose) return std::min(length, header + apiHeaderLength);
  // Bytes that end before the user length is complete, at 48 with a plain header, cannot reach the
  // password, which starts later still.
  if (common[1] != connectionAuthentication || length < header + userLengthOffset + 4) return length;
  // A received segment must also carry the eye-catcher to count as an authentication; for a sent
  // one the type is enough.
  if (direction == segmentReceived && !beginsWith(segment + header, "CAUT", "\xC3\xC1\xE4\xE3"))
    return length;

  const auto userLength = readNumber(segment + header + userLengthOffset, common[0] == littleEndian);
  // With a plain header and a user of 8 bytes the secret begins at 28 + 24 + 8 = 60. The cap on
  // the user length keeps a huge number in the segment from overflowing the sum.
  return std::min(length, header + userOffset + std::min(userLength, longestUserShown));
}

// Walks the segments in the bytes and stops at the first secret.
std::uint32_t shownLength(int direction, const char* bytes, std::uint32_t length) {
  // at never passes length, because a segment longer than the rest ends the walk, so the
  // subtraction cannot wrap.
  for (std::uint32_t at = 0; length - at >= plainHeaderLength;) {
    const std::uint32_t left = length - at;
    const auto secret = secretOffset(direction, bytes + at, left);
    if (secret < left) return at + secret;
    // This length has the big end first whatever byte order the segment names for its other
    // numbers.
    const auto segmentLength = readNumber(bytes + at + segmentLengthOffset, false);
    // A length of 0 would keep the walk on the same spot for ever, and behind a segment that goes
    // beyond these bytes there is no next header to look at.
    if (segmentLength < plainHeaderLength || segmentLength > left) break;
    at += segmentLength;
  }
  return length;
}

// ---- The ring ----

static_assert(sizeof(CommsTraceBuffer) == 16 && sizeof(CommsTraceRecord) == 16);

// The ring's size and every record's length are multiples of a record header, so no header ever wraps.
constexpr std::uint32_t wholeRecords(std::uint32_t bytes) {
  constexpr std::uint32_t unit = sizeof(CommsTraceRecord);
  // Rounds up to 16: a header with 5 bytes of data, 21 in all, takes 32.
  return (bytes + unit - 1) / unit * unit;
}

CommsTraceBuffer* newTraceBuffer(std::uint32_t size) {
  // At least 32 bytes, so that a record has room for some data beside its header.
  size = std::max<std::uint32_t>(wholeRecords(size), 2 * sizeof(CommsTraceRecord));
  void* storage = std::malloc(sizeof(CommsTraceBuffer) + size);
  if (storage == nullptr) return nullptr;
  auto* buffer = new (storage) CommsTraceBuffer{0, size, 0, 0};
  // One record that fills the ring: the first real one drops it.
  const CommsTraceRecord filler{size, 0, 0, 0, 0};
  std::memcpy(buffer->ring(), &filler, sizeof filler);
  return buffer;
}

std::uint32_t advance(const CommsTraceBuffer& buffer, std::uint32_t offset, std::uint32_t length) {
  offset += length;
  // One subtraction is enough, since the offset lies inside the ring and the length is at most its
  // size.
  return offset < buffer.Size ? offset : offset - buffer.Size;
}

void dropOldRecords(CommsTraceBuffer& buffer, std::uint32_t needed) {
  // Equal offsets give 0, a full ring; it is never empty, thanks to the filler. With Size 64,
  // Oldest 48 and NextFree 16 the sum is 96, so 32 bytes are free.
  std::uint32_t room = advance(buffer, buffer.Oldest, buffer.Size - buffer.NextFree);
  // Ends at the latest when everything is dropped, as append never needs more than the whole ring.
  while (room < needed) {
    CommsTraceRecord oldest;
    std::memcpy(&oldest, buffer.ring() + buffer.Oldest, sizeof oldest);
    buffer.Oldest = advance(buffer, buffer.Oldest, oldest.Length);
    room += oldest.Length;
  }
}

void putData(CommsTraceBuffer& buffer, std::uint32_t offset, const char* data, std::uint32_t length) {
  // With Size 64, offset 56 and 20 bytes, 8 go to the end and 12 to the start.
  const std::uint32_t untilEnd = std::min(length, buffer.Size - offset);
  std::memcpy(buffer.ring() + offset, data, untilEnd);
  std::memcpy(buffer.ring(), data + untilEnd, length - untilEnd);
}

void putBlanks(CommsTraceBuffer& buffer, std::uint32_t offset, std::uint32_t length) {
  const std::uint32_t untilEnd = std::min(length, buffer.Size - offset);
  std::memset(buffer.ring() + offset, ' ', untilEnd);
  std::memset(buffer.ring(), ' ', length - untilEnd);
}

void append(CommsTraceBuffer& buffer, int direction, const char* data, std::uint32_t length,
            std::uint32_t shown) {
  constexpr std::uint32_t header = sizeof(CommsTraceRecord);
  // Data too long for the ring loses its tail, not its beginning.
  length = std::min(length, buffer.Size - header);
  shown = std::min(shown, length);
  const CommsTraceRecord record{wholeRecords(header + length), length,
                                static_cast<std::uint16_t>(buffer.Recorded), 0,
                                static_cast<std::uint32_t>(direction)};

  dropOldRecords(buffer, record.Length);
  std::memcpy(buffer.ring() + buffer.NextFree, &record, header);
  const std::uint32_t start = advance(buffer, buffer.NextFree, header);
  putData(buffer, start, data, shown);
  putBlanks(buffer, advance(buffer, start, shown), length - shown);
  buffer.NextFree = advance(buffer, buffer.NextFree, record.Length);
  ++buffer.Recorded;
}

}  // namespace

std::uint32_t tracedLength(int direction, const char* segment, std::uint32_t end, std::uint32_t from) {
  const bool onlyHeader = tracedDataLength() == 0 || SecretTraffic::isUnderWay();
  const auto shown = onlyHeader ? headerLengthOf(segment, end) : shownLength(direction, segment, end);
  // If 60 bytes may show, a piece from 40 shows 20 of its own, and one from 80 shows none instead
  // of wrapping below zero.
  return std::max(shown, from) - from;
}

void cciCommsTrace(Work* work, const ConversationMemory* memory, int direction, const char* segment,
                   std::uint32_t end, std::uint32_t from) {
  if (memory->CommsTraceBufferSize <= 0 || end <= from) return;
  // The size is taken once: a later conversation on this thread writes into the same ring,
  // whatever size it asks for.
  if (work->CommsTrace == nullptr)
    work->CommsTrace = newTraceBuffer(static_cast<std::uint32_t>(memory->CommsTraceBufferSize));
  if (work->CommsTrace == nullptr) return;
  append(*work->CommsTrace, direction, segment + from, end - from,
         tracedLength(direction, segment, end, from));
}

void freeCommsTrace(Work* work) {
  std::free(work->CommsTrace);
  // Makes a second call harmless and lets the next trace start a new ring.
  work->CommsTrace = nullptr;
}

}  // namespace kx
