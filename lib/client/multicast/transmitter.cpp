/*
 * Shares one library transmitter among all publishers of the process, and one open topic among
 * those that use the same name. cumCreateTransmitter starts the transmitter and opens the topic if
 * they are not there yet, then adds the publisher. cumCloseTransmitter goes the other way: it
 * waits for the sending, removes the publisher, closes the topic after its last one and stops the
 * transmitter after its last topic. libraryStartMutex puts these calls in a row, while
 * openTopicsMutex is held just for changes and for events, which arrive from the library.
 */
#include "lib/client/multicast/transmitter.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "platform/common/host_services.h"
#include "platform/common/synchronisation.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::size_t mostTopics = 4096;
constexpr std::int32_t lingerMilli = 10;  // the library makes it 250 for a topic and 500 for the transmitter
// What the library really gives a closed topic, so awaitHeldBatch waits no longer than this.
constexpr std::int64_t shortestLingerMilli = 250;
// Counts from the last progress, not from the start, so that a long backlog may take its time.
constexpr std::int64_t longestStandstillMilli = 5000;
constexpr unsigned pollMilli = 2;

using Topics = std::list<cumTxTopic>;

struct cumTxInstance {
  std::int32_t Library = 0;
  // A list, since callers keep pointers to publishers, and these to their topics, while others
  // come and go.
  Topics Open;  // the newest first
};

// The transmitter, its open topics and their publishers change with libraryStartMutex and this one together,
// so either is enough to read them.
constinit std::mutex openTopicsMutex;
cumTxInstance* transmitter = nullptr;

// Events carry this number instead of an address, so a late one cannot hit a new topic at the same
// place. It counts from 1, as null stands for no topic.
std::uintptr_t lastTopicNumber = 0;  // with libraryStartMutex

// ---- Events ----

// The topic may have closed since.
void cumOnTxEvent(const vyrEvent* event, void* user) {
  Work* work = cumBeginEvent(*event);
  if (work == nullptr || user == nullptr) return;
  const std::lock_guard hold(openTopicsMutex);
  if (transmitter == nullptr) return;
  const auto topic =
      std::ranges::find(transmitter->Open, reinterpret_cast<std::uintptr_t>(user), &cumTxTopic::Number);
  if (topic == transmitter->Open.end()) return;
  // The mutex stays held, so a publisher cannot be removed during its callback. The callback must
  // not open or close one itself, as it would wait for this mutex for ever.
  for (const cumTxPublisher& publisher : topic->Publishers)
    if (publisher.OnEvent != nullptr)
      publisher.OnEvent(work, publisher.Connection, cumDescribeEvent(*event, publisher.Handle));
}

// ---- The transmitter ----

void configure(const cumTxRequest& request, vyrTConfig* config) {
  const cumNetworkSettings& network = request.Network;
  config->Protocol = network.Protocol;
  config->IPVersion = network.IPVersion;
  config->LogLevel = network.LogLevel;
  config->LimitTransRate = request.LimitTransRate;
  config->TransRateLimitKbps = request.TransRateLimitKbps;
  config->PacketSizeBytes = request.PacketSizeBytes;
  config->McastSocketTTL = request.McastSocketTTL;
  config->MulticastLoop = network.MulticastLoop;
  config->MaxMemoryAllowedKBytes = request.MaxMemoryAllowedKBytes;
  config->MinimalHistoryKBytes = request.MinimalHistoryKBytes;
  config->on_event = cumOnTxEvent;
  config->event_user = nullptr;
  std::memcpy(config->AdvanceConfigFile, network.AdvanceConfigFile, sizeof config->AdvanceConfigFile);
  std::memcpy(config->MulticastInterface, network.MulticastInterface, sizeof config->MulticastInterface);
}

// The settings of the first request hold for all later publishers, until the transmitter has been
// stopped and is started again.
std::int32_t startTransmitter(const cumTxRequest& request, std::int32_t* compCode, std::int32_t* reason) {
  auto instance = std::make_unique<cumTxInstance>();
  vyrTConfig config;
  int error = 0;
  if (vyrInitStructure(VYR_STRUCT_TX_CONFIG, &config, VYR_API_VERSION, &error) != 0)
    return cumLibraryFailed(error, compCode, reason);
  configure(request, &config);
  if (vyrTxInit(&instance->Library, &config, nullptr, nullptr, &error) != 0)
    return cumLibraryFailed(error, compCode, reason);
  const std::lock_guard hold(openTopicsMutex);
  transmitter = instance.release();
  return 0;
}

