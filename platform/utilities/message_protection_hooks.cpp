#include "platform/utilities/message_protection_hooks.h"

namespace kx {

MessageProtectionHooks messageProtectionHooks;

}  // namespace kx
