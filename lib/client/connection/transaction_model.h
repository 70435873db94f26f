// Whose unit of work a connection is in: the application's own, or one of a transaction manager.
#pragma once

#include <kxclient/kxi_xa.h>

#include <cstdint>

namespace kx {

struct RKXC;

// Settles it, at the first call in syncpoint. 2072 refuses the call.
std::int32_t rcxaCheckTxnModel(RKXC* connection);

// Afterwards the connection is the application's alone, and the transaction manager's library is unloaded.
void forgetTransactionManager(RKXC* connection);

// The identifier in parts and whole. Lengths out of range are cut.
void traceTransaction(const XID32& transaction);

}  // namespace kx
