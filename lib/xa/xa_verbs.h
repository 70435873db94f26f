// The calls of a transaction manager, as the switches hand them on. Each gives an XA code.
#pragma once

#include <kxclient/kxi_xa.h>

#include <cstdint>

namespace kx {

// Bits of the last argument of zstcXAOpen and zstcXAStart.
constexpr std::uint32_t xaThroughSwitch = 0x1;  // the arguments are traced
constexpr std::uint32_t xaEightByteFields = 0x2;

using XaRelay = std::int32_t(std::int32_t rmid, XID32* transaction, std::int32_t flags, void* axReg,
                             void* axUnreg);

}  // namespace kx

#pragma GCC visibility push(default)
extern "C" {

// With a relay, the connection registers with the transaction manager itself.
int zstcXAOpen(char* xaInfo, int rmid, std::int32_t flags, std::int32_t unused, kx::XaRelay* relay,
               std::uint32_t form);
int zstcXAClose(char* xaInfo, int rmid, std::int32_t flags);

int zstcXAStart(XID32* xid, int rmid, std::int32_t flags, std::uint32_t form);
int zstcXAEnd(XID32* xid, int rmid, std::int32_t flags);
int zstcXAPrepare(XID32* xid, int rmid, std::int32_t flags);
int zstcXACommit(XID32* xid, int rmid, std::int32_t flags);
int zstcXARollback(XID32* xid, int rmid, std::int32_t flags);
int zstcXAForget(XID32* xid, int rmid, std::int32_t flags);
// The number of identifiers that it has stored, or a code below 0.
int zstcXARecover(XID32* xids, std::int32_t count, int rmid, std::int32_t flags);
int zstcXAComplete(int* handle, int* retval, int rmid, std::int32_t flags);

}  // extern "C"
#pragma GCC visibility pop
