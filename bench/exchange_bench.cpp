// An exchange of segments over a conversation, beside a bare exchange of the same bytes.
#include <benchmark/benchmark.h>

#include <cstring>

#include "bench/bare_exchange.h"
#include "lib/client/config/transport_config.h"
#include "lib/client/conversation/conversation.h"
#include "lib/client/flows/protocol.h"
#include "platform/channel/thread_work_area.h"

namespace {

constexpr std::size_t segmentSize = 32748;

// The length goes in big-endian whatever the byte order field says: 300 is stored as 00 00 01 2C.
// All bytes outside the three header fields stay zero.
std::string segment(std::size_t length) {
  std::string bytes(length, '\0');
  const std::uint32_t bigEndian = __builtin_bswap32(static_cast<std::uint32_t>(length));
  bytes.replace(0, 4, "TSH ");
  std::memcpy(bytes.data() + kx::tshSegmentLength, &bigEndian, sizeof bigEndian);
  bytes[kx::tshByteOrder] = kx::byteOrderLittleEndian;
  return bytes;
}

// Arguments: bytes of the request, bytes of the answer.
struct Exchange {
  explicit Exchange(const benchmark::State& state)
      : request(segment(static_cast<std::size_t>(state.range(0)))),
        answerLength(static_cast<std::size_t>(state.range(1))) {
    // Cuts the answer into full segments and a rest: 4 MB give 128 segments of 32748 bytes and one
    // of 2560, each with its own header. An answer of 300 bytes is a single segment.
    for (std::size_t left = answerLength; left > 0; left -= std::min(left, segmentSize))
      answer.push_back(segment(std::min(left, segmentSize)));
  }
  bench::PreparedAnswer prepared() const { return {request.size(), answer}; }

  std::string request;
  std::size_t answerLength;
  std::vector<std::string> answer;
};

// Has to follow the timed loop, when the number of iterations is final. Bytes of both directions
// count.
void countBytes(benchmark::State& state) {
  state.SetBytesProcessed(state.iterations() * (state.range(0) + state.range(1)));
}

void bareExchange(benchmark::State& state) {
  const Exchange exchange(state);
  bench::PreparedPartner partner({}, exchange.prepared());
  bench::BareClient client(partner.port(), segmentSize);
  for (auto _ : state) client.exchange(exchange.request, exchange.answerLength);
  countBytes(state);
}

void conversationExchange(benchmark::State& state) {
  const Exchange exchange(state);
  bench::PreparedPartner partner({}, exchange.prepared());

  kx::Work work;
  work.Flags = kx::workClientThread;
  kx::TransportConfig config;
  config.TransportType = kx::transportTcp;
  config.QMgrName[0] = '*';
  partner.connectionName().copy(config.ConnectionName, sizeof config.ConnectionName);
  kx::CONV* conversation = nullptr;
  std::uint32_t transferState = 0;
  // The conversation is initiated only if it could be allocated, because the second call uses the
  // pointer that the first one sets.
  if (kx::cccAllocConversation(&work, &config, &conversation, &work.Error) != 0 ||
      kx::cccInitiateConversation(&work, &config, conversation, &transferState) != 0)
    return state.SkipWithError("no conversation");

  const auto requestLength = static_cast<std::uint32_t>(exchange.request.size());
  for (auto _ : state) {
    char* request = nullptr;
    // The buffer comes from the conversation's own memory in every pass and goes back after the
    // send, so that this cost is part of the measurement.
    kx::ccxAllocMem(&conversation->Memory, kx::MemoryKind::segment, requestLength, &request);
    // Only the header is filled in, although requestLength bytes are sent. The measurement
    // therefore includes no copying of a body.
    std::memcpy(request, exchange.request.data(), kx::tshLength);
    if (kx::cccSend(&work, conversation, requestLength, request, 0, &transferState) != 0)
      state.SkipWithError("send");
    kx::ccxFreeMem(&conversation->Memory, request);

    // One receive may bring only a part of the answer, so the loop goes on until the lengths add
    // up to answerLength. Each reply is freed here by the receiver, from the same memory as the
    // request.
    for (std::size_t left = exchange.answerLength; left > 0;) {
      std::uint32_t length = 0;
      char* reply = nullptr;
      if (kx::cccReceive(&work, conversation, &length, &reply, &transferState) != 0) {
        state.SkipWithError("receive");
        break;
      }
      kx::ccxFreeMem(&conversation->Memory, reply);
      left -= length;
    }
  }
  countBytes(state);
  kx::cccFreeMem(&work, conversation, kx::sessionEndFreeOptions);
}

// Real time is used because most of an exchange may be spent waiting for the partner, which the
// CPU time of this thread would leave out. The byte rate follows the same clock.
void sizes(benchmark::internal::Benchmark* exchange) {
  exchange->Args({1400, 300})->Args({300, 4 << 20})->Args({300, 100 << 20})->UseRealTime();
}

BENCHMARK(bareExchange)->Apply(sizes);
BENCHMARK(conversationExchange)->Apply(sizes);

}  // namespace

BENCHMARK_MAIN();
