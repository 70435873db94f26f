#include "lib/zst/installation_anchor.h"

namespace kx {

// There is no anchor yet that the copy could be entered in.
void zswEnterLibrary() {}

}  // namespace kx
