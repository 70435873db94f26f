// Numbers of the XA verbs and of their errors, in traces and in the error log.
#pragma once

#include <cstdint>

namespace kx {

// Within componentClient.
enum XaFunction : int {
  xaOpenFunction = 970,
  xaCloseFunction,
  xaStartFunction,
  xaEndFunction,
  xaPrepareFunction,
  xaCommitFunction,
  xaRollbackFunction,
  xaForgetFunction,
  xaRecoverFunction,
  xaCompleteFunction,
  xaParseFunction,
  xaRelayFunction,
};

constexpr std::int32_t xaMessage = 0x5203;

// Its second number.
enum XaError : std::int32_t {
  xaWrongFlags = 1,
  xaLocalWorkOpen = 2,
  xaCallFailed = 3,
  xaOpenForAnother = 4,
  xaNoConnection = 5,
  xaWrongKeyword = 8,
  xaMissingKeyword = 9,
};

}  // namespace kx
