// Connections over the same channel definition are of one class: they may share a socket. Under TLS they also
// have the same options, since a socket is authenticated once, with the certificate of whoever opened it.
#pragma once

#include "lib/client/records/connection_record.h"

namespace kx {

struct ChannelDefinition;

// A connection has one class at most; an earlier one is given up.
void rcafGetConvClass(RKXC* connection, const ChannelDefinition& definition,
                      const KXSCO* tlsOptions = nullptr);
void rcafReleaseConvClass(RKXC* connection);

}  // namespace kx
