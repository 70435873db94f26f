/*
 * Wraps the library's transmitter, receiver and topics in objects that start with defaults for a
 * joint run and let the test change the parameters before the library sees them. Library threads
 * call the static functions with the object as a void pointer; these pass a gate and then record
 * what came under a mutex, while the test's thread polls counts or takes copies of that record.
 * The two ends and the Inbox close down in their destructors. A Transmitter has to outlive its
 * Outlets, which refer to it and to its events.
 */
#include "tests/twb/joint/ends.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstring>

#include "tests/twb/joint/inside.h"

namespace joint {
namespace {

constexpr int RateKbps = 100000;  // what the wire's one thread keeps up with

template <typename Function>
void onHost(const Host* host, Function function) {
  if (host == nullptr) return function();
  host->run(function);
}

// Copies at most Size - 1 characters, and copy returns how many, which is the place for the zero:
// "joint" puts it in field[5]. Longer text is cut without a word.
template <std::size_t Size>
void setText(char (&field)[Size], std::string_view text) {
  field[text.copy(field, Size - 1)] = '\0';
}

vyrShmInfo segmentOf(const Road& road) {
  auto segment = initialised<vyrShmInfo>(VYR_STRUCT_SHM_INFO);
  segment.is_unicast = road.singleReader;
  setText(segment.name, "joint");
  return segment;
}

Bytes idOf(const vyrStreamInfo& stream) {
  return {reinterpret_cast<const char*>(stream.stream_id), sizeof stream.stream_id};
}

// Brings each type to bytes so that one comparison serves all. The double goes by its bit pattern,
// and byte strings by their length, as they need not end in a zero.
Bytes valueOf(const vyrMessageProperty& property) {
  switch (property.type) {
    case VYR_PROPERTY_INT32: return u32(property.value.int32);
    case VYR_PROPERTY_INT64: return u64(property.value.int64);
    case VYR_PROPERTY_DOUBLE: return u64(std::bit_cast<std::uint64_t>(property.value.float64));
    default: return Bytes(static_cast<const char*>(property.value.bytes), property.value_length);
  }
}

std::vector<Property> propertiesOf(const vyrMessage& message) {
  if (!message.stream_info->msg_properties_enabled) return {};
  std::vector<vyrMessageProperty> records(8, initialised<vyrMessageProperty>(VYR_STRUCT_MESSAGE_PROPERTY));
  std::int32_t count = 0;
  EXPECT_EQ(vyrRxGetMessageProperties(&message, &count, records.data(), records.size(), nullptr), 0);
  records.resize(count);
  std::vector<Property> properties;
  for (const vyrMessageProperty& record : records) {
    properties.push_back({static_cast<Property::Kind>(record.type),
                          std::string(record.name, record.name_length), valueOf(record)});
  }
  return properties;
}

}  // namespace

const Road& roadNamed(std::string_view name) {
  for (const Road* road : {&Multicast, &Unicast, &Tcp, &SharedMemory, &SharedMemoryUnicast}) {
    if (name == road->name) return *road;
  }
  throw std::invalid_argument("no road of that name");
}

void Gate::close() {
  const std::lock_guard hold(mutex_);
  isClosed_ = true;
}

void Gate::open() {
  const std::lock_guard hold(mutex_);
  isClosed_ = false;
  opened_.notify_all();
}

// With the gate open the mutex is held from ++ to --, so waiting() does not see a callback that
// goes straight through. A gate closed again before a woken thread gets the mutex holds that
// thread further.
void Gate::pass() {
  std::unique_lock hold(mutex_);
  ++waiting_;
  opened_.wait(hold, [&] { return !isClosed_; });
  --waiting_;
}

int Gate::waiting() const {
  const std::lock_guard hold(mutex_);
  return waiting_;
}

// The gate comes before the mutex, so an event that is held up is not counted yet and does not
// block count() or hasAnnounced().
void Events::note(const vyrEvent* event, void* events) {
  Events& self = *static_cast<Events*>(events);
  self.gate.pass();
  const std::lock_guard hold(self.mutex_);
  ++self.counts_[event->type];
  // For both kinds of loss the second parameter is the number of packets, for a new source it is
  // the stream.
  if (event->type == VYR_PACKET_LOSS || event->type == VYR_PACKET_LOSS_NACK_EXPIRE) {
    self.packetsLost_ += *static_cast<const std::int32_t*>(event->event_params[1]);
  } else if (event->type == VYR_NEW_SOURCE) {
    self.announced_.insert(idOf(*static_cast<const vyrStreamInfo*>(event->event_params[1])));
  }
}

int Events::count(int type) const {
  const std::lock_guard hold(mutex_);
  return counts_.contains(type) ? counts_.at(type) : 0;
}

bool Events::waitFor(int type, int times) const {
  return eventually([&] { return count(type) >= times; });
}

int Events::packetsLost() const {
  const std::lock_guard hold(mutex_);
  return packetsLost_;
}

bool Events::hasAnnounced(const Bytes& stream) const {
  const std::lock_guard hold(mutex_);
  return announced_.contains(stream);
}

// `change` comes last, so a test can override any default. The library reports into `events` from
// here until stop().
Transmitter::Transmitter(const Host* onWhich, const Road& byWhich, const Keys& keys,
                         const Change<vyrTConfig>& change)
    : host(onWhich), road(byWhich) {
  auto config = initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG);
  config.Protocol = road.protocol;
  config.IPVersion = road.ipv6 ? VYR_IPver_IPv6 : VYR_IPver_IPv4;
  config.DataPort = Port;
  config.PacketSizeBytes = PacketSize;
  config.LimitTransRate = VYR_RATE_STATIC;
  config.TransRateLimitKbps = RateKbps;
  config.on_event = Events::note;
  config.event_user = &events;
  config.AncillaryParams = keys.data();
  config.Nparams = static_cast<std::int32_t>(keys.size());
  if (change) change(config);
  onHost(host, [&] { CALL(vyrTxInit, &instance, &config, nullptr, nullptr); });
}

