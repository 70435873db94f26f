// What a verb costs beside its exchange with the queue manager: begin never has one.
#include <benchmark/benchmark.h>
#include <kxclient/kxi.h>

#include <string_view>

#include "tests/queuemanager/queue_manager.h"

namespace {

// The connection is made once, outside the timed loop, so that the loop measures nothing but
// KXBEGIN.
void verbWithoutExchange(benchmark::State& state) {
  standin::QueueManager queueManager;
  KXCD definition = KXCD_DEFAULT;
  definition.ChannelType = KXCHT_CLIENT_CONNECTION;
  definition.TransportType = KXTRANSPORT_TCP;
  // This copy adds no terminator and stops at the width of the field; the rest keeps its default.
  std::string_view("BENCH").copy(definition.ChannelName, sizeof definition.ChannelName);
  queueManager.address().copy(definition.ConnectionName, sizeof definition.ConnectionName);
  KXCNO options = KXCNO_DEFAULT;
  options.Version = 2;
  options.ClientConnPtr = &definition;
  KXHCONN hconn;
  std::int32_t compCode, reason;
  KXCONNX("", &options, &hconn, &compCode, &reason);

  for (auto _ : state) KXBEGIN(hconn, nullptr, &compCode, &reason);
  // KXBEGIN is expected to be refused with this reason on a live connection. After a connect that
  // failed, the reason would differ, and the time would belong to another path.
  if (reason != KXRC_NOT_ALLOWED_HERE) state.SkipWithError("not connected");
  KXDISC(&hconn, &compCode, &reason);
}
BENCHMARK(verbWithoutExchange);

}  // namespace

BENCHMARK_MAIN();
