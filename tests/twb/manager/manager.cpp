/*
 * Runs a manager on one thread that receives datagrams, keeps track of clients and their nodes,
 * and answers. A datagram passes from run through readPacket and readMessage to connect or serve,
 * and the answer leaves through transmit, where faults change or drop it. Functions that tests
 * call share this state under one recursive mutex, so they may call each other and may run inside
 * a hook. Those that wait take the mutex only for each look, since the thread needs it to bring
 * about what they wait for.
 */
#include "tests/twb/manager/manager.h"

#include <algorithm>
#include <cstdio>
#include <random>
#include <system_error>

namespace manager {
namespace {

using harness::Carrier;
using harness::Clock;
using harness::Datagram;
using harness::DatagramSocket;
using harness::eventually;
using harness::Malformed;
using harness::u16;
using harness::u32;
using harness::u64;
using harness::u8;
using namespace std::chrono_literals;

// The first bounds the messages kept in each log, the second the numbers kept for each client to
// tell repetitions by.
constexpr std::size_t KeptOfAType = 8192, KeptNumbers = 65536;
// What transmit puts before a body: 2 bytes of type, 4 of number and 1 that is zero.
constexpr std::size_t MessageHeader = 7;

std::uint64_t newServerId() {
  std::random_device random;
  // Two draws fill the upper and lower half. The last bit is always set, so the id is never 0, the
  // destination that a Connect may carry before its sender knows the manager.
  return std::uint64_t{random()} << 32 | random() | 1;
}

}  // namespace

Manager::Manager(const Host& host, Settings settings, bool ipv6)
    : Manager(DatagramSocket(host, Carrier::udp, {host.address(ipv6), settings.port}), host.address(ipv6),
              settings) {}

Manager::Manager(const std::string& address, Settings settings)
    : Manager(DatagramSocket(Carrier::udp, {address, settings.port}), address, settings) {}

// The endpoint takes its port from the socket, so that with port 0 it holds the one really bound.
// The thread is the last member of the class and so starts when all that run uses has been
// constructed.
Manager::Manager(DatagramSocket socket, const std::string& address, Settings settings)
    : socket_(std::move(socket)),
      endpoint_{address, socket_.port()},
      id_(newServerId()),
      settings_(std::move(settings)),
      thread_([this] { run(); }) {}

Manager::~Manager() {
  // run sees the flag after at most one wait for a datagram. Once the thread is joined nothing
  // else changes the violations, and they can be read without the mutex.
  isEnding_ = true;
  thread_.join();
  for (const std::string& violation : violations_)
    std::fprintf(stderr, "The manager saw a violation: %s\n", violation.c_str());
  if (!violations_.empty()) std::abort();
}

// ---- Its thread ----

void Manager::run() {
  while (!isEnding_) {
    // Received without the mutex, so that tests can get in between. The short wait also bounds how
    // late a delayed datagram goes out on an idle socket.
    const std::optional<Datagram> datagram = socket_.receive(5ms);
    const std::lock_guard hold(mutex_);
    // A silent manager still takes datagrams off the socket but throws them away, so they are not
    // waiting for it when it speaks again.
    if (datagram && !isSilent_) readPacket(*datagram);

    const Clock::time_point now = Clock::now();
    // Sorted by the time they are due, so the loop may stop at the first that is not.
    for (; !delayed_.empty() && delayed_.begin()->first <= now; delayed_.erase(delayed_.begin())) {
      sendDatagram(socket_, delayed_.begin()->second.to, delayed_.begin()->second.datagram);
    }
    // Only with nothing to read: a manager that has fallen behind must not blame its clients.
    if (datagram) continue;
    // clients() gives a copy of the ids, which lets forgetClient erase from the map during the
    // loop.
    for (const std::uint64_t client : clients()) {
      if (now > clients_[client].lastHeard + clients_[client].timeout) forgetClient(client);
    }
  }
}

// A malformed message ends the reading of its packet: those before it keep their effect, those
// after it are not looked at. The fault becomes a violation and the thread goes on.
void Manager::readPacket(const Datagram& datagram) {
  std::string subject = "a packet";
  try {
    const Packet packet = decodePacket(datagram.bytes);
    if (packet.version == 100 && packet.messages.size() > 1)
      throw Malformed("version 100 takes one message a packet");
    for (const Bytes& message : packet.messages) {
      subject = "a message of type " + std::to_string(typeOf(message));
      readMessage(packet, message, datagram.from.address);
    }
  } catch (const Malformed& fault) {
    violations_.push_back(subject + ": " + fault.what());
  }
}

void Manager::readMessage(const Packet& packet, const Bytes& bytes, const std::string& sender) {
  const int type = typeOf(bytes);
  if (type != Connect) {
    // Passed over without a violation, because a client that timed out here may still be sending.
    if (!clients_.contains(packet.source)) return;
    if (packet.destination != id_) throw Malformed("it names another manager");
    if (packet.version != settings_.version) throw Malformed("it has another version");
    if (packet.service != clients_[packet.source].service) throw Malformed("it names another service");
    // Set before decoding and before faults, so a malformed or dropped message keeps its client
    // alive too.
    clients_[packet.source].lastHeard = Clock::now();
  }
  // Uploads are only checked, not stored, unless a hook will look at their fields. A Connect can
  // be read with the manager's own version, as its layout is the same in all of them.
  Received message =
      decodeMessage(bytes, settings_.version, hooks_.contains(type) ? Uploads::kept : Uploads::checked);
  message.client = packet.source;
  ++logs_[type].arrivals;
  // Counted as an arrival but nothing more: no hook, no log, no answer, and its number is not
  // remembered, so a repetition counts as new.
  if (takeFault(type, {Fault::drop})) return;
  if (hooks_.contains(type)) hooks_[type](message);
  if (type == Connect) {
    if (connect(packet, message, sender)) note(message, bytes);
    return;
  }

  Client& client = clients_[packet.source];
  // Refused before its number is remembered. When the fault is used up, a repetition of the same
  // request is new and takes effect.
  if (const std::optional<Fault> fault = takeFault(type, {Fault::refuse}))
    return respond(client, message, {fault->status});
  const bool isNew = client.seen.insert(message.sequence).second;
  // Drops the smallest number, which is the oldest as long as a client counts upwards.
  if (client.seen.size() > KeptNumbers) client.seen.erase(client.seen.begin());
  if (isNew) note(message, bytes);
  // Repetitions are served as well, since the answer to the first may have been lost; isNew keeps
  // them from taking effect twice.
  serve(message, isNew);
}

// True for one that is taken and is no repetition.
bool Manager::connect(const Packet& packet, const Received& message, const std::string& sender) {
  // Answers go to the port named in the message, not to the one it was sent from, so a client may
  // send and receive on different sockets.
  const Client caller{.endpoint = {sender, static_cast<std::uint16_t>(message.fields["port"])},
                      .service = packet.service};
  const std::optional<Fault> refusal = takeFault(Connect, {Fault::refuse});
  // A refusal by fault goes before the version check and gives its own status. The caller is
  // answered without being entered among the clients.
  if (refusal || packet.version > settings_.version) {
    respond(caller, message, {refusal ? refusal->status : VersionTooHigh});
    return false;
  }

  // A client that connects again keeps its entry, with endpoint, service and remembered numbers;
  // only the time-out and the time it was last heard are renewed. Its nodes stay and are listed in
  // the answer.
  Client& client = clients_.try_emplace(message.client, caller).first->second;
  client.timeout = std::chrono::milliseconds(message.fields["heartbeat_timeout_milli"]);
  client.lastHeard = Clock::now();
  Bytes body = nodeEntries(message.client);
  if (settings_.version > 2400) {
    body += u16(1) + u32(settings_.notificationLevel) + u32(settings_.monitoringIntervalMilli) +
            u32(settings_.monitoringLevel);
  }
  respond(client, message, {Success, body});
  return client.seen.insert(message.sequence).second;
}

void Manager::serve(const Received& message, bool isNew) {
  const int type = message.type;
  const Client& client = clients_[message.client];
  // An answer to a request of the manager gets no answer itself; note has already stored it for
  // answer().
  if (isRequestOfManager(type - 1)) return;
  if (type == Heartbeat) {
    transmit(message.client, client, answerTo(type), nodeEntries(message.client));
    return;
  }
  if (type == Disconnect) {
    // Sent first, because client refers to the entry that forgetClient erases.
    transmit(message.client, client, answerTo(type), "");
    return forgetClient(message.client);
  }

  // A node counts as known only to the client that connected it, so another client naming its id
  // gets UnknownNode.
  const auto isKnown = [&] {
    return nodes_.contains(message.node) && nodes_[message.node].client == message.client;
  };
  if (type == DisconnectNode) {
    // Only the first takes effect: a late repetition must not remove a node that has connected
    // again. The answer goes out in either case.
    if (isNew && isKnown()) forgetNode(message.node);
    transmit(message.client, client, answerTo(type), u64(message.node));
    return;
  }
  if (type == ConnectNode && isNew && !isKnown()) {
    // The id may still belong to another client. Its node goes, along with its updates, before the
    // new one takes its place.
    forgetNode(message.node);
    nodes_[message.node] = {.id = message.node, .client = message.client};
  }
  if (!isKnown()) return respond(client, message, {UnknownNode});
  Node& node = nodes_[message.node];
  if (isNew) apply(node, message);
  respond(client, message, outcomeOf(node, message));
  if (isNew && (type == ResolveRxMap || type == RestoreRxMap)) introduceReceivers();
}

void Manager::forgetClient(std::uint64_t client) {
  // Works on a copy of the nodes, as forgetNode erases from the map.
  for (const Node& node : nodes()) {
    if (node.client == client) forgetNode(node.id);
  }
  clients_.erase(client);
}

// Called once for each message that is taken, not for repetitions. The count goes on when old
// messages leave the log: after 10000 of a type it is 10000, while 8192 are kept.
void Manager::note(const Received& message, const Bytes& bytes) {
  if (isRequestOfManager(message.type - 1)) answers_[message.fields["request"]] = {message.client, bytes};
  Log& ofType = logs_[message.type];
  ++ofType.count;
  ofType.latest.push_back({message.client, bytes});
  if (ofType.latest.size() > KeptOfAType) ofType.latest.pop_front();
}

Received Manager::decode(const Kept& kept) const {
  Received message = decodeMessage(kept.message, settings_.version);
  message.client = kept.client;
  return message;
}

Bytes Manager::nodeEntries(std::uint64_t client) const {
  // The bytes that follow the length field: 8 of id and 4 of update number. With the field itself
  // an entry takes 14.
  constexpr int EntryLength = 12;
  Bytes entries;
  int count = 0;
  for (const auto& [id, node] : nodes_) {
    if (node.client != client) continue;
    entries += u16(EntryLength) + u64(id) + u32(node.updateNumber);
    ++count;
  }
  return u16(count) + entries;
}

// ---- Sending ----

std::optional<Fault> Manager::takeFault(int type, std::initializer_list<Fault::Action> actions) {
  const auto found = faults_.find(type);
  if (found == faults_.end() || found->second.times == 0) return std::nullopt;
  if (std::ranges::count(actions, found->second.action) == 0) return std::nullopt;
  if (found->second.times > 0) --found->second.times;
  return found->second;
}

// Client gives the address and service, and the request gives the id, so this also works for a
// caller that was not taken as a client.
void Manager::respond(const Client& client, const Received& request, const Outcome& outcome) {
  transmit(request.client, client, answerTo(request.type),
           u32(request.sequence) + u16(outcome.status) + outcome.body);
}

// Gives the number of the message, counted from 1, also when a fault keeps it from going out. A
// dropped message uses up no packet number.
std::uint32_t Manager::transmit(std::uint64_t id, const Client& client, int type, const Bytes& body) {
  ++logs_[type].sent;
  Bytes message = u16(type) + u32(++lastMessage_) + u8(0) + body;
  const std::optional<Fault> fault = takeFault(
      type, {Fault::drop, Fault::delay, Fault::twice, Fault::cut, Fault::mutate, Fault::fromElsewhere});
  const auto befalls = [&](Fault::Action action) { return fault && fault->action == action; };
  if (befalls(Fault::drop)) return lastMessage_;
  // Done before the packet is encoded, so its lengths fit the shortened message. The minimum keeps
  // the size from running below zero: 50 bytes missing from 15 leave 0.
  if (befalls(Fault::cut)) message.resize(message.size() - std::min(message.size(), fault->missingBytes));
  if (befalls(Fault::mutate)) message = garbage_.mutated(message, MessageHeader);

  const Bytes datagram = encode(Packet{settings_.version, client.service, id_, id, ++lastPacket_, {message}});
  if (befalls(Fault::delay)) {
    // The packet number is given now, so datagrams sent in the meantime overtake this one with
    // higher numbers. The endpoint is copied, as the client may be gone by then.
    delayed_.insert({Clock::now() + fault->duration, {client.endpoint, datagram}});
  } else if (befalls(Fault::fromElsewhere)) {
    // A socket for this one datagram, on any free port of the other host and in the manager's IP
    // family. The fault must name a host that still exists.
    DatagramSocket other(*fault->host, Carrier::udp, {fault->host->address(endpoint_.isIpv6()), 0});
    sendDatagram(other, client.endpoint, datagram);
  } else {
    // The fault goes before the test's function, which is asked with the number of this datagram;
    // at 0 nothing is sent.
    int copies = befalls(Fault::twice) ? 2 : copies_ ? copies_(lastPacket_) : 1;
    for (; copies > 0; --copies) sendDatagram(socket_, client.endpoint, datagram);
  }
  return lastMessage_;
}

void Manager::sendDatagram(DatagramSocket& socket, const Endpoint& to, const Bytes& datagram) {
  try {
    socket.send(to, datagram);
  } catch (const std::system_error& error) {
    std::fprintf(stderr, "The manager lost a datagram: %s\n", error.what());
  }
}

// ---- What it knows ----

std::vector<std::uint64_t> Manager::clients() const {
  const std::lock_guard hold(mutex_);
  std::vector<std::uint64_t> all;
  for (const auto& [id, client] : clients_) all.push_back(id);
  return all;
}

std::vector<Node> Manager::nodes() const {
  const std::lock_guard hold(mutex_);
  std::vector<Node> all;
  for (const auto& [id, node] : nodes_) all.push_back(node);
  return all;
}

Node Manager::node(NodeType type) const {
  std::optional<Node> found;
  eventually([&] {
    for (const Node& node : nodes()) {
      // The last match stays, so of several nodes with this type the one with the highest id is
      // given.
      if (node.identity.type == type) found = node;
    }
    return found.has_value();
  });
  if (!found) throw std::runtime_error("no node of that type came to the manager");
  return *found;
}

std::map<PositionKey, std::vector<Position>> Manager::positions() const {
  const std::lock_guard hold(mutex_);
  return positions_;
}

std::vector<Position> Manager::positions(const std::string& object) const {
  // Looks at the object alone: with several applications or clients the first key in their order
  // decides.
  for (const auto& [key, stored] : positions()) {
    if (key.object == object) return stored;
  }
  return {};
}

// The caller holds the mutex as long as it uses the reference. A type without a log gets the
// shared empty one, so asking adds no entry.
const Manager::Log& Manager::log(int type) const {
  static const Log none;
  return logs_.contains(type) ? logs_.at(type) : none;
}

std::vector<Received> Manager::received(int type) const {
  std::unique_lock hold(mutex_);
  const std::deque<Kept> copies = log(type).latest;
  // Decoding thousands of messages under the mutex would hold up the manager's thread, so only the
  // copying is done with it.
  hold.unlock();
  std::vector<Received> all;
  for (const Kept& kept : copies) all.push_back(decode(kept));
  return all;
}

std::optional<Received> Manager::latest(int type) const {
  const std::lock_guard hold(mutex_);
  return log(type).latest.empty() ? std::nullopt : std::optional(decode(log(type).latest.back()));
}

std::size_t Manager::count(int type) const {
  const std::lock_guard hold(mutex_);
  return log(type).count;
}

bool Manager::waitFor(int type, std::size_t times, Duration limit) const {
  // Counts from the start of the manager, so messages that came before the call satisfy it too.
  return eventually([&] { return count(type) >= times; }, limit);
}

std::optional<Received> Manager::next(int type, Duration limit) const {
  // With 3 so far it waits for the fourth. If more come before latest looks, the newest of them is
  // given.
  if (!waitFor(type, count(type) + 1, limit)) return std::nullopt;
  return latest(type);
}

std::size_t Manager::arrivals(int type) const {
  const std::lock_guard hold(mutex_);
  return log(type).arrivals;
}

std::size_t Manager::sent(int type) const {
  const std::lock_guard hold(mutex_);
  return log(type).sent;
}

std::vector<std::string> Manager::takeViolations() {
  const std::lock_guard hold(mutex_);
  // Leaves the list empty, so the destructor does not end the program over violations that a test
  // has taken.
  return std::exchange(violations_, {});
}

// ---- What a test makes it do ----

void Manager::setMapping(const std::string& topic, Mapping mapping) {
  const std::lock_guard hold(mutex_);
  settings_.table[topic] = std::move(mapping);
}

void Manager::setPositions(const PositionKey& key, std::vector<Position> positions) {
  const std::lock_guard hold(mutex_);
  positions_[key] = std::move(positions);
}

// The client is not told; its next request for the node, unless it connects or disconnects it,
// gets UnknownNode.
void Manager::forgetNode(std::uint64_t node) {
  const std::lock_guard hold(mutex_);
  nodes_.erase(node);
  updates_.erase(node);
}

int Manager::push(const std::string& topic, const Destination& destination) {
  const std::lock_guard hold(mutex_);
  int pushed = 0;
  for (auto& [id, node] : nodes_) {
    for (const auto& [slot, map] : node.maps) {
      if (!map.ofTransmitter || map.topic != topic) continue;
      pushTo(node, slot, destination);
      ++pushed;
    }
  }
  return pushed;
}

std::uint32_t Manager::send(const Request& request) {
  const std::lock_guard hold(mutex_);
  if (clients_.empty()) return 0;
  const std::uint64_t client =
      nodes_.contains(request.node) ? nodes_[request.node].client : clients_.begin()->first;
  return send(client, request.type, bodyOf(request));
}

std::uint32_t Manager::send(std::uint64_t client, int type, const Bytes& body) {
  const std::lock_guard hold(mutex_);
  return clients_.contains(client) ? transmit(client, clients_[client], type, body) : 0;
}

void Manager::tellLeadership(std::uint64_t node, std::uint64_t tier, bool leads) {
  const std::lock_guard hold(mutex_);
  // Throws for an unknown node before anything is sent, so the lookup below cannot add one.
  nodes_.at(node).leads = leads;
  send(nodes_[node].client, LeadershipStatus, u64(node) + u64(tier) + u8(leads));
}

void Manager::probeLeadership(std::uint64_t node) {
  const std::lock_guard hold(mutex_);
  send(nodes_.at(node).client, LeadershipProbe, u64(node));
}

// Gives an answer that has already come at once. In a hook this would hold up the very thread that
// has to read the answer.
std::optional<Received> Manager::answer(std::uint32_t request, Duration limit) const {
  std::optional<Received> found;
  const auto hasCome = [&] {
    const std::lock_guard hold(mutex_);
    if (answers_.contains(request)) found = decode(answers_.at(request));
    return found.has_value();
  };
  eventually(hasCome, limit);
  return found;
}

std::optional<int> Manager::ask(const Request& request, Duration limit) {
  const std::optional<Received> given = answer(send(request), limit);
  if (!given) return std::nullopt;
  // A mismatch is recorded as a violation, yet the result is still returned.
  if (given->type != answerTo(request.type) || given->node != request.node) {
    const std::lock_guard hold(mutex_);
    violations_.push_back("the answer to a request of type " + std::to_string(request.type) +
                          " has another type or node");
  }
  return given->fields["result"];
}

void Manager::setFault(int type, const Fault& fault) {
  const std::lock_guard hold(mutex_);
  // One fault for each type: a new one replaces the old, with what was left of its times.
  faults_.insert_or_assign(type, fault);
}

void Manager::clearFaults() {
  const std::lock_guard hold(mutex_);
  faults_.clear();
}

void Manager::setCopies(std::function<int(std::uint64_t)> copies) {
  const std::lock_guard hold(mutex_);
  // An empty function brings back one copy of each.
  copies_ = std::move(copies);
}

void Manager::before(int type, std::function<void(const Received&)> hook) {
  const std::lock_guard hold(mutex_);
  if (hook) {
    hooks_[type] = std::move(hook);
  } else {
    // Removed rather than stored empty, because readMessage calls whatever it finds and stores
    // uploads for types that have an entry.
    hooks_.erase(type);
  }
}

}  // namespace manager
