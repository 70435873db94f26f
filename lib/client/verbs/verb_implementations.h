// The functions that carry the verbs out. Only the thread manager calls them, through its table: whoever
// issues a verb calls the exported one (lib/kxi/exported_verbs.h).
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/flows/open_options.h"

#pragma GCC visibility push(default)
namespace kx {
extern "C" {

void rreqKXBACK(KXHCONN hconn, std::int32_t* compCode, std::int32_t* reason);
void rreqKXBEGIN(KXHCONN hconn, KXBO* options, std::int32_t* compCode, std::int32_t* reason);
void rreqKXCLOSE(KXHCONN hconn, KXHOBJ* hobj, std::int32_t options, std::int32_t* compCode,
                 std::int32_t* reason);
void rreqKXCMIT(KXHCONN hconn, std::int32_t* compCode, std::int32_t* reason);
// Both tell the queue manager whether an application connects, and the caller what kind of queue manager it
// is: 1 for the one that has gets and puts in syncpoint by default. The caller may not want to know.
void rreqKXCONN(const char* qmName, KXHCONN* hconn, std::int32_t* compCode, std::int32_t* reason,
                bool application, std::int32_t* queueManagerKind);
void rreqKXCONNX(const char* qmName, KXCNO* cno, KXHCONN* hconn, std::int32_t* compCode, std::int32_t* reason,
                 bool application, std::int32_t* queueManagerKind);
void rreqKXDISC(KXHCONN* hconn, std::int32_t* compCode, std::int32_t* reason);
void rreqKXGET(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXGMO* gmo, std::int32_t bufferLength, void* buffer,
               std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
               std::int32_t* reason);
void rreqKXOPEN(KXHCONN hconn, KXOD* od, LPOO* options, KXHOBJ* hobj, std::int32_t* compCode,
                std::int32_t* reason);
void rreqKXPUT(KXHCONN hconn, KXHOBJ hobj, KXMD* md, KXPMO* pmo, std::int32_t length, const void* data,
               std::int32_t* compCode, std::int32_t* reason);
void rreqKXPUT1(KXHCONN hconn, KXOD* od, KXMD* md, KXPMO* pmo, std::int32_t length, const void* data,
                std::int32_t* compCode, std::int32_t* reason);

}  // extern "C"
}  // namespace kx
#pragma GCC visibility pop
