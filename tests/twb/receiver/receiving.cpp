#include "tests/twb/receiver/receiving.h"

#include <algorithm>
#include <cstring>

#include "lib/twb/src/foundation/events.h"

namespace receiving {

std::int32_t Event::word(std::size_t index) const {
  std::int32_t value = 0;
  std::memcpy(&value, &parameters.at(4 * index + 3) - 3, sizeof value);
  return value;
}

void Inbox::onEvent(const vyrEvent* event, void* inbox) {
  Event kept{event->type, static_cast<const char*>(event->event_params[0]), {}};
  for (int index = 1; index < event->nparams; ++index)
    if (const int size = kx::twb::event_param_size(event->type, index); size > 0)
      kept.parameters.append(static_cast<const char*>(event->event_params[index]), size);
  auto& self = *static_cast<Inbox*>(inbox);
  const std::lock_guard hold(self.lock_);
  self.events_.push_back(kept);
}

void Inbox::onMessage(const vyrMessage* message, void* inbox) {
  auto& self = *static_cast<Inbox*>(inbox);
  const std::lock_guard hold(self.lock_);
  self.messages_.emplace_back(static_cast<const char*>(message->data), message->length);
  self.numbers_.push_back(message->msg_sqn);
}

Texts Inbox::messages(std::size_t count) {
  eventually([&] {
    const std::lock_guard hold(lock_);
    return messages_.size() >= count;
  });
  return messages();
}

Event Inbox::event(int type) {
  if (!eventually([&] { return !events(type).empty(); }))
    throw std::runtime_error("no event " + std::to_string(type));
  return events(type).front();
}

bool Inbox::lost(std::int64_t packets) {
  return eventually([&] { return lost() >= packets; }) && lost() == packets;
}

Texts Inbox::messages() const {
  const std::lock_guard hold(lock_);
  return messages_;
}

std::vector<std::uint64_t> Inbox::numbers() const {
  const std::lock_guard hold(lock_);
  return numbers_;
}

std::vector<Event> Inbox::events(int type) const {
  const std::lock_guard hold(lock_);
  std::vector<Event> found;
  for (const Event& one : events_)
    if (one.type == type) found.push_back(one);
  return found;
}

std::int64_t Inbox::lost() const {
  std::int64_t sum = 0;
  for (const int type : {VYR_PACKET_LOSS, VYR_PACKET_LOSS_NACK_EXPIRE})
    for (const Event& one : events(type)) sum += one.word();
  return sum;
}

void failover(vyrRxTopicParameters& topic) {
  topic.reliability_level = VYR_RELIABLE_FAILOVER;
}

void sendPackets(ScriptedSender& from, int count, const Numbers& lost) {
  for (; count > 0; --count) {
    const Packet packet = from.batch({std::to_string(from.lead + 1)});
    if (std::ranges::count(lost, packet.sequence) == 0) from.send(packet);
  }
}

bool acknowledges(ScriptedSender& from, std::uint32_t number) {
  std::optional<Packet> ack;
  from.info.ackRequest = 1;
  eventually([&] {
    from.send(from.spm());
    ack = from.next(Type::ack);
    return !ack || ack->sequence >= number;
  });
  from.info.ackRequest = 0;
  return ack && ack->sequence == number;
}

Receiving::Receiving() {
  network.wire().stopRecording();
  config.on_event = Inbox::onEvent;
  config.event_user = &instanceEvents;
}

Receiving::~Receiving() {
  if (instance > 0) {
    EXPECT_EQ(vyrRxStop(&instance, nullptr), 0);
  }
}

int Receiving::tryToStart(std::vector<const char*> settings) {
  settings.insert(settings.begin(), {"SYNCEVENTLEVEL=2", "RSRVQSIZE=32"});
  config.Nparams = static_cast<std::int32_t>(settings.size());
  config.AncillaryParams = settings.data();
  if (!ports.empty()) {
    config.UdpPorts = ports.data();
    config.UdpPortsLength = static_cast<std::int32_t>(ports.size());
  }
  int error = -1;
  const int result = vyrRxInit(&instance, &config, nullptr, nullptr, &error);
  EXPECT_EQ(result, error == 0 ? 0 : -1);
  return error;
}

void Receiving::start(std::vector<const char*> settings) {
  if (const int error = tryToStart(std::move(settings)))
    throw std::runtime_error("no receiver: " + std::to_string(error));
  EXPECT_EQ(vyrRxJoinGroup(&instance, Group.address.c_str(), nullptr), 0);
}

void Receiving::listenForUnicast(int protocol) {
  config.Protocol = protocol;
  vyrPort& port = ports.emplace_back(defaults<vyrPort>(VYR_STRUCT_PORT));
  port.type = VYR_PORT_TYPE_UNICAST;
  port.port_number = UnicastPort;
}

int Receiving::tryToSubscribe(const std::string& name, const TopicChange& change) {
  Inbox& inbox = inboxes_.emplace_back();
  auto parameters = defaults<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  name.copy(parameters.topic_name, sizeof parameters.topic_name);
  parameters.on_event = Inbox::onEvent;
  parameters.on_message = Inbox::onMessage;
  parameters.event_user = parameters.user = &inbox;
  if (change) change(parameters);
  int error = -1;
  vyrRxCreateTopic(&instance, &parameters, &inbox.handle, &error);
  return error;
}

Inbox& Receiving::subscribe(const std::string& name, const TopicChange& change) {
  if (const int error = tryToSubscribe(name, change))
    throw std::runtime_error("no topic: " + std::to_string(error));
  return inboxes_.back();
}

void Receiving::close(Inbox& inbox) {
  int result = 0;
  EXPECT_TRUE(eventually([&] { return (result = vyrRxCloseTopic(&inbox.handle, nullptr)) != VYR_BUSY; }));
  EXPECT_EQ(result, 0);
}

ScriptedSender Receiving::sender(const std::string& topic, const Endpoint& to, Carrier carrier) {
  return {network[0], carrier, to, topic};
}

vyrRxStatistics Receiving::statistics() {
  vyrRxStatistics report{};
  EXPECT_EQ(vyrRxGetStatistics(&instance, &report, 0, nullptr), 0);
  return report;
}

Bytes Receiving::receiverId() {
  const vyrRxStatistics report = statistics();
  return Bytes(std::begin(report.global_id), std::end(report.global_id));
}

// The packets of a port reach their streams in order. The first call creates a topic, which ends all
// rejections.
void Receiving::settle() {
  if (marks_ == nullptr) {
    marks_ = &subscribe("marks");
    marker_.emplace(network[0], config.Protocol == VYR_PGM_IP ? Carrier::rawIp : Carrier::udp, Group,
                    "marks");
    marker_->sourcePort = 9;
  }
  marker_->send(marker_->batch({"mark"}));
  ASSERT_EQ(marks_->messages(marker_->lead).size(), marker_->lead);
}

}  // namespace receiving
