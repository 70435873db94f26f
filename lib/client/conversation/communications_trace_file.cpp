/*
 * Writes the work area's ring of sent and received data to a text file when a conversation has
 * failed. rmsDumpCommsTrace first filters by reason and channel, then has the file name built,
 * opens the file and writes a head followed by the records from the oldest on. Each record gets a
 * title line and a dump in hexadecimal and characters. Whatever stops it on the way ends the dump
 * without a result for the caller.
 */
#include "lib/client/conversation/communications_trace_file.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <memory>

#include "lib/client/conversation/communications_trace_settings.h"
#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/channel/console_trace.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constexpr int probeSessionFailed = 101;

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

// ---- Lines ----

constexpr std::size_t bytesInLine = 20;
// Twenty bytes fill columns 0 to 43 with digits, since the last one starts at 2 * 19 + 19 / 4 =
// 42. The characters follow in columns 46 to 65.
constexpr std::size_t lineWidth = 69;
constexpr std::size_t characterColumn = 46;

void rmsWriteTraceLine(std::FILE* file, const char* text) {
  std::fprintf(file, "%s\n", text);
  // Flushed line by line, so that what is written so far survives if the process ends abruptly.
  std::fflush(file);
}

// Digits in groups of four bytes, then the same bytes as characters.
void rmsFormatDumpLine(const char* bytes, std::size_t count, char (&line)[lineWidth + 1]) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::memset(line, ' ', lineWidth);
  line[lineWidth] = '\0';
  for (std::size_t i = 0; i < count; ++i) {
    // Unsigned, or a byte from 0x80 up could become a negative index into the digits.
    const auto byte = static_cast<unsigned char>(bytes[i]);
    // The i / 4 adds a blank after every fourth byte: byte 5 goes to column 2 * 5 + 1 = 11.
    char* place = line + 2 * i + i / 4;
    place[0] = digits[byte >> 4];
    place[1] = digits[byte & 0xF];
    line[characterColumn + i] = byte >= ' ' && byte <= '~' ? bytes[i] : '.';
  }
}

void rmsDumpBytes(std::FILE* file, const char* bytes, std::size_t length) {
  // 45 bytes give lines of 20, 20 and 5; a length of 0 writes nothing.
  for (std::size_t at = 0; at < length; at += bytesInLine) {
    char line[lineWidth + 1];
    rmsFormatDumpLine(bytes + at, std::min(length - at, bytesInLine), line);
    rmsWriteTraceLine(file, line);
  }
}

// ---- The file ----

void writeHead(std::FILE* file, const Work* work, const char* channel, const char* time, ResultCode reason) {
  // Both pointers are followed unchecked; rmsDumpCommsTrace has tested them.
  const RSES& session = *work->pSess;
  const CONV& conversation = *session.Conversation;
  char text[256];
  std::snprintf(text, sizeof text, "Pid:%5d Tid:%-5u Ended at %s\n", getpid(), threadNumberOf(work), time);
  rmsWriteTraceLine(file, text);
  // The precisions bound the reading as well, so a field that is filled to its end needs no
  // terminator.
  std::snprintf(text, sizeof text, "Channel:%.20s\nQMgr   :%.48s", channel, work->Identity);
  rmsWriteTraceLine(file, text);
  if (!fieldText(session.PartnerQMgrName).empty()) {
    std::snprintf(text, sizeof text, "RemQMgr:%.48s", session.PartnerQMgrName);
    rmsWriteTraceLine(file, text);
  }
  if (session.Connection != nullptr && !fieldText(session.Connection->ApplicationName).empty()) {
    std::snprintf(text, sizeof text, "Appl   :%.28s", session.Connection->ApplicationName);
    rmsWriteTraceLine(file, text);
  }
  std::snprintf(text, sizeof text, "TraceId:%.20s\nPeer   :%.50s\nReason :%X\n", conversation.ChannelName,
                conversation.PeerName, static_cast<unsigned>(reason));
  rmsWriteTraceLine(file, text);
}

