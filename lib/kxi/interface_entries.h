// The entries of the "IEP " table. Each traces the call and hands it to the exported verb.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <tuple>

#include "lib/kxi/exported_verbs.h"
#include "platform/common/trace.h"
#include "platform/utilities/api_exit_loading.h"
#include "platform/utilities/unsupported_entries.h"

namespace kx {

// Traces entry and exit of a call, with the reason that it left. The first call of a thread is what makes the
// thread known to the trace.
class EntryTrace {
 public:
  EntryTrace(int component, int function, const std::int32_t* reason)
      : identifier_(functionIdentifier(component, function)),
        reason_(reason),
        thread_(xihQueryThreadEntry2()) {
    if (thread_ == nullptr) return;
    thread_->functions.enter(identifier_);
    if (traceIsOn()) traceFunctionEntry(identifier_);
  }
  ~EntryTrace() {
    if (xihQueryThreadEntry2() != nullptr && traceIsOn()) traceFunctionExit(identifier_, *reason_);
    if (thread_ != nullptr) thread_->functions.leave();
  }
  EntryTrace(const EntryTrace&) = delete;
  EntryTrace& operator=(const EntryTrace&) = delete;

 private:
  std::uint32_t identifier_;
  const std::int32_t* reason_;
  ThreadControlBlock* thread_;
};

// An entry that has the arguments of its verb.
template <int function, auto verb, int component = componentEntry, typename... Arguments>
void passOn(Arguments... arguments) {
  const EntryTrace trace(component, function, std::get<sizeof...(Arguments) - 1>(std::tie(arguments...)));
  verb(arguments...);
}

inline constexpr int componentConversion = 22;

inline constexpr decltype(KXIEP::KXBACK) zsiKXBACK = passOn<48, reqKXBACK>;
inline constexpr decltype(KXIEP::KXBEGIN) zsiKXBEGIN = passOn<50, reqKXBEGIN>;
inline constexpr decltype(KXIEP::KXBUFMH) zsiKXBUFMH = passOn<419, reqKXBUFMH>;
inline constexpr decltype(KXIEP::KXCLOSE) zsiKXCLOSE = passOn<46, reqKXCLOSE>;
inline constexpr decltype(KXIEP::KXCMIT) zsiKXCMIT = passOn<47, reqKXCMIT>;
inline constexpr decltype(KXIEP::KXCRTMH) zsiKXCRTMH = passOn<414, reqKXCRTMH>;
inline constexpr decltype(KXIEP::KXCTL) zsiKXCTL = passOn<399, reqKXCTL>;
inline constexpr decltype(KXIEP::KXDLTMH) zsiKXDLTMH = passOn<415, reqKXDLTMH>;
inline constexpr decltype(KXIEP::KXDLTMP) zsiKXDLTMP = passOn<418, reqKXDLTMP>;
inline constexpr decltype(KXIEP::KXINQ) zsiKXINQ = passOn<41, reqKXINQ>;
inline constexpr decltype(KXIEP::KXINQMP) zsiKXINQMP = passOn<417, reqKXINQMP>;
inline constexpr decltype(KXIEP::KXMHBUF) zsiKXMHBUF = passOn<431, reqKXMHBUF>;
inline constexpr decltype(KXIEP::KXSET) zsiKXSET = passOn<45, reqKXSET>;
inline constexpr decltype(KXIEP::KXSETMP) zsiKXSETMP = passOn<416, reqKXSETMP>;
inline constexpr decltype(KXIEP::KXSTAT) zsiKXSTAT = passOn<394, reqKXSTAT>;
inline constexpr decltype(KXIEP::KXXCNVC) zsiKXXCNVC = passOn<43, reqKXXCNVC, componentConversion>;

// An entry for a function that is no verb; its exit line shows no reason.
template <int component, int function, auto target, typename... Arguments>
void passAside(Arguments... arguments) {
  static constexpr std::int32_t noReason = KXRC_NONE;
  const EntryTrace trace(component, function, &noReason);
  target(arguments...);
}

inline constexpr auto* notForClients =
    notSupportedAs<void(void*, void*, void*, void*, std::int32_t*, std::int32_t*)>;
inline constexpr decltype(KXIEP::KXXCLWLN) zsiKXXCLWLN = passAside<componentEntry, 650, notForClients>;
inline constexpr decltype(KXIEP::KXXDX) zsiKXXDX = passAside<componentConversion, 44, notForClients>;
inline constexpr decltype(KXIEP::KXXEP) zsiKXXEP = passAside<componentEntry, 651, zfpKXXEP>;
inline constexpr decltype(KXIEP::KXZEP) zsiKXZEP = passAside<componentEntry, 652, zfpKXZEP>;

// Entries whose verbs have arguments more

void zsiKXCB(KXHCONN connection, std::int32_t operation, KXCBD* callback, KXHOBJ object, KXMD* descriptor,
             KXGMO* options, std::int32_t* compCode, std::int32_t* reason);
void zsiKXCONN(const char* queueManager, KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason);
void zsiKXCONNX(const char* queueManager, KXCNO* options, KXHCONN* connection, std::int32_t* compCode,
                std::int32_t* reason);
void zsiKXDISC(KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason);
void zsiKXGET(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXGMO* options, std::int32_t bufferLength,
              void* buffer, std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason);
void zsiKXOPEN(KXHCONN connection, KXOD* descriptor, std::int32_t options, KXHOBJ* object,
               std::int32_t* compCode, std::int32_t* reason);
void zsiKXPUT(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXPMO* options, std::int32_t length,
              const void* data, std::int32_t* compCode, std::int32_t* reason);
void zsiKXPUT1(KXHCONN connection, KXOD* object, KXMD* descriptor, KXPMO* options, std::int32_t length,
               const void* data, std::int32_t* compCode, std::int32_t* reason);
void zsiKXSUB(KXHCONN connection, KXSD* descriptor, KXHOBJ* object, KXHOBJ* subscription,
              std::int32_t* compCode, std::int32_t* reason);
void zsiKXSUBRQ(KXHCONN connection, KXHOBJ subscription, std::int32_t action, KXSRO* options,
                std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
