#include "lib/client/conversation/segment_trace.h"

#include <cstdio>
#include <cstring>
#include <mutex>
#include <span>
#include <string>

#include "lib/wire/segment_reader.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr const char* unknownType = "????       ";

constexpr const char* controlNames[] = {"INITIAL    ", "RESYNC     ", "RESET      ", "MESSAGE    ",
                                        "STATUS     ", "SECURITY   ", "PING       ", "USERID     ",
                                        "HEARTBEAT  ", "CONAUTH    ", "RENEGOTIATE", "SOCKET_ACT ",
                                        "ASYNC MSG  ", "REQ_MSG    ", "NOTIFY     ", "MC_STATUS  "};

constexpr const char* requestNames[] = {">KXCONN    ", ">KXDISC    ", ">KXOPEN    ", ">KXCLOSE   ",
                                        ">KXGET     ", ">KXPUT     ", ">KXPUT1    ", ">KXSET     ",
                                        ">KXINQ     ", ">KXCMIT    ", ">KXBACK    ", ">SPI       ",
                                        ">KXSTAT    ", ">KXSUB     ", ">KXSUBRQ   "};

constexpr const char* replyNames[] = {"<KXCONN    ", "<KXDISC    ", "<KXOPEN    ", "<KXCLOSE   ",
                                      "<KXGET     ", "<KXPUT     ", "<KXPUT1    ", "<KXSET     ",
                                      "<KXINQ     ", "<KXCMIT    ", "<KXBACK    ", "<SPI       ",
                                      "<KXSTAT    ", "<KXSUB     ", "<KXSUBRQ   "};

// Requests and replies share them.
constexpr const char* transactionNames[] = {">XAStart   ", ">XAEnd     ", ">XAOpen    ", ">XAClose   ",
                                            ">XAPrepare ", ">XACommit  ", ">XARollback", ">XAForget  ",
                                            ">XARecover ", ">XAComplete"};

template <std::size_t Count>
const char* nameIn(const char* const (&names)[Count], std::uint8_t type, std::uint8_t first) {
  return type >= first && type - first < static_cast<int>(Count) ? names[type - first] : nullptr;
}

bool isMemberHeader(const char* segment, std::uint32_t length) {
  return length >= tshmLength &&
         (std::memcmp(segment, "TSHM", 4) == 0 || std::memcmp(segment, "\xE3\xE2\xC8\xD4", 4) == 0);
}

struct FlagLetter {
  std::uint8_t bit;
  char letter;
};
constexpr FlagLetter firstFlags[] = {{0x01, 'c'}, {0x02, 'e'}, {0x04, 'r'}, {0x08, 'X'},
                                     {0x10, 'f'}, {0x20, 'l'}, {0x40, 'a'}, {0x80, 'D'}};
constexpr FlagLetter secondFlags[] = {{0x01, 'H'}, {0x02, 'M'}, {0x04, 'C'}, {0x08, 'i'}, {0x10, 'n'}};

void addLetters(std::string* line, std::uint8_t flags, std::span<const FlagLetter> letters) {
  for (const auto& [bit, letter] : letters)
    if ((flags & bit) != 0) *line += letter;
}

// The fields that a type of segment is watched for, as far as the segment holds them.
void addFields(std::string* line, std::uint8_t type, SegmentReader reader) {
  const auto word = [&reader](std::size_t offset) {
    reader.seek(offset);
    return std::to_string(reader.s32());
  };
  const auto add = [&](const char* name, std::size_t offset) {
    if (reader.holds(offset, 4)) *line += std::string(name) + "(" + word(offset) + ") ";
  };
  const auto halfWord = [&reader](std::size_t offset) {
    reader.seek(offset);
    return static_cast<std::int16_t>(reader.u16());
  };
  switch (type) {
    case segmentNotify:
      add("NC", 36);
      add("NV", 40);
      break;
    case segmentAsyncMessage: {
      if (!reader.holds(48, 2)) break;
      const auto index = halfWord(48);
      *line += "SI(" + std::to_string(index) + ") ";
      if (index == 0) add("RC", 52);
      break;
    }
    case segmentSocketAction:
      if (reader.holds(36, 12)) *line += "AT(" + word(36) + ":" + word(40) + "," + word(44) + ") ";
      break;
    case segmentRequestMessages:
      add("QS", 56);
      add("RF", 60);
      break;
    case segmentMulticastStatus:
      if (reader.holds(28, 2)) *line += "MF(" + std::to_string(halfWord(28)) + ") ";
      break;
    default: break;
  }
}

constinit std::mutex lineLock;

}  // namespace

const char* rmsSegmentTypeName(std::uint8_t type) {
  for (const char* name :
       {nameIn(controlNames, type, segmentInitial), nameIn(requestNames, type, requestConnect),
        nameIn(replyNames, type, replyTo(requestConnect)), nameIn(transactionNames, type, requestXaStart),
        nameIn(transactionNames, type, replyTo(requestXaStart))})
    if (name != nullptr) return name;
  return unknownType;
}

void rmsTraceSegment(int component, int function, const Work* work, bool sent, const char* segment,
                     std::uint32_t length) {
  std::uint32_t conversationId = 0;
  std::uint32_t requestId = 0;
  const char* header = segment;
  if (isMemberHeader(segment, length)) {
    SegmentReader identifiers(segment, length);
    identifiers.seek(8);
    conversationId = identifiers.u32BigEndian();
    requestId = identifiers.u32BigEndian();
    header += tshmLength - tshLength;
  }
  const auto byteAt = [header](std::size_t offset) { return static_cast<std::uint8_t>(header[offset]); };
  const auto type = byteAt(tshSegmentType);

  char unitOfWork[17];
  for (int i = 0; i < 8; ++i) std::snprintf(unitOfWork + 2 * i, 3, "%02X", byteAt(tshUnitOfWork + i));
  char start[128];
  std::snprintf(start, sizeof start, "[%2u%s][%2u,%2u]%s %s [%5u] UOW[%s] ", threadNumberOf(work),
                (work->Flags & workCompressionSlot) != 0 ? "s" : " ", conversationId, requestId,
                sent ? "-->" : "<--", rmsSegmentTypeName(type), length, unitOfWork);

  std::string line = start;
  addFields(&line, type, {header, length - static_cast<std::size_t>(header - segment), byteAt(tshByteOrder)});
  addLetters(&line, byteAt(tshFlags1), firstFlags);
  addLetters(&line, byteAt(tshFlags2), secondFlags);

  std::lock_guard hold(lineLock);
  xtr_FNC_text(component, function, line);
  std::printf("%s\n", line.c_str());
  std::fflush(stdout);
}

}  // namespace kx
