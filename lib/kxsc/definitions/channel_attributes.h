// The attributes of a client-connection channel, and where its definition keeps them.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>

#include "lib/client/channels/channel_definition.h"
#include "lib/kxsc/definitions/command_parameters.h"

namespace kx {

// What a new definition takes from, if the table has it.
constexpr std::string_view defaultChannelName = "SYSTEM.DEF.CLNTCONN";

struct ChannelAttribute {
  static constexpr std::size_t elsewhere = SIZE_MAX;

  std::int32_t id;
  std::size_t length;              // of its value, or of each text of a list
  std::size_t offset = elsewhere;  // in the public structure
};

// In the order in which they are shown.
std::span<const ChannelAttribute> channelAttributes();

// Those that a command can set: all but name, type and the time of the last change.
TakenParameters settableChannelAttributes();

// What a new definition takes from where the table has no default of its own.
ChannelDefinition builtInChannelDefinition();

// Every wrong value gets an error response. After a failure the definition is of no use.
bool applyChannelAttributes(CommandServerContext* context, const CommandValues& values,
                            ChannelDefinition* definition);

}  // namespace kx
