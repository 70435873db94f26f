// One verb on its way to the queue manager and back, as the functions of its flow see it.
#pragma once

#include <cstdint>

#include "lib/client/flows/exchange_engine.h"
#include "platform/common/result_codes.h"

namespace kx {

struct CONV;
struct RMOH;
struct RSES;

struct VerbCall {
  Work* work;
  RKXC* connection;
  RSES* session;
  VerbRequest& verb;
  std::int32_t* compCode;
  std::int32_t* reason;
  RMOH* object = nullptr;         // what the verb acts on, where the engine looked it up
  std::int32_t serverHandle = 0;  // the queue manager's handle for it
  ResultCode failure = rcOk;

  bool failed() const { return *compCode == KXCC_FAILED; }

  // The verb ends with this reason. What was sent and received so far was in order.
  void refuse(std::int32_t why, ResultCode code = rcOk) {
    *compCode = KXCC_FAILED;
    *reason = why;
    failure = code;
  }
  // The exchange broke off: its conversation is of no use any more, whatever the reply had said so far.
  // Without a code it was the partner that gave up.
  void breakOff(ResultCode code) { refuse(KXRC_CONNECTION_BROKEN, code); }
};

}  // namespace kx
