// Puts and gets through the exchange engine, beside a bare exchange of the same bytes in the same segments.
#include <benchmark/benchmark.h>

#include <cstring>

#include "bench/bare_exchange.h"
#include "lib/client/channels/channel_definition.h"
#include "lib/client/config/transport_config.h"
#include "lib/client/connection/object_handles.h"
#include "lib/client/conversation/conversation.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/flows/segment_header.h"
#include "lib/client/session/channel_status_entry.h"
#include "lib/client/session/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace {

constexpr std::size_t segmentSize = 32748;
constexpr std::size_t getRequestLength = kx::verbHeaderLength + 324 + 72 + 4;
constexpr std::size_t putRequestLength = kx::verbHeaderLength + 324 + 128 + 4;

// A reply with these parts, in as few segments as it takes.
std::vector<std::string> reply(std::uint8_t type, const std::string& parts) {
  std::vector<std::string> segments;
  for (std::size_t at = 0; at < parts.size();) {
    const std::size_t headers = at == 0 ? kx::verbHeaderLength : kx::tshLength;
    const std::size_t piece = std::min(parts.size() - at, segmentSize - headers);
    const bool isLast = at + piece == parts.size();
    std::string segment(headers, '\0');
    kx::SegmentWriter header(segment.data(), kx::tshLength);
    kx::writeSegmentHeader(header, type, (at == 0 ? kx::flowFirst : 0) | (isLast ? kx::flowLast : 0), 850);
    const std::uint32_t length = __builtin_bswap32(static_cast<std::uint32_t>(headers + piece));
    std::memcpy(segment.data() + kx::tshSegmentLength, &length, sizeof length);
    segments.push_back(segment.append(parts, at, piece));
    at += piece;
  }
  return segments;
}

struct Exchange {
  bench::PreparedAnswer answer;
  std::size_t answerLength = 0;

  Exchange(std::size_t requestLength, std::vector<std::string> segments)
      : answer{requestLength, std::move(segments)} {
    for (const std::string& segment : answer.segments) answerLength += segment.size();
  }
};

Exchange putExchange(std::size_t length) {
  return {putRequestLength + length, reply(kx::replyTo(kx::requestPut), std::string(324 + 128, '\0'))};
}

Exchange getExchange(std::size_t length) {
  std::string parts(324 + 72 + 4, '\0');
  const auto dataLength = static_cast<std::int32_t>(length);
  std::memcpy(parts.data() + 324 + 72, &dataLength, sizeof dataLength);
  return {getRequestLength, reply(kx::replyTo(kx::requestGet), parts.append(length, 'd'))};
}

// A connection with one open object, without the layers above the flows.
struct Client {
  explicit Client(const bench::PreparedPartner& partner) {
    config.TransportType = kx::transportTcp;
    config.QMgrName[0] = '*';
    partner.connectionName().copy(config.ConnectionName, sizeof config.ConnectionName);
    work.Flags = kx::workClientThread;
    if (kx::cccAllocConversation(&work, &config, &session.Conversation, &work.Error) != 0 ||
        kx::cccInitiateConversation(&work, &config, session.Conversation, &session.TransferState) != 0)
      throw std::runtime_error("no conversation");
    definition.Cd.MaxMsgLength = kx::largestMessageLength;
    session.Definition = &definition;
    session.StatusEntry = &status;
    session.MaxSize = segmentSize;
    session.LocalCcsid = 850;
    work.pSess = connection.pSess = &session;
    kx::zutLookupCreateEx(&connection.ObjectHandles);
    kx::RMOH* object = kx::newObjectHandle();
    kx::rccAddObjectHandle(&connection, object, &compCode, &reason);
    handle = object->ClientHandle;
  }
  ~Client() {
    kx::cccFreeMem(&work, session.Conversation, kx::sessionEndFreeOptions);
    kx::rccFreeObjectHandles(&work, &connection);
    kx::zutLookupFree(connection.ObjectHandles);
  }

  void call(kx::VerbRequest& request) {
    kx::rcafCallQMgr(&work, &connection, nullptr, request, &compCode, &reason);
    if (compCode != KXCC_OK) throw std::runtime_error("reason " + std::to_string(reason));
  }

  kx::Work work;
  kx::TransportConfig config;
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
  kx::RSTE status;
  kx::RSES session;
  kx::RKXC connection;
  std::int32_t handle = 0, compCode = 0, reason = 0;
};

void bare(benchmark::State& state, const Exchange& exchange) {
  bench::PreparedPartner partner({}, exchange.answer);
  bench::BareClient client(partner.port(), segmentSize);
  const std::string request(exchange.answer.requestLength, '\0');
  for (auto _ : state) client.exchange(request, exchange.answerLength);
}

void barePut(benchmark::State& state) {
  bare(state, putExchange(static_cast<std::size_t>(state.range(0))));
}
void bareGet(benchmark::State& state) {
  bare(state, getExchange(static_cast<std::size_t>(state.range(0))));
}

void put(benchmark::State& state) {
  const auto length = static_cast<std::size_t>(state.range(0));
  bench::PreparedPartner partner({}, putExchange(length).answer);
  Client client(partner);
  const std::string data(length, 'd');
  const kx::PutBuffer buffer{data.data(), static_cast<std::int32_t>(length)};
  KXMD descriptor = KXMD_DEFAULT;
  KXPMO options = KXPMO_DEFAULT;
  kx::VerbRequest request{.Type = kx::requestPut, .ObjectHandle = &client.handle};
  request.Md = &descriptor;
  request.Pmo = &options;
  request.PutBuffers = &buffer;
  request.PutBufferCount = 1;
  for (auto _ : state) client.call(request);
}

void get(benchmark::State& state) {
  const auto length = static_cast<std::size_t>(state.range(0));
  bench::PreparedPartner partner({}, getExchange(length).answer);
  Client client(partner);
  std::string data(length, '\0');
  KXMD descriptor = KXMD_DEFAULT;
  KXGMO options = KXGMO_DEFAULT;
  std::int32_t dataLength = 0;
  kx::VerbRequest request{.Type = kx::requestGet, .ObjectHandle = &client.handle};
  request.Md = &descriptor;
  request.Gmo = &options;
  request.Buffer = data.data();
  request.BufferLength = static_cast<std::int32_t>(length);
  request.DataLength = &dataLength;
  for (auto _ : state) client.call(request);
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

BENCHMARK(barePut)->Arg(1024)->UseRealTime();
BENCHMARK(put)->Arg(1024)->UseRealTime();
BENCHMARK(bareGet)->Arg(4 << 20)->Arg(100 << 20)->UseRealTime();
BENCHMARK(get)->Arg(4 << 20)->Arg(100 << 20)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
