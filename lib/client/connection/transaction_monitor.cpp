/*
 * Passes each connection it is given to a registered transaction monitor and merges the monitor's
 * outcome into the caller's. Registration stores the function in a process-wide atomic and then
 * enters the library.
 */
#include "lib/client/connection/transaction_monitor.h"

#include "lib/client/connection/connection_functions.h"
#include "lib/kxi/exported_verbs.h"
#include "lib/zst/installation_anchor.h"

namespace kx {

constinit std::atomic<TransactionMonitor> transactionMonitor{nullptr};

void rcafCallBantCallback(RKXC* connection, std::int32_t* compCode, std::int32_t* reason) {
  // Read once, so that the test, the trace and the call all use the same pointer.
  const TransactionMonitor monitor = transactionMonitor;
  if (monitor == nullptr) return;
  xtr_parms("Entering BANT callback [func=%p]...", reinterpret_cast<void*>(monitor));
  std::int32_t monitorCompCode = KXCC_OK;
  std::int32_t monitorReason = KXRC_NONE;
  monitor(connection->Hconn, &monitorCompCode, &monitorReason);
  xtr_parms("BANT callback returned [CC=%d,RC=%d]", monitorCompCode, monitorReason);
  connection->TransactionMonitorNotified = 1;
  // The higher completion code wins. On a tie the caller's own reason stays.
  if (monitorCompCode <= *compCode) return;
  *compCode = monitorCompCode;
  *reason = monitorReason;
}

}  // namespace kx

std::int32_t reqBANTInit(kx::TransactionMonitor monitor) {
  const kx::FunctionTrace trace(kx::componentClient, kx::connectionMonitorInit);
  kx::transactionMonitor = monitor;
  constexpr bool singleInstallation = true;
  kx::zswEnterLibrary(singleInstallation);
  return 0;
}
