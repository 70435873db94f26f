// Channel definitions as the channel table keeps them: a structure, an extension, the exit lists and the TLS
// peer name, little-endian and without alignment.
#pragma once

#include <kxclient/kxi.h>

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "lib/client/channels/channel_definition.h"
#include "lib/wire/structure_wire_forms.h"

namespace kx {

constexpr std::size_t storedStructureLength = longestWireLength<KXCD>;
constexpr std::size_t largestRecord = 0xFFFF;

// The public structure as a record holds it, with nothing in the places of the pointers.
std::array<char, storedStructureLength> storedStructure(const KXCD& cd);

// Reads a record of any version. damagedDefinition when it is shorter than it says or cannot be used.
ResultCode rcdConvertChannelRecord(Work* work, std::string_view record,
                                   std::unique_ptr<ChannelDefinition>* definition);

// Writes a record of the newest version, as of now.
ResultCode encodeChannelRecord(Work* work, const ChannelDefinition& definition, std::string* record);

}  // namespace kx
