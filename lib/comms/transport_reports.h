// How the transports report what went wrong.
#pragma once

#include <cstdint>
#include <source_location>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "lib/client/records/conversation_results.h"
#include "platform/common/trace.h"

namespace kx {

// The channel's name, "????" before it has one.
std::string_view channelOrUnknown(const CONV* conversation);

// A call of the platform's that has failed.
struct FailedCall {
  std::string_view transport;
  std::string_view call;
  std::int32_t error;
  std::string_view partner{};
};

// Records the call with its error as both numbers, and gives the code back. A failure of the communications
// as such names no partner, and a partner that is not available is told with the channel in place of the
// call.
ResultCode reportCall(CONV* conversation, ResultCode code, const FailedCall& failed,
                      std::source_location place = std::source_location::current());

// What an operation answers: a failure also sets the caller's flag.
inline std::int32_t flagFailure(std::int32_t result, std::uint32_t* transferState) {
  if (result != 0) *transferState = 1;
  return result;
}

// For slots of a table that have no work to do.
template <typename... Arguments>
std::int32_t cciNullFunction(Arguments...) {
  return 0;
}

// The same for an operation that shows in the trace.
template <int function, typename... Arguments>
std::int32_t tracedNullFunction(Arguments...) {
  const FunctionTrace trace(componentCommunications, function);
  return 0;
}

}  // namespace kx
