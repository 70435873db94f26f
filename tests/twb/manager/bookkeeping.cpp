// What the messages of a node do to the manager's books, and what it answers from them.
#include <algorithm>

#include "tests/twb/manager/manager.h"

namespace manager {
namespace {

using harness::u32;
using harness::u64;
using std::to_string;

constexpr int UnicastTransport = 2;

// Separates what a client reports from its earlier state from what it asks for anew.
bool isRestore(int type) {
  return type == RestoreTxMap || type == RestoreRxMap;
}

// A restored destination may have come without its fields, and so without its partition.
bool holds(const std::vector<Destination>& destinations, const Destination& wanted) {
  // Only the entries of the list may lack their fields, and such an entry matches every partition.
  // With fields, the same address and port in partition 1 do not cover a wanted partition 2.
  return std::ranges::any_of(destinations, [&](const Destination& one) {
    return one.address == wanted.address && one.port == wanted.port &&
           (!one.hasFields || one.partition == wanted.partition);
  });
}

// The partition of a transmitter's map that the receivers of that name belong to.
std::optional<int> partitionFor(const Map& map, const std::string& name, int ofTable) {
  // A partition that names the topic goes first. Otherwise the map's own topic gets the number
  // from the table, and any other name yields nothing, which means that the receiver does not
  // belong here.
  if (map.balancing) {
    for (const Balancing::Partition& partition : map.balancing->partitions) {
      if (partition.topic == name) return partition.id;
    }
  }
  return map.topic == name ? std::optional(ofTable) : std::nullopt;
}

// The qualifier is a sum of bits. 5 is 4 + 1, so the key has the application and the object, and
// the client stays empty. Nodes that differ only in an empty part share their positions.
PositionKey keyOf(const Node& node, const Received& message) {
  constexpr int ByApplication = 4, ByClient = 2, ByObject = 1;
  return {message.qualifier & ByApplication ? node.identity.application : "",
          message.qualifier & ByClient ? node.identity.client : "",
          message.qualifier & ByObject ? message.object : ""};
}

// An update may be overtaken.
void merge(std::vector<Position>& stored, const Position& position) {
  // Keeps one position for each stream. An older one that arrives late is ignored, and one with
  // the same end time replaces what is stored.
  const auto ofStream = std::ranges::find(stored, position.stream, &Position::stream);
  if (ofStream == stored.end()) return stored.push_back(position);
  if (position.endTime >= ofStream->endTime) *ofStream = position;
}

// Those that an answer has room for, the newest first.
std::vector<Position> newest(std::vector<Position> stored) {
  // The list is a copy, so sorting and cutting it leaves the books as they are.
  constexpr std::size_t Most = 900;
  std::ranges::sort(stored, std::greater(), &Position::endTime);
  stored.resize(std::min(stored.size(), Most));
  return stored;
}

// Creates the topic or brings it up to date. Destinations that it has already are kept.
Topic& enterTopic(Node& node, const Received& message) {
  Topic& topic = node.topics[message.object];
  topic.name = message.topic;
  topic.handle = message.topicHandle;
  topic.instance = message.instance;
  return topic;
}

void describe(const Node& node, std::vector<std::string>& lines) {
  const std::string owner = " of " + to_string(node.id) + ": ";
  const Identity& identity = node.identity;
  std::string ports;
  for (const Port& port : identity.ports) ports += " " + to_string(port.kind) + "/" + to_string(port.number);
  lines.push_back("node" + owner + to_string(identity.type) + " '" + identity.application + "' '" +
                  identity.client + "' '" + identity.instanceName + "' '" + identity.unicastAddress + "'" +
                  ports);
  for (const auto& [slot, map] : node.maps) {
    // The set sorts the addresses and merges those that differ only in their partition.
    std::set<std::string> addresses;
    for (const Destination& to : map.destinations) addresses.insert(to.address + "/" + to_string(to.port));
    lines.push_back("map" + owner + map.topic);
    for (const std::string& address : addresses) lines.back() += " " + address;
  }
  for (const auto& [object, topic] : node.topics) {
    lines.push_back("topic" + owner + topic.name + " '" + object + "' " + to_string(topic.instance) + "." +
                    to_string(topic.handle));
    for (const auto& [id, to] : topic.destinations) {
      lines.push_back("destination" + owner + topic.name + " " + to_string(id) + " " +
                      to.texts.at("dest_address") + "/" + to_string(to["dest_data_port"]));
    }
  }
  for (const auto& [object, durable] : node.durables) {
    lines.push_back("durable" + owner + durable.topic + " '" + object + "' " + to_string(durable.qualifier));
  }
}

}  // namespace

void Manager::apply(Node& node, const Received& message) {
  // Positions may come with any type of message, so they are merged before the type is looked at.
  for (const Position& position : message.positions) merge(positions_[keyOf(node, message)], position);
  switch (message.type) {
    case ConnectNode: node.identity = message.identity; break;
    case ResolveTxMap:
    case ResolveRxMap:
    case RestoreTxMap:
    case RestoreRxMap:
      // The old map goes first, together with its updates. If the new topic cannot be resolved,
      // the slot stays empty.
      removeMap(node, message.slot);
      if (const std::optional<Map> map = resolve(message)) node.maps[message.slot] = *map;
      break;
    case RemoveMap: removeMap(node, message.slot); break;
    case TxTopicCreated:
    case RxTopicCreated:
    case RestoreTxTopic:
    case RestoreRxTopic: enterTopic(node, message); break;
    case TxTopicClosed:
    case RxTopicClosed: node.topics.erase(message.object); break;
    case TxDestAdded:
    case RestoreTxDest:
      for (const Record& to : message.destinations)
        enterTopic(node, message).destinations[message.fields["destination"]] = to;
      break;
    case TxDestRemoved:
      // Without this check the subscript would create an empty topic for an object that is
      // unknown.
      if (node.topics.contains(message.object))
        node.topics[message.object].destinations.erase(message.fields["destination"]);
      break;
    case AddDurable:
    case RestoreDurable: node.durables[message.object] = {message.topic, message.qualifier}; break;
    case DeleteDurable: node.durables.erase(message.object); break;
    case RxInstanceCreated:
    case TxInstanceCreated: node.instance = message.instance; break;
    case LeadershipRequest:
    case LeadershipRelease: node.leads = message.type == LeadershipRequest; break;
    default: break;
  }
}

// Changes nothing in the books, so whatever a request is to enter there has to go through apply().
Manager::Outcome Manager::outcomeOf(const Node& node, const Received& request) const {
  const Bytes acknowledgement = u64(node.id) + u32(request.slot);
  switch (request.type) {
    case ConnectNode: return {Success, u64(node.id)};
    case ResolveTxMap:
    case ResolveRxMap:
    case RestoreTxMap:
    case RestoreRxMap: return mapOutcome(node, request);
    case GetMapUpdate: return updateOutcome(node, request.fields["update"]);
    case RxStoreLocation:
    case TxStoreLocation: {
      if (!settings_.table.contains(request.topic)) return {NoMatch};
      const StoreLocation& store = settings_.table.at(request.topic).store;
      // Without a connection the answer ends after its empty text, and source and topic are left
      // out.
      const Bytes others = store.connection.empty() ? "" : shortText(store.source) + shortText(store.topic);
      return {Success, acknowledgement + shortText(store.connection) + others};
    }
    case GetPosition: {
      // A key without positions is no failure: the answer is a success with an empty list.
      const auto stored = positions_.find(keyOf(node, request));
      return {Success, acknowledgement + bodyOf(stored == positions_.end() ? std::vector<Position>()
                                                                           : newest(stored->second))};
    }
    case RxTopicConfig:
    case TxTopicConfig:
    case RxLatencyConfig:
    case TxLatencyConfig:
      return {Success, acknowledgement + shortText(request.topic) + shortText(request.object)};
    case LeadershipRequest:
    case LeadershipRelease: return {Success, u64(node.id) + u64(request.fields["tier"])};
    default: return {Success, acknowledgement};
  }
}

// A restored map is what its client says it is. Only receivers are added to it.
std::optional<Map> Manager::resolve(const Received& request) const {
  if (!settings_.table.contains(request.topic)) return std::nullopt;
  const Mapping& mapping = settings_.table.at(request.topic);
  Map map = request.map;
  // Balancing from the table replaces what the client sent, but only for transmitters and only if
  // the table has any.
  if (map.ofTransmitter && mapping.balancing) map.balancing = mapping.balancing;
  if (!isRestore(request.type)) {
    map.parameters.takeOver(map.ofTransmitter ? mapping.forTransmitters : mapping.forReceivers);
    // The group is for maps that do not follow receivers. A repair port of 0 stands for the data
    // port.
    if (!mapping.group.empty() && !map.followsReceivers()) {
      map.destinations.push_back({mapping.group, mapping.port,
                                  mapping.repairPort != 0 ? mapping.repairPort : mapping.port,
                                  MulticastKind});
    }
    map.destinations.insert(map.destinations.end(), mapping.destinations.begin(), mapping.destinations.end());
  }
  addReceivers(map);
  return map;
}

Manager::Outcome Manager::mapOutcome(const Node& node, const Received& request) const {
  const auto entered = node.maps.find(request.slot);
  // A map that is in the books for this slot and topic is used as it is. Otherwise the request is
  // resolved again, without being entered.
  const bool stands = entered != node.maps.end() && entered->second.topic == request.topic;
  std::optional<Map> map = stands ? entered->second : resolve(request);
  if (!map) return {NoMatch};
  // The client knows the destinations that it sent itself. If it sent A and the map has A and B,
  // the answer has only B.
  std::erase_if(map->destinations,
                [&](const Destination& to) { return holds(request.map.destinations, to); });
  if (map->parameters.texts.contains("topic_name")) map->topic = map->parameters.texts["topic_name"];
  return {Success, mapBody(answerTo(request.type), settings_.version, node.id, request.slot, *map)};
}

Manager::Outcome Manager::updateOutcome(const Node& node, std::uint32_t number) const {
  if (!updates_.contains(node.id) || !updates_.at(node.id).contains(number)) return {NoMatch};
  const Update& update = updates_.at(node.id).at(number);
  // The slot is sure to have a map here, because removeMap() drops the updates of a slot together
  // with its map.
  Map map = node.maps.at(update.slot);
  map.destinations = {update.destination};
  return {Success, mapBody(answerTo(GetMapUpdate), settings_.version, node.id, update.slot, map, number)};
}

// Adds those that it lacks. A unicast topic takes one.
void Manager::addReceivers(Map& map) const {
  if (!map.followsReceivers()) return;
  // With unicast the first destination fills the map, even if it came from the client. The check
  // is repeated for each port, since the loop itself may just have added one.
  const bool takesOne = map.parameters["transport"] == UnicastTransport;
  for (const auto& [id, node] : nodes_) {
    for (const auto& [slot, wish] : node.maps) {
      if (wish.ofTransmitter) continue;
      const std::optional<int> partition =
          partitionFor(map, wish.topic, settings_.table.at(wish.topic).partition);
      if (!partition) continue;
      for (const Port& port : node.identity.ports) {
        // Up to version 2400 the partition is given as 0, whatever was found above.
        const Destination to{node.identity.unicastAddress, port.number, port.number, UnicastKind,
                             settings_.version > 2400 ? *partition : 0};
        const bool isFull = takesOne && !map.destinations.empty();
        if (port.kind == UnicastKind && !isFull && !holds(map.destinations, to))
          map.destinations.push_back(to);
      }
    }
  }
}

void Manager::introduceReceivers() {
  for (auto& [id, node] : nodes_) {
    for (const auto& [slot, map] : node.maps) {
      if (!map.followsReceivers()) continue;
      // New receivers are appended to a copy, so those from the old size on are the new ones. The
      // copy also stays unchanged while pushTo() extends the list in the books.
      Map complete = map;
      addReceivers(complete);
      for (std::size_t index = map.destinations.size(); index < complete.destinations.size(); ++index) {
        pushTo(node, slot, complete.destinations[index]);
      }
    }
  }
}

void Manager::pushTo(Node& node, std::uint32_t slot, const Destination& destination) {
  std::vector<Destination>& known = node.maps.at(slot).destinations;
  if (!holds(known, destination)) known.push_back(destination);
  // The update is entered under its number before it is sent, so that a GetMapUpdate for this
  // number finds it. Numbers count up per node, across all of its slots.
  updates_[node.id][++node.updateNumber] = {slot, destination};
  send(node.client, MapUpdate,
       mapBody(MapUpdate, settings_.version, node.id, slot, {.destinations = {destination}},
               node.updateNumber));
}

// Its updates go with it, or they would reach the slot's next topic.
void Manager::removeMap(Node& node, std::uint32_t slot) {
  node.maps.erase(slot);
  std::erase_if(updates_[node.id], [&](const auto& numbered) { return numbered.second.slot == slot; });
}

std::vector<std::string> Manager::description() const {
  std::vector<std::string> lines;
  for (const Node& node : nodes()) describe(node, lines);
  // Sorting makes the result independent of the order in which nodes and topics were entered.
  std::ranges::sort(lines);
  return lines;
}

}  // namespace manager
