// How long a connect waits for a large channel table: every definition is read to find the candidates.
#include <benchmark/benchmark.h>

#include "bench/large_table.h"

namespace {

void readChannelTable(benchmark::State& state) {
  const TemporaryDirectory directory;
  kx::Work work;
  const std::string path = bench::makeLargeTable(&work, directory);
  for (auto _ : state)
    if (bench::readAllDefinitions(&work, path) != bench::largeTableDefinitions)
      state.SkipWithError("the table was not read whole");
}
BENCHMARK(readChannelTable)->Unit(benchmark::kMillisecond);

}  // namespace

BENCHMARK_MAIN();
