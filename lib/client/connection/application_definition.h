// Channel definitions that come from outside: from an application's connect options or a pre-connect exit.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <memory>

#include "lib/client/channels/channel_definition.h"

namespace kx {

// 0 for a client's definition of a known version, else wrongDefinitionField.
std::int32_t rccvTraceChannelDef(Work* work, const KXCD& given);

// The same, then a checked copy that owns all it needs.
std::int32_t rccvCopyChannelDef(Work* work, const KXCD& given, std::unique_ptr<ChannelDefinition>* copy);

}  // namespace kx
