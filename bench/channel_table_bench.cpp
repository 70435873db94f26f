// How long a connect waits for a large channel table: every definition is read to find the candidates.
#include <benchmark/benchmark.h>

#include <memory>
#include <string>

#include "lib/client/channels/channel_table.h"
#include "lib/client/channels/stored_definition.h"
#include "platform/channel/thread_work_area.h"
#include "tests/temporary_directory.h"

namespace {

constexpr int definitions = 10000;

std::string makeTable(kx::Work* work, const TemporaryDirectory& directory) {
  std::string table = "ZVTR";
  std::string record;
  for (int i = 0; i < definitions; ++i) {
    kx::ChannelDefinition definition = kx::defaultChannelDefinition();
    const std::string name = "CHANNEL." + std::to_string(definitions + i);
    name.copy(definition.Cd.ChannelName, sizeof definition.Cd.ChannelName);
    definition.Cd.UserIdentifier[0] = 'u';  // is protected, which takes the longest to read
    kx::encodeChannelRecord(work, definition, &record);
    const auto place = static_cast<std::uint32_t>(table.size());
    const auto length = static_cast<std::uint32_t>(record.size() + 20);
    const std::uint32_t header[] = {length, length - 20, 0, i == 0 ? 0 : place - length,
                                    i + 1 == definitions ? 0 : place + length};
    table.append(reinterpret_cast<const char*>(header), sizeof header).append(record);
  }
  return directory.write("table", table.append(4, '\0'));
}

void readChannelTable(benchmark::State& state) {
  const TemporaryDirectory directory;
  kx::Work work;
  const std::string path = makeTable(&work, directory);
  for (auto _ : state) {
    kx::ChannelTable* table = nullptr;
    kx::rcdOpenChannelTable(&work, kx::TableUse::read, path.c_str(), &table);
    std::unique_ptr<kx::ChannelDefinition> definition;
    int count = 0;
    auto code = kx::rcdReadFirstChannelDef(&work, table, nullptr, &definition);
    for (; code == 0; code = kx::rcdReadNextChannelDef(&work, table, &definition)) ++count;
    kx::rcdCloseChannelTable(&work, table);
    if (count != definitions) state.SkipWithError("the table was not read whole");
  }
}
BENCHMARK(readChannelTable)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
