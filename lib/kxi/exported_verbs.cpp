#include "lib/kxi/exported_verbs.h"

#include "platform/common/thread_context.h"
#include "platform/threadmanager/thread_manager_verbs.h"

void reqKXBACK(KXHCONN connection, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXBACK(connection, compCode, reason);
}

void reqKXBEGIN(KXHCONN connection, KXBO* options, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXBEGIN(connection, options, compCode, reason);
}

void reqKXCB(KXHCONN connection, std::int32_t operation, KXCBD* callback, const std::int32_t* extension,
             KXHOBJ object, KXMD* descriptor, KXGMO* options, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXCB(connection, operation, callback, extension, object, descriptor, options, compCode, reason);
}

void reqKXCLOSE(KXHCONN connection, KXHOBJ* object, std::int32_t options, std::int32_t* compCode,
                std::int32_t* reason) {
  kx::tmzstKXCLOSE(connection, object, options, compCode, reason);
}

void reqKXCMIT(KXHCONN connection, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXCMIT(connection, compCode, reason);
}

void reqKXCTL(KXHCONN connection, std::int32_t operation, KXCTLO* options, std::int32_t* compCode,
              std::int32_t* reason) {
  kx::tmzstKXCTL(connection, operation, options, compCode, reason);
}

void reqKXDISC(KXHCONN* connection, void* unused, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXDISC(connection, unused, compCode, reason);
}

void reqKXGET(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXGMO* options, std::int32_t bufferLength,
              void* buffer, std::int32_t* dataLength, const std::int32_t* getData, std::int32_t* compCode,
              std::int32_t* reason) {
  kx::tmzstKXGET(connection, object, descriptor, options, bufferLength, buffer, dataLength, getData, compCode,
                 reason);
}

void reqKXINQ(KXHCONN connection, KXHOBJ object, std::int32_t selectorCount, const std::int32_t* selectors,
              std::int32_t intAttrCount, std::int32_t* intAttrs, std::int32_t charAttrLength, char* charAttrs,
              std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXINQ(connection, object, selectorCount, selectors, intAttrCount, intAttrs, charAttrLength,
                 charAttrs, compCode, reason);
}

void reqKXOPEN(KXHCONN connection, KXOD* descriptor, kx::LPOO* options, KXHOBJ* object,
               std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXOPEN(connection, descriptor, options, object, compCode, reason);
}

void reqKXPUT(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXPMO* options, std::int32_t length,
              const void* data, void* unused, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXPUT(connection, object, descriptor, options, length, data, unused, compCode, reason);
}

void reqKXPUT1(KXHCONN connection, KXOD* object, KXMD* descriptor, KXPMO* options, std::int32_t length,
               const void* data, void* unused, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXPUT1(connection, object, descriptor, options, length, data, unused, compCode, reason);
}

void reqKXSET(KXHCONN connection, KXHOBJ object, std::int32_t selectorCount, const std::int32_t* selectors,
              std::int32_t intAttrCount, const std::int32_t* intAttrs, std::int32_t charAttrLength,
              const char* charAttrs, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXSET(connection, object, selectorCount, selectors, intAttrCount, intAttrs, charAttrLength,
                 charAttrs, compCode, reason);
}

void reqKXSTAT(KXHCONN connection, std::int32_t type, KXSTS* status, std::int32_t* compCode,
               std::int32_t* reason) {
  kx::tmzstKXSTAT(connection, type, status, compCode, reason);
}

void reqKXSUB(KXHCONN connection, void* unused1, KXSD* descriptor, void* unused2, KXHOBJ* object,
              KXHOBJ* subscription, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXSUB(connection, unused1, descriptor, unused2, object, subscription, compCode, reason);
}

void reqKXSUBRQ(KXHCONN connection, KXHOBJ subscription, void* unused, std::int32_t action, KXSRO* options,
                std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXSUBRQ(connection, subscription, unused, action, options, compCode, reason);
}

void reqKXCRTMH(KXHCONN connection, KXCMHO* options, KXHMSG* message, std::int32_t* compCode,
                std::int32_t* reason) {
  kx::tmzstKXCRTMH(connection, options, message, compCode, reason);
}

