/*
 * Builds the lists of channels that a connect may take, from one definition, from those of a
 * pre-connect exit or from the channel table. Each definition is split into one entry per address,
 * and the entry is filed by whether it has a weight. Once a list is filled, its weighted entries
 * are shuffled. Table lists are asked for through a cache, which is handed a callback that reads
 * the table.
 */
#include "lib/client/connection/channel_candidates.h"

#include <memory>
#include <string>

#include "lib/client/channels/channel_table.h"
#include "lib/client/connection/application_definition.h"
#include "lib/client/connection/channel_choice.h"
#include "lib/client/connection/connection_functions.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"

namespace kx {
namespace {

void rcafAddChannelEntry(rcafCHANNELLIST* list, const ChannelDefinition& definition) {
  // A deque leaves its elements in place when it grows at the end, so the pointers filed below
  // stay valid; a vector could move them.
  rcafCHANNELENTRY* entry = &list->Entries.emplace_back(definition);
  (definition.Cd.ClientChannelWeight == 0 ? list->Alphabetical : list->Weighted).push_back(entry);
}

// A definition may name several addresses: "first(1414),second(1414)".
void rcafSplitConnectionNames(rcafCHANNELLIST* list, ChannelDefinition definition) {
  // Copied out, since the loop overwrites ConnectionName while it still needs the addresses behind
  // the first.
  const std::string addresses(fieldText(definition.Cd.ConnectionName));
  std::size_t start = 0;
  while (start != std::string::npos) {
    const std::size_t comma = addresses.find(',', start);
    // With "a(1),b(2)" the first pass takes 4 characters from 0 and the second starts at 5. There
    // comma is npos, and substr cuts the huge count down to what is left.
    const auto address = trimmed(std::string_view(addresses).substr(start, comma - start), " ");
    setField(definition.Cd.ConnectionName, address);
    setField(definition.Cd.ShortConnectionName, address);
    rcafAddChannelEntry(list, definition);
    start = comma == std::string::npos ? comma : comma + 1;
  }
}

// ---- The channel table ----

bool servesQueueManager(const ChannelDefinition& definition, std::string_view qmName) {
  const auto served = fieldText(definition.Cd.QMgrName);
  // A leading '*' matches any name asked for, whatever follows it; otherwise both names must be
  // equal.
  return served.starts_with('*') || served == qmName;
}

// A damaged definition costs no more than itself. Any other failure ends the reading too early: false.
bool readCandidates(Work* work, ChannelTable* table, std::string_view qmName, rcafCHANNELLIST* list) {
  std::unique_ptr<ChannelDefinition> definition;
  std::int32_t result = rcdReadFirstChannelDef(work, table, nullptr, &definition);
  while (result == rcOk || result == damagedDefinition) {
    if (result == damagedDefinition)
      rrxReportError(&work->Error);
    else if (servesQueueManager(*definition, qmName))
      rcafSplitConnectionNames(list, *definition);
    result = rcdReadNextChannelDef(work, table, &definition);
  }
  if (result == noFurtherDefinition) return true;
  rrxReportError(&work->Error);
  return false;
}

std::int32_t rcafBuildListFromTable(Work* work, std::string_view qmName, const std::string& source,
                                    ReadCandidates* candidates) {
  FunctionTrace trace(componentClient, connectReadTable);
  ChannelTable* table = nullptr;
  if (rcdOpenChannelTable(work, TableUse::read, source.c_str(), &table) != 0)
    return trace.result(KXRC_QUEUE_MANAGER_NAME_INVALID);
  const auto close = [work](ChannelTable* opened) { rcdCloseChannelTable(work, opened); };
  // Closes the table on each way out from here, also when an exception passes.
  const std::unique_ptr<ChannelTable, decltype(close)> closing(table, close);

  const auto built = std::make_shared<rcafCHANNELLIST>();
  const bool isComplete = readCandidates(work, table, qmName, built.get());
  // A reading that broke off still serves if it found an entry, and isComplete is passed on with
  // the list. A complete one may leave the list empty and yet answer 0.
  if (!isComplete && built->Entries.empty()) return trace.result(KXRC_QUEUE_MANAGER_NAME_INVALID);
  built->TableName = withoutUser(table->Origin.Name);
  rcafShuffleWeighted(built.get());
  *candidates = {built, table->Origin, isComplete};
  return 0;
}

// "!" is the table, or KXSERVER, that the environment and the configuration name.
std::int32_t findSource(const KXCNO& options, std::string* source) {
  *source = "!";
  if (options.ChannelTableUrlPtr == nullptr) return 0;
  if (options.ChannelTableUrlOffset != 0 || options.ChannelTableUrlLength < 1)
    return KXRC_CHANNEL_TABLE_URL_INVALID;
  // Taken by its length, so the URL needs no null character at its end.
  source->assign(options.ChannelTableUrlPtr, options.ChannelTableUrlLength);
  return 0;
}

}  // namespace

CandidateList rcafBuildListFromChannelDef(const ChannelDefinition& definition) {
  const auto list = std::make_shared<rcafCHANNELLIST>();
  rcafSplitConnectionNames(list.get(), definition);
  rcafShuffleWeighted(list.get());
  return list;
}

std::int32_t rcafBuildListFromPreconnect(Work* work, const PreconnectContext& context, CandidateList* list) {
  const auto built = std::make_shared<rcafCHANNELLIST>();
  for (std::int32_t i = 0; i < context.Count; ++i) {
    std::unique_ptr<ChannelDefinition> definition;
    // One definition that fails the check ends the build and leaves *list as it was, whereas a
    // damaged one in the table is skipped.
    if (rccvCopyChannelDef(work, *context.Definitions[i], &definition) != 0)
      return KXRC_CHANNEL_DEFINITION_INVALID;
    rcafSplitConnectionNames(built.get(), *definition);
  }
  rcafShuffleWeighted(built.get());
  *list = built;
  return 0;
}

std::int32_t findTableCandidates(Work* work, std::string_view qmName, const KXCNO& options,
                                 CandidateList* list) {
  std::string source;
  if (const std::int32_t reason = findSource(options, &source)) return reason;
  // Holds references to the parameters and to source, so it must not be called once this function
  // has returned.
  const auto read = [&](ReadCandidates* candidates) {
    return rcafBuildListFromTable(work, qmName, source, candidates);
  };
  return rcafCheckChannelTableCache(work, qmName, source, read, list);
}

}  // namespace kx
