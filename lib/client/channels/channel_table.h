// Where channel definitions come from: the KXSERVER value, the channel table, a directory.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/channels/table_file.h"
#include "platform/common/result_codes.h"

namespace kx {

struct Work;

constexpr ResultCode noFurtherDefinition = resultCode(0x20809901);
constexpr ResultCode damagedDefinition = resultCode(0x20009517);
constexpr ResultCode noTableAnywhere = resultCode(0x20009518);
constexpr ResultCode noSuchDefinition = resultCode(0x20009519);
constexpr ResultCode definitionExists = resultCode(0x20809903);

// Where definitions were read, and in which state.
struct TableOrigin {
  std::string Name{};  // path or URL as it was given: mask it (withoutUser) before it is shown; none for a
                       // single definition
  bool FetchedByUrl = false;
  FileState State{};             // of a local file
  std::int64_t UrlTime = -1;     // what the server said of the last change; -1 when it said nothing
  bool MayChangeUnseen = false;  // a further change may leave all this as it is
};

// An open source of definitions: a table file, a directory, or neither of them for a single definition.
struct ChannelTable {
  char EyeCatcher[4]{'R', 'C', 'H', 'N'};
  std::unique_ptr<rfiFILE> File{};
  void* DirectoryHandle = nullptr;
  TableOrigin Origin{};
  bool RecordRead = false;  // the definition called LastName was read last, and a write replaces it
  TableKey LastName{};
  std::int32_t ConnNameIndex = 0;  // address of the single definition that was read last
};

// Whose table is meant, where no directory is named. Without either it is the installation's.
struct TableOwner {
  const char* QMgrName = nullptr;  // the table that this queue manager keeps for its clients
  bool IsOwnQueueManager = false;  // that of the queue manager which the process belongs to
};

// "!" is the single definition of KXSERVER or the configuration if there is one, else the table; "*" is
// always the table that the environment and the configuration name; anything else is its path or URL. Null is
// the file of the queue manager's own definitions.
std::int32_t rcdOpenChannelTable(Work* work, TableUse use, const char* source, ChannelTable** table,
                                 const TableOwner& owner = {});
void rcdCloseChannelTable(Work* work, ChannelTable* table);

// In the order of the channel names, from the first one after `afterName` (null: from the start).
// noFurtherDefinition is the end. After damagedDefinition the next read goes on behind that definition; any
// other failure ends the reading, too.
std::int32_t rcdReadFirstChannelDef(Work* work, ChannelTable* table, const char* afterName,
                                    std::unique_ptr<ChannelDefinition>* definition);
std::int32_t rcdReadNextChannelDef(Work* work, ChannelTable* table,
                                   std::unique_ptr<ChannelDefinition>* definition);
std::int32_t rcdReadChannelDefByName(Work* work, ChannelTable* table, const char name[20],
                                     std::unique_ptr<ChannelDefinition>* definition);

// Replaces the definition read last when it has the same name, else adds a new one (or definitionExists).
std::int32_t rcdWriteChannelDef(Work* work, ChannelTable* table, const ChannelDefinition& definition);

}  // namespace kx
