#include "platform/common/trace.h"

#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>
#include <utility>

#include "platform/common/cancellation.h"
#include "platform/common/host_services.h"
#include "platform/common/toolkit_trace_switches.h"

namespace kx {

namespace {

// One writer at a time, so that lines stay whole and a dump stays together.
constinit std::mutex writerLock;

// Guarded by writerLock.
struct Writer {
  char fileName[1024]{};  // from ZVT_TRACE; empty = a file of this process in the diagnostic directory
  int descriptor = -1;
  bool opened = false;
  std::function<void(std::string_view)>* sink =
      nullptr;  // never an object of its own: threads trace until the end
} constinit writer;

void openTraceFile() {
  writer.opened = true;
  if (writer.fileName[0] != '\0') {
    writer.descriptor = openPrivateFile(writer.fileName);
    return;
  }
  char name[32];
  std::snprintf(name, sizeof name, "trace.%d.txt", static_cast<int>(getpid()));
  writer.descriptor = openDiagnosticFile(name);
}

void writeLine(std::string_view head, std::string_view text) {
  if (writer.sink != nullptr) {
    (*writer.sink)(std::string(head).append(text));
    return;
  }
  if (!writer.opened) openTraceFile();
  char lineEnd = '\n';
  const iovec parts[] = {{const_cast<char*>(head.data()), head.size()},
                         {const_cast<char*>(text.data()), text.size()},
                         {&lineEnd, 1}};
  // A trace that cannot be written is no reason to disturb the application.
  [[maybe_unused]] const auto written = writev(writer.descriptor, parts, 3);
}

// Time, thread number, trace identifier, component and function.
class LineHead {
 public:
  explicit LineHead(std::uint32_t identifier) {
    std::int64_t now;
    xcsQueryMTimeFn(&now);
    char time[formattedTimeSize];
    constexpr std::size_t dateLength = 11;
    const auto* thread = xihQueryThreadEntry2();
    length_ = std::snprintf(
        text_, sizeof text_, "%s %u %08X %u.%u ", xcsFormatMTime(now, time, sizeof time) + dateLength,
        thread != nullptr ? thread->threadNumber : 0, thread != nullptr ? thread->traceIdentifier : 0,
        identifier >> 10, identifier & 0x3FF);
  }
  operator std::string_view() const { return {text_, static_cast<std::size_t>(length_)}; }

