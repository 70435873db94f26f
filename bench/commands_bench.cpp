// What commands cost on a large channel table, beside the least that they would have to do.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <kxclient/kxi_commands.h>
#include <unistd.h>

#include <string>

#include "bench/large_table.h"
#include "bench/timing.h"

namespace {

using bench::median;
using bench::secondsOf;

constexpr int rounds = 9;

// The script is taken by value because fmemopen works on the bytes in place, so they must stay
// alive and writable until InStream is closed. The table name is resolved in the directory that
// Tables puts into KXCHLLIB.
void runScript(benchmark::State& state, const char* table, std::string script) {
  setenv("KXCHLTAB", table, 1);
  CommandToolParms parms{};
  parms.Flags = KXCMD_LOCAL;
  parms.InStream = fmemopen(script.data(), script.size(), "r");
  parms.OutStream = std::fopen("/dev/null", "w");
  if (reqClientKXSC(&parms) != KXCMD_OK) state.SkipWithError("a command failed");
  std::fclose(parms.InStream);
  std::fclose(parms.OutStream);
}

// The counter lasts for the whole process, so NEW.1, NEW.2 and so on never repeat, whichever
// benchmark asks, and none can clash with the CHANNEL. names of the large table.
std::string nextDefine() {
  static int number = 0;
  return "DEFINE CHANNEL(NEW." + std::to_string(++number) + ") CHLTYPE(CLNTCONN) CONNAME('host(1414)')\n";
}

void readPlainly(const std::string& path) {
  static char block[64 << 10];
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  while (read(file, block, sizeof block) > 0) continue;
  close(file);
}

struct Tables {
  // Runs after the members are initialised in their declared order: large needs both directory and
  // work, so it has to stay last.
  Tables() { setenv("KXCHLLIB", directory.path().c_str(), 1); }

  TemporaryDirectory directory;
  kx::Work work;
  std::string large = bench::makeLargeTable(&work, directory);
};

// At most 10 plain reads more than in an empty table.
void defineInLargeTable(benchmark::State& state) {
  const Tables tables;
  for (auto _ : state) {
    std::vector<double> ratios;
    for (int round = 0; round < rounds; ++round) {
      const double inLarge = secondsOf([&] { runScript(state, "table", nextDefine()); }, 5);
      const double inSmall = secondsOf([&] { runScript(state, "small", nextDefine()); }, 5);
      // Subtracting the small table leaves only what the size of the table adds, and the division
      // makes that independent of the machine. With 12 ms, 2 ms and 2 ms for a plain read, the
      // ratio is 5.
      ratios.push_back((inLarge - inSmall) / secondsOf([&] { readPlainly(tables.large); }, 5));
    }
    state.counters["plainReads"] = median(ratios);
  }
}
// One iteration is enough, as the body repeats its rounds itself. The time reported covers all of
// them together, so the counter is the result to look at.
BENCHMARK(defineInLargeTable)->Iterations(1)->Unit(benchmark::kMillisecond);

// At most 20 times the reading of all definitions.
void displayLargeTable(benchmark::State& state) {
  Tables tables;
  for (auto _ : state) {
    std::vector<double> ratios;
    for (int round = 0; round < rounds; ++round)
      ratios.push_back(secondsOf([&] { runScript(state, "table", "DISPLAY CHANNEL(*) ALL\n"); }, 1) /
                       secondsOf([&] { bench::readAllDefinitions(&tables.work, tables.large); }, 1));
    state.counters["readings"] = median(ratios);
  }
}
BENCHMARK(displayLargeTable)->Iterations(1)->Unit(benchmark::kMillisecond);

void defineLargeTable(benchmark::State& state) {
  const Tables tables;
  std::string script;
  // The script is built before the timed loop, so that only the single run over all definitions is
  // measured.
  for (int i = 0; i < bench::largeTableDefinitions; ++i) script += nextDefine();
  for (auto _ : state) runScript(state, "grown", script);
}
BENCHMARK(defineLargeTable)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace

BENCHMARK_MAIN();
