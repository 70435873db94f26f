// What a verb spends on finding its connection and its object. Both should stay below 100 ns, also with
// thousands of handles.
#include <benchmark/benchmark.h>

#include "platform/utilities/lookup_table.h"

namespace kx {
namespace {

struct Table {
  LookupTable* table = nullptr;
  // Enters the keys 1 to entries with null records, so the benchmarks measure the lookup and
  // nothing behind it.
  explicit Table(std::int64_t entries) {
    zutLookupCreateEx(&table);
    for (std::int32_t key = 1; key <= entries; ++key) {
      zutLookupPut(table, LookupPut::enter, key, nullptr, nullptr);
    }
  }
  ~Table() { zutLookupFree(table); }
};

void findAndReleaseAConnection(benchmark::State& state) {
  const Table connections(state.range(0));
  std::int32_t next = 0;
  for (auto _ : state) {
    LookupEntry* token = nullptr;
    bool last = false;
    // Steps through 1 to n and starts again: with 100 entries, 99 gives 100 and 100 gives 1. Zero,
    // which was never entered, does not occur.
    next = next % static_cast<std::int32_t>(state.range(0)) + 1;
    zutLookupGet(connections.table, LookupBy::keyAndHold, next, nullptr, nullptr, &token);
    // Gives back the hold that keyAndHold took; otherwise the holds would pile up from pass to
    // pass.
    zutLookupRelease(connections.table, token, &last);
  }
}
BENCHMARK(findAndReleaseAConnection)->Arg(1)->Arg(100)->Arg(10000);

void findAnObject(benchmark::State& state) {
  const Table objects(state.range(0));
  std::int32_t next = 0;
  for (auto _ : state) {
    void* record = nullptr;
    next = next % static_cast<std::int32_t>(state.range(0)) + 1;
    // Keeps the compiler from dropping a lookup whose result nobody uses. No token is asked for,
    // so there is nothing to release.
    benchmark::DoNotOptimize(
        zutLookupGet(objects.table, LookupBy::assignedHandle, next, &record, nullptr, nullptr));
  }
}
BENCHMARK(findAnObject)->Arg(1)->Arg(100)->Arg(10000);

}  // namespace
}  // namespace kx

BENCHMARK_MAIN();