// The body runs before the members are destroyed, so the library is told to stop before `events`
// goes.
Transmitter::~Transmitter() {
  stop();
}

// Only the first call does anything, so the destructor after an explicit stop() is harmless. A
// stop that fails is tried again, and in the end reported by EXPECT, since a destructor must not
// throw.
void Transmitter::stop(std::int32_t drainMilli) {
  if (!std::exchange(isRunning_, false)) return;
  EXPECT_TRUE(eventually([&] { return vyrTxStop(&instance, drainMilli, nullptr) == 0; }));
}

void Transmitter::startTopicsAt(std::uint32_t sequence) {
  setFirstSequence(instance, sequence);
}

Outlet::Outlet(Transmitter& transmitter, const Change<vyrTxTopicParameters>& change)
    : events(transmitter.events), transmitter_(transmitter) {
  const Road& road = transmitter.road;
  vyrShmInfo segment = segmentOf(road);
  auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
  parameters.transport = road.transport;
  parameters.is_late_join = 1;
  parameters.heartbeat_interval_milli = 100;
  parameters.heartbeat_timeout_milli = 120000;
  parameters.on_event = Events::note;
  parameters.event_user = &events;
  setText(parameters.topic_name, TopicName);
  // VYR_TRANSPORT_MBU fits no branch: such a topic gets its destinations one by one through
  // addDestination.
  if (road.transport == VYR_TRANSPORT_SHM) {
    parameters.shm_info = &segment;
  } else if (road.transport == VYR_TRANSPORT_MULTICAST) {
    setText(parameters.dest_address, road.group());
  } else if (road.transport == VYR_TRANSPORT_UDP_UNICAST) {
    setText(parameters.dest_address, road.ipv6 ? "fd77::2" : "10.77.0.2");
  }
  if (change) change(parameters);
  onHost(transmitter.host, [&] { CALL(vyrTxCreateTopic, &transmitter.instance, &parameters, &handle); });
}