 private:
  char text_[96];
  int length_;
};

void writeText(std::uint32_t identifier, std::string_view text) {
  const CancellationOff cancellationOff;
  const LineHead head(identifier);
  const std::lock_guard hold(writerLock);
  writeLine(head, text);
}

void writeDump(std::uint32_t identifier, std::string_view title, const void* data, std::size_t length) {
  const CancellationOff cancellationOff;
  const LineHead head(identifier);
  const std::lock_guard hold(writerLock);
  if (!title.empty()) writeLine(head, title);
  for (std::size_t offset = 0; data != nullptr && offset < length; offset += HexLine::bytes)
    writeLine(head, HexLine(data, length, offset));
}

std::uint32_t currentFunction() {
  const auto* thread = xihQueryThreadEntry2();
  if (thread == nullptr || thread->functions.depth() == 0) return 0;
  return thread->functions.stackAt(thread->functions.depth() - 1);
}

void applySwitch(std::string_view word) {
  constexpr std::string_view data = "data=";
  constexpr std::string_view file = "file=";
  if (word == "on") xihProcess.traceActive = true;
  if (word == "detail") xihProcess.traceDetail = true;
  if (word == "tls") traceToolkit = true;
  if (word.starts_with(data)) {
    std::int32_t length;
    word.remove_prefix(data.size());
    if (std::from_chars(word.data(), word.data() + word.size(), length).ec == std::errc())
      xihProcess.traceDataLength = length;
  } else if (word.starts_with(file)) {
    word.remove_prefix(file.size());
    if (word.size() < sizeof writer.fileName) word.copy(writer.fileName, word.size());
  }
}

}  // namespace

void readTraceSwitches() {
  // Other threads may write their first line as soon as the trace is on: they wait for the remaining
  // switches.
  const std::lock_guard hold(writerLock);
  const char* setting = secure_getenv("ZVT_TRACE");
  for (std::string_view rest = setting != nullptr ? setting : ""; !rest.empty();) {
    const auto word = rest.substr(0, rest.find(','));
    applySwitch(word);
    rest.remove_prefix(std::min(word.size() + 1, rest.size()));
  }
}

void setTraceSink(std::function<void(std::string_view line)> sink) {
  const bool wanted = static_cast<bool>(sink);
  {
    const std::lock_guard hold(writerLock);
    delete writer.sink;
    writer.sink = wanted ? new std::function(std::move(sink)) : nullptr;
  }
  xihProcess.traceActive = wanted;
  xtrEstablishTraceStatus();
}

// ---- Lines ----

HexLine::HexLine(const void* data, std::size_t length, std::size_t offset) {
  const auto* first = static_cast<const unsigned char*>(data) + offset;
  const auto count = std::min(bytes, length - offset);
  char* next = text_ + std::snprintf(text_, sizeof text_, "%08zX ", offset);
  for (std::size_t i = 0; i < bytes; ++i) {
    if (i % 4 == 0) *next++ = ' ';
    if (i < count)
      next += std::snprintf(next, 3, "%02X", first[i]);
    else
      next = std::fill_n(next, 2, ' ');
  }
  next = std::copy_n("  |", 3, next);
  next = std::transform(first, first + count, next, [](unsigned char byte) {
    return byte >= 0x20 && byte < 0x7F ? static_cast<char>(byte) : '.';
  });
  *next++ = '|';
  length_ = static_cast<std::size_t>(next - text_);
}

void traceFunctionEntry(std::uint32_t identifier) noexcept {
  writeText(identifier, "entry");
}

void traceFunctionExit(std::uint32_t identifier, ResultCode result) noexcept {
  char text[32];
  std::snprintf(text, sizeof text, "exit rc=%08X", static_cast<std::uint32_t>(result));
  writeText(identifier, text);
}

void xtr_parms(const char* format, ...) noexcept {
  if (!traceIsOn()) return;
  va_list values;
  va_start(values, format);
  char* text = nullptr;
  const int length = vasprintf(&text, format, values);
  va_end(values);
  if (length < 0) return;
  writeText(currentFunction(), {text, static_cast<std::size_t>(length)});
  std::free(text);
}

void xtr_FNC_text(int component, int function, std::string_view text) noexcept {
  if (traceIsOn()) writeText(functionIdentifier(component, function), text);
}

void xtr_FNC_data(int component, int function, std::string_view title, const void* data,
                  std::size_t length) noexcept {
  if (traceIsOn()) writeDump(functionIdentifier(component, function), title, data, length);
}

void xtr_text_api(int component, int function, std::string_view text) noexcept {
  xtr_FNC_text(component, function, text);
}

void xtr_data_api(int component, int function, const void* data, std::size_t length) noexcept {
  xtr_FNC_data(component, function, {}, data, length);
}

void xtr_data_detail(int component, int function, std::string_view title, const void* data,
                     std::size_t length) noexcept {
  if (xihProcess.traceDetail.load(std::memory_order_relaxed))
    xtr_FNC_data(component, function, title, data, length);
}

void xtr_comm2(int direction, const void* data, std::size_t length, const char* channel, const char* address1,
               const char* address2) noexcept {
  if (!traceIsOn()) return;
  const auto orNone = [](const char* text) { return text != nullptr ? text : "-"; };
  char title[512];
  std::snprintf(title, sizeof title, "%s %zu bytes, channel %s, %s, %s",
                direction == segmentSent ? "sent" : "received", length, orNone(channel), orNone(address1),
                orNone(address2));
  writeDump(currentFunction(), title, data, length);
}

// ---- Trace identifiers ----

std::uint32_t xcsGetNextTraceIdent() noexcept {
  static constinit std::atomic<std::uint32_t> last{0};
  return ++last;
}

void xcsSetTraceIdent(std::uint32_t identifier, int) noexcept {
  if (auto* thread = xihQueryThreadEntry2()) thread->traceIdentifier = identifier;
}

void xcsClearTraceIdent() noexcept {
  xcsSetTraceIdent(0, 0);
}

}  // namespace kx
