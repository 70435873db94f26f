/*
 * Lets tests drive the transmitter library through its C interface and reports its errors as
 * return codes or exceptions. A Transmitter starts an instance on a host and creates Topics, and
 * later calls find both again by number or handle. Callbacks are collected in an Events list under
 * a lock, which tests poll from outside. Calls whose refusal a test may want to see return the
 * error code, while those a test relies on go through require and throw. On the receiving side,
 * receive keeps asking a scripted peer for lost packets until enough messages are there or time
 * runs out.
 */
#include "tests/twb/transmitter/rig.h"

#include <algorithm>
#include <set>

#include "lib/twb/src/transmitter/topic.h"

namespace rig {
namespace {

namespace tx = kx::twb::tx;
using kx::twb::copyText;

void require(int error, const char* what) {
  if (error != 0) throw std::runtime_error(std::string(what) + " failed with " + std::to_string(error));
}

// Appends the address of its own error variable as the last argument, so it fits each library call
// that reports that way. The -1 makes a failed call that leaves the variable alone still read as
// an error.
template <typename Operation, typename... Arguments>
int errorOf(Operation operation, Arguments... arguments) {
  int error = -1;
  return operation(arguments..., &error) == VYR_SUCCESS ? 0 : error;
}

int create(const Host& host, vyrTConfig& config, const std::vector<const char*>& settings,
           std::int32_t& number) {
  // The config only borrows the vector's array, so the settings must live until the call below
  // returns.
  config.AncillaryParams = settings.data();
  config.Nparams = static_cast<std::int32_t>(settings.size());
  return host.run([&] { return errorOf(vyrTxInit, &number, &config, nullptr, nullptr); });
}

std::vector<std::uint32_t> missingPackets(const ScriptedPeer& peer) {
  std::set<std::uint32_t> had;
  std::uint32_t lead = 0;
  for (const Packet& packet : peer.heard()) {
    if (packet.isData()) had.insert(packet.sequence);
    // Other packets count with the lead they announce, so a loss at the very end is noticed too.
    // With data 1, 2 and 4 heard and a lead of 6, the missing ones are 3, 5 and 6.
    lead = std::max(lead, packet.isData() ? packet.sequence : packet.lead);
  }
  std::vector<std::uint32_t> missing;
  // One request names at most 63 packets, the lowest first. Later rounds of receive ask for the
  // rest.
  for (std::uint32_t sequence = 1; sequence <= lead && missing.size() < 63; ++sequence)
    if (!had.contains(sequence)) missing.push_back(sequence);
  return missing;
}

}  // namespace

vyrTConfig defaultConfig() {
  return initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG);
}

vyrTConfig smallConfig() {
  vyrTConfig config = defaultConfig();
  config.PacketSizeBytes = 300;
  config.MaxMemoryAllowedKBytes = 3000;
  config.MinimalHistoryKBytes = 1000;
  return config;
}

vyrTxTopicParameters topicTo(const Endpoint& destination) {
  auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
  copyText(parameters.topic_name, TopicName);
  copyText(parameters.dest_address, destination.address);
  parameters.dest_data_port = destination.port;
  // A group address keeps the transport that the initialiser has set; only the other two cases
  // need a different one.
  if (destination.address.empty())
    parameters.transport = VYR_TRANSPORT_MBU;
  else if (!destination.isGroup())
    parameters.transport = VYR_TRANSPORT_UDP_UNICAST;
  return parameters;
}

vyrTxDestination destinationAt(const Endpoint& destination) {
  auto described = initialised<vyrTxDestination>(VYR_STRUCT_TX_DESTINATION);
  copyText(described.dest_address, destination.address);
  described.dest_data_port = destination.port;
  return described;
}

vyrTxMessage messageOf(const Bytes& data) {
  auto message = initialised<vyrTxMessage>(VYR_STRUCT_TX_MESSAGE);
  // The message points into the given bytes, which must outlive its submission.
  message.data = data.data();
  message.data_length = static_cast<std::int32_t>(data.size());
  return message;
}

// ---- Events ----

void Events::note(const vyrEvent* event, void* self) {
  Event noted{event->type, event->topic_name, 0};
  // The second parameter is a destination from VYR_MBU_DEST_SEND_FAILURE upwards and a 32-bit
  // number below. An event with fewer than two parameters keeps the number 0.
  if (event->nparams > 1)
    noted.number = event->type >= VYR_MBU_DEST_SEND_FAILURE
                       ? static_cast<const vyrTxDestination*>(event->event_params[1])->dest_data_port
                       : *static_cast<const std::int32_t*>(event->event_params[1]);
  auto& events = *static_cast<Events*>(self);
  const std::lock_guard hold(events.lock_);
  events.events_.push_back(noted);
}

std::vector<Events::Event> Events::all() const {
  const std::lock_guard hold(lock_);
  // A copy goes out, so callers such as count can walk through it without the lock while callbacks
  // add more.
  return events_;
}

