// What a global transaction with one put costs, beside as many exchanges that are plain puts.
#include <benchmark/benchmark.h>
#include <kxclient/kxi_xa.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

#include "bench/application.h"

namespace {

constexpr int rmid = 1;

// Even XA_RDONLY, which is no error, throws here: it would mean that prepare found nothing to
// commit and the transaction was cheaper than intended.
void check(int answer) {
  if (answer != XA_OK) throw std::runtime_error("XA code " + std::to_string(answer));
}

template <typename Call>
double secondsOf(const Call& call) {
  const auto start = std::chrono::steady_clock::now();
  call();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Sorts its own copy, so the caller's order remains. An even count gives the upper of the two
// middle values, as 3 for {1, 2, 3, 4}; the list must not be empty.
double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

// Both take turns on one connection, so that whatever else the machine does meets both.
void transactionBesideFivePuts(benchmark::State& state) {
  const bench::QueueManager queueManager;
  const xa_switch_t* client = kxXaSwitch(0);
  bench::Application application(queueManager.address(), 10);
  char info[] = "qmname=STANDIN";
  check(client->xa_open_entry(info, rmid, TMNOFLAGS));
  // The application connected first, so xa_open has to join that connection. A second one would
  // mean that puts and XA calls no longer share a connection.
  if (queueManager.counters().connections != 1) state.SkipWithError("the application has not joined");

  const std::string data(1 << 10, 'd');
  XID xid{.formatID = 1, .gtrid_length = 24, .bqual_length = 24, .data = {}};
  std::vector<double> transactions, puts;
  for (auto _ : state) {
    const std::size_t number = transactions.size();
    // The number of transactions so far fills the first bytes of the global part, so each
    // transaction has a new identifier while the lengths stay fixed.
    std::memcpy(xid.data, &number, sizeof number);
    transactions.push_back(secondsOf([&] {
      check(client->xa_start_entry(&xid, rmid, TMNOFLAGS));
      // The put must lie between start and end and ask for syncpoint to belong to the transaction.
      // With the four XA calls that makes five exchanges, hence five plain puts beside it.
      application.put(data, KXPMO_SYNCPOINT);
      check(client->xa_end_entry(&xid, rmid, TMSUCCESS));
      check(client->xa_prepare_entry(&xid, rmid, TMNOFLAGS));
      check(client->xa_commit_entry(&xid, rmid, TMNOFLAGS));
    }));
    puts.push_back(secondsOf([&] {
      for (int i = 0; i < 5; ++i) application.put(data);
    }));
    // Only the transaction counts as the benchmark's time; the puts show up in the counters alone.
    state.SetIterationTime(transactions.back());
  }
  check(client->xa_close_entry(info, rmid, TMNOFLAGS));
  state.counters["puts"] = median(puts);
  state.counters["transaction"] = median(transactions);
  state.counters["ratio"] = median(transactions) / median(puts);
  state.SetLabel("must: ratio at most 1.3, goal 1.0");
}
BENCHMARK(transactionBesideFivePuts)->Iterations(5000)->UseManualTime();

}  // namespace

BENCHMARK_MAIN();
