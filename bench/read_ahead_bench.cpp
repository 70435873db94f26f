// Gets with read-ahead and callbacks, with messages of 1 KB and a partner that answers with prepared bytes.
// They are compared with direct gets on a shared socket (plain), and with a client that only asks for 100 KB
// of the same segments and reads them (bare). Messages that trickle in, one every 10 microseconds, show what
// the client spends on one that comes by itself.
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <semaphore>

#include "bench/application.h"
#include "bench/recording_partner.h"
#include "bench/timing.h"

namespace {

constinit std::atomic<long> allocations = 0;

}  // namespace

// Those of all threads count: a message is stored by the receive thread.
extern "C" void* __libc_malloc(std::size_t size);
extern "C" void* malloc(std::size_t size) noexcept {
  allocations.fetch_add(1, std::memory_order_relaxed);
  return __libc_malloc(size);
}

namespace {

constexpr std::int32_t messageLength = 1024, descriptorLength = 324, bufferSize = 100 * 1024;
constexpr int rounds = 5;

// Places in segments of a shared socket.
constexpr std::size_t lengthAt = 4, addressAt = 8, typeAt = 17, bodyAt = 36;
constexpr std::size_t handleAt = 40, receivedAt = 44, requestedAt = 48, requestFlagsAt = 68, selectionAt = 76;
constexpr std::size_t dataLengthAt = 52, selectionIndexAt = 58, lengthsAt = 64, messageFlagsAt = 88;
constexpr std::size_t descriptorAt = 92, segmentLength = descriptorAt + descriptorLength + messageLength;
constexpr char requestForMessages = 14, messageAhead = 13;

template <typename Value>
Value valueAt(std::string_view bytes, std::size_t place) {
  Value value;
  std::memcpy(&value, bytes.data() + place, sizeof value);
  return value;
}

template <typename Value>
void setAt(std::string& bytes, std::size_t place, const Value& value) {
  std::memcpy(bytes.data() + place, &value, sizeof value);
}

std::size_t messagesFor(std::int32_t bytes) {
  constexpr std::int32_t size = messageLength + descriptorLength;
  return static_cast<std::size_t>(std::max((bytes + size - 1) / size, 0));
}

std::string messageFor(std::string_view request) {
  constexpr std::int32_t withSelection = 0x10;
  std::string segment(request.substr(0, bodyAt));
  segment.resize(segmentLength);
  setAt(segment, lengthAt, __builtin_bswap32(segmentLength));
  setAt(segment, typeAt, std::array<char, 2>{messageAhead, 0x30});
  setAt(segment, handleAt, valueAt<std::int32_t>(request, handleAt));
  setAt(segment, dataLengthAt, messageLength);
  if ((valueAt<std::int32_t>(request, requestFlagsAt) & withSelection) != 0)
    setAt(segment, selectionIndexAt, valueAt<std::uint16_t>(request, selectionAt));
  setAt(segment, lengthsAt, std::array{messageLength, messageLength});
  const KXMD descriptor = KXMD_DEFAULT;
  std::memcpy(segment.data() + descriptorAt, &descriptor, descriptorLength);
  return segment;
}

// Passes everything on to a queue manager but the requests for messages, of which it has no end.
class StreamingPartner {
 public:
  // With an interval, each message is sent by itself.
  explicit StreamingPartner(std::uint16_t queueManager, std::chrono::microseconds interval = {})
      : queueManager_(bench::connectTo(queueManager)), interval_(interval), thread_([this] { serve(); }) {}
  ~StreamingPartner() {
    listener_.stop();
    thread_.join();
    close(queueManager_);
  }
  std::string connectionName() const { return "127.0.0.1(" + std::to_string(listener_.port()) + ")"; }
  double processorSeconds() { return bench::processorSecondsOf(thread_); }

