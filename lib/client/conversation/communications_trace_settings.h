// Which failures leave a trace file, and where.
#pragma once

#include <cstddef>
#include <string_view>

#include "platform/common/result_codes.h"

namespace kx {

struct Work;

// Whether the environment keeps failures with this reason from being traced.
bool rmsCommsTraceExcluded(ResultCode reason);
// Whether the environment asks for traces of this channel.
bool isChannelTraced(std::string_view channel);

// The name that the environment's pattern gives the file of a thread's session.
struct TraceFileName {
  static constexpr std::size_t longest = 2047;

  char text[longest + 1]{};
  std::size_t length = 0;
  std::size_t diagnosticPart = 0;  // the diagnostic directory, if the name begins with it
  bool isTooLong = false;
  bool isAppendedTo = false;

  void add(std::string_view part);
};

// The time is in the form of ctime.
TraceFileName traceFileName(const Work* work, std::string_view channel, std::string_view time);

}  // namespace kx