void writeRecords(std::FILE* file, const CommsTraceBuffer& buffer) {
  std::uint32_t offset = buffer.Oldest;
  // The test comes at the end because in a full ring the oldest record can start where the next
  // one is to go.
  do {
    CommsTraceRecord record;
    // Only the data may wrap around; the record header is read in one piece and must lie wholly
    // before the ring's end.
    std::memcpy(&record, buffer.ring() + offset, sizeof record);
    const bool isEmpty = record.Length == 0 || record.DataLength == 0;
    char text[100];
    std::snprintf(text, sizeof text, "%s%s Seq[%5d] %u bytes @%u%s", isEmpty ? " " : "  ",
                  record.Direction == segmentReceived ? "RECV" : "SEND", record.Sequence, record.DataLength,
                  offset, isEmpty ? " :Zero length entry detected" : "");
    rmsWriteTraceLine(file, text);
    // A record of length 0 would not move the offset, and the loop would never end.
    if (isEmpty) return;

    // The data may go on at the start of the ring.
    const std::uint32_t start = offset + sizeof record;
    // With a ring of 1000 bytes, data of 150 bytes from 900 on is dumped as 100 bytes there and 50
    // from the start.
    const std::uint32_t untilEnd = std::min(record.DataLength, buffer.Size - start);
    rmsDumpBytes(file, buffer.ring() + start, untilEnd);
    const std::uint32_t rest = record.DataLength - untilEnd;
    // More than a whole ring cannot be left over, so the length is wrong and reading on would
    // leave the buffer.
    if (rest > buffer.Size) return rmsWriteTraceLine(file, "  Data too large");
    rmsDumpBytes(file, buffer.ring(), rest);

    offset += record.Length;
    // The offset wraps to 0 on reaching the size, so it can never equal a NextFree that stands at
    // the size. In that case coming round to the oldest record ends the loop.
    if (offset >= buffer.Size) offset -= buffer.Size;
  } while (offset != buffer.NextFree && (buffer.NextFree < buffer.Size || offset != buffer.Oldest));
}

File openTraceFile(const TraceFileName& name) {
  // The directory is left out of what openDiagnosticFile gets; a name that does not begin with it
  // is opened as a whole.
  const int descriptor = name.diagnosticPart != 0 ? openDiagnosticFile(name.text + name.diagnosticPart)
                                                  : openPrivateFile(name.text);
  if (descriptor < 0) return nullptr;
  const bool isReady = name.isAppendedTo || ftruncate(descriptor, 0) == 0;
  std::FILE* file = isReady ? fdopen(descriptor, "a") : nullptr;
  // fdopen takes the descriptor over only if it succeeds. After that, closing the stream closes
  // both.
  if (file == nullptr) close(descriptor);
  return File(file);
}

}  // namespace

void rmsDumpCommsTrace(Work* work, const char channelName[20], ResultCode reason) {
  FunctionTrace trace(componentCommunications, conversationDumpCommsTrace);
  const RSES* session = work->pSess;
  if (work->CommsTrace == nullptr || session == nullptr || session->Conversation == nullptr) return;
  if (rmsCommsTraceExcluded(reason)) return;
  if (!cccIsEnvSet("KX_COMM_TRACE_NOFFST")) {
    // Comes before the channel is looked at, so a channel that is not traced still gets this
    // failure record, while an excluded reason gets none.
    xcsFFSTSFn({"communications_trace_file", __LINE__}, componentCommunications, conversationDumpCommsTrace,
               probeSessionFailed, reason);
  }

  const std::time_t now = std::time(nullptr);
  char time[26];
  if (ctime_r(&now, time) == nullptr) return;
  // ctime_r pads the day with a blank, and the day may become part of the file name: " 5" turns
  // into "05".
  if (time[8] == ' ') time[8] = '0';
  auto given = fieldText(channelName, 20);
  // The name ends at its first blank. If nothing is left, the channel goes by UNKNOWN, in the
  // filter as well as in the file.
  given = given.substr(0, given.find(' '));
  char channel[21] = "UNKNOWN";
  if (!given.empty()) channel[given.copy(channel, sizeof channel - 1)] = '\0';
  if (!isChannelTraced(channel)) return;

  const TraceFileName name = traceFileName(work, channel, time);
  if (name.isTooLong) return xtr_parms("The name of the comms trace file is too long: '%s'", name.text);
  const File file = openTraceFile(name);
  if (file == nullptr)
    return traceWithEcho(work, consoleConversations, "Can not open comms trace file '%s'", name.text);
  writeHead(file.get(), work, channel, time, reason);
  writeRecords(file.get(), *work->CommsTrace);
}

}  // namespace kx
