// What a selection costs beside finding its properties, and how that grows with its size.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <algorithm>
#include <cstdio>
#include <ctime>

#include "tests/selection/selector.h"

namespace {

using namespace kx;

double processorNanoseconds() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) * 1e9 + static_cast<double>(time.tv_nsec);
}

// The best of several runs: a busy machine only ever adds.
template <typename Work>
double timeOf(int times, Work work) {
  double best = 1e300;
  for (int run = 0; run < 15; ++run) {
    const double start = processorNanoseconds();
    for (int time = 0; time < times; ++time) benchmark::DoNotOptimize(work());
    best = std::min(best, processorNanoseconds() - start);
  }
  return best / times;
}

bool report(const char* what, double time, double yardstick, double must) {
  std::printf("%-62s %10.0f ns against %9.0f ns: %5.1f (must: at most %.0f)\n", what, time, yardstick,
              time / yardstick, must);
  return time <= must * yardstick;
}

bool measureFiveComparisons() {
  const Message message{{"region", "north"}, {"price", 12.5},     {"customer", "Ada"}, {"quantity", 40},
                        {"urgent", true},    {"currency", "EUR"}, {"account", 4711},   {"discount", 0.05},
                        {"channel", "web"},  {"version", 3}};
  const Selector selector(
      "price > 10 AND quantity <= 100 AND currency = 'EUR' AND discount < 0.1 AND version = 3");
  if (!selector.matches(message)) return false;

  const std::string_view entries = propertyEntries(message.block.data(), message.length());
  const double finding = timeOf(20000, [&] {
    std::size_t found = 0;
    for (const char* name : {"price", "quantity", "currency", "discount", "version"}) {
      found += findPropertyEntry(entries, name).size();
    }
    return found;
  });
  return report("five comparisons, against finding their properties",
                timeOf(20000, [&] { return selector.matches(message); }), finding, 10);
}

std::string balanced(int first, int names) {
  if (names == 1) return "name" + std::to_string(first) + " = 1";
  return "(" + balanced(first, names / 2) + " OR " + balanced(first + names / 2, names - names / 2) + ")";
}

bool measureGrowth() {
  const std::string small = balanced(0, 1000), large = balanced(0, 10000);
  const Selector few(small), many(large);
  if (few.code() != rcOk || many.code() != rcOk) return false;

  const Message empty;
  const auto compiling = [](const std::string& text) {
    return timeOf(1, [&] { return Selector(text).code(); });
  };
  const auto evaluating = [&](const Selector& selector) {
    return timeOf(3, [&] { return selector.matches(empty); });
  };
  const bool compiles =
      report("compiling 10,000 names, against 1,000", compiling(large), compiling(small), 20);
  return report("evaluating 10,000 names, against 1,000", evaluating(many), evaluating(few), 20) && compiles;
}

}  // namespace

int main() {
  // Else the heap gives the large selection's pages back after each run and keeps those of the small one, and
  // only the large one pays for page faults.
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
  mallopt(M_MMAP_THRESHOLD, 16 << 20);
  xcsInitialize(initialiseBlockOnly, 0, 0, nullptr, nullptr);
  const bool isFast = measureFiveComparisons();
  return measureGrowth() && isFast ? 0 : 1;
}
