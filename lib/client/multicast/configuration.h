// The stanza "Multicast" of the client configuration, which every open and subscribe reads anew.
#pragma once

#include <cstdint>

#include "lib/client/multicast/requests.h"

namespace kx {

// What the stanza does not name stays as it is. 0, or the reader's code with completion code 2.
std::int32_t rmcReadTxConfig(Work* work, cumTxRequest* request, std::int32_t* compCode, std::int32_t* reason);
std::int32_t rmcReadRxConfig(Work* work, cumRxRequest* request, std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
