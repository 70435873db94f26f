// The step between an exported verb and its implementation. Every verb passes it once, on the calling thread,
// whoever issues it; nothing else calls an implementation.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

struct LPOO;

// The implementations, in the folder of the verbs. Most take what the application gives; a nameless void* has
// no use.
struct VerbImplementations {
  decltype(KXIEP::KXBACK) rreqKXBACK;
  decltype(KXIEP::KXBEGIN) rreqKXBEGIN;
  decltype(KXIEP::KXBUFMH) rreqKXBUFMH;
  void (*rreqKXCB)(KXHCONN, std::int32_t operation, KXCBD*, const std::int32_t* extension, KXHOBJ, KXMD*,
                   KXGMO*, std::int32_t* compCode, std::int32_t* reason);
  decltype(KXIEP::KXCLOSE) rreqKXCLOSE;
  decltype(KXIEP::KXCMIT) rreqKXCMIT;
  // Behind the reason: whether an application connects, two words without a use, and where to put the kind of
  // the queue manager, or null.
  void (*rreqKXCONN)(const char*, KXHCONN*, std::int32_t* compCode, std::int32_t* reason,
                     std::int32_t application, std::int32_t, std::int32_t, std::int32_t* queueManagerKind);
  void (*rreqKXCONNX)(const char*, KXCNO*, KXHCONN*, std::int32_t* compCode, std::int32_t* reason,
                      std::int32_t application, std::int32_t, std::int32_t, std::int32_t* queueManagerKind);
  decltype(KXIEP::KXCRTMH) rreqKXCRTMH;
  decltype(KXIEP::KXCTL) rreqKXCTL;
  void (*rreqKXDISC)(KXHCONN*, void*, std::int32_t* compCode, std::int32_t* reason);
  decltype(KXIEP::KXDLTMH) rreqKXDLTMH;
  decltype(KXIEP::KXDLTMP) rreqKXDLTMP;
  // The third word of getData, normally null, holds options of its own for messages that were read ahead.
  void (*rreqKXGET)(KXHCONN, KXHOBJ, KXMD*, KXGMO*, std::int32_t bufferLength, void* buffer,
                    std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
                    std::int32_t* reason);
  decltype(KXIEP::KXINQ) rreqKXINQ;
  decltype(KXIEP::KXINQMP) rreqKXINQMP;
  decltype(KXIEP::KXMHBUF) rreqKXMHBUF;
  void (*rreqKXOPEN)(KXHCONN, KXOD*, LPOO* options, KXHOBJ*, std::int32_t* compCode, std::int32_t* reason);
  void (*rreqKXPUT)(KXHCONN, KXHOBJ, KXMD*, KXPMO*, std::int32_t length, const void* data, void*,
                    std::int32_t* compCode, std::int32_t* reason);
  void (*rreqKXPUT1)(KXHCONN, KXOD*, KXMD*, KXPMO*, std::int32_t length, const void* data, void*,
                     std::int32_t* compCode, std::int32_t* reason);
  decltype(KXIEP::KXSET) rreqKXSET;
  decltype(KXIEP::KXSETMP) rreqKXSETMP;
  decltype(KXIEP::KXSTAT) rreqKXSTAT;
  void (*rreqKXSUB)(KXHCONN, void*, KXSD*, void*, KXHOBJ* object, KXHOBJ* subscription,
                    std::int32_t* compCode, std::int32_t* reason);
  void (*rreqKXSUBRQ)(KXHCONN, KXHOBJ, void*, std::int32_t action, KXSRO*, std::int32_t* compCode,
                      std::int32_t* reason);
  std::int32_t (*rzstSPINewHObj)(KXHCONN, std::int32_t type, KXHOBJ*, void* inOut, void* in, void* out,
                                 std::int32_t* compCode, std::int32_t* reason);
};

extern const VerbImplementations verbImplementations;

// Called like the implementation that it leads to.
template <auto Implementation>
struct ThreadManagerEntry {
  template <typename... Arguments>
  auto operator()(Arguments... arguments) const {
    return (verbImplementations.*Implementation)(arguments...);
  }
};

inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXBACK> tmzstKXBACK;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXBEGIN> tmzstKXBEGIN;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXBUFMH> tmzstKXBUFMH;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXCB> tmzstKXCB;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXCLOSE> tmzstKXCLOSE;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXCMIT> tmzstKXCMIT;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXCRTMH> tmzstKXCRTMH;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXCTL> tmzstKXCTL;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXDISC> tmzstKXDISC;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXDLTMH> tmzstKXDLTMH;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXDLTMP> tmzstKXDLTMP;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXGET> tmzstKXGET;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXINQ> tmzstKXINQ;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXINQMP> tmzstKXINQMP;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXMHBUF> tmzstKXMHBUF;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXOPEN> tmzstKXOPEN;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXPUT> tmzstKXPUT;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXPUT1> tmzstKXPUT1;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXSET> tmzstKXSET;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXSETMP> tmzstKXSETMP;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXSTAT> tmzstKXSTAT;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXSUB> tmzstKXSUB;
inline constexpr ThreadManagerEntry<&VerbImplementations::rreqKXSUBRQ> tmzstKXSUBRQ;
inline constexpr ThreadManagerEntry<&VerbImplementations::rzstSPINewHObj> tmzstSPINewHObj;

// The first word behind the reason of a connect is the thread manager's own, and this one has no use for it.
inline void tmzstKXCONN(const char* queueManager, KXHCONN* connection, std::int32_t* compCode,
                        std::int32_t* reason, std::int32_t, std::int32_t application, std::int32_t word2,
                        std::int32_t word3, std::int32_t* queueManagerKind) {
  verbImplementations.rreqKXCONN(queueManager, connection, compCode, reason, application, word2, word3,
                                 queueManagerKind);
}
inline void tmzstKXCONNX(const char* queueManager, KXCNO* options, KXHCONN* connection,
                         std::int32_t* compCode, std::int32_t* reason, std::int32_t, std::int32_t application,
                         std::int32_t word2, std::int32_t word3, std::int32_t* queueManagerKind) {
  verbImplementations.rreqKXCONNX(queueManager, options, connection, compCode, reason, application, word2,
                                  word3, queueManagerKind);
}

}  // namespace kx