 private:
  void serve() {
    const int client = listener_.accept();
    std::thread answers([&] { passAnswers(client); });
    std::string pending;
    char buffer[1 << 16];
    for (ssize_t count; (count = recv(client, buffer, sizeof buffer, 0)) > 0;) {
      pending.append(buffer, static_cast<std::size_t>(count));
      while (pending.size() > addressAt) {
        const std::size_t length = __builtin_bswap32(valueAt<std::uint32_t>(pending, lengthAt));
        if (pending.size() < length) break;
        const std::string_view segment(pending.data(), length);
        if (segment.starts_with("TSHM") && segment[typeAt] == requestForMessages)
          stream(client, segment);
        else
          bench::sendAll(queueManager_, segment);
        pending.erase(0, length);
      }
    }
    shutdown(queueManager_, SHUT_RDWR);
    answers.join();
    close(client);
  }

  void stream(int client, std::string_view request) {
    if (prepared_.empty())
      for (std::size_t left = messagesFor(bufferSize); left > 0; --left) prepared_ += messageFor(request);
    onTheirWay_ -= valueAt<std::int32_t>(request, receivedAt);
    const std::size_t count = messagesFor(valueAt<std::int32_t>(request, requestedAt) - onTheirWay_);
    if (count == 0) return;
    onTheirWay_ += static_cast<std::int32_t>(count) * (messageLength + descriptorLength);
    prepared_[prepared_.size() - segmentLength + messageFlagsAt] = 1;  // the last one ends the request
    const std::lock_guard turn(sending_);
    std::string_view messages = std::string_view(prepared_).substr(prepared_.size() - count * segmentLength);
    if (interval_.count() == 0) return void(bench::sendAll(client, messages));
    for (auto due = std::chrono::steady_clock::now(); !messages.empty(); due += interval_) {
      while (std::chrono::steady_clock::now() < due) {
      }
      bench::sendAll(client, messages.substr(0, segmentLength));
      messages.remove_prefix(segmentLength);
    }
  }

  void passAnswers(int client) {
    char buffer[1 << 16];
    for (ssize_t count; (count = recv(queueManager_, buffer, sizeof buffer, 0)) > 0;) {
      const std::lock_guard turn(sending_);
      bench::sendAll(client, {buffer, static_cast<std::size_t>(count)});
    }
    shutdown(client, SHUT_RDWR);
  }

  bench::Listener listener_;
  int queueManager_;
  const std::chrono::microseconds interval_;
  std::mutex sending_;
  std::string prepared_;
  std::int32_t onTheirWay_ = 0;
  std::thread thread_;
};

// ---- The runs ----

struct Run {
  double perSecond = 0;
  double allocationsEach = 0;
};

template <typename Messages>
Run measure(long count, const Messages& messages) {
  const long before = allocations;
  const auto start = std::chrono::steady_clock::now();
  messages(count);
  const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
  return {count / time.count(), static_cast<double>(allocations - before) / count};
}

Run plain() {
  bench::QueueManager queueManager;
  bench::RecordingPartner partner(queueManager.port());
  bench::Application application(partner.connectionName(), 10);
  std::string data(messageLength, 'm');
  application.put(data);
  partner.repeat([&] { application.get(data); });
  const Run run = measure(10000, [&](long count) {
    while (count-- > 0) application.get(data);
  });
  partner.passOn();
  return run;
}

Run bare() {
  const std::size_t each = messagesFor(bufferSize);
  const std::string request(selectionAt, 'r'), answer(each * segmentLength, 'm');
  const bench::PreparedPartner partner({request.size(), {answer}});
  bench::BareClient client(partner.port());
  return measure(4000 * static_cast<long>(each), [&](long count) {
    for (; count > 0; count -= static_cast<long>(each)) client.exchange(request, answer.size());
  });
}

struct StreamingApplication {
  explicit StreamingApplication(std::chrono::microseconds interval = {})
      : partner(queueManager.port(), interval) {
    KXOD descriptor = KXOD_DEFAULT;
    descriptor.ObjectName[0] = 'Q';
    KXOPEN(application.hconn, &descriptor, KXOO_INPUT_SHARED | KXOO_READ_AHEAD, &queue, &compCode, &reason);
    bench::check(compCode, reason);
    options.Options = KXGMO_NO_SYNCPOINT | KXGMO_WAIT;
    options.WaitInterval = KX_UNLIMITED;
  }

