// An instance's network interfaces, and its sockets on them. Each function logs why it fails.
#pragma once

#include <optional>

#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tx {

// ---- At creation ----

bool resolveInterfaces(VyrTxInstance& instance);
// Sets the repair port.
bool createReceiveSockets(VyrTxInstance& instance);
// From the interfaces and the repair port: the GSI, the identity, and the texts that show them.
void setIdentity(VyrTxInstance& instance);
// PGM wants the router alert on SPM, NCF and RDATA; it exists only on raw IP.
bool fireout_init(const VyrTxInstance& instance, bool routerAlert, SocketSet& sockets);

// ---- For destinations ----

// The index of the destination's interface. One that is named by its identifier has its text filled in.
std::optional<std::size_t> resolve_dest_interface(const VyrTxInstance& instance,
                                                  vyrTxDestination& destination);
// The interface has an address and a send socket of that family.
bool check_dest_send_socket(const VyrTxInstance& instance, std::size_t interface, int family,
                            const char* address);

}  // namespace kx::twb::tx
