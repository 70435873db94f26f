/*
 * Maps the reason of a call to the state that its consumer gets, by searching a table of reason
 * ranges from the top.
 */
#include "lib/client/readahead/consumer_states.h"

#include "platform/common/result_codes.h"

namespace kx {
namespace {

// Both bounds are inclusive, and a row that names one reason gets it as last too: {KXCS_NONE,
// 2143, 2146} covers four reasons, {KXCS_NONE, 2031} just one.
struct Reasons {
  std::int32_t state;
  std::int32_t first;
  std::int32_t last = first;
};

// Those given by number are a queue manager's own, which the client never makes.
constexpr Reasons states[] = {
    {KXCS_NONE, KXRC_NONE},
    {KXCS_NONE, 2031},
    {KXCS_NONE, KXRC_NO_MSG_AVAILABLE},
    {KXCS_NONE, KXRC_TRUNCATED_ACCEPTED},
    {KXCS_NONE, KXRC_GET_CANCELLED},
    {KXCS_NONE, 2109, KXRC_CONVERTED_DATA_TOO_BIG},
    {KXCS_NONE, 2143, 2146},
    {KXCS_NONE, 2150},
    {KXCS_NONE, KXRC_QUEUE_MANAGER_QUIESCING},
    {KXCS_NONE, KXRC_CONVERTED_STRING_TOO_BIG},
    {KXCS_NONE, KXRC_CONNECTION_QUIESCING},
    {KXCS_NONE, 2209},
    {KXCS_NONE, 2241, 2245},
    {KXCS_NONE, 2272},
    {KXCS_NONE, 2494},
    {KXCS_SUSPENDED_TEMPORARILY, KXRC_GET_INHIBITED},
    {KXCS_SUSPENDED_UNTIL_ACTION, KXRC_UNIT_OF_WORK_BACKED_OUT},
    {KXCS_SUSPENDED_UNTIL_ACTION, 2024},
    {KXCS_SUSPENDED_UNTIL_ACTION, KXRC_NO_MESSAGE_UNDER_CURSOR},
    {KXCS_SUSPENDED_UNTIL_ACTION, 2062},
    {KXCS_SUSPENDED_UNTIL_ACTION, KXRC_TRUNCATED_NOT_ACCEPTED},
    {KXCS_SUSPENDED_UNTIL_ACTION, 2246},
    {KXCS_SUSPENDED_UNTIL_ACTION, 2255},
    {KXCS_SUSPENDED_UNTIL_ACTION, 2274},
    {KXCS_SUSPENDED_UNTIL_ACTION, 2297},
    {KXCS_SUSPENDED_UNTIL_ACTION, 2351, 2354},
    {KXCS_STOPPED, KXRC_CONNECTION_BROKEN},
    {KXCS_STOPPED, KXRC_QUEUE_MANAGER_STOPPING},
    {KXCS_STOPPED, KXRC_UNEXPECTED_ERROR},
    {KXCS_STOPPED, KXRC_CONNECTION_STOPPING},
    {KXCS_STOPPED, 2204},
    {KXCS_STOPPED, 2487},
    {KXCS_STOPPED, rcThreadEnded},
    {KXCS_STOPPED, resultCode(0x40406110)},
};

}  // namespace

// The first row that holds the reason decides, so a range added above another takes precedence
// where they overlap.
std::int32_t consumerStateOf(std::int32_t reason) {
  for (const Reasons& row : states)
    if (reason >= row.first && reason <= row.last) return row.state;
  // A reason in no row gives KXCS_SUSPENDED, so a new reason that should let the consumer go on
  // needs a row of its own.
  return KXCS_SUSPENDED;
}

}  // namespace kx
