// What the verbs cost an application, beside a bare exchange of the same bytes in the same segments.
//
// bare and verb are the medians of both, ratio is verb / bare, bare_cpu and verb_cpu are the processor time
// of all threads of the client for one call, and the rest is what one call of the verb asks of the system and
// of the heap.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <barrier>
#include <chrono>
#include <thread>
#include <vector>

#include "bench/application.h"
#include "bench/counted_calls.h"
#include "bench/recording_partner.h"
#include "bench/timing.h"

namespace {

using bench::Application;
using bench::callsOfARound;
using bench::median;
using bench::QueueManager;
using bench::secondsOf;

// ---- Beside the bare exchange ----

// Both take turns, so that whatever else the machine does meets both.
template <typename Verb>
void compare(benchmark::State& state, bench::RecordingPartner& partner, const Verb& verb,
             std::size_t segmentLength = bench::largestSegment) {
  const bench::PreparedAnswer answer = partner.repeat(verb);
  std::size_t answerLength = 0;
  for (const auto& segment : answer.segments) answerLength += segment.size();
  bench::PreparedPartner barePartner(answer);
  bench::BareClient bareClient(barePartner.port());
  const std::string request(answer.requestLength, '\0');
  const auto bare = [&] { bareClient.exchange(request, answerLength, segmentLength); };

  const bench::OnProcessor place(bench::clientProcessor);
  for (int i = 0; i < 100; ++i) verb();
  std::vector<double> bareTimes, verbTimes;
  bench::Calls made;
  const auto clientSeconds = [&] {
    return bench::secondsOn(CLOCK_PROCESS_CPUTIME_ID) - partner.processorSeconds() -
           barePartner.processorSeconds();
  };
  std::vector<double> bareWork, verbWork;
  for (auto _ : state) {
    const double before = clientSeconds();
    bareTimes.push_back(secondsOf(bare));
    const double between = clientSeconds();
    bench::calls = {};
    const double seconds = secondsOf(verb);
    made += bench::calls;
    verbWork.push_back((clientSeconds() - between) / callsOfARound);
    bareWork.push_back((between - before) / callsOfARound);
    verbTimes.push_back(seconds);
    state.SetIterationTime(seconds);
  }
  partner.passOn();

  using benchmark::Counter;
  const auto each = [&](int count) {
    return Counter(static_cast<double>(count) / callsOfARound, Counter::kAvgIterations);
  };
  state.counters["bare"] = median(bareTimes);
  state.counters["verb"] = median(verbTimes);
  state.counters["ratio"] = median(verbTimes) / median(bareTimes);
  state.counters["bare_cpu"] = median(bareWork);
  state.counters["verb_cpu"] = median(verbWork);
  state.counters["sends"] = each(made.sends);
  state.counters["reads"] = each(made.reads);
  state.counters["waits"] = each(made.waits);
  state.counters["allocations"] = each(made.allocations);
}

void put(benchmark::State& state) {
  QueueManager queueManager;
  bench::RecordingPartner partner(queueManager.port(), std::chrono::microseconds(state.range(2)));
  Application application(partner.connectionName(), static_cast<std::int32_t>(state.range(1)));
  const std::string data(static_cast<std::size_t>(state.range(0)), 'd');
  compare(state, partner, [&] { application.put(data); });
}

void get(benchmark::State& state) {
  QueueManager queueManager;
  bench::RecordingPartner partner(queueManager.port());
  Application application(partner.connectionName());
  std::string data(static_cast<std::size_t>(state.range()), 'd');
  application.put(data);
  compare(state, partner, [&] { application.get(data); });
}

// A stream of puts that nobody answers, and a commit that ends it.
void asynchronousPuts(benchmark::State& state) {
  constexpr int putsOfAStream = 200;
  QueueManager queueManager;
  bench::RecordingPartner partner(queueManager.port());
  Application application(partner.connectionName());
  const std::string data(static_cast<std::size_t>(state.range()), 'd');
  const auto stream = [&] {
    for (int i = 0; i < putsOfAStream; ++i) application.send(data);
    application.commit();
  };
  stream();
  compare(state, partner, stream, queueManager.lastRequest(standin::Step::put).size());
}

const std::vector<std::string> putArguments{"bytes", "sharing", "delay_us"};
BENCHMARK(put)
    ->ArgNames(putArguments)
    ->ArgsProduct({{1 << 10}, {0, 10}, {0}})
    ->Iterations(2000)
    ->UseManualTime();
BENCHMARK(put)
    ->ArgNames(putArguments)
    ->ArgsProduct({{1 << 10}, {0, 10}, {200}})
    ->Iterations(300)
    ->UseManualTime();
BENCHMARK(put)->ArgNames(putArguments)->Args({4 << 20, 0, 0})->Iterations(20)->UseManualTime();
BENCHMARK(asynchronousPuts)->Arg(1 << 10)->Iterations(100)->UseManualTime();
BENCHMARK(get)->Arg(1 << 10)->Iterations(2000)->UseManualTime();
BENCHMARK(get)->Arg(4 << 20)->Iterations(20)->UseManualTime();

// ---- Side by side ----

// Ten threads, each with a connection of its own, put over one socket. rate is what they do together beside
// what one of them does alone.
void putsSideBySide(benchmark::State& state) {
  constexpr int conversations = 10;
  constexpr int putsOfARound = 200;
  QueueManager queueManager;
  bench::RecordingPartner partner(queueManager.port());
  const std::string data(1 << 10, 'd');
  const auto putRound = [&](Application& application) {
    for (int i = 0; i < putsOfARound; ++i) application.put(data);
  };

  Application alone(partner.connectionName(), conversations);
  std::barrier turns(conversations);
  bool isOver = false;
  std::vector<std::thread> others;
  for (int i = 1; i < conversations; ++i)
    others.emplace_back([&] {
      Application application(partner.connectionName(), conversations);
      for (turns.arrive_and_wait(); turns.arrive_and_wait(), !isOver; turns.arrive_and_wait())
        putRound(application);
    });
  turns.arrive_and_wait();
  if (queueManager.counters().sockets != 1) state.SkipWithError("the conversations do not share a socket");
  partner.repeat([&] { alone.put(data); });

  std::vector<double> aloneTimes, togetherTimes;
  for (auto _ : state) {
    aloneTimes.push_back(secondsOf([&] { putRound(alone); }, 1));
    const double seconds = secondsOf(
        [&] {
          turns.arrive_and_wait();
          putRound(alone);
          turns.arrive_and_wait();
        },
        1);
    togetherTimes.push_back(seconds / conversations);
    state.SetIterationTime(seconds);
  }
  partner.passOn();
  isOver = true;
  turns.arrive_and_wait();
  for (auto& thread : others) thread.join();

  state.counters["alone"] = median(aloneTimes) / putsOfARound;
  state.counters["together"] = median(togetherTimes) / putsOfARound;
  state.counters["rate"] = median(aloneTimes) / median(togetherTimes);
}
BENCHMARK(putsSideBySide)->Iterations(100)->UseManualTime();

// ---- Alone ----

// Begin never asks the queue manager.
void verbWithoutExchange(benchmark::State& state) {
  QueueManager queueManager;
  Application application(queueManager.address());
  for (auto _ : state) KXBEGIN(application.hconn, nullptr, &application.compCode, &application.reason);
}
BENCHMARK(verbWithoutExchange);

// With all that the thread needs for its first connection. The receive buffer does not count: it is the one
// that the connection before has left.
void connection(benchmark::State& state) {
  QueueManager queueManager;
  std::string data(100'000, 'd');
  std::int64_t memory = 0;
  const auto connect = [&] {
    const auto before = bench::calls.heapBytes;
    Application application(queueManager.address());
    application.put(data);
    application.get(data);
    memory = bench::calls.heapBytes - before;
  };
  connect();
  for (auto _ : state) connect();
  state.counters["memory"] = static_cast<double>(memory);
}
BENCHMARK(connection)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
