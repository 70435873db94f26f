#include "lib/client/connection/saved_connect_options.h"

namespace kx {

// Without reconnection no connection keeps a copy.
void rcafFreeSavedConnectOptions(RKXC*) {}

}  // namespace kx
