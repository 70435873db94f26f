// A channel table as large as any that is in use.
#pragma once

#include <memory>
#include <string>

#include "lib/client/channels/channel_table.h"
#include "lib/client/channels/stored_definition.h"
#include "platform/channel/thread_work_area.h"
#include "tests/temporary_directory.h"

namespace bench {

constexpr int largeTableDefinitions = 10000;

inline std::string makeLargeTable(kx::Work* work, const TemporaryDirectory& directory) {
  std::string table = "ZVTR";
  std::string record;
  for (int i = 0; i < largeTableDefinitions; ++i) {
    kx::ChannelDefinition definition = kx::defaultChannelDefinition();
    // Counting from 10000 to 19999 gives all names the same length, which helps to keep the
    // records equally long.
    const std::string name = "CHANNEL." + std::to_string(largeTableDefinitions + i);
    name.copy(definition.Cd.ChannelName, sizeof definition.Cd.ChannelName);
    definition.Cd.UserIdentifier[0] = 'u';  // is protected, which takes the longest to read
    kx::encodeChannelRecord(work, definition, &record);
    const auto place = static_cast<std::uint32_t>(table.size());
    const auto length = static_cast<std::uint32_t>(record.size() + 20);
    // Whole length, length without these 20 bytes, zero, then the places of the previous and the
    // next record, with 0 at either end of the chain. The first record is at 4, after the opening
    // letters; if it took 2000 bytes, the second would be at 2004 and point back to 4. The step
    // back by length is right only while all records are equally long.
    const std::uint32_t header[] = {length, length - 20, 0, i == 0 ? 0 : place - length,
                                    i + 1 == largeTableDefinitions ? 0 : place + length};
    table.append(reinterpret_cast<const char*>(header), sizeof header).append(record);
  }
  return directory.write("table", table.append(4, '\0'));
}

// Gives their number.
inline int readAllDefinitions(kx::Work* work, const std::string& path) {
  kx::ChannelTable* table = nullptr;
  kx::rcdOpenChannelTable(work, kx::TableUse::read, path.c_str(), &table);
  std::unique_ptr<kx::ChannelDefinition> definition;
  int count = 0;
  auto code = kx::rcdReadFirstChannelDef(work, table, nullptr, &definition);
  // Any code but 0 ends the loop, the end of the table as well as an error. A caller who must tell
  // them apart compares the count with largeTableDefinitions.
  for (; code == 0; code = kx::rcdReadNextChannelDef(work, table, &definition)) ++count;
  kx::rcdCloseChannelTable(work, table);
  return count;
}

}  // namespace bench
