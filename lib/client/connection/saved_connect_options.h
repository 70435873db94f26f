// A connection's own copy of the application's connect options, for when it has to be established again.
#pragma once

namespace kx {

struct RKXC;

void rcafFreeSavedConnectOptions(RKXC* connection);

}  // namespace kx