std::int32_t stopIdleTransmitter(std::int32_t* compCode, std::int32_t* reason) {
  if (transmitter == nullptr || !transmitter->Open.empty()) return 0;
  std::unique_lock hold(openTopicsMutex);
  const std::unique_ptr<cumTxInstance> instance(std::exchange(transmitter, nullptr));
  // Events take this mutex, so the library is stopped without it. One that comes meanwhile finds
  // no transmitter and returns.
  hold.unlock();
  int error = 0;
  return vyrTxStop(&instance->Library, lingerMilli, &error) == 0 ? 0
                                                                 : cumLibraryFailed(error, compCode, reason);
}

// ---- Topics ----

// A heartbeat that is slower than usual takes the usual time-out along.
std::int32_t heartbeatTimeout(const cumTxRequest& request) {
  constexpr cumTxRequest usual;
  // A time-out that differs from the usual one was chosen and is kept. Otherwise a slower interval
  // of, say, 60000 gives 600000.
  if (request.heartbeat_interval_milli <= usual.heartbeat_interval_milli ||
      request.heartbeat_timeout_milli != usual.heartbeat_timeout_milli)
    return request.heartbeat_timeout_milli;
  constexpr std::int32_t missedHeartbeats = 10;
  // Limited before the multiplication, which could overflow: 300000000 becomes 214748364 and the
  // result 2147483640.
  return std::min(request.heartbeat_interval_milli, INT32_MAX / missedHeartbeats) * missedHeartbeats;
}

void describeTopic(const cumTxRequest& request, const cumTxTopic& topic, vyrTxTopicParameters* parameters) {
  // A string_view need not end with a NUL. copy returns how many characters it took, which is
  // where the NUL goes.
  parameters->topic_name[request.Topic.copy(parameters->topic_name, longestTopicString)] = '\0';
  parameters->dest_address[request.GroupAddress.copy(parameters->dest_address, longestGroupAddress)] = '\0';
  parameters->feedback_mode = request.feedback_mode;
  parameters->reliability = request.reliability;
  parameters->is_late_join = request.is_late_join != 0;
  parameters->enable_msg_properties = request.PropertyControl != MCPROP::compat;
  parameters->on_event = cumOnTxEvent;
  parameters->event_user = reinterpret_cast<void*>(topic.Number);
  parameters->heartbeat_timeout_milli = heartbeatTimeout(request);
  parameters->heartbeat_interval_milli = request.heartbeat_interval_milli;
  parameters->dest_data_port = request.dest_data_port;
  parameters->dest_repair_port = request.dest_repair_port;
  parameters->ack_timeout_milli = request.ack_timeout_milli;
  parameters->ack_interval_milli = request.ack_interval_milli;
  parameters->ack_probe_milli = request.ack_probe_milli;
  parameters->max_ack_retries = request.max_ack_retries;
  parameters->history_size_packets = request.history_size_packets;
  parameters->history_time_milli = request.history_time_milli;
  parameters->handshake_timeout_milli = request.handshake_timeout_milli;
  parameters->app_controlled_batch = request.app_controlled_batch;
  parameters->num_ackers = request.num_ackers;
  parameters->num_mandatory_ackers = request.num_mandatory_ackers;
  // Points at the request's own text, so the request has to outlive the call that creates the
  // topic.
  parameters->backup_network_interface =
      request.backup_network_interface[0] != '\0' ? request.backup_network_interface : nullptr;
  parameters->fast_ack_notification = request.fast_ack_notification;
}

