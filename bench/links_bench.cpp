// A put of 1 KB over each transport that runs on local links, beside one over a TCP/IP socket of its own.
//
// ratio is the transport's median time divided by that of TCP/IP. It must be at most 3.
#include <benchmark/benchmark.h>

#include "bench/application.h"
#include "bench/timing.h"
#include "tests/temporary_directory.h"

namespace {

void putBesideTcp(benchmark::State& state, std::int32_t transport, const char* partner) {
  dataDirectory();
  setenv("KXNAME", "BENCH", 1);
  standin::QueueManager queueManager({.links = {.netbiosName = "Q", .spxSocket = 0x5E86, .tpName = "Q"}});
  queueManager.defineQueue("Q");
  dataDirectory().write("links/side-information", "Destination:\nName=Q\nPartnerLU=LOCAL.LU\nTPName=Q\n");
  bench::Application overTcp(queueManager.address());
  bench::Application overLink(partner, 0, transport);

  const std::string data(1 << 10, 'd');
  std::vector<double> tcpTimes, linkTimes;
  for (auto _ : state) {
    tcpTimes.push_back(bench::secondsOf([&] { overTcp.put(data); }));
    linkTimes.push_back(bench::secondsOf([&] { overLink.put(data); }));
    state.SetIterationTime(linkTimes.back());
  }
  state.counters["tcp"] = bench::median(tcpTimes);
  state.counters["ratio"] = bench::median(linkTimes) / bench::median(tcpTimes);
}
BENCHMARK_CAPTURE(putBesideTcp, netbios, KXTRANSPORT_NETBIOS, "Q")->Iterations(500)->UseManualTime();
BENCHMARK_CAPTURE(putBesideTcp, spx, KXTRANSPORT_SPX, "1")->Iterations(500)->UseManualTime();
BENCHMARK_CAPTURE(putBesideTcp, lu62, KXTRANSPORT_LU62, "Q")->Iterations(500)->UseManualTime();

}  // namespace

BENCHMARK_MAIN();
