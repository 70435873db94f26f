#include <algorithm>

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/conversation/conversation_totals.h"

namespace kx {
namespace {

constexpr std::int32_t longestSlice = 30;  // seconds
constexpr std::int32_t inboundExtra = 5;   // the partner's own wait ends first

std::int32_t limited(std::int64_t seconds) {
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(seconds, 0, INT32_MAX));
}

// Without heartbeats there is nothing to multiply, and without a setting no time-out.
std::int32_t withSettings(const BlockingReceiveSettings& settings, std::int32_t interval,
                          std::int32_t timeout) {
  if (settings.seconds == -1) return timeout;
  const std::int64_t seconds = settings.seconds;
  const bool multiplies = settings.prefix == 'x' || settings.prefix == 'X';
  if (multiplies && interval <= 0) {
    xtr_parms("Ignoring x<Number> form of KXRCVBLKTO for chls with no heartbeats");
    return timeout;
  }
  xtr_parms("TimeOut overridden by KXRCVBLKTO value");
  if (multiplies) return limited(seconds * interval);
  return limited(settings.prefix == '+' ? seconds + interval : seconds);
}

std::int32_t timeoutFor(std::int32_t interval) {
  const auto settings = [] {
    std::lock_guard hold(ConversationCountMutex);
    return conversationTotals.BlockingReceive;
  }();
  const std::int64_t usual = interval < 60 ? std::int64_t{2} * interval : std::int64_t{interval} + 60;
  const auto timeout = withSettings(settings, interval, interval > 0 ? limited(usual) : 0);
  if (settings.least == -1 || timeout >= settings.least) return timeout;
  xtr_parms("TimeOut overridden by KXRCVBLKMIN value");
  return settings.least;
}

void setTimeout(CONV* conversation, std::int32_t timeout) {
  // Without heartbeats of its own, a conversation looks between its waits whether the partner takes anything.
  const std::int32_t wait = hasOption(conversation, convPrimary) ? timeout : std::max(timeout / 4, 1);
  conversation->RcvTimeout = timeout;
  conversation->RcvTimeoutLimit = timeout;
  conversation->RcvWaitSlice = timeout == 0 ? longestSlice : std::min(wait, longestSlice);
  if (hasOption(conversation, convPrimary) && conversation->Outbound == 0 && timeout != 0) {
    conversation->RcvTimeoutLimit += inboundExtra;
    if (conversation->RcvWaitSlice == longestSlice) conversation->RcvWaitSlice += inboundExtra;
  }
  conversation->RcvTimeoutSet = 1;
  xtr_parms("TimeOut set to %d (%d) (%d)", timeout, conversation->RcvTimeoutLimit,
            conversation->RcvWaitSlice);
}

}  // namespace

void cccSetReceiveTimeout(CONV* conversation, std::int32_t heartbeatInterval) {
  FunctionTrace trace(componentCommunications, conversationSetReceiveTimeout);
  const bool primary = hasOption(conversation, convPrimary);
  setTimeout(conversation, primary ? std::max(heartbeatInterval, 0) : timeoutFor(heartbeatInterval));
}

// How many seconds the partner has. Where there is no limit, the reader of a shared socket ends the wait when
// heartbeats are not answered; without heartbeats only the end of the connection does.
//
// | It has to           | Own socket                  | Shared socket                               |
// |---------------------|-----------------------------|---------------------------------------------|
// | take what is sent   | RcvTimeoutLimit, for a byte | no limit; 60 for segments of the socket     |
// | answer a join       |                             | 60                                          |
// | answer a disconnect | RcvTimeoutLimit, else 60    | 60 without heartbeats, else no limit, since |
// |                     |                             | it may be at work on the commit             |
//
// LongestWait holds the 60, and is 0 otherwise.

void cccLimitWaits(CONV* conversation) {
  sharedWord(conversation->LongestWait).store(longestAnswerTime);
  if (conversation->pPrimaryConv == nullptr && conversation->RcvTimeout == 0)
    setTimeout(conversation, longestAnswerTime);
}

void cccLimitWaitsForEnd(CONV* conversation) {
  const CONV* primary = conversation->pPrimaryConv;
  if (primary == nullptr || primary->HeartbeatInterval <= 0) cccLimitWaits(conversation);
}

void cccUnlimitWaits(CONV* conversation, std::int32_t heartbeatInterval) {
  sharedWord(conversation->LongestWait).store(0);
  if (conversation->pPrimaryConv == nullptr) cccSetReceiveTimeout(conversation, heartbeatInterval);
}

}  // namespace kx