std::int32_t openTopic(const cumTxRequest& request, std::int32_t* compCode, std::int32_t* reason) {
  if (transmitter->Open.size() >= mostTopics)
    return cumLibraryFailed(VYR_ERR_TOO_MANY_STREAMS, compCode, reason);
  // Made in a list of its own, so that the splice below allocates nothing and cannot fail once the
  // library has opened the topic. Its address stays the same too.
  Topics opened(1);
  cumTxTopic& topic = opened.front();
  topic.Name = request.Topic;
  topic.Number = ++lastTopicNumber;
  topic.PropertyControl = request.PropertyControl;
  topic.HoldsBatches = request.app_controlled_batch != 0;

  vyrTxTopicParameters parameters;
  int error = 0;
  if (vyrInitStructure(VYR_STRUCT_TX_TOPIC_PARAMETERS, &parameters, VYR_API_VERSION, &error) != 0)
    return cumLibraryFailed(error, compCode, reason);
  describeTopic(request, topic, &parameters);
  if (vyrTxCreateTopic(&transmitter->Library, &parameters, &topic.Library, &error) != 0)
    return cumLibraryFailed(error, compCode, reason);
  const std::lock_guard hold(openTopicsMutex);
  transmitter->Open.splice(transmitter->Open.begin(), opened);
  return 0;
}

Topics::iterator findOpenTopic(std::string_view name) {
  return std::ranges::find(transmitter->Open, name, &cumTxTopic::Name);
}

// Of its further events nobody hears.
Topics takeOpenTopic(std::string_view name) {
  // Moved out, not erased: the record is still needed to close the topic and to read its counters.
  // The name must be that of an open topic.
  Topics taken;
  const std::lock_guard hold(openTopicsMutex);
  taken.splice(taken.begin(), transmitter->Open, findOpenTopic(name));
  return taken;
}

std::int32_t closeTopic(const cumTxTopic& topic, std::int32_t* compCode, std::int32_t* reason) {
  int error = 0, result;
  // Goes on for as long as the library is busy. openTopicsMutex is free here, so events that wait
  // for it can finish.
  while ((result = vyrTxCloseTopic(&topic.Library, lingerMilli, &error)) == VYR_BUSY)
    sleepMilliseconds(pollMilli);
  return result == 0 ? 0 : cumLibraryFailed(error, compCode, reason);
}

// ---- Publishers ----

// Its record is made first, so that nothing can fail once a topic is open for it.
std::int32_t addPublisher(cumTxPublisher** publisher, const cumTxRequest& request, std::int32_t* compCode,
                          std::int32_t* reason) try {
  std::list<cumTxPublisher> added{{request.OnEvent, request.Handle, request.Connection, request.Flush != 0,
                                   request.Ccsid, request.Encoding, nullptr}};
  if (transmitter == nullptr)
    if (const auto code = startTransmitter(request, compCode, reason); code != 0) return code;
  // A topic that is already open is joined as it is. The request's topic settings are not applied
  // to it, only those of the publisher.
  if (findOpenTopic(request.Topic) == transmitter->Open.end())
    if (const auto code = openTopic(request, compCode, reason); code != 0) return code;

  cumTxTopic& topic = *findOpenTopic(request.Topic);
  added.front().Topic = &topic;
  *publisher = &added.front();
  const std::lock_guard hold(openTopicsMutex);
  topic.Publishers.splice(topic.Publishers.begin(), added);
  return 0;
} catch (const std::bad_alloc&) {
  return cumFail(KXRC_STORAGE_SHORTAGE, compCode, reason);
}

void removePublisher(const cumTxPublisher* publisher) {
  cumTxTopic& topic = *publisher->Topic;
  const std::lock_guard hold(openTopicsMutex);
  topic.Publishers.remove_if([publisher](const cumTxPublisher& each) { return &each == publisher; });
}

struct Sending {
  // What a failed reading gives: something pending and no progress, so that the waits below end by
  // their time limits.
  std::int32_t pending = 1;
  std::uint64_t sent = 0;
  std::int32_t failed = 0;  // had their turn, and left neither then nor as a repair
};

Sending sendingOf(const cumTxTopic& topic) {
  vyrTxTopicStatistics statistics{};
  if (vyrTxGetTopicStatistics(&topic.Library, &statistics, nullptr) != 0) return {};  // nobody knows
  const auto word = [](auto number) { return static_cast<std::uint32_t>(number); };
  // Packet numbers wrap, so this is reckoned in 32 unsigned bits: from mark 0xFFFFFFFE to lead 3
  // there are 6 turns. If 4 packets and 1 repair went out, 1 has failed. Repeated repairs can make
  // the result negative, hence the signed type and the test for <= 0.
  const std::uint32_t turns = word(statistics.txw_lead) - word(statistics.late_join_mark) + 1;
  const std::uint32_t left = word(statistics.total_packets_sent) + word(statistics.total_repair_packets);
  return {statistics.pending_packets, statistics.total_packets_sent, static_cast<std::int32_t>(turns - left)};
}

