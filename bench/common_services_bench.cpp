// What every verb pays for many times over: a function trace scope while the trace is off, and a free mutex.
#include <benchmark/benchmark.h>

#include "platform/common/synchronisation.h"
#include "platform/common/trace.h"

namespace {

void functionTraceScope(benchmark::State& state) {
  kx::xcsInitialize(kx::initialiseBlockOnly, 9, 0, nullptr, nullptr);
  for (auto _ : state) {
    const kx::FunctionTrace trace(kx::componentClient, 77);
    benchmark::ClobberMemory();
  }
}
BENCHMARK(functionTraceScope);

void uncontendedMutex(benchmark::State& state) {
  kx::MutexHandle mutex = nullptr;
  kx::xcsCreateThreadMutexSemX(&mutex, 0, 2);
  for (auto _ : state) {
    kx::xcsRequestThreadMutexSem(mutex, kx::waitWithoutLimit);
    kx::xcsReleaseThreadMutexSem(mutex);
  }
  kx::xcsDestroyThreadMutexSem(&mutex);
}
BENCHMARK(uncontendedMutex);

}  // namespace

BENCHMARK_MAIN();