int Events::count(int type) const {
  int found = 0;
  for (const Event& event : all()) found += event.type == type;
  return found;
}

bool Events::waitFor(int type, int times) const {
  // Events that came before this call count as well, so a second wait for the same type needs a
  // higher number of times.
  return eventually([&] { return count(type) >= times; });
}

// ---- Topic ----

int Topic::submit(vyrTxMessage& message) const {
  return errorOf(vyrTxSubmitMessage, &handle, &message);
}

int Topic::submit(const Bytes& data) const {
  return errorOf(vyrTxSubmitMsg, &handle, data.data(), static_cast<std::int32_t>(data.size()));
}

int Topic::close(int lingerMilli) const {
  return errorOf(vyrTxCloseTopic, &handle, lingerMilli);
}

void Topic::submitPackets(int count, std::size_t size) {
  while (count-- > 0) {
    // Numbers start at 1 and run on over several calls, so submitted_ is both the last number and
    // the count of messages.
    const Bytes data = numberedMessage(++submitted_, size);
    vyrTxMessage message = messageOf(data);
    message.fast_ack = 1;
    require(submit(message), "a submit");
  }
}

void Topic::sendPackets(int count, std::size_t size) {
  submitPackets(count, size);
  // A timeout turns into error 1 and throws. Messages sent with submit alone are not in
  // submitted_, so mixing both ways on one topic can keep the two counts from ever matching.
  require(!eventually([&] { return statistics().total_packets_sent == submitted_; }), "sending");
}

vyrTxTopicStatistics Topic::statistics() const {
  vyrTxTopicStatistics report{};
  require(errorOf(vyrTxGetTopicStatistics, &handle, &report), "vyrTxGetTopicStatistics");
  return report;
}

tx::vyrTxTopic& Topic::inside() const {
  return *tx::holdTopic(handle).topic;
}

void Topic::addDestination(const vyrTxDestination& destination) const {
  int error = 0;
  tx::update_mbu_dest(inside(), destination, &error, "test", tx::ChangeKind::add);
  require(error, "update_mbu_dest");
}

// ---- Transmitter ----

Transmitter::Transmitter(const Host& host, vyrTConfig config, const std::vector<const char*>& settings) {
  config.on_event = Events::note;
  // The callbacks hold the address of this object's own list, so the object must stay in place
  // while the instance runs.
  config.event_user = &events;
  require(create(host, config, settings, number), "vyrTxInit");
}

Topic Transmitter::topic(vyrTxTopicParameters parameters) {
  if (parameters.on_event == nullptr) {
    parameters.on_event = Events::note;
    parameters.event_user = &events;
  }
  Topic made;
  require(errorOf(vyrTxCreateTopic, &number, &parameters, &made.handle), "vyrTxCreateTopic");
  return made;
}

int Transmitter::refusalOf(const vyrTxTopicParameters& parameters) const {
  vyrTxTopicHandle handle;
  return errorOf(vyrTxCreateTopic, &number, &parameters, &handle);
}

int Transmitter::stop(int drainMilli) {
  if (stopped_) return 0;
  const int error = errorOf(vyrTxStop, &number, drainMilli);
  // A stop that failed can be tried again, and the destructor does so. After a success further
  // calls do nothing and give 0.
  stopped_ = error == 0;
  return error;
}

int Transmitter::change(const char* setting) const {
  return errorOf(vyrTxChangeConfigurationParameters, &number, 1, &setting);
}

vyrTxStatistics Transmitter::statistics() const {
  vyrTxStatistics report{};
  require(errorOf(vyrTxGetStatistics, &number, &report, 0), "vyrTxGetStatistics");
  return report;
}

tx::VyrTxInstance& Transmitter::inside() const {
  return *tx::findInstance(number);
}

int refusalOf(const Host& host, vyrTConfig config, const std::vector<const char*>& settings) {
  std::int32_t number = 0;
  const int error = create(host, config, settings, number);
  if (error == 0) vyrTxStop(&number, 0, nullptr);
  return error;
}

const std::vector<Message>& receive(ScriptedPeer& peer, std::size_t count) {
  const auto deadline = Clock::now() + Patience;
  for (std::size_t heard = 0; peer.messages(count, 100ms).size() < count && Clock::now() < deadline;
       heard = peer.heard().size()) {
    // More than 100 new packets in a round mean that the stream is still flowing, so nothing is
    // requested yet. The continue still updates the count for the next round.
    if (peer.heard().size() > heard + 100) continue;
    if (const std::vector<std::uint32_t> missing = missingPackets(peer); !missing.empty())
      peer.send(peer.nak(missing));
  }
  // When Patience has run out this holds fewer than count messages, so callers must check the
  // size.
  return peer.messages(count, 0ms);
}

}  // namespace rig
