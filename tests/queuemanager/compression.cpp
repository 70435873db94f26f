#include "tests/queuemanager/compression.h"

#include <zlib.h>

#include <algorithm>

#include "tests/queuemanager/conversation.h"

namespace standin {

namespace {

enum Mark : std::uint8_t { HeaderIsCoded = 0x01, MessageIsCoded = 0x02, HasLengths = 0x04 };

// Follows the prefix of a flow's first segment.
struct Lengths {
  std::uint8_t messageStart[2];  // big-endian
  std::uint8_t reserved = 0;
  std::uint8_t messageCode;
};
static_assert(sizeof(Lengths) == 4);

enum OtherSegments : std::uint8_t { SegmentMessage = 4 };

constexpr int LowestLevel = 8;

// Where the last structures of each kind are saved. A whole message header lies over the first two.
constexpr std::size_t SavedPutDescriptor = 0;
constexpr std::size_t SavedPutOptions = 368;
constexpr std::size_t SavedGetDescriptor = 544;
constexpr std::size_t SavedGetOptions = 912;

Step verbOf(std::uint8_t type) {
  bool isReply = type >= FirstVerb + ReplyToVerb && type < FirstTransactionCall;
  return static_cast<Step>(isReply ? type - ReplyToVerb : type);
}

bool hasStructures(std::uint8_t type) {
  switch (verbOf(type)) {
    case Step::messageAhead:
    case Step::connect:
    case Step::open:
    case Step::get:
    case Step::put:
    case Step::putOne:
    case Step::status:
    case Step::subscribe: return true;
    default: return false;
  }
}

bool isPut(std::uint8_t type) {
  return verbOf(type) == Step::put || verbOf(type) == Step::putOne;
}

// What stays as it is at the start of a segment.
std::size_t prefixOf(const SegmentHeader& header) {
  if (header.type == SegmentMessage) return 48;
  if (header.type == SegmentMessageAhead) return 52;
  return (header.flags & FlagFirst) && hasStructures(header.type) ? FirstPart : sizeof header;
}

template <class T>
T read(std::span<const std::uint8_t> segment, std::size_t at) {
  expect(at + sizeof(T) <= segment.size(), "a compressed segment ends inside its structures");
  T value;
  std::memcpy(static_cast<void*>(&value), segment.data() + at, sizeof value);
  return value;
}

constexpr std::uint8_t Escape = 0xAB;
constexpr std::size_t ShortestRun = 4;
constexpr std::size_t LongestRun = 255;

void codeRuns(std::span<const std::uint8_t> plain, Bytes& out) {
  for (std::size_t i = 0; i < plain.size();) {
    std::uint8_t byte = plain[i];
    std::size_t run = 1;
    while (run < LongestRun && i + run < plain.size() && plain[i + run] == byte) ++run;
    if (byte == Escape) {
      out.insert(out.end(), 2 * run, Escape);
    } else if (run >= ShortestRun) {
      out.insert(out.end(), {Escape, byte, static_cast<std::uint8_t>(run)});
    } else {
      out.insert(out.end(), run, byte);
    }
    i += run;
  }
}

void decodeRuns(std::span<const std::uint8_t> coded, std::size_t room, Bytes& out) {
  std::size_t end = out.size() + room;
  for (std::size_t i = 0; i < coded.size(); ++i) {
    std::uint8_t byte = coded[i];
    std::size_t run = 1;
    if (byte == Escape) {
      expect(++i < coded.size(), "run-length coded data ends inside an escape");
      byte = coded[i];
      if (byte != Escape) {
        expect(++i < coded.size(), "run-length coded data ends inside an escape");
        run = coded[i];
        expect(run >= ShortestRun, "a run is too short to be coded");
      }
    }
    out.insert(out.end(), run, byte);
    expect(out.size() <= end, "run-length coded data is longer than a segment");
  }
}

void deflateMessage(std::span<const std::uint8_t> plain, int level, Bytes& out) {
  std::size_t start = out.size();
  uLongf length = compressBound(plain.size());
  out.resize(start + length);
  int result = compress2(out.data() + start, &length, plain.data(), plain.size(), level);
  expect(result == Z_OK, "a message cannot be compressed");
  out.resize(start + length);
}

void inflateMessage(std::span<const std::uint8_t> coded, std::size_t room, Bytes& out) {
  std::size_t start = out.size();
  uLongf length = room;
  out.resize(start + room);
  int result = uncompress(out.data() + start, &length, coded.data(), coded.size());
  expect(result == Z_OK, "a compressed message is damaged");
  out.resize(start + length);
}

std::int32_t versionAt(std::span<const std::uint8_t> segment, std::size_t structure) {
  return read<std::int32_t>(segment, structure + 4);
}

// The object descriptor of a put one, with its records and strings.
std::size_t objectLength(std::span<const std::uint8_t> segment) {
  auto count = [&](std::size_t field) {
    return static_cast<std::size_t>(std::max(0, read<std::int32_t>(segment, FirstPart + field)));
  };
  auto text = [&](std::size_t descriptor) {
    std::size_t length = count(descriptor + offsetof(StringDescriptor, length));
    return length + fillAfter(length);
  };
  std::int32_t version = versionAt(segment, FirstPart);
  std::size_t length = objectDescriptorLength(version, LowestLevel);
  if (version >= 2) {
    length +=
        count(offsetof(ObjectDescriptor, recsPresent)) * (sizeof(ObjectRecord) + sizeof(ResponseRecord));
  }
  if (version >= 4) {
    length +=
        text(offsetof(ObjectDescriptor, objectString)) + text(offsetof(ObjectDescriptor, selectionString));
  }
  return length;
}

std::size_t resolvedStringLength(std::span<const std::uint8_t> segment) {
  if (versionAt(segment, FirstPart) < 4) return 0;
  auto text = read<StringDescriptor>(segment, FirstPart + offsetof(ObjectDescriptor, resolvedObjectString));
  auto length = static_cast<std::size_t>(std::max(0, std::min(text.bufferSize, text.length)));
  return length + fillAfter(length);
}

// Of a put, and 0 without records.
std::size_t endOfRecords(std::span<const std::uint8_t> segment, std::size_t options) {
  if (versionAt(segment, options) < 2) return 0;
  auto count = read<std::int32_t>(segment, options + offsetof(PutOptions, recsPresent));
  auto responses = read<std::int32_t>(segment, options + offsetof(PutOptions, responseRecOffset));
  if (count <= 0 || responses <= 0) return 0;
  return options + static_cast<std::size_t>(responses) +
         static_cast<std::size_t>(count) * sizeof(ResponseRecord);
}

std::size_t endOfQueueName(std::span<const std::uint8_t> segment) {
  constexpr std::size_t NameLength = 82;
  std::size_t end = NameLength + 1 + read<std::uint8_t>(segment, NameLength);
  return end + fillAfter(end);
}

void writeLength(Bytes& segment) {
  std::uint32_t length = bigEndian(static_cast<std::uint32_t>(segment.size()));
  std::memcpy(segment.data() + offsetof(SegmentHeader, length), &length, sizeof length);
}

}  // namespace

std::vector<SegmentCoder::Structure> SegmentCoder::structuresOf(std::span<const std::uint8_t> segment) {
  constexpr std::size_t MessageHeader = 428;
  std::uint8_t type = headerOf(segment).type;
  if (type == SegmentMessage) return {{prefixOf(headerOf(segment)), MessageHeader, SavedPutDescriptor, 0}};
  if (type != SegmentMessageAhead && verbOf(type) != Step::get && !isPut(type)) return {};

  bool put = isPut(type);
  std::size_t at = FirstPart;
  if (verbOf(type) == Step::putOne) at += objectLength(segment);
  if (type == SegmentMessageAhead) at = endOfQueueName(segment);
  Structure descriptor{at, messageDescriptorLength(versionAt(segment, at)),
                       put ? SavedPutDescriptor : SavedGetDescriptor};
  if (type == SegmentMessageAhead) return {descriptor};
  at += descriptor.length;
  std::int32_t version = versionAt(segment, at);
  return {descriptor,
          {at, put ? putOptionsLength(version) : getOptionsLength(version),
           put ? SavedPutOptions : SavedGetOptions}};
}

// The message follows. Most requests are all header.
std::size_t SegmentCoder::headerEnd(std::span<const std::uint8_t> segment,
                                    const std::vector<Structure>& structures) {
  constexpr std::size_t Number = 4;  // of the buffer's or the message's bytes
  std::uint8_t type = headerOf(segment).type;
  if (structures.empty()) return segment.size();
  std::size_t end = structures.back().at + structures.back().length;
  if (type == SegmentMessage || type == SegmentMessageAhead) return end;
  if (isPut(type)) end = std::max(end, endOfRecords(segment, structures.back().at));
  if (verbOf(type) == Step::putOne) end += resolvedStringLength(segment);
  return end + Number;
}

void SegmentCoder::exchangeDifference(std::span<std::uint8_t> segment, const Structure& structure) const {
  expect(structure.at + structure.length <= segment.size(),
         "a compressed segment ends inside its structures");
  bool isEmpty = read<std::uint32_t>(saved_, structure.saved) == 0;
  for (std::size_t i = structure.from; i < structure.length && !isEmpty; ++i) {
    segment[structure.at + i] ^= saved_[structure.saved + i];
  }
}

void SegmentCoder::save(std::span<const std::uint8_t> segment, const Structure& structure) {
  std::memcpy(saved_.data() + structure.saved, segment.data() + structure.at, structure.length);
}

std::span<const std::uint8_t> SegmentCoder::decompress(std::span<const std::uint8_t> segment) {
  SegmentHeader header = headerOf(segment);
  if (header.compression == 0) return segment;
  bool first = header.flags & FlagFirst;
  std::size_t prefix = prefixOf(header);
  expect(segment.size() >= prefix, "a compressed segment is too short");
  expect(first == bool(header.compression & HasLengths),
         "the lengths of a compressed segment are not where they must be");
  expect(header.compression & (HeaderIsCoded | MessageIsCoded),
         "a segment is marked as compressed and is not");

  plain_.assign(segment.begin(), segment.begin() + static_cast<std::ptrdiff_t>(prefix));
  std::span<const std::uint8_t> message = first ? takeHeader(segment, prefix) : segment.subspan(prefix);
  takeMessage(message, header.compression & MessageIsCoded);
  if (isFilled_) plain_.resize(plain_.size() - plain_.size() % 4);
  expect(plain_.size() >= segment.size(), "a segment is longer than before its compression");
  return plain_;
}

// Returns what follows the header.
std::span<const std::uint8_t> SegmentCoder::takeHeader(std::span<const std::uint8_t> segment,
                                                       std::size_t prefix) {
  auto lengths = read<Lengths>(segment, prefix);
  std::size_t start = prefix + sizeof lengths;
  std::size_t end = static_cast<std::size_t>(lengths.messageStart[0] << 8 | lengths.messageStart[1]);
  expect(lengths.reserved == 0 && lengths.messageCode == messageCode_,
         "the lengths of a compressed segment are wrong");
  expect(end >= start && end <= segment.size(), "the header of a compressed segment has a wrong length");
  std::span<const std::uint8_t> coded = segment.subspan(start, end - start);
  if (!(headerOf(segment).compression & HeaderIsCoded)) {
    plain_.insert(plain_.end(), coded.begin(), coded.end());
    return segment.subspan(end);
  }

  expect(headerCode_ == SystemCompression, "a header is compressed though that was not agreed");
  decodeRuns(coded, maxSegmentSize_ - prefix, plain_);
  bool spanned = isPut(headerOf(segment).type) && plain_.size() == maxSegmentSize_;
  if (spanned) return segment.subspan(end);
  std::vector<Structure> structures = structuresOf(plain_);
  for (const Structure& structure : structures) {
    exchangeDifference(plain_, structure);
    save(plain_, structure);
  }
  expect(plain_.size() == headerEnd(plain_, structures), "a header is compressed with a part of the message");
  return segment.subspan(end);
}

void SegmentCoder::takeMessage(std::span<const std::uint8_t> coded, bool isCoded) {
  std::size_t room = maxSegmentSize_ - plain_.size();
  if (!isCoded) {
    plain_.insert(plain_.end(), coded.begin(), coded.end());
  } else if (messageCode_ == RunLengthCompression) {
    decodeRuns(coded, room + 3, plain_);  // the fill of a shared socket comes with it
  } else {
    expect(messageCode_ != NoCompression, "a message is compressed though that was not agreed");
    inflateMessage(coded, room, plain_);
  }
}

Bytes SegmentCoder::compress(Bytes reply) {
  bool agreed = headerCode_ != NoCompression || messageCode_ != NoCompression;
  if (!agreed || !hasStructures(headerOf(reply).type) || !holdsStructures(reply)) return reply;
  Bytes out;
  for (std::span<const std::uint8_t> rest = reply; !rest.empty();) {
    auto segment = rest.first(bigEndian(headerOf(rest).length));
    Bytes coded = compressSegment({segment.begin(), segment.end()});
    if (out.empty() && headerOf(coded).compression == 0) return reply;
    out.insert(out.end(), coded.begin(), coded.end());
    rest = rest.subspan(segment.size());
  }
  return out;
}

// Not where a verb fails, and not where a test has the reply cut into very short segments.
bool SegmentCoder::holdsStructures(const Bytes& reply) {
  auto first = std::span(reply).first(bigEndian(headerOf(reply).length));
  try {
    std::vector<Structure> structures = structuresOf(first);
    return structures.empty() || structures.back().at + structures.back().length <= first.size();
  } catch (const ProtocolError&) {
    return false;
  }
}

Bytes SegmentCoder::compressSegment(Bytes segment) {
  if (isFilled_) segment.resize(segment.size() + fillAfter(segment.size()));
  writeLength(segment);
  SegmentHeader header = headerOf(segment);
  std::size_t prefix = prefixOf(header);
  Bytes coded(segment.begin(), segment.begin() + static_cast<std::ptrdiff_t>(prefix));
  std::size_t message = header.flags & FlagFirst ? codeHeader(segment, prefix, coded) : prefix;
  codeMessage(std::span(segment).subspan(message), coded);
  if (!(headerOf(coded).compression & (HeaderIsCoded | MessageIsCoded))) return segment;
  writeLength(coded);
  return coded;
}

// Returns where the message begins.
std::size_t SegmentCoder::codeHeader(const Bytes& segment, std::size_t prefix, Bytes& out) {
  std::vector<Structure> structures = structuresOf(segment);
  std::size_t end = headerEnd(segment, structures);
  if (isPut(headerOf(segment).type) && end >= maxSegmentSize_) {
    structures.clear();
    end = segment.size();
  }
  end = std::min(end, segment.size());  // the reply to a put has no message

  Bytes difference = segment;
  for (const Structure& structure : structures) exchangeDifference(difference, structure);
  Bytes coded;
  codeRuns(std::span(difference).subspan(prefix, end - prefix), coded);
  bool shorter = headerCode_ == SystemCompression && coded.size() + sizeof(Lengths) <= end - prefix;
  std::span<const std::uint8_t> sent =
      shorter ? std::span<const std::uint8_t>(coded) : std::span(segment).subspan(prefix, end - prefix);
  if (shorter) {
    for (const Structure& structure : structures) save(segment, structure);
  }
  std::size_t messageStart = prefix + sizeof(Lengths) + sent.size();
  out.insert(out.end(), {static_cast<std::uint8_t>(messageStart >> 8),
                         static_cast<std::uint8_t>(messageStart), 0, messageCode_});
  out.insert(out.end(), sent.begin(), sent.end());
  out[offsetof(SegmentHeader, compression)] |= HasLengths | (shorter ? HeaderIsCoded : 0);
  return end;
}

void SegmentCoder::codeMessage(std::span<const std::uint8_t> message, Bytes& out) const {
  Bytes coded;
  if (messageCode_ == RunLengthCompression) codeRuns(message, coded);
  if (messageCode_ == FastCompression) deflateMessage(message, 3, coded);
  if (messageCode_ == HighCompression) deflateMessage(message, 7, coded);
  bool shorter = messageCode_ != NoCompression && coded.size() < message.size();
  if (shorter) {
    out.insert(out.end(), coded.begin(), coded.end());
    out[offsetof(SegmentHeader, compression)] |= MessageIsCoded;
  } else {
    out.insert(out.end(), message.begin(), message.end());
  }
}

}  // namespace standin
