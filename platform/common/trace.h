// The trace: who calls what with which data, line by line, once it is switched on.
//
// The variable ZVT_TRACE holds the switches, separated by commas: on, detail, tls, data=N, file=NAME.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>

#include "platform/common/thread_context.h"

namespace kx {

// Components that trace.
inline constexpr int componentCommunications = 8;  // conversations, transports, TLS and multicast
inline constexpr int componentClient = 20;
inline constexpr int componentEntry = 32;  // entry tables and installation anchor

constexpr std::uint32_t functionIdentifier(int component, int function) {
  return (static_cast<std::uint32_t>(component) << 10) + static_cast<std::uint32_t>(function);
}

// Reads ZVT_TRACE, once in the process. Called by the first xcsInitialize.
void readTraceSwitches();

// Takes over the switches of the process for this thread: called at every verb and every received segment, so
// that a verb is traced whole or not at all.
inline void xtrEstablishTraceStatus() noexcept {
  if (auto* thread = xihQueryThreadEntry2())
    thread->traceActive = xihProcess.traceActive.load(std::memory_order_relaxed);
}

// True when lines of this thread are written. Ask before preparing something only for the trace.
inline bool traceIsOn() noexcept {
  if (!xihProcess.traceActive.load(std::memory_order_relaxed)) [[likely]]
    return false;
  const auto* thread = xihQueryThreadEntry2();
  return thread == nullptr || thread->traceActive;
}

inline bool threadSendsSecret() noexcept {
  const auto* thread = xihQueryThreadEntry2();
  return thread != nullptr && thread->sendsSecret;
}

// How much of a message's data this thread shows, as ProcessContext::traceDataLength tells it.
inline std::int32_t tracedDataLength() noexcept {
  return threadSendsSecret() ? 0 : xihProcess.traceDataLength.load();
}

void traceFunctionEntry(std::uint32_t identifier) noexcept;
void traceFunctionExit(std::uint32_t identifier, ResultCode result) noexcept;

// Stands at the top of a function: traces its entry and exit, and keeps the thread's function stack, which
// failure records show also when the trace is off.
class FunctionTrace {
 public:
  FunctionTrace(int component, int function) noexcept
      : thread_(xihQueryThreadEntry2()), identifier_(functionIdentifier(component, function)) {
    if (thread_ != nullptr) thread_->functions.enter(identifier_);
    if (traceIsOn()) traceFunctionEntry(identifier_);
  }
  ~FunctionTrace() {
    if (traceIsOn()) traceFunctionExit(identifier_, result_);
    if (thread_ != nullptr) thread_->functions.leave();
  }
  FunctionTrace(const FunctionTrace&) = delete;
  FunctionTrace& operator=(const FunctionTrace&) = delete;

  // The code that the exit line shows. Gives it back: return trace.result(code);
  ResultCode result(ResultCode code) noexcept { return result_ = code; }

 private:
  ThreadControlBlock* thread_;
  std::uint32_t identifier_;
  ResultCode result_ = rcOk;
};

// Each writes a line, or a titled dump, and does nothing while the trace is off. Without component and
// function the line belongs to the function that the thread is in.
[[gnu::format(printf, 1, 2)]] void xtr_parms(const char* format, ...) noexcept;
void xtr_FNC_text(int component, int function, std::string_view text) noexcept;
void xtr_FNC_data(int component, int function, std::string_view title, const void* data,
                  std::size_t length) noexcept;
void xtr_text_api(int component, int function, std::string_view text) noexcept;
void xtr_data_api(int component, int function, const void* data, std::size_t length) noexcept;
// Only with the switch "detail".
void xtr_data_detail(int component, int function, std::string_view title, const void* data,
                     std::size_t length) noexcept;

inline constexpr int segmentReceived = 300;
inline constexpr int segmentSent = 301;
// A segment on its way. The caller has cut the length so that no password shows; the texts may be null.
void xtr_comm2(int direction, const void* data, std::size_t length, const char* channel, const char* address1,
               const char* address2) noexcept;

// Identifiers that tag the lines of a thread; never 0, and never given twice in the process.
std::uint32_t xcsGetNextTraceIdent() noexcept;
void xcsSetTraceIdent(std::uint32_t identifier, int reserved) noexcept;
void xcsClearTraceIdent() noexcept;

// One line of a dump: offset, up to 16 bytes in hexadecimal, the same as characters.
class HexLine {
 public:
  static constexpr std::size_t bytes = 16;
  HexLine(const void* data, std::size_t length, std::size_t offset);
  operator std::string_view() const { return {text_, length_}; }

 private:
  char text_[80];
  std::size_t length_;
};

// Hands every line, without its line end, to the sink in place of the file, and switches the trace on for the
// process and the calling thread. An empty sink switches it off. The sink runs under the writer's lock and
// must not trace.
void setTraceSink(std::function<void(std::string_view line)> sink);

}  // namespace kx
