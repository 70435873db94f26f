/*
 * Translates the internal result code that ended a connect into the reason code that the
 * application sees. Two codes are compared whole, the others are looked up by message number in a
 * table, and what is found nowhere counts as an unavailable queue manager.
 */
#include "lib/client/connection/connect_reasons.h"

#include <kxclient/kxi.h>

#include <algorithm>
#include <initializer_list>

namespace kx {
namespace {

// The table holds message numbers without these bits, so the lookup takes them off with an
// exclusive or: 0x20009520 becomes 0x9520 and gives KXRC_CHANNEL_UNKNOWN. A code that lacks the
// bits gains them instead and matches no row.
constexpr ResultCode errorSeverity = resultCode(0x20000000);

// Failures that have no message.
constexpr ResultCode certificateMissing = resultCode(0x20809632);
constexpr ResultCode channelFailed = resultCode(0x20805214);

// Numbers of messages, by the reason that stands for them; for all others that is 2059.
constexpr struct {
  // The rows are searched from the top and the first hit counts, so a number belongs in one row.
  std::int32_t reason;
  std::initializer_list<ResultCode> messages;
} reasons[] = {
    {KXRC_CONNECTION_BROKEN, {0x9288}},
    {KXRC_NOT_ALLOWED_HERE, {0x9619}},
    {KXRC_STORAGE_SHORTAGE, {0x9211}},
    {KXRC_RESOURCE_UNAVAILABLE, {0x9233}},
    {KXRC_TLS_KEY_REPOSITORY_ERROR, {0x9627, 0x9645, 0x9647, 0x9648, 0x9649, 0x9650, 0x9652, 0x9657, 0x9660}},
    {KXRC_TLS_CRYPTO_HARDWARE_ERROR, {0x9629, 0x9668, 0x9669, 0x9670, 0x9671}},
    {KXRC_TLS_ERROR,
     {0x9617, 0x9620, 0x9626, 0x9628, 0x9631, 0x9633, 0x9635, 0x9636, 0x9637, 0x9638, 0x9639, 0x9640,
      0x9641, 0x9642, 0x9643, 0x9646, 0x9651, 0x9654, 0x9655, 0x9656, 0x9658, 0x9661, 0x9662, 0x9663,
      0x9664, 0x9665, 0x9666, 0x9667, 0x9672, 0x9673, 0x9674, 0x9707, 0x9716, 0x9719}},
    {KXRC_CHANNEL_NOT_AVAILABLE, {0x9496, 0x9536, 0x9539, 0x9558, 0x9573}},
    {KXRC_HOST_NOT_AVAILABLE,
     {0x9201, 0x9202, 0x9204, 0x9206, 0x9208, 0x9209, 0x9212, 0x9213, 0x9214, 0x9215, 0x9236, 0x9237, 0x9238,
      0x9240, 0x9241, 0x9242, 0x9271}},
    {KXRC_CHANNEL_ERROR, {0x9181, 0x9182, 0x9184, 0x9185, 0x9186, 0x9187, 0x9188, 0x9189, 0x9190, 0x9195,
                          0x9196, 0x9197, 0x9203, 0x9205, 0x9207, 0x9220, 0x9221, 0x9223, 0x9224, 0x9225,
                          0x9231, 0x9232, 0x9235, 0x9270, 0x9503, 0x9504, 0x9523, 0x9541, 0x9547, 0x9795}},
    {KXRC_CHANNEL_UNKNOWN, {0x9520}},
    {KXRC_PARTNER_REFUSED, {0x9487}},
    {KXRC_SUITE_B_LEVEL_TOO_LOW, {0x9282}},
    {KXRC_SUITE_B_VALUE_INVALID, {0x9280, 0x9281}},
    {KXRC_CERT_VAL_POLICY_INVALID, {0x9287}},
    {KXRC_PASSWORD_PROTECTION_ERROR, {0x9296}},
};

}  // namespace

std::int32_t connectReasonOf(ResultCode failure) {
  // These two are compared before the search, because taking off the severity leaves 0x809632 and
  // 0x805214, which no row lists.
  if (failure == certificateMissing) return KXRC_TLS_ERROR;
  if (failure == channelFailed) return KXRC_CHANNEL_ERROR;
  for (const auto& [reason, messages] : reasons)
    if (std::ranges::find(messages, failure ^ errorSeverity) != messages.end()) return reason;
  return KXRC_QUEUE_MANAGER_UNAVAILABLE;
}

}  // namespace kx