  bench::QueueManager queueManager;
  StreamingPartner partner;
  bench::Application application{partner.connectionName(), 10};
  KXHOBJ queue = KXHOBJ_NONE;
  KXGMO options = KXGMO_DEFAULT;
  std::int32_t compCode = 0, reason = 0;
};

constexpr long streamed = 200000;

void get(StreamingApplication& reader, long count) {
  char data[messageLength];
  for (std::int32_t length; count > 0; --count) {
    KXMD descriptor = KXMD_DEFAULT;
    KXGET(reader.application.hconn, reader.queue, &descriptor, &reader.options, sizeof data, data, &length,
          &reader.compCode, &reader.reason);
    bench::check(reader.compCode, reader.reason);
  }
}

Run gets() {
  StreamingApplication reader;
  get(reader, 1000);
  return measure(streamed, [&](long count) { get(reader, count); });
}

// The client's processor time for a message that comes by itself.
double secondsOfAMessage() {
  constexpr long count = 20000;
  StreamingApplication reader(std::chrono::microseconds(10));
  const auto seconds = [&] {
    return bench::secondsOn(CLOCK_PROCESS_CPUTIME_ID) - reader.partner.processorSeconds();
  };
  get(reader, 1000);
  const double before = seconds();
  get(reader, count);
  return (seconds() - before) / count;
}

Run callbacks() {
  struct Count {
    long left = streamed;
    std::binary_semaphore reached{0};
  } count;
  StreamingApplication reader;
  KXCBD consumer = KXCBD_DEFAULT;
  consumer.CallbackArea = &count;
  consumer.CallbackFunction = [](KXHCONN, KXMD*, KXGMO*, void*, KXCBC* context) {
    auto* messages = static_cast<Count*>(context->CallbackArea);
    if (context->CallType != KXCBCT_MESSAGE_REMOVED || context->DataLength != messageLength) std::abort();
    if (--messages->left == 0) messages->reached.release();
  };
  KXMD descriptor = KXMD_DEFAULT;
  KXCB(reader.application.hconn, KXOP_REGISTER, &consumer, reader.queue, &descriptor, &reader.options,
       &reader.compCode, &reader.reason);
  bench::check(reader.compCode, reader.reason);
  return measure(streamed, [&](long) {
    KXCTLO control = KXCTLO_DEFAULT;
    KXCTL(reader.application.hconn, KXOP_START, &control, &reader.compCode, &reader.reason);
    bench::check(reader.compCode, reader.reason);
    count.reached.acquire();
  });
}

}  // namespace

int main() {
  Run (*const kinds[])() = {plain, bare, gets, callbacks};
  std::vector<Run> runs[std::size(kinds)];
  std::vector<double> alone;
  for (int round = 0; round < rounds; ++round) {
    for (std::size_t kind = 0; kind < std::size(kinds); ++kind) runs[kind].push_back(kinds[kind]());
    alone.push_back(secondsOfAMessage());
  }
  const auto median = [&](std::size_t kind) {
    std::ranges::sort(runs[kind], {}, &Run::perSecond);
    return runs[kind][rounds / 2];
  };

  const double plainRate = median(0).perSecond, bareRate = median(1).perSecond;
  std::printf("plain      %9.0f messages/s\nbare       %9.0f messages/s\n", plainRate, bareRate);
  for (const auto& [name, run] : {std::pair{"read-ahead", median(2)}, {"callbacks", median(3)}})
    std::printf(
        "%-10s %9.0f messages/s: %.1f times plain (must 5, goal 15), %.0f %% of bare (must 40, goal 50), "
        "%.2f allocations each (must 1)\n",
        name, run.perSecond, run.perSecond / plainRate, 100 * run.perSecond / bareRate, run.allocationsEach);
  std::printf("one at a time: %.1f us of processor time each\n", 1e6 * bench::median(alone));
}
