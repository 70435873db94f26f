// The functions that the library exports for the verbs. The entry tables lead to them, and the library's own
// code that issues a verb calls them, too. The last two arguments are always completion code and reason.
//
// Arguments without a use are there for callers that link to the exports: pass null or 0.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/records/open_options.h"

#pragma GCC visibility push(default)
extern "C" {

// Verbs that go through the thread manager unchanged

void reqKXBACK(KXHCONN connection, std::int32_t* compCode, std::int32_t* reason);
void reqKXBEGIN(KXHCONN connection, KXBO* options, std::int32_t* compCode, std::int32_t* reason);
void reqKXCB(KXHCONN connection, std::int32_t operation, KXCBD* callback, const std::int32_t* extension,
             KXHOBJ object, KXMD* descriptor, KXGMO* options, std::int32_t* compCode, std::int32_t* reason);
void reqKXCLOSE(KXHCONN connection, KXHOBJ* object, std::int32_t options, std::int32_t* compCode,
                std::int32_t* reason);
void reqKXCMIT(KXHCONN connection, std::int32_t* compCode, std::int32_t* reason);
void reqKXCTL(KXHCONN connection, std::int32_t operation, KXCTLO* options, std::int32_t* compCode,
              std::int32_t* reason);
void reqKXDISC(KXHCONN* connection, void* unused, std::int32_t* compCode, std::int32_t* reason);
// The third word of getData holds options of its own for messages that were read ahead.
void reqKXGET(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXGMO* options, std::int32_t bufferLength,
              void* buffer, std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
              std::int32_t* reason);
void reqKXINQ(KXHCONN connection, KXHOBJ object, std::int32_t selectorCount, const std::int32_t* selectors,
              std::int32_t intAttrCount, std::int32_t* intAttrs, std::int32_t charAttrLength, char* charAttrs,
              std::int32_t* compCode, std::int32_t* reason);
void reqKXOPEN(KXHCONN connection, KXOD* descriptor, kx::LPOO* options, KXHOBJ* object,
               std::int32_t* compCode, std::int32_t* reason);
void reqKXPUT(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXPMO* options, std::int32_t length,
              const void* data, void* unused, std::int32_t* compCode, std::int32_t* reason);
void reqKXPUT1(KXHCONN connection, KXOD* object, KXMD* descriptor, KXPMO* options, std::int32_t length,
               const void* data, void* unused, std::int32_t* compCode, std::int32_t* reason);
void reqKXSET(KXHCONN connection, KXHOBJ object, std::int32_t selectorCount, const std::int32_t* selectors,
              std::int32_t intAttrCount, const std::int32_t* intAttrs, std::int32_t charAttrLength,
              const char* charAttrs, std::int32_t* compCode, std::int32_t* reason);
void reqKXSTAT(KXHCONN connection, std::int32_t type, KXSTS* status, std::int32_t* compCode,
               std::int32_t* reason);
void reqKXSUB(KXHCONN connection, void* unused1, KXSD* descriptor, void* unused2, KXHOBJ* object,
              KXHOBJ* subscription, std::int32_t* compCode, std::int32_t* reason);
void reqKXSUBRQ(KXHCONN connection, KXHOBJ subscription, void* unused, std::int32_t action, KXSRO* options,
                std::int32_t* compCode, std::int32_t* reason);

void reqKXCRTMH(KXHCONN connection, KXCMHO* options, KXHMSG* message, std::int32_t* compCode,
                std::int32_t* reason);
void reqKXDLTMH(KXHCONN connection, KXHMSG* message, KXDMHO* options, std::int32_t* compCode,
                std::int32_t* reason);
void reqKXSETMP(KXHCONN connection, KXHMSG message, KXSMPO* options, KXCHARV* name, KXPD* descriptor,
                std::int32_t type, std::int32_t valueLength, const void* value, std::int32_t* compCode,
                std::int32_t* reason);
void reqKXINQMP(KXHCONN connection, KXHMSG message, KXIMPO* options, KXCHARV* name, KXPD* descriptor,
                std::int32_t* type, std::int32_t bufferLength, void* buffer, std::int32_t* valueLength,
                std::int32_t* compCode, std::int32_t* reason);
void reqKXDLTMP(KXHCONN connection, KXHMSG message, KXDMPO* options, KXCHARV* name, std::int32_t* compCode,
                std::int32_t* reason);
void reqKXBUFMH(KXHCONN connection, KXHMSG message, KXBMHO* options, KXMD* descriptor, std::int32_t length,
                void* buffer, std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason);
void reqKXMHBUF(KXHCONN connection, KXHMSG message, KXMHBO* options, KXCHARV* name, KXMD* descriptor,
                std::int32_t bufferLength, void* buffer, std::int32_t* dataLength, std::int32_t* compCode,
                std::int32_t* reason);

// Connect. The plain forms are for callers outside; the others add words of the library's own, of which only
// the last is read: where to put the kind of the queue manager, or null.

void reqKXCONNU(const char* queueManager, KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason);
void reqKXCONNXU(const char* queueManager, KXCNO* options, KXHCONN* connection, std::int32_t* compCode,
                 std::int32_t* reason);
void reqKXCONN(const char* queueManager, KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason,
               std::int32_t word1, std::int32_t word2, std::int32_t word3, std::int32_t* queueManagerKind);
void reqKXCONNX(const char* queueManager, KXCNO* options, KXHCONN* connection, std::int32_t* compCode,
                std::int32_t* reason, std::int32_t word1, std::int32_t word2, std::int32_t word3,
                std::int32_t* queueManagerKind);

// Verbs that do not pass the thread manager

// One message whose data lie in several buffers.
void reqMultiBufKXPUT(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXPMO* options,
                      std::int32_t bufferCount, const void* const* buffers, const std::int32_t* lengths,
                      std::int32_t* compCode, std::int32_t* reason);
void reqMultiBufKXPUT1(KXHCONN connection, KXOD* object, KXMD* descriptor, KXPMO* options,
                       std::int32_t bufferCount, const void* const* buffers, const std::int32_t* lengths,
                       std::int32_t* compCode, std::int32_t* reason);
void reqKXXCNVC(KXHCONN connection, std::int32_t options, std::int32_t sourceCcsid, std::int32_t sourceLength,
                const void* source, std::int32_t targetCcsid, std::int32_t targetLength, void* target,
                std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason);

// Typed requests to the queue manager, through the thread manager again. The structures lie in the form in
// which they travel.
std::int32_t zstSPI(KXHCONN connection, std::int32_t type, KXHOBJ object, void* inOut, void* in, void* out,
                    std::int32_t* compCode, std::int32_t* reason);
std::int32_t zstSPINewHObj(KXHCONN connection, std::int32_t type, KXHOBJ* object, void* inOut, void* in,
                           void* out, std::int32_t* compCode, std::int32_t* reason);

// For a transaction monitor that runs applications in this process. From now on it is told of every
// connection; a worse outcome than the connect's own takes its place.
std::int32_t reqBANTInit(void (*monitor)(KXHCONN connection, std::int32_t* compCode, std::int32_t* reason));
// Ends the connection of the calling thread.
std::int32_t req2PHASETaskDetach();

// 0 when the common services fit this library.
std::int32_t reqCheckCSVersion();

}  // extern "C"
#pragma GCC visibility pop
