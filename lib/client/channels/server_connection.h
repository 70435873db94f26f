// The channel definition in one line: "channel/transport/address,address", from the variable KXSERVER or the
// configuration's ServerConnectionParms.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/client/channels/channel_definition.h"

namespace kx {

bool isServerConnectionGiven(const Work* work);

// The definition for the address at `index` in the list, from 0; noFurtherDefinition behind its end.
ResultCode rcdParseServerConnParms(Work* work, std::int32_t index,
                                   std::unique_ptr<ChannelDefinition>* definition);

}  // namespace kx