void Outlet::addDestination(const Host& host, const Change<vyrTxDestination>& change) {
  auto destination = initialised<vyrTxDestination>(VYR_STRUCT_TX_DESTINATION);
  setText(destination.dest_address, host.ipv4());
  if (change) change(destination);
  onHost(transmitter_.host, [&] { CALL(addMbuDestination, handle, destination); });
}

std::uint32_t Outlet::submit(const Bytes& data, const Change<vyrTxMessage>& change) {
  auto message = initialised<vyrTxMessage>(VYR_STRUCT_TX_MESSAGE);
  message.data = data.data();
  message.data_length = static_cast<std::int32_t>(data.size());
  if (change) change(message);
  CALL(vyrTxSubmitMessage, &handle, &message);
  return message.packet_sqn;
}

void Outlet::submit(const std::vector<Bytes>& messages) {
  for (const Bytes& message : messages) submit(message);
}

void Outlet::close(std::int32_t lingerMilli) {
  CALL(vyrTxCloseTopic, &handle, lingerMilli);
}

vyrTxTopicStatistics Outlet::statistics() const {
  vyrTxTopicStatistics report{};
  CALL(vyrTxGetTopicStatistics, &handle, &report);
  return report;
}

Receiver::Receiver(const Host* host, const Road& road, const Keys& keys, const Change<vyrRConfig>& change) {
  // The caller's keys go behind these. SeldomAsksAgain repeats two of them with other values,
  // which relies on the later entry taking effect.
  Keys all{"NACKGENERCYCLE=4", "NACKTIMEOUTNCF=20", "NACKTIMEOUTDATA=30", "NACKRETRIESNCF=5000",
           "NACKRETRIESDATA=5000"};
  all.insert(all.end(), keys.begin(), keys.end());

  vyrShmInfo segment = segmentOf(road);
  auto port = initialised<vyrPort>(VYR_STRUCT_PORT);
  auto config = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG);
  config.Protocol = road.protocol;
  config.IPVersion = road.ipv6 ? VYR_IPver_IPv6 : VYR_IPver_IPv4;
  config.DataPort = Port;
  config.on_event = Events::note;
  config.event_user = &events;
  config.AncillaryParams = all.data();
  config.Nparams = static_cast<std::int32_t>(all.size());
  // Without multicast there is a single port, listed in UdpPorts with DataPort at 0. For shared
  // memory that port has number 0 and points at the segment. Both structures live out here because
  // vyrRxInit reads them through pointers.
  if (road.transport != VYR_TRANSPORT_MULTICAST) {
    const bool isShared = road.transport == VYR_TRANSPORT_SHM;
    port.type = isShared ? VYR_PORT_TYPE_SHM : VYR_PORT_TYPE_UNICAST;
    port.port_number = isShared ? 0 : Port;
    port.shm_info = isShared ? &segment : nullptr;
    config.DataPort = 0;
    config.UdpPorts = &port;
    config.UdpPortsLength = 1;
  }
  if (change) change(config);
  onHost(host, [&] {
    CALL(vyrRxInit, &instance, &config, nullptr, nullptr);
    if (road.transport == VYR_TRANSPORT_MULTICAST) CALL(vyrRxJoinGroup, &instance, road.group().c_str());
  });
}

Receiver::~Receiver() {
  stop();
}

void Receiver::stop() {
  if (!std::exchange(isRunning_, false)) return;
  std::int32_t handle = instance;
  EXPECT_TRUE(eventually([&] { return vyrRxStop(&handle, nullptr) == 0; }));
}

vyrRxStatistics Receiver::statistics() const {
  vyrRxStatistics report{};
  CALL(vyrRxGetStatistics, &instance, &report, 0);
  return report;
}

