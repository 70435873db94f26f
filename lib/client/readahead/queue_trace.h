// Trace lines and dumps of proxy queues.
#pragma once

#include <cstdint>

#include "lib/client/readahead/proxy_queue.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {

template <typename... Values>
void traceQueue(const Work* work, const char* format, Values... values) {
  if (traceIsOn() || (work->Flags & workConsoleTrace) != 0) [[unlikely]]
    traceWithEcho(work, consoleReadAhead, format, values...);
}

// Bits of KX_PROXYQ_DEBUG_POINTS.
enum class DumpPoint : std::uint32_t {
  beforeAdd = 0x01,
  afterAdd = 0x02,
  beforeRemove = 0x04,
  afterRemove = 0x08,
  beforePurge = 0x10,
  afterPurge = 0x20,
  beforeFind = 0x40,
  deletion = 0x80,
};

// With the queue's mutex. KX_PROXYQ_DEBUG_TRACE says how much is shown.
void rpqTraceProxyQueue(const Work* work, const ProxyQueue& queue, DumpPoint point);

inline void dumpQueue(const Work* work, const ProxyQueue& queue, DumpPoint point) {
  if (traceIsOn()) rpqTraceProxyQueue(work, queue, point);
}

// A decimal number from the environment; text that is none gives 0.
std::int32_t numberFromEnvironment(const char* name, std::int32_t unset);

}  // namespace kx
