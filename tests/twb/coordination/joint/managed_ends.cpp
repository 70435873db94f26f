/*
 * Builds transmitters, receivers and topics whose addressing comes from a coordination manager.
 * ClientParameters turns a Link into the client's structure, an instance is then created with a
 * pointer to it, and the constructor blocks until the client is connected. The topic changes fill
 * in a name and a map level, leaving group and port to the manager's table. Subscriber runs a
 * receiver in another process and talks to it in lines of text, while WatchedPair joins a manager
 * and both ends in one process, relying on member order to start the manager first.
 */
#include "tests/twb/coordination/joint/managed_ends.h"

#include <fstream>

#include "lib/twb/src/coordination/records.h"

namespace coordinated {
namespace {

template <std::size_t Size>
void setText(char (&field)[Size], std::string_view text) {
  // The copy returns the number of characters written, at most Size - 1, so the terminator stays
  // inside the field. Longer text is cut: "prices" in a field of 4 becomes "pri".
  field[text.copy(field, Size - 1)] = '\0';
}

// The first manager's address family decides for the whole link. A link without managers makes
// at() throw.
const Road& roadOf(const Link& link) {
  return link.managers.at(0).isIpv6() ? Unicast6 : Unicast;
}

void awaitConnection(const Events& events) {
  if (!events.waitFor(VYR_TWBCM_CONNECTED)) throw std::runtime_error("no manager has answered");
}

// An entry that the test itself has made for this topic is kept, since try_emplace does not
// overwrite.
Settings withPrices(Settings settings) {
  settings.table.try_emplace(TopicName, Mapping{.group = MappedGroup, .port = MappedPort});
  return settings;
}

// Its arguments: its own address, the manager's, the topic. To a count it answers whether it got that series.
const Role subscriberRole("subscriber", [](const Arguments& arguments) {
  // Only the manager's address is handed over, so the port has to be the one in default Settings.
  ManagedReceiver receiver(nullptr, arguments.at(0), {{{arguments.at(1), Settings().port}}});
  const Inbox inbox(receiver, mappedInbox(arguments.at(2)));
  // Said only once the inbox exists, because the Subscriber constructor returns on this line.
  say("ready");
  while (const std::optional<std::string> count = hear()) {
    const testing::AssertionResult result = gets(inbox, mixed(std::stoi(*count)));
    say(result ? "all" : result.message());
  }
  return 0;
});

// Any managers already in the link are replaced; the rest of its settings stay.
Link towards(const Manager& manager, Link link) {
  link.managers = {manager.endpoint()};
  return link;
}

}  // namespace

// These periods belong to the library and not to one client, so they are set before an instance is
// created.
void hurryClient() {
  kx::twb::cm::periods.connectTimeoutMilli = 1000;
  kx::twb::cm::periods.idleMonitoringMilli = 50;
}

ClientParameters::ClientParameters(const Link& link, const std::string& ownAddress)
    : parameters_(initialised<twbCMParameters>(VYR_STRUCT_CM_PARAMETERS)) {
  hurryClient();
  for (const Endpoint& manager : link.managers) {
    twbCMServerAddress& address =
        addresses_.emplace_back(initialised<twbCMServerAddress>(VYR_STRUCT_CM_SERVER_ADDRESS));
    setText(address.ip_address, manager.address);
    address.port_number = manager.port;
  }
  // Taken only after the loop, as a growing vector may move its elements and leave an earlier
  // pointer dangling.
  parameters_.twbcm_addrs = addresses_.data();
  parameters_.twbcm_addrs_length = static_cast<std::int32_t>(addresses_.size());
  parameters_.ip_version = roadOf(link).ipv6 ? VYR_IPver_IPv6 : VYR_IPver_IPv4;
  parameters_.request_timeout_milli = link.requestTimeoutMilli;
  parameters_.heartbeat_timeout_milli = link.heartbeatTimeoutMilli;
  parameters_.heartbeat_interval_milli = link.heartbeatIntervalMilli;
  setText(parameters_.application_id, "trading");
  setText(parameters_.client_id, "desk");
  setText(parameters_.local_unicast_addr, ownAddress);
}

// ClientParameters is the first base, so parameters_ is filled before the Transmitter is given its
// address and is destroyed after it. Swapping the bases would break both.
ManagedTransmitter::ManagedTransmitter(const Host* onWhich, const Link& link, const Keys& keys)
    : ClientParameters(link, ""), Transmitter(onWhich, roadOf(link), keys, [&](vyrTConfig& config) {
        config.twbcm_params = &parameters_;
        config.MulticastLoop = 1;
      }) {
  awaitConnection(events);
}

ManagedReceiver::ManagedReceiver(const Host* host, const std::string& ownAddress, const Link& link)
    : ClientParameters(link, ownAddress), Receiver(host, roadOf(link), {}, [&](vyrRConfig& config) {
        config.twbcm_params = &parameters_;
        // Port 0 leaves the choice within the range to the library. The snapshot test looks for
        // these three numbers in the log, so change them together.
        config.UdpPorts->port_number = 0;
        config.UdpPorts->port_range_low = 20000;
        config.UdpPorts->port_range_high = 29999;
      }) {
  awaitConnection(events);
}

// The host is asked for its address here and must not be null; the subscriber process, which has
// none, uses the other constructor.
ManagedReceiver::ManagedReceiver(const Host* host, const Link& link)
    : ManagedReceiver(host, host->address(roadOf(link).ipv6), link) {}

Change<vyrTxTopicParameters> mappedOutlet(const std::string& name, int transport, int level) {
  return [=](vyrTxTopicParameters& topic) {
    setText(topic.topic_name, name);
    setText(topic.dest_address, "");
    topic.transport = transport;
    topic.tmap_level = level;
    if (transport != VYR_TRANSPORT_MBU_LB) return;
    // Static because the topic keeps only a pointer, which must still be good after this function
    // has returned.
    static const auto defaults = initialised<vyrLBParams>(VYR_STRUCT_LB_PARAMS);
    topic.lb_params = &defaults;
    topic.is_late_join = 0;
  };
}

Change<vyrRxTopicParameters> mappedInbox(const std::string& name, int level) {
  return [=](vyrRxTopicParameters& topic) {
    setText(topic.topic_name, name);
    topic.tmap_level = level;
  };
}

Change<vyrRxTopicParameters> durableInbox(const std::string& name, const char* object) {
  return [=](vyrRxTopicParameters& topic) {
    mappedInbox(name)(topic);
    topic.object_name = object;
    topic.durable = VYR_DURABLE | VYR_DURABLE_MAY_START_ANEW;
    topic.msg_sqn_policy = VYR_MSG_SQN_BY_STREAM;
  };
}

// The order of the three arguments is the one in which subscriberRole reads them.
Subscriber::Subscriber(const Host& host, const Manager& manager, const std::string& topic,
                       const std::string& announced)
    : Process(host, subscriberRole({announced.empty() ? host.address(manager.endpoint().isIpv6()) : announced,
                                    manager.endpoint().address, topic})) {
  if (readLine() != "ready") throw std::runtime_error("the subscriber did not start");
}

// Silence for twice Patience becomes the text "no answer", so a test that compares with "all"
// fails with a readable reason.
std::string Subscriber::verdict(int messages) {
  writeLine(std::to_string(messages));
  return readLine(2 * Patience).value_or("no answer");
}

int errorOfOutlet(Transmitter& transmitter, const Change<vyrTxTopicParameters>& change) {
  auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
  change(parameters);
  vyrTxTopicHandle topic{};
  int error = 0;
  // A failure that leaves the code at 0 is returned as -1, so that it cannot be taken for success.
  if (vyrTxCreateTopic(&transmitter.instance, &parameters, &topic, &error) != 0)
    return error != 0 ? error : -1;
  CALL(vyrTxCloseTopic, &topic, 0);
  return 0;
}

int errorOfInbox(Receiver& receiver, const Change<vyrRxTopicParameters>& change) {
  auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  parameters.on_message = [](const vyrMessage*, void*) {};
  change(parameters);
  vyrRxTopicHandle topic{};
  int error = 0;
  if (vyrRxCreateTopic(&receiver.instance, &parameters, &topic, &error) != 0) return error != 0 ? error : -1;
  int result = 0;
  // Closing is repeated while the topic is busy. If it stays busy, result still holds VYR_BUSY and
  // the expectation below reports it.
  eventually([&] { return (result = vyrRxCloseTopic(&topic, nullptr)) != VYR_BUSY; });
  EXPECT_EQ(result, 0);
  return 0;
}

EmptyStore::EmptyStore() {
  const std::ofstream created(file_);
}

// Members are initialised in the order of their declaration: the ends need the manager's endpoint,
// and the node ids can be asked for once both ends have connected.
WatchedPair::WatchedPair(Settings settings, const Link& link)
    : manager(network[1], withPrices(std::move(settings))),
      transmitter(&network[0], towards(manager, link)),
      receiver(&network[0], towards(manager, link)),
      inbox(network[0].run([&] { return Inbox(receiver, mappedInbox(TopicName)); })),
      outlet(transmitter, mappedOutlet(TopicName)),
      txNode(manager.node(TransmitterNode).id),
      rxNode(manager.node(ReceiverNode).id) {}

void WatchedPair::exchange(int messages) {
  // Read before sending, so that only new messages count: with 10 already there, exchange(5) waits
  // for 15.
  const std::size_t before = inbox.count();
  outlet.submit(ofOneSize(messages, 100, before));
  if (!inbox.waitFor(before + messages)) throw std::runtime_error("the messages did not come");
}

void WatchedPair::monitorLatency(int level) {
  auto monitoring = initialised<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  monitoring.monitor_level = level;
  CALL(vyrTxSetLatencyMonitoringParams, &outlet.handle, &monitoring);
  CALL(vyrRxSetLatencyMonitoringParams, &inbox.handle, &monitoring);
}

}  // namespace coordinated
