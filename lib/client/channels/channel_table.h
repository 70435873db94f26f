// Where channel definitions come from: the KXSERVER value, the channel table, a directory.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "lib/client/channels/channel_definition.h"

namespace kx {

struct Work;
struct ChannelTable;

constexpr std::int32_t noFurtherDefinition = 0x20809901;

enum class TableUse { read, update };

// "!" is the single definition of KXSERVER or the configuration if there is one, else the table that these
// name;
// "*" is always the table; anything else is its path or URL.
std::int32_t rcdOpenChannelTable(Work* work, TableUse use, const char* source, ChannelTable** table);
void rcdCloseChannelTable(Work* work, ChannelTable* table);

std::int32_t rcdReadFirstChannelDef(Work* work, ChannelTable* table, const char* afterName,
                                    std::unique_ptr<ChannelDefinition>* definition);
std::int32_t rcdReadNextChannelDef(Work* work, ChannelTable* table,
                                   std::unique_ptr<ChannelDefinition>* definition);
std::int32_t rcdReadChannelDefByName(Work* work, ChannelTable* table, const char name[20],
                                     std::unique_ptr<ChannelDefinition>* definition);

// 0, or 0x20009498 with the field and its value in the error block.
std::int32_t rcdCheckChannelDef(Work* work, const ChannelDefinition& definition);

}  // namespace kx
