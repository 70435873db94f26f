// What a DISPLAY CHANNEL may name: the attributes of channels of every type, though the table holds only one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "lib/kxsc/definitions/command_parameters.h"

namespace kx {

std::span<const std::int32_t> knownChannelSelectors();
std::vector<TakenParameter> channelFilterAttributes(std::int32_t type);

}  // namespace kx
