/*
 * Settles whether a connection works in the application's own unit of work or in one run by a
 * transaction manager, and records the choice in its transaction flags. Without the XA mark the
 * local model is taken at once; with it, the transaction manager must register this thread through
 * the relay first. A separate function drops all ties to the manager, and identifiers are traced
 * on the way.
 */
#include "lib/client/connection/transaction_model.h"

#include <kxclient/kxi_reasons.h>

#include <algorithm>
#include <cstddef>
#include <utility>

#include "lib/client/records/connection_record.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

void traceBytes(const char* format, const char* bytes, std::size_t length) {
  // Two digits a byte and the final zero. There is no check here: the caller may pass at most
  // sizeof(XID32) bytes, which the clamped lengths below ensure.
  char text[2 * sizeof(XID32) + 1];
  char* end = text;
  for (std::size_t i = 0; i < length; ++i) {
    const auto byte = static_cast<unsigned char>(bytes[i]);
    *end++ = "0123456789ABCDEF"[byte >> 4];
    *end++ = "0123456789ABCDEF"[byte & 0xF];
  }
  *end = '\0';
  xtr_parms(format, text);
}

// While the relay runs, the transaction manager may call back on this thread and use the held connection.
std::int32_t registerDynamically(RKXC* connection) {
  XID32 transaction{};
  connection->Flags |= connInRegistration;
  const std::int32_t result =
      connection->Relay(connection->Rmid, &transaction, TMNOFLAGS, connection->AxReg, connection->AxUnreg);
  connection->Flags &= ~connInRegistration;
  traceTransaction(transaction);
  return result;
}

}  // namespace

void forgetTransactionManager(RKXC* connection) {
  connection->Flags &= ~connTransactionOpen;
  connection->TransactionFlags &= ~(transactionXaModel | transactionXaOpenDone);
  connection->Relay = nullptr;
  connection->AxReg = connection->AxUnreg = nullptr;
  // The exchange empties the stored handle, so a second call finds null and unloads nothing twice.
  if (connection->AxLibrary.library != nullptr) xcsUnloadFunction(std::exchange(connection->AxLibrary, {}));
}

void traceTransaction(const XID32& transaction) {
  if (!traceIsOn()) return;
  constexpr std::int32_t noTransaction = -1;
  // In XA a format of -1 marks the null identifier, whose other fields mean nothing.
  if (transaction.formatID == noTransaction) return xtr_parms("XID: [NULL]");

  xtr_parms("XID: formatID %d, gtrid_length %d, bqual_length %d", transaction.formatID,
            transaction.gtrid_length, transaction.bqual_length);
  // A gtrid_length of 200 is cut to half of the data area, and one of -3 becomes 0, so that both
  // parts together never reach past it.
  constexpr std::int32_t longest = XIDDATASIZE / 2;
  const auto globalLength = static_cast<std::size_t>(std::clamp(transaction.gtrid_length, 0, longest));
  const auto branchLength = static_cast<std::size_t>(std::clamp(transaction.bqual_length, 0, longest));
  if (globalLength > 0) traceBytes("XID: gtrid [%s]", transaction.data, globalLength);
  if (branchLength > 0) traceBytes("XID: bqual [%s]", transaction.data + globalLength, branchLength);
  traceBytes("XID: [%s]", reinterpret_cast<const char*>(&transaction),
             offsetof(XID32, data) + globalLength + branchLength);
}

std::int32_t rcxaCheckTxnModel(RKXC* connection) {
  if ((connection->TransactionFlags & transactionXaModel) == 0) {
    xtr_parms("Setting KXModel");
    connection->TransactionFlags |= transactionLocalModel | transactionModelSettled;
    return 0;
  }
  xtr_parms("XAModel already set");
  const bool isOpen = (connection->TransactionFlags & transactionXaOpenDone) != 0;
  if (!isOpen || connection->Relay == nullptr) {
    xtr_parms("XAER_PROTO: XAModel already set");
    return KXRC_SYNCPOINT_REFUSED;
  }
  // The mark below is set only after a successful registration; a refusal leaves the model
  // unsettled.
  if (registerDynamically(connection) != 0) return KXRC_SYNCPOINT_REFUSED;
  connection->TransactionFlags |= transactionModelSettled;
  return 0;
}

}  // namespace kx
