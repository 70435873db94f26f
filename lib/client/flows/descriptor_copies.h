// Copies of descriptors with all that they point to, for the time after the verb: a reconnection opens the
// objects again.
#pragma once

#include <kxclient/kxi.h>

namespace kx {

// One block from xcsGetMemFn, or null when there is no storage.
KXOD* rcafCopyOD(const KXOD& descriptor);
KXSD* rcafCopySD(const KXSD& descriptor);

}  // namespace kx
