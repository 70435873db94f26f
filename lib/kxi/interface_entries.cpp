#include "lib/kxi/interface_entries.h"

#include "platform/common/failure_records.h"

namespace kx {
namespace {

constexpr int functionConnect = 38;
constexpr int functionConnectWithOptions = 51;

// The top byte of a handle tells which installation made it.
void checkHandle(int function, const KXHCONN* connection, const std::int32_t* compCode) {
  if (*compCode == KXCC_FAILED || *connection >> 24 == xihProcess.installationId) return;
  xcsFFSTSFn({"interface_entries", __LINE__}, componentEntry, function, 10, KXRC_CONNECTION_HANDLE_INVALID,
             {.number = {*connection}});
}

}  // namespace

void zsiKXCB(KXHCONN connection, std::int32_t operation, KXCBD* callback, KXHOBJ object, KXMD* descriptor,
             KXGMO* options, std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, 398, reason);
  reqKXCB(connection, operation, callback, nullptr, object, descriptor, options, compCode, reason);
}

void zsiKXCONN(const char* queueManager, KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, functionConnect, reason);
  reqKXCONN(queueManager, connection, compCode, reason, 0, 1, 0, nullptr);
  checkHandle(functionConnect, connection, compCode);
}

void zsiKXCONNX(const char* queueManager, KXCNO* options, KXHCONN* connection, std::int32_t* compCode,
                std::int32_t* reason) {
  const EntryTrace trace(componentEntry, functionConnectWithOptions, reason);
  reqKXCONNX(queueManager, options, connection, compCode, reason, 0, 1, 0, nullptr);
  checkHandle(functionConnectWithOptions, connection, compCode);
}

void zsiKXDISC(KXHCONN* connection, std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, 39, reason);
  reqKXDISC(connection, nullptr, compCode, reason);
}

void zsiKXGET(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXGMO* options, std::int32_t bufferLength,
              void* buffer, std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, 40, reason);
  reqKXGET(connection, object, descriptor, options, bufferLength, buffer, dataLength, nullptr, compCode,
           reason);
}

void zsiKXOPEN(KXHCONN connection, KXOD* descriptor, std::int32_t options, KXHOBJ* object,
               std::int32_t* compCode, std::int32_t* reason) {
  LPOO block{.Options = options};
  const EntryTrace trace(componentEntry, 42, reason);
  reqKXOPEN(connection, descriptor, &block, object, compCode, reason);
}

void zsiKXPUT(KXHCONN connection, KXHOBJ object, KXMD* descriptor, KXPMO* options, std::int32_t length,
              const void* data, std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, 43, reason);
  reqKXPUT(connection, object, descriptor, options, length, data, nullptr, compCode, reason);
}

void zsiKXPUT1(KXHCONN connection, KXOD* object, KXMD* descriptor, KXPMO* options, std::int32_t length,
               const void* data, std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, 44, reason);
  reqKXPUT1(connection, object, descriptor, options, length, data, nullptr, compCode, reason);
}

void zsiKXSUB(KXHCONN connection, KXSD* descriptor, KXHOBJ* object, KXHOBJ* subscription,
              std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, 390, reason);
  reqKXSUB(connection, nullptr, descriptor, nullptr, object, subscription, compCode, reason);
}

void zsiKXSUBRQ(KXHCONN connection, KXHOBJ subscription, std::int32_t action, KXSRO* options,
                std::int32_t* compCode, std::int32_t* reason) {
  const EntryTrace trace(componentEntry, 494, reason);
  reqKXSUBRQ(connection, subscription, nullptr, action, options, compCode, reason);
}

}  // namespace kx
