// What a verb pays for the hold of its connection, by the kind of its handle.
#include <benchmark/benchmark.h>

#include "lib/client/connection/connection_lock.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/thread_work.h"

namespace kx {
namespace {

// Each benchmark thread runs this whole function with a work area and a connection of its own, so
// threads meet only in what the lock functions share between connections.
void lockAndRelease(benchmark::State& state) {
  std::int32_t compCode = 0, reason = 0;
  Work* work = nullptr;
  rccInitThreadWork(nullptr, &work, &compCode, &reason);
  const char anyQueueManager[48]{};
  bool needsConnecting = false;
  LookupEntry* token = nullptr;
  RKXC* connection = rccCreateConnection(work, anyQueueManager, static_cast<std::uint32_t>(state.range()),
                                         false, &needsConnecting, &token, &compCode, &reason);
  // No partner is ever contacted. The flag is set by hand because the loop locks with
  // lockEstablished.
  connection->Flags |= connEstablished;
  // The token from the creation is given back first, so that every pass takes and releases a hold
  // of its own.
  rccReleaseConnection(work, connection, token);

  for (auto _ : state) {
    RKXC* locked =
        rccLockConnection(work, connection->Hconn, lockEstablished, &token, 0, 0, &compCode, &reason);
    rccReleaseConnection(work, locked, token);
  }
}
BENCHMARK(lockAndRelease)
    ->Arg(KXCNO_HANDLE_SHARE_NONE)
    ->Arg(KXCNO_HANDLE_SHARE_BLOCK)
    ->Arg(KXCNO_HANDLE_SHARE_NO_BLOCK)
    ->ThreadRange(1, 8);

}  // namespace
}  // namespace kx

BENCHMARK_MAIN();
