#include "tests/twb/latejoin/rig.h"

#include <cstring>

#include "platform/common/thread_context.h"

namespace late_join {
namespace {

// Which tells the two ways of a scripted message apart.
constexpr std::size_t LiveSize = 16, StoredSize = 17;

template <typename Value>
Value parameterOf(const vyrEvent& event, int index) {
  EXPECT_LT(index, event.nparams);
  return *static_cast<const Value*>(event.event_params[index]);
}

std::string wordFor(const vyrEvent& event) {
  using std::to_string;
  switch (event.type) {
    case VYR_NEW_SOURCE: return "new";
    case VYR_FIRST_MESSAGE: return "first:" + to_string(parameterOf<std::uint64_t>(event, 1));
    case VYR_CLOSED_TRANS: return "closed";
    case VYR_PACKET_LOSS: return "loss";
    case VYR_MESSAGE_LOSS: return "missing:" + to_string(parameterOf<std::int32_t>(event, 1));
    case VYR_ACK_RETRIES_EXCEEDED: return "retries:" + to_string(parameterOf<std::int32_t>(event, 1));
    case VYR_MSLJ_GOING_LIVE: {
      const std::int32_t result = parameterOf<std::int32_t>(event, 3);
      return "live:" + to_string(parameterOf<std::uint64_t>(event, 1)) +
             (result ? "!" + to_string(result) : "");
    }
    default: return "event" + to_string(event.type);
  }
}

vyrRxTopicParameters plainParameters() {
  auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  std::strcpy(parameters.topic_name, TopicName);
  parameters.msg_sqn_policy = VYR_MSG_SQN_BY_STREAM;
  return parameters;
}

}  // namespace

void findStoreLibraryIn(const std::string& directory) {
  std::strcpy(kx::xihProcess.exitDefaultPath, directory.c_str());
}

ManagedReceiver::ManagedReceiver(const Host* host, const Endpoint& manager, const Keys& keys,
                                 int requestTimeoutMilli, int heartbeatTimeoutMilli)
    : Receiver(
          host, Multicast, keys,
          [&, address = initialised<twbCMServerAddress>(VYR_STRUCT_CM_SERVER_ADDRESS),
           parameters = initialised<twbCMParameters>(VYR_STRUCT_CM_PARAMETERS)](vyrRConfig& config) mutable {
            std::strcpy(address.ip_address, manager.address.c_str());
            address.port_number = manager.port;
            std::strcpy(parameters.application_id, "bank");
            std::strcpy(parameters.client_id, "teller");
            parameters.request_timeout_milli = requestTimeoutMilli;
            parameters.heartbeat_timeout_milli = heartbeatTimeoutMilli;
            parameters.heartbeat_interval_milli = std::min(heartbeatTimeoutMilli / 6, 5000);
            parameters.twbcm_addrs = &address;
            parameters.twbcm_addrs_length = 1;
            config.twbcm_params = &parameters;
          }) {
  if (!events.waitFor(VYR_TWBCM_CONNECTED)) throw std::runtime_error("the receiver found no manager");
}

World::World() {
  findStoreLibraryIn(KX_BUILD_DIRECTORY);
  directory.write("messages", "");
  commandStore("");
}

void World::commandStore(const std::string& commands) {
  manager.setMapping(
      TopicName, {.group = Multicast.group(), .port = Port, .store = {storeFile() + ";" + commands, "", ""}});
}

void fromTheBeginning(vyrRxTopicParameters& topic) {
  static vyrStorePosition byTime{};
  topic.ms_latejoin_position = &byTime;
  topic.mslj_pos_size = 1;
}

void durable(vyrRxTopicParameters& topic) {
  topic.durable = VYR_DURABLE | VYR_DURABLE_MAY_START_ANEW;
  topic.object_name = ObjectName;
  topic.position_update_interval_milli = 20;
}

void failover(vyrRxTopicParameters& topic) {
  topic.reliability_level = VYR_RELIABLE_FAILOVER;
}

int errorOfCreation(Receiver& receiver, const TopicChange& change) {
  vyrRxTopicParameters parameters = plainParameters();
  parameters.on_message = [](const vyrMessage*, void*) {};
  change(parameters);
  vyrRxTopicHandle handle;
  int error = 0;
  if (vyrRxCreateTopic(&receiver.instance, &parameters, &handle, &error) != 0) return error;
  EXPECT_TRUE(eventually([&] { return vyrRxCloseTopic(&handle, nullptr) == 0; }));
  return 0;
}

// ---- Joiner ----

Joiner::Joiner(Receiver& receiver, const TopicChange& change, Callback callback) {
  vyrRxTopicParameters parameters = plainParameters();
  parameters.on_message = callback == Callback::onMessage ? onMessage : nullptr;
  parameters.on_packet = callback == Callback::onPacket ? onPacket : nullptr;
  parameters.on_data = callback == Callback::onData ? onData : nullptr;
  parameters.on_event = onEvent;
  parameters.user = parameters.event_user = this;
  change(parameters);
  CALL(vyrRxCreateTopic, &receiver.instance, &parameters, &handle);
}

void Joiner::close() {
  gate.open();
  EXPECT_TRUE(eventually([&] { return vyrRxCloseTopic(&handle, nullptr) != VYR_BUSY; }));
}

void Joiner::onMessage(const vyrMessage* message, void* joiner) {
  Joiner& self = *static_cast<Joiner*>(joiner);
  self.gate.pass();
  const std::uint64_t number = numberOf({static_cast<const char*>(message->data), message->length}).value();
  EXPECT_TRUE(message->msg_sqn == number || !self.expectsNumbers) << message->msg_sqn << ", " << number;
  const std::lock_guard hold(self.mutex_);
  self.notes_.push_back({message->stream_info->port, message->length == StoredSize ? "s" : "", number});
}

void Joiner::onPacket(vyrPacket* packet, void* joiner) {
  EXPECT_GT(packet->msg_count, 0);
  for (int place = 0; place < packet->msg_count; ++place) onMessage(&packet->messages[place], joiner);
}

void Joiner::onData(void* joiner) {
  Joiner& self = *static_cast<Joiner*>(joiner);
  for (vyrPacket* packet;
       rx_topic_take_packet(&self.handle, &packet, 0, nullptr) == 0 && packet != nullptr;) {
    const bool returns = self.returnsPackets;
    if (!returns) {
      const std::lock_guard hold(self.mutex_);
      self.kept_.push_back(packet);
    }
    onPacket(packet, joiner);
    if (returns) vyrRxReturnPacket(packet, nullptr);
  }
}

void Joiner::onEvent(const vyrEvent* event, void* joiner) {
  Joiner& self = *static_cast<Joiner*>(joiner);
  const std::string word = wordFor(*event);
  if (self.leavesAtGaps && (word.starts_with("missing") || word.find('!') != std::string::npos)) {
    EXPECT_EQ(vyrRxCloseTopic(&self.handle, nullptr), VYR_BUSY);
  }
  {
    const std::lock_guard hold(self.mutex_);
    self.notes_.push_back({event->port, word});
  }
  Events::note(event, &self.events);
}

std::vector<vyrPacket*> Joiner::takeKept() {
  const std::lock_guard hold(mutex_);
  return std::exchange(kept_, {});
}

std::string Joiner::story(int port) const {
  std::unique_lock hold(mutex_);
  std::vector<Note> notes = notes_;
  hold.unlock();
  std::erase_if(notes, [port](const Note& note) { return port != 0 && note.port != port; });

  std::string story;
  for (auto first = notes.begin(), last = first; first != notes.end(); first = ++last) {
    story += (story.empty() ? "" : " ") + first->word;
    if (first->number == 0) continue;
    while (last + 1 != notes.end() && last[1].number == last->number + 1 && last[1].word == first->word)
      ++last;
    story += std::to_string(first->number) + (last != first ? "-" + std::to_string(last->number) : "");
  }
  return story;
}

testing::AssertionResult Joiner::tells(const std::string& expected, int port) const {
  std::string told;
  eventually([&] {
    told = story(port);
    const std::size_t settled = told.rfind(' ') + 1;  // the last run may still grow
    return told == expected || !expected.starts_with(told.substr(0, settled));
  });
  if (told == expected) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "\n    told: " << told.substr(0, 300) << "\nexpected: " << expected;
}

std::vector<std::uint64_t> Joiner::numbers(int port) const {
  const std::lock_guard hold(mutex_);
  std::vector<std::uint64_t> numbers;
  for (const Note& note : notes_)
    if (note.number != 0 && (port == 0 || note.port == port)) numbers.push_back(note.number);
  return numbers;
}

bool Joiner::waitForNumber(std::uint64_t number, int port) const {
  return eventually([&] {
    const std::lock_guard hold(mutex_);
    const auto last = std::find_if(notes_.rbegin(), notes_.rend(), [&](const Note& note) {
      return note.number != 0 && (port == 0 || note.port == port);
    });
    return last != notes_.rend() && last->number >= number;
  });
}

std::vector<int> Joiner::ports() const {
  const std::lock_guard hold(mutex_);
  std::set<int> ports;
  for (const Note& note : notes_)
    if (note.number != 0) ports.insert(note.port);
  return {ports.begin(), ports.end()};
}

void Joiner::awaitLive(std::uint64_t messages) const {
  EXPECT_TRUE(eventually([&] {
    vyrRxTopicStatistics report{};
    CALL(vyrRxGetTopicStatistics, &handle, &report);
    // A packet is counted before its callback. The change of a filter waits for that to return.
    return report.messages_delivered >= messages && rx_topic_add_label(&handle, 0, nullptr) == 0;
  }));
}

// ---- ScriptedStream ----

ScriptedStream::ScriptedStream(const World& world, std::uint16_t port, std::uint8_t role)
    : sender(world.sendingHost(), Carrier::udp, {Multicast.group(), Port}, TopicName),
      stored{sender.gsi + u16(port), TopicName, world.sendingHost().ipv4(), port},
      file_(world.storeFile()) {
  sender.sourcePort = port;
  sender.info.mode = role;
  sender.messageInfo = MessageInfo{.reliability = role};
}

void ScriptedStream::live(std::uint32_t packet, std::uint64_t first, int count) {
  if (packet != sender.lead + 1) sender.trail = packet;
  sender.lead = packet - 1;
  if (sender.messageInfo) sender.messageInfo->first = first;
  std::vector<Bytes> contents;
  for (std::uint64_t number = first; number < first + count; ++number)
    contents.push_back(headOf(number) + numberedMessage(number, LiveSize));
  sender.send(sender.batch(contents));
}

void ScriptedStream::store(std::uint32_t packet, std::uint64_t first, int count) {
  store::Record record{stored, store::nanosecondsSince1970() - storedAgo.count(), packet};
  for (std::uint64_t number = first; number < first + count; ++number) {
    const Bytes head = headOf(number);
    record.messages.push_back(
        {number, 0, static_cast<std::uint32_t>(head.size()), head + numberedMessage(number, StoredSize)});
  }
  append(record);
}

void ScriptedStream::storeEnd() {
  append({stored, store::nanosecondsSince1970() - storedAgo.count()});
}

void ScriptedStream::liveRun(std::uint32_t first, std::uint32_t last) {
  for (std::uint32_t number = first; number <= last; ++number) live(number, number, 1);
}

void ScriptedStream::storeRun(std::uint32_t first, std::uint32_t last) {
  for (std::uint32_t number = first; number <= last; ++number) store(number, number, 1);
}

void ScriptedStream::append(const store::Record& record) const {
  std::ofstream(file_, std::ios::binary | std::ios::app) << store::encode(record);
}

// ---- The real ones ----

Store::Store(const World& world)
    : Process(world.serverHost(),
              {KX_BUILD_DIRECTORY "/twbstore", world.storeFile(), Multicast.group(), std::to_string(Port)}) {
  if (readLine() != "ready") throw std::runtime_error("the store did not start");
}

bool Store::has(std::uint64_t messages) {
  writeLine(std::to_string(messages));
  return readLine() == "stored";
}

Publisher::Publisher(const World& world, Options options)
    : transmitter(&world.sendingHost(), Multicast),
      outlet(transmitter,
             [&](vyrTxTopicParameters& topic) {
               topic.is_late_join = 0;
               topic.tx_message_number = 1;
               topic.reliability = options.reliability;
               topic.enable_msg_properties = options.withParity;
             }),
      options_(options) {}

void Publisher::send(std::uint64_t count) {
  auto parity = initialised<vyrMessageProperty>(VYR_STRUCT_MESSAGE_PROPERTY);
  parity.type = VYR_PROPERTY_INT32;
  parity.name = "odd";
  parity.name_length = 3;
  while (count-- > 0) {
    parity.value.int32 = static_cast<std::int32_t>(++last_ % 2);
    outlet.submit(numberedMessage(last_, options_.size), [&](vyrTxMessage& message) {
      message.properties = options_.withParity ? &parity : nullptr;
      message.property_count = options_.withParity;
    });
  }
}

void Publisher::keepSending() {
  thread_ = std::jthread([this](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(2ms)) send(options_.size > PacketSize ? 1 : 4);
  });
}

std::uint64_t Publisher::pause() {
  thread_ = {};
  return last_;
}

testing::AssertionResult areConsecutive(const std::vector<std::uint64_t>& numbers, std::uint64_t first,
                                        std::uint64_t last, std::uint64_t step) {
  std::uint64_t expected = first;
  for (const std::uint64_t number : numbers) {
    if (number != expected) return testing::AssertionFailure() << number << " came in place of " << expected;
    expected += step;
  }
  if (expected > last && expected <= last + step) return testing::AssertionSuccess();
  return testing::AssertionFailure() << "they end before " << expected << ", not with " << last;
}

}  // namespace late_join
