// The entries of the "ZBEP" table: the verbs for callers whose integers are big-endian.
//
// Every argument is an address, also that of an integer. With a swap flag other than 0 the caller's integers
// are turned for the verb, and its answers back. What the verb takes by value is read, and never written.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

namespace kx {

void zsbKXBACK(const KXHCONN* hconn, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXBEGIN(const KXHCONN* hconn, KXBO* options, std::int32_t swap, std::int32_t* compCode,
                std::int32_t* reason);
void zsbKXBUFMH(const KXHCONN* hconn, const KXHMSG* message, KXBMHO* options, KXMD* md,
                const std::int32_t* length, void* buffer, std::int32_t* dataLength, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason);
void zsbKXCB(const KXHCONN* hconn, const std::int32_t* operation, KXCBD* callback, const KXHOBJ* hobj,
             KXMD* md, KXGMO* gmo, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXCLOSE(const KXHCONN* hconn, KXHOBJ* hobj, const std::int32_t* options, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason);
void zsbKXCMIT(const KXHCONN* hconn, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXCONN(const char* qmName, KXHCONN* hconn, std::int32_t swap, const void* reserved,
               std::int32_t* compCode, std::int32_t* reason);
void zsbKXCONNX(const char* qmName, KXCNO* options, KXHCONN* hconn, std::int32_t swap, const void* reserved,
                std::int32_t* compCode, std::int32_t* reason);
void zsbKXCRTMH(const KXHCONN* hconn, KXCMHO* options, KXHMSG* message, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason);
void zsbKXCTL(const KXHCONN* hconn, const std::int32_t* operation, KXCTLO* options, std::int32_t swap,
              std::int32_t* compCode, std::int32_t* reason);
void zsbKXDISC(KXHCONN* hconn, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXDLTMH(const KXHCONN* hconn, KXHMSG* message, KXDMHO* options, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason);
void zsbKXDLTMP(const KXHCONN* hconn, const KXHMSG* message, KXDMPO* options, const KXCHARV* name,
                std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXGET(const KXHCONN* hconn, const KXHOBJ* hobj, KXMD* md, KXGMO* gmo, const std::int32_t* length,
              void* buffer, std::int32_t* dataLength, std::int32_t swap, std::int32_t* compCode,
              std::int32_t* reason);
void zsbKXINQ(const KXHCONN* hconn, const KXHOBJ* hobj, const std::int32_t* selectorCount,
              std::int32_t* selectors, const std::int32_t* intAttrCount, std::int32_t* intAttrs,
              const std::int32_t* charAttrLength, char* charAttrs, std::int32_t swap, std::int32_t* compCode,
              std::int32_t* reason);
void zsbKXINQMP(const KXHCONN* hconn, const KXHMSG* message, KXIMPO* options, const KXCHARV* name,
                KXPD* descriptor, std::int32_t* type, const std::int32_t* length, void* value,
                std::int32_t* dataLength, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXMHBUF(const KXHCONN* hconn, const KXHMSG* message, KXMHBO* options, const KXCHARV* name, KXMD* md,
                const std::int32_t* length, void* buffer, std::int32_t* dataLength, std::int32_t swap,
                std::int32_t* compCode, std::int32_t* reason);
void zsbKXOPEN(const KXHCONN* hconn, KXOD* od, const std::int32_t* options, KXHOBJ* hobj, std::int32_t swap,
               std::int32_t* compCode, std::int32_t* reason);
void zsbKXPUT(const KXHCONN* hconn, const KXHOBJ* hobj, KXMD* md, KXPMO* pmo, const std::int32_t* length,
              const void* data, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXPUT1(const KXHCONN* hconn, KXOD* od, KXMD* md, KXPMO* pmo, const std::int32_t* length,
               const void* data, std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXSET(const KXHCONN* hconn, const KXHOBJ* hobj, const std::int32_t* selectorCount,
              std::int32_t* selectors, const std::int32_t* intAttrCount, std::int32_t* intAttrs,
              const std::int32_t* charAttrLength, const char* charAttrs, std::int32_t swap,
              std::int32_t* compCode, std::int32_t* reason);
void zsbKXSETMP(const KXHCONN* hconn, const KXHMSG* message, KXSMPO* options, const KXCHARV* name,
                KXPD* descriptor, const std::int32_t* type, const std::int32_t* length, void* value,
                std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);
void zsbKXSTAT(const KXHCONN* hconn, const std::int32_t* type, KXSTS* status, std::int32_t swap,
               std::int32_t* compCode, std::int32_t* reason);
void zsbKXSUB(const KXHCONN* hconn, KXSD* sd, KXHOBJ* hobj, KXHOBJ* subscription, std::int32_t swap,
              std::int32_t* compCode, std::int32_t* reason);
void zsbKXSUBRQ(const KXHCONN* hconn, const KXHOBJ* subscription, const std::int32_t* action, KXSRO* options,
                std::int32_t swap, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
