// The functions that carry the verbs out. Only the thread manager calls them, through its table: whoever
// issues a verb calls the exported one (lib/kxi/exported_verbs.h).
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/records/open_options.h"

#pragma GCC visibility push(default)
namespace kx {
extern "C" {

void rreqKXBACK(KXHCONN hconn, std::int32_t* compCode, std::int32_t* reason);
void rreqKXBEGIN(KXHCONN hconn, KXBO* options, std::int32_t* compCode, std::int32_t* reason);
// The extension, normally null, is a block of at least three words that goes to the consumers as it is.
void rreqKXCB(KXHCONN hconn, std::int32_t operation, KXCBD* cbd, const std::int32_t* extension, KXHOBJ hobj,
              KXMD* md, KXGMO* gmo, std::int32_t* compCode, std::int32_t* reason);
void rreqKXCLOSE(KXHCONN hconn, KXHOBJ* hobj, std::int32_t options, std::int32_t* compCode,
                 std::int32_t* reason);
void rreqKXCMIT(KXHCONN hconn, std::int32_t* compCode, std::int32_t* reason);
// Both tell the queue manager whether an application connects, and the caller what kind of queue manager it
// is: 1 for the one that has gets and puts in syncpoint by default. The caller may not want to know.
void rreqKXCONN(const char* qmName, KXHCONN* hconn, std::int32_t* compCode, std::int32_t* reason,
                std::int32_t application, std::int32_t unused1, std::int32_t unused2,
                std::int32_t* queueManagerKind);
void rreqKXCONNX(const char* qmName, KXCNO* cno, KXHCONN* hconn, std::int32_t* compCode, std::int32_t* reason,
                 std::int32_t application, std::int32_t unused1, std::int32_t unused2,
                 std::int32_t* queueManagerKind);
void rreqKXCTL(KXHCONN hconn, std::int32_t operation, KXCTLO* ctlo, std::int32_t* compCode,
               std::int32_t* reason);
void rreqKXDISC(KXHCONN* hconn, void* unused, std::int32_t* compCode, std::int32_t* reason);
void rreqKXGET(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXGMO* gmo, std::int32_t bufferLength, void* buffer,
               std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
               std::int32_t* reason);
void rreqKXINQ(KXHCONN hconn, KXHOBJ hobj, std::int32_t selectorCount, const std::int32_t* selectors,
               std::int32_t intAttrCount, std::int32_t* intAttrs, std::int32_t charAttrLength,
               char* charAttrs, std::int32_t* compCode, std::int32_t* reason);
void rreqKXOPEN(KXHCONN hconn, KXOD* od, LPOO* options, KXHOBJ* hobj, std::int32_t* compCode,
                std::int32_t* reason);
void rreqKXPUT(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXPMO* pmo, std::int32_t length, const void* data,
               void* unused, std::int32_t* compCode, std::int32_t* reason);
void rreqKXPUT1(KXHCONN hconn, KXOD* od, KXMD* md, KXPMO* pmo, std::int32_t length, const void* data,
                void* unused, std::int32_t* compCode, std::int32_t* reason);
void rreqKXSET(KXHCONN hconn, KXHOBJ hobj, std::int32_t selectorCount, const std::int32_t* selectors,
               std::int32_t intAttrCount, const std::int32_t* intAttrs, std::int32_t charAttrLength,
               const char* charAttrs, std::int32_t* compCode, std::int32_t* reason);
void rreqKXSTAT(KXHCONN hconn, std::int32_t type, KXSTS* status, std::int32_t* compCode,
                std::int32_t* reason);
void rreqKXSUB(KXHCONN hconn, void* unused1, KXSD* sd, void* unused2, KXHOBJ* hobj, KXHOBJ* hsub,
               std::int32_t* compCode, std::int32_t* reason);
void rreqKXSUBRQ(KXHCONN hconn, KXHOBJ hsub, void* unused, std::int32_t action, KXSRO* sro,
                 std::int32_t* compCode, std::int32_t* reason);

// Message handles and their properties. KXHCONN_UNBOUND stands for no connection.
void rreqKXBUFMH(KXHCONN hconn, KXHMSG handle, KXBMHO* options, KXMD* md, std::int32_t bufferLength,
                 void* buffer, std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason);
void rreqKXCRTMH(KXHCONN hconn, KXCMHO* options, KXHMSG* handle, std::int32_t* compCode,
                 std::int32_t* reason);
void rreqKXDLTMH(KXHCONN hconn, KXHMSG* handle, KXDMHO* options, std::int32_t* compCode,
                 std::int32_t* reason);
void rreqKXDLTMP(KXHCONN hconn, KXHMSG handle, KXDMPO* options, KXCHARV* name, std::int32_t* compCode,
                 std::int32_t* reason);
void rreqKXINQMP(KXHCONN hconn, KXHMSG handle, KXIMPO* options, KXCHARV* name, KXPD* descriptor,
                 std::int32_t* type, std::int32_t valueLength, void* value, std::int32_t* dataLength,
                 std::int32_t* compCode, std::int32_t* reason);
void rreqKXMHBUF(KXHCONN hconn, KXHMSG handle, KXMHBO* options, KXCHARV* name, KXMD* md,
                 std::int32_t bufferLength, void* buffer, std::int32_t* dataLength, std::int32_t* compCode,
                 std::int32_t* reason);
void rreqKXSETMP(KXHCONN hconn, KXHMSG handle, KXSMPO* options, KXCHARV* name, KXPD* descriptor,
                 std::int32_t type, std::int32_t valueLength, const void* value, std::int32_t* compCode,
                 std::int32_t* reason);

// The result is the internal code of the exchange with the queue manager, or 0.
std::int32_t rzstSPINewHObj(KXHCONN hconn, std::int32_t type, KXHOBJ* hobj, void* inOut, void* in, void* out,
                            std::int32_t* compCode, std::int32_t* reason);

}  // extern "C"
}  // namespace kx
#pragma GCC visibility pop
