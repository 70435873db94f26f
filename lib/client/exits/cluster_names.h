// The clusters that a channel belongs to, for its exits to see.
#pragma once

#include <cstdint>

namespace kx {

struct ChannelDefinition;
struct Work;

constexpr std::int32_t namelistNotOpened = 0x20009509;
constexpr std::int32_t namelistNotRead = 0x20009530;

// Fills the definition's Clusters: from the session's cluster cache, from the one name in the definition, or
// from the namelist that it names. A client connection has none.
std::int32_t rexBuildNameList(ChannelDefinition* definition, Work* work);

}  // namespace kx
