// First-failure records: what a thread was doing when something went wrong that should not.
//
// Recording never fails for the caller, never ends the process, and may be done with locks held.
#pragma once

#include <cxxabi.h>

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "platform/common/thread_context.h"

namespace kx {

struct DumpArea {
  std::string_view title;
  const void* data;
  std::size_t length;
};

// The caller leaves secrets out of the dumps.
void xcsFFSTFn(SourcePlace place, int component, int function, int probe, ResultCode code,
               const MessageInserts& inserts = {}, std::initializer_list<DumpArea> dumps = {}) noexcept;

// The same without dumps.
inline void xcsFFSTSFn(SourcePlace place, int component, int function, int probe, ResultCode code,
                       const MessageInserts& inserts = {}) noexcept {
  xcsFFSTFn(place, component, function, probe, code, inserts);
}

// A record about another thread, or about all others for 0: its function stack, without interrupting it.
void xcsImpersonateThreadAndFFST(int component, int function, int probe, int option, std::uint32_t thread,
                                 int reserved) noexcept;

// ---- Dump routines: add a component's own state to every record ----

// Whoever records a failure may hold any lock, so a dump routine only tries the ones it wants.

inline constexpr std::uint32_t dumpTakesNoLock = 0x10;  // bit of DumpContext::flags

struct DumpContext {
  std::uint32_t flags;
  void (*write)(void* target, std::string_view text);
  void* target;
};

using DumpRoutine = ResultCode (*)(DumpContext& context);

// Registering the same component and index again replaces the routine.
ResultCode xcsRegComp(int component, int index, DumpRoutine dump, int reserved);
ResultCode xcsUnregComp(int component, int index);

[[gnu::format(printf, 2, 3)]] void xcsPrintf(DumpContext& context, const char* format, ...) noexcept;
void xcsDumpCB(DumpContext& context, std::string_view title, const void* data, std::size_t length) noexcept;

// ---- Exceptions in verbs ----

// Called in a catch block: records the exception and gives completion code 2 with 2071 when memory ran out,
// else 2195.
void xehExceptionHandler(std::int32_t* completionCode, std::int32_t* reason) noexcept;

// Runs the step. Exceptions end in it, with the codes above; only the end of the thread goes on, which C++
// shows as an exception without an object.
template <typename Step>
[[gnu::no_sanitize("null")]] void catchExceptions(std::int32_t* completionCode, std::int32_t* reason,
                                                  const Step& step) {
  try {
    step();
  } catch (abi::__forced_unwind&) {
    throw;
  } catch (...) {
    xehExceptionHandler(completionCode, reason);
  }
}

}  // namespace kx
