/*
 * Reads the environment settings of the communications trace and answers three questions from
 * them: whether a reason is left out, whether a channel is traced, and what the file is called.
 * The settings are read at the first question and kept for the process. The name is built by
 * walking through a format, in which a percent sign and a letter stand for a value of the session,
 * the process or the time. Name parts go through TraceFileName::add, which guards the length.
 */
#include "lib/client/conversation/communications_trace_settings.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/transport_config.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Read once in the process.
struct TraceSettings {
  // The leading plus asks for appending and is not part of the name. Process 4711 and thread 3
  // give the diagnostic directory, then R4711_3.CDF, then the digit for the channel end, if any.
  char format[100] = "+%dR%p_%t.CDF%n";
  char channels[500]{};
  char include[500]{};
  char exclude[500]{};

  TraceSettings() {
    // It names a file, so it counts for nothing in a program that runs with the rights of another user.
    if (const char* value = secure_getenv("KX_COMM_TRACE_FORMAT"); value != nullptr)
      format[std::string_view(value).copy(format, sizeof format - 1)] = '\0';
    cccGetEnv("KX_COMM_TRACE_CHANNELS", channels, sizeof channels);
    cccGetEnv("KX_COMM_TRACE_INCLUDE", include, sizeof include);
    cccGetEnv("KX_COMM_TRACE_EXCLUDE", exclude, sizeof exclude);
  }
};

const TraceSettings& settings() {
  // A local static is initialized once even if several threads arrive together. Later changes to
  // the environment have no effect.
  static const TraceSettings read;
  return read;
}

struct Number {
  // Enough for the ten digits of 4294967295 and the terminator.
  char digits[12];
  explicit Number(std::uint32_t value) { std::snprintf(digits, sizeof digits, "%u", value); }
  // The view points into this object, so it may be used only while the Number lives, as in a call
  // that takes it as a temporary.
  operator std::string_view() const { return digits; }
};

// Names come from definitions and partners. They must not lead to another directory.
void addName(TraceFileName* file, std::string_view name) {
  for (const char character : name) file->add(character == '/' ? "_" : std::string_view(&character, 1));
}

void addDiagnosticDirectory(TraceFileName* file) {
  char directory[TraceFileName::longest + 1]{};
  std::int32_t length = sizeof directory;
  // Without the directory its slash is left out too, and the name goes on with the rest of the
  // format.
  if (xcsQueryValue(valueDiagnosticDirectory, directory, &length) != rcOk) return;
  const bool isFirst = file->length == 0;
  file->add(directory);
  file->add("/");
  // Stays 0 if anything precedes the directory, and openTraceFile then treats the name as an
  // ordinary path.
  if (isFirst) file->diagnosticPart = file->length;
}

// Both ends of a message channel may run on one machine, and in one program.
std::string_view endOfChannel(const Work* work) {
  const RSES& session = *work->pSess;
  if (session.Conversation->TransportType != transportTcp) return {};
  // A session without a definition counts as a client connection, which gets a digit only with
  // configPipelineAnyway.
  const std::int32_t type =
      session.Definition != nullptr ? session.Definition->Cd.ChannelType : KXCHT_CLIENT_CONNECTION;
  const bool isMessageChannel = type != KXCHT_CLIENT_CONNECTION && type != KXCHT_SERVER_CONNECTION;
  if (!isMessageChannel && (work->Configuration.Flags & configPipelineAnyway) == 0) return {};
  return (work->Flags & workCompressionSlot) != 0 ? "2" : "1";
}

void addPlaceholder(TraceFileName* file, char placeholder, const Work* work, std::string_view channel,
                    std::string_view time) {
  const RSES& session = *work->pSess;
  switch (placeholder) {
    case 'c': return addName(file, channel);
    case 'd': return addDiagnosticDirectory(file);
    case 'p': return file->add(Number(static_cast<std::uint32_t>(getpid())));
    case 't': return file->add(Number(threadNumberOf(work)));
    case 'i': return addName(file, fieldText(session.Conversation->PeerName));
    case 'm': return addName(file, fieldText(work->Identity));
    case 'r': return addName(file, fieldText(session.PartnerQMgrName));
    case 'n': return file->add(endOfChannel(work));
    // "Www Mmm dd hh:mm:ss yyyy"
    case 'M': return file->add(time.substr(4, 3));
    case 'D': return file->add(time.substr(8, 2));
    case 'H': return file->add(time.substr(11, 2));
    case 'I': return file->add(time.substr(14, 2));
    case 'S': return file->add(time.substr(17, 2));
    case 'Y': return file->add(time.substr(20, 4));
    // An unknown letter adds nothing, and neither does a doubled percent sign.
    default: return;
  }
}

}  // namespace

void TraceFileName::add(std::string_view part) {
  // A part is added whole or not at all. Since length never exceeds longest, the subtraction
  // cannot wrap. The flag stays set even if shorter parts still fit afterwards.
  if (part.size() > longest - length) {
    isTooLong = true;
    return;
  }
  length += part.copy(text + length, part.size());
}

bool rmsCommsTraceExcluded(ResultCode reason) {
  char digits[9];
  // Only the low 16 bits count, in capital hexadecimal digits without leading zeros: 0x20009208 is
  // looked up as 9208, so the lists must be written that way.
  std::snprintf(digits, sizeof digits, "%X", static_cast<unsigned>(reason) & 0xFFFF);
  const auto names = [&](const char* list) { return std::strstr(list, digits) != nullptr; };
  const TraceSettings& set = settings();
  // An include list decides alone; the exclude list is consulted only when there is none.
  return set.include[0] != '\0' ? !names(set.include) : names(set.exclude);
}

bool isChannelTraced(std::string_view channel) {
  const std::string_view channels = settings().channels;
  // An empty list means that every channel is traced.
  return channels.empty() || channels.find(channel) != std::string_view::npos;
}

TraceFileName traceFileName(const Work* work, std::string_view channel, std::string_view time) {
  TraceFileName file;
  std::string_view format = settings().format;
  file.isAppendedTo = format.starts_with('+');
  if (file.isAppendedTo) format.remove_prefix(1);
  while (!format.empty()) {
    // Without another percent sign find returns npos, and the minimum takes all that is left.
    const std::size_t plain = std::min(format.find('%'), format.size());
    file.add(format.substr(0, plain));
    format.remove_prefix(plain);
    if (format.size() > 1) addPlaceholder(&file, format[1], work, channel, time);
    // Drops the sign and its letter. A lone sign at the end is dropped without adding anything,
    // and an empty rest stays empty.
    format.remove_prefix(std::min<std::size_t>(format.size(), 2));
  }
  return file;
}

}  // namespace kx
