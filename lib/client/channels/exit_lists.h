// The exits of a stored channel definition: six lists of texts, one after another.
#pragma once

#include <string>
#include <string_view>

#include "lib/client/channels/channel_definition.h"

namespace kx {

// False when a list is not closed. Lists that are missing altogether are empty.
bool decodeExitLists(std::string_view lists, ChannelExits* exits);
std::string encodeExitLists(const ChannelExits& exits);

}  // namespace kx