Inbox::Inbox(Receiver& receiver, const Change<vyrRxTopicParameters>& change, Callback callback) {
  auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  setText(parameters.topic_name, TopicName);
  parameters.on_message = callback == Callback::onMessage ? onMessage : nullptr;
  parameters.on_packet = callback == Callback::onPacket ? onPacket : nullptr;
  parameters.on_data = callback == Callback::onData ? onData : nullptr;
  parameters.user = this;
  parameters.on_event = Events::note;
  parameters.event_user = &events;
  if (change) change(parameters);
  // A library thread can call onData before vyrRxCreateTopic has returned and `handle` is written.
  // onData takes the same mutex and so waits for the handle.
  const std::lock_guard hold(creation_);
  CALL(vyrRxCreateTopic, &receiver.instance, &parameters, &handle);
}

// The gates open first, since a callback still held in one could not finish. The close is repeated
// as long as it returns VYR_BUSY, while the members that callbacks use still exist.
Inbox::~Inbox() {
  gate.open();
  events.gate.open();
  vyrRxTopicHandle closing = handle;
  EXPECT_TRUE(eventually([&] { return vyrRxCloseTopic(&closing, nullptr) != VYR_BUSY; }));
}

void Inbox::onMessage(const vyrMessage* message, void* inbox) {
  Inbox& self = *static_cast<Inbox*>(inbox);
  self.gate.pass();
  // Made before the mutex is taken. hasAnnounced is asked now and not by the test later, as only
  // the moment of arrival shows whether the announcement came first.
  Delivery delivery{Bytes(static_cast<const char*>(message->data), message->length), message->msg_sqn,
                    propertiesOf(*message), self.events.hasAnnounced(idOf(*message->stream_info))};
  const std::lock_guard hold(self.mutex_);
  self.deliveries_.push_back(std::move(delivery));
}

void Inbox::onPacket(vyrPacket* packet, void* inbox) {
  for (int place = 0; place < packet->msg_count; ++place) onMessage(&packet->messages[place], inbox);
}

void Inbox::onData(void* inbox) {
  Inbox& self = *static_cast<Inbox*>(inbox);
  const std::lock_guard hold(self.creation_);
  // One call takes all packets there are, until the take fails or gives none, so a call need not
  // stand for just one. A packet goes back only after onPacket has copied its messages.
  for (vyrPacket* packet;
       rx_topic_take_packet(&self.handle, &packet, 0, nullptr) == 0 && packet != nullptr;) {
    onPacket(packet, inbox);
    EXPECT_EQ(vyrRxReturnPacket(packet, nullptr), 0);
  }
}

std::size_t Inbox::count() const {
  const std::lock_guard hold(mutex_);
  return deliveries_.size();
}

bool Inbox::waitFor(std::size_t messages) const {
  return eventually([&] { return count() >= messages; });
}

// Adds messages to packets, so it needs one message to a packet: for 100 packets, 97 delivered and
// 3 told as lost are enough. The losses are those noted in this topic's own `events`.
bool Inbox::waitUntilAccountedFor(std::size_t packets) const {
  return eventually([&] { return count() + events.packetsLost() >= packets; });
}

// A copy, so the test can go through it while more messages arrive.
std::vector<Delivery> Inbox::deliveries() const {
  const std::lock_guard hold(mutex_);
  return deliveries_;
}

std::vector<Bytes> Inbox::data() const {
  std::vector<Bytes> all;
  // Moves out of the temporary copy, so deliveries_ keeps its data.
  for (Delivery& delivery : deliveries()) all.push_back(std::move(delivery.data));
  return all;
}

vyrRxTopicStatistics Inbox::statistics() const {
  vyrRxTopicStatistics report{};
  CALL(vyrRxGetTopicStatistics, &handle, &report);
  return report;
}

}  // namespace joint
