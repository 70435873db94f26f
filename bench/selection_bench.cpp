// What a selection costs beside finding its properties, and how that grows with its size.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstdio>

#include "tests/selection/selector.h"

namespace {

using namespace kx;

// In nanoseconds, the best of several runs: a busy machine only ever adds.
template <typename Work>
double timeOf(int times, Work work) {
  double best = 1e300;
  for (int run = 0; run < 15; ++run) {
    const auto start = std::chrono::steady_clock::now();
    for (int time = 0; time < times; ++time) benchmark::DoNotOptimize(work());
    best = std::min(
        best, std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count());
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
  xcsInitialize(initialiseBlockOnly, 0, 0, nullptr, nullptr);
  const bool isFast = measureFiveComparisons();
  return measureGrowth() && isFast ? 0 : 1;
}
