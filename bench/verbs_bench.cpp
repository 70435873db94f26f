// What the verbs cost an application, beside a bare exchange of the same bytes in the same segments.
//
// bare and verb are the medians of both, ratio is verb / bare, and the rest is what one call of the verb asks
// of the system and of the heap.
#include <benchmark/benchmark.h>
#include <kxclient/kxi.h>

#include <algorithm>
#include <chrono>
#include <string_view>

#include "bench/counted_calls.h"
#include "bench/recording_partner.h"
#include "tests/queuemanager/queue_manager.h"

namespace {

void check(std::int32_t compCode, std::int32_t reason) {
  if (compCode != KXCC_OK) throw std::runtime_error("reason " + std::to_string(reason));
}

// An application with one connection and the queue Q.
class Application {
 public:
  explicit Application(const std::string& address) {
    KXCD definition = KXCD_DEFAULT;
    definition.ChannelType = KXCHT_CLIENT_CONNECTION;
    definition.TransportType = KXTRANSPORT_TCP;
    definition.MaxMsgLength = 104857600;
    std::string_view("BENCH").copy(definition.ChannelName, sizeof definition.ChannelName);
    address.copy(definition.ConnectionName, sizeof definition.ConnectionName);
    KXCNO options = KXCNO_DEFAULT;
    options.Version = 2;
    options.ClientConnPtr = &definition;
    KXCONNX("", &options, &hconn, &compCode, &reason);
    check(compCode, reason);

    KXOD descriptor = KXOD_DEFAULT;
    descriptor.ObjectName[0] = 'Q';
    KXOPEN(hconn, &descriptor, KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue_, &compCode, &reason);
    check(compCode, reason);
  }
  ~Application() { KXDISC(&hconn, &compCode, &reason); }
  Application(const Application&) = delete;
  Application& operator=(const Application&) = delete;

  void put(const std::string& data) {
    KXMD descriptor = KXMD_DEFAULT;
    KXPMO options = KXPMO_DEFAULT;
    options.Options = KXPMO_NO_SYNCPOINT;
    KXPUT(hconn, queue_, &descriptor, &options, static_cast<std::int32_t>(data.size()), data.data(),
          &compCode, &reason);
    check(compCode, reason);
  }
  // Without a wait for the reply. With an identifier of its own, the message needs none from the queue
  // manager, which gives 255 at a time.
  void send(const std::string& data) {
    KXMD descriptor = KXMD_DEFAULT;
    descriptor.MsgId[0] = 'M';
    KXPMO options = KXPMO_DEFAULT;
    options.Options = KXPMO_SYNCPOINT | KXPMO_ASYNC_RESPONSE;
    KXPUT(hconn, queue_, &descriptor, &options, static_cast<std::int32_t>(data.size()), data.data(),
          &compCode, &reason);
    check(compCode, reason);
  }
  void commit() {
    KXCMIT(hconn, &compCode, &reason);
    check(compCode, reason);
  }
  void get(std::string& data) {
    KXMD descriptor = KXMD_DEFAULT;
    KXGMO options = KXGMO_DEFAULT;
    options.Options = KXGMO_NO_SYNCPOINT;
    std::int32_t length;
    KXGET(hconn, queue_, &descriptor, &options, static_cast<std::int32_t>(data.size()), data.data(), &length,
          &compCode, &reason);
    check(compCode, reason);
  }

  KXHCONN hconn = KXHCONN_NONE;
  std::int32_t compCode = 0, reason = 0;

 private:
  KXHOBJ queue_ = KXHOBJ_NONE;
};

class QueueManager : public standin::QueueManager {
 public:
  QueueManager() { defineQueue("Q"); }
};

// ---- Beside the bare exchange ----

constexpr int callsOfARound = 20;

template <typename Call>
double secondsOf(const Call& call) {
  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  for (int i = 0; i < callsOfARound; ++i) call();
  return std::chrono::duration<double>(Clock::now() - start).count() / callsOfARound;
}

double median(std::vector<double> values) {
  const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
  std::nth_element(values.begin(), middle, values.end());
  return *middle;
}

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
  for (auto _ : state) {
    bareTimes.push_back(secondsOf(bare));
    bench::calls = {};
    const double seconds = secondsOf(verb);
    made += bench::calls;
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
  state.counters["sends"] = each(made.sends);
  state.counters["reads"] = each(made.reads);
  state.counters["waits"] = each(made.waits);
  state.counters["allocations"] = each(made.allocations);
}

void put(benchmark::State& state) {
  QueueManager queueManager;
  bench::RecordingPartner partner(queueManager.port());
  Application application(partner.connectionName());
  const std::string data(static_cast<std::size_t>(state.range()), 'd');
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

BENCHMARK(put)->Arg(1 << 10)->Iterations(2000)->UseManualTime();
BENCHMARK(put)->Arg(4 << 20)->Iterations(20)->UseManualTime();
BENCHMARK(asynchronousPuts)->Arg(1 << 10)->Iterations(100)->UseManualTime();
BENCHMARK(get)->Arg(1 << 10)->Iterations(2000)->UseManualTime();
BENCHMARK(get)->Arg(4 << 20)->Iterations(20)->UseManualTime();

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
