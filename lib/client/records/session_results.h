// Failures of sessions. They end a connect with the reason that belongs to the code.
#pragma once

#include "lib/client/records/conversation_results.h"

namespace kx {

constexpr ResultCode exitAnswerNotAllowed = resultCode(0x20009181);
constexpr ResultCode exitSpaceTooLarge = resultCode(0x20009186);
constexpr ResultCode exitFailed = resultCode(0x20009190);
constexpr ResultCode passwordProtectionNotAgreed = resultCode(0x20009296);
constexpr ResultCode clusterSenderNotDefined = resultCode(0x20009445);
constexpr ResultCode clusterSenderNotReplaced = resultCode(0x20009446);
constexpr ResultCode flowTypeNotAllowed = resultCode(0x20009494);  // stateNotAllowed on marked conversations
constexpr ResultCode startNotAccepted = resultCode(0x20009503);
constexpr ResultCode sequenceWrapsDiffer = resultCode(0x20009505);
constexpr ResultCode partnerFoundError = resultCode(0x20009523);
constexpr ResultCode conversionNotSupported = resultCode(0x20009541);
constexpr ResultCode protocolLevelTooLow = resultCode(0x20009551);
constexpr ResultCode placeholderChannel = 0x9001;  // the definition stands for the partner's own channel

// What was wrong, as the first number of stateNotAllowed.
constexpr std::int32_t wrongSegmentType = 10;
constexpr std::int32_t wrongPasswordProtection = 13;
constexpr std::int32_t wrongTransmissionSize = 33;

}  // namespace kx