void reqKXDLTMH(KXHCONN connection, KXHMSG* message, KXDMHO* options, std::int32_t* compCode,
                std::int32_t* reason) {
  kx::tmzstKXDLTMH(connection, message, options, compCode, reason);
}

void reqKXSETMP(KXHCONN connection, KXHMSG message, KXSMPO* options, KXCHARV* name, KXPD* descriptor,
                std::int32_t type, std::int32_t valueLength, const void* value, std::int32_t* compCode,
                std::int32_t* reason) {
  kx::tmzstKXSETMP(connection, message, options, name, descriptor, type, valueLength, value, compCode,
                   reason);
}

void reqKXINQMP(KXHCONN connection, KXHMSG message, KXIMPO* options, KXCHARV* name, KXPD* descriptor,
                std::int32_t* type, std::int32_t bufferLength, void* buffer, std::int32_t* valueLength,
                std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXINQMP(connection, message, options, name, descriptor, type, bufferLength, buffer, valueLength,
                   compCode, reason);
}

void reqKXDLTMP(KXHCONN connection, KXHMSG message, KXDMPO* options, KXCHARV* name, std::int32_t* compCode,
                std::int32_t* reason) {
  kx::tmzstKXDLTMP(connection, message, options, name, compCode, reason);
}

void reqKXBUFMH(KXHCONN connection, KXHMSG message, KXBMHO* options, KXMD* descriptor, std::int32_t length,
                void* buffer, std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason) {
  kx::tmzstKXBUFMH(connection, message, options, descriptor, length, buffer, dataLength, compCode, reason);
}

void reqKXMHBUF(KXHCONN connection, KXHMSG message, KXMHBO* options, KXCHARV* name, KXMD* descriptor,
                std::int32_t bufferLength, void* buffer, std::int32_t* dataLength, std::int32_t* compCode,
                std::int32_t* reason) {
  kx::tmzstKXMHBUF(connection, message, options, name, descriptor, bufferLength, buffer, dataLength, compCode,
                   reason);
}

// Whoever connects through the exports counts as an application.
constexpr std::int32_t byApplication = 1;

void reqKXCONN(const char* queueManager, KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason,
               std::int32_t word1, std::int32_t word2, std::int32_t word3, std::int32_t* queueManagerKind) {
  kx::tmzstKXCONN(queueManager, connection, compCode, reason, word1, byApplication, word2, word3,
                  queueManagerKind);
}

void reqKXCONNX(const char* queueManager, KXCNO* options, KXHCONN* connection, std::int32_t* compCode,
                std::int32_t* reason, std::int32_t word1, std::int32_t word2, std::int32_t word3,
                std::int32_t* queueManagerKind) {
  kx::tmzstKXCONNX(queueManager, options, connection, compCode, reason, word1, byApplication, word2, word3,
                   queueManagerKind);
}

void reqKXCONNU(const char* queueManager, KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason) {
  reqKXCONN(queueManager, connection, compCode, reason, 0, 1, 0, nullptr);
}

void reqKXCONNXU(const char* queueManager, KXCNO* options, KXHCONN* connection, std::int32_t* compCode,
                 std::int32_t* reason) {
  reqKXCONNX(queueManager, options, connection, compCode, reason, 0, 1, 0, nullptr);
}

std::int32_t zstSPINewHObj(KXHCONN connection, std::int32_t type, KXHOBJ* object, void* inOut, void* in,
                           void* out, std::int32_t* compCode, std::int32_t* reason) {
  return kx::tmzstSPINewHObj(connection, type, object, inOut, in, out, compCode, reason);
}

std::int32_t zstSPI(KXHCONN connection, std::int32_t type, KXHOBJ object, void* inOut, void* in, void* out,
                    std::int32_t* compCode, std::int32_t* reason) {
  return zstSPINewHObj(connection, type, &object, inOut, in, out, compCode, reason);
}

std::int32_t reqCheckCSVersion() {
  return kx::xcsCheckVersion9002("9.0.0.2");
}
