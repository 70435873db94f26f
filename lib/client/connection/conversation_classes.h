// Connections over the same channel definition are of one class: they may share a socket. Under TLS they also
// have the same options, since a socket is authenticated once, with the certificate of whoever opened it.
#pragma once

#include <mutex>
#include <string_view>

#include "lib/client/records/connection_record.h"
#include "platform/common/fair_lock.h"

namespace kx {

struct ChannelDefinition;

// A definition may name several addresses. Then connections that were re-established, and those that have
// joined them, are of a class for their address, and all others of the class for any.
constexpr std::string_view anyAddress;

// A connection has one class at most; an earlier one is given up.
void rcafGetConvClass(RKXC* connection, const ChannelDefinition& definition,
                      const KXSCO* tlsOptions = nullptr, std::string_view address = anyAddress);
void rcafReleaseConvClass(RKXC* connection);

// Held from the look for room on a shared socket until a new one can be joined, so that connects of a class
// at the same time do not each open a socket. The connection stays in its class meanwhile.
using SocketTurn = std::unique_lock<FairLock>;
// Does not own the turn when other connects had it all the time.
SocketTurn awaitSocketTurn(const RKXC& connection, std::int32_t milliseconds);

}  // namespace kx