// Once nothing is pending. A reading that has only just found that out may have counted too early.
bool hasAllLeft(const cumTxTopic& topic) {
  return sendingOf(topic).failed <= 0;
}

// The library throws away what a closed topic has not sent soon after. Others open and close during the wait,
// and one who joins this topic takes the duty over. False when something has not left, or after a standstill.
bool awaitSending(const cumTxTopic& topic, std::unique_lock<std::mutex>& hold) {
  std::uint64_t sentBefore = 0;
  std::int64_t lastProgress = xcsQueryTime();
  // The caller's own publisher is still in the list, so the topic stays open while the mutex is
  // released. When two close together, the first leaves at once and the other waits.
  while (topic.Publishers.size() == 1) {
    const Sending now = sendingOf(topic);
    if (now.pending == 0) return hasAllLeft(topic);
    if (now.sent > std::exchange(sentBefore, now.sent)) lastProgress = xcsQueryTime();
    if (xcsQueryTime() - lastProgress >= longestStandstillMilli) return false;
    hold.unlock();
    sleepMilliseconds(pollMilli);
    hold.lock();
  }
  return true;
}

// A batch that was held back leaves when the library has closed its topic. False when it could not, or the
// time is too short.
bool awaitHeldBatch(const cumTxTopic& topic) {
  if (!topic.HoldsBatches) return true;
  // After the topic is closed, and with libraryStartMutex still held, so other opens and closes
  // wait up to 250 ms here.
  for (const std::int64_t end = xcsQueryTime() + shortestLingerMilli; sendingOf(topic).pending > 0;
       sleepMilliseconds(pollMilli))
    if (xcsQueryTime() > end) return false;
  return hasAllLeft(topic);
}

void warnOfUnsent(std::int32_t* compCode, std::int32_t* reason) {
  // A failure is not turned into a warning. As this reads the outcome, the caller of
  // cumCloseTransmitter has to set it beforehand.
  if (*compCode != KXCC_OK) return;
  *compCode = KXCC_WARNING;
  *reason = KXRC_MULTICAST_SEND_ERROR;
}

}  // namespace

std::int32_t cumCreateTransmitter(cumTxPublisher** publisher, const cumTxRequest& request,
                                  std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (const auto code = cumCheckNames(request.Topic, request.GroupAddress, compCode, reason); code != 0)
    return code;
  if (const auto code = cumStartLibrary(compCode, reason); code != 0) return code;

  const std::lock_guard hold(libraryStartMutex);
  const auto code = addPublisher(publisher, request, compCode, reason);
  // Stops a transmitter that was started for this request alone. With other topics open it does
  // nothing.
  if (code != 0) stopIdleTransmitter(compCode, reason);
  return code;
}

std::int32_t cumCloseTransmitter(cumTxPublisher** publisher, std::int32_t* compCode, std::int32_t* reason) {
  xtr_parms("TxHandle <%p>", static_cast<void*>(*publisher));
  if (*publisher == nullptr) return 0;
  // Read without the mutex, since the publisher keeps its topic open.
  const cumTxTopic& topic = *(*publisher)->Topic;

  std::unique_lock hold(libraryStartMutex);
  if (!awaitSending(topic, hold)) warnOfUnsent(compCode, reason);
  removePublisher(std::exchange(*publisher, nullptr));
  if (!topic.Publishers.empty()) return 0;
  // Owns the record to the end of the function, so the reference above stays good.
  const Topics closing = takeOpenTopic(topic.Name);
  const auto closed = closeTopic(topic, compCode, reason);
  if (closed == 0 && !awaitHeldBatch(topic)) warnOfUnsent(compCode, reason);
  // After the wait, as a held batch still needs the transmitter.
  const auto stopped = stopIdleTransmitter(compCode, reason);
  return closed != 0 ? closed : stopped;
}

}  // namespace kx
