// What a transaction manager knows the client by. It finds them through the entry tables (kxXaSwitch).
#pragma once

#include <kxclient/kxi_xa.h>

namespace kx {

// For transaction managers with a long of 32 bits.
extern const xa_switch32_t staticSwitch32;
extern const xa_switch32_t dynamicSwitch32;

// For those of this system.
extern const xa_switch_t staticSwitch;
extern const xa_switch_t dynamicSwitch;

}  // namespace kx
