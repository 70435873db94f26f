// Every call of an application's consumer or event handler. The thread has the connection's start mutex, or
// stands in for its holder, and no queue's mutex. The function may issue any verb: afterwards the thread has
// the connection's present session, which may be another one, or none.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/records/consumption_record.h"

namespace kx {

// A call without a message.
struct CallbackNews {
  std::int32_t CallType = 0;
  KXHOBJ Hobj = 0;
  std::int32_t DataLength = 0;
  void* Buffer = nullptr;  // of a multicast event
  std::int32_t CompCode = KXCC_OK;
  std::int32_t Reason = KXRC_NONE;
};

// Both do nothing where nobody is registered for such a call.
void rpqCallConsumer(Work* work, RKXC* connection, ProxyQueue* queue, const CallbackNews& news);
void rpqCallEventHandler(Work* work, RKXC* connection, const CallbackNews& news);

// All that a call needs, so that it does not depend on a registration that the function may change.
struct Callback {
  KXCallback Function = nullptr;
  CallbackLibrary Library;
  ProxyQueue* Queue = nullptr;  // none for the event handler
  KXMD* Md = nullptr;
  KXGMO* Gmo = nullptr;
  void* Buffer = nullptr;
  KXCBC Context{};
  std::int32_t MaxMsgLength = -1;
  std::int32_t Encoding = 0;  // that the consumer wants
  std::int32_t CodedCharSetId = 0;
};

KXCBC newCallbackContext(void* callbackArea);
// Both with the queue's mutex.
Callback callbackOf(RKXC* connection, ProxyQueue* queue, const CallbackNews& news);
std::int32_t contextFlagsOf(const ProxyQueue& queue);

// With message protection, conversion and API exits. A reason that suspends the consumer does so before the
// call, in which the consumer may resume itself.
void rpqInvokeCallback(Work* work, RKXC* connection, Callback* callback);

}  // namespace kx
