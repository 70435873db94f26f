// twbstore FILE GROUP PORT keeps every message of the group in the file. It runs on a host of the harness.
//
// It says "ready" when it listens. To a line with a number it answers "stored" once it has that many
// messages, and to "ended" it answers the same once every stream has ended. It goes when its input closes.
// Bytes that it cannot account for, and packets that it cannot get any more, end it with status 1.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <thread>

#include "tests/twb/harness/payload.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/harness/sockets.h"
#include "tests/twb/store/store_file.h"

namespace {

using namespace harness;

constexpr auto NakInterval = std::chrono::milliseconds(20);
constexpr std::size_t LongestNak = 63;

bool isAfter(std::uint32_t one, std::uint32_t other) {
  return static_cast<std::int32_t>(one - other) > 0;
}

struct HeardStream {
  store::Stream stream;
  Packet nak;  // but for its numbers
  std::uint16_t repairPort;
  Assembler assembler;
  std::uint32_t lead;
  std::uint64_t messages = 0;
  bool isClosed = false;  // by its transmitter
  bool hasEnded = false;  // and all of it is in the file
};

struct Store {
  Endpoint group;
  DatagramSocket socket;
  Descriptor file;
  std::map<Bytes, HeardStream> streams{};
  std::atomic<std::uint64_t> messages = 0;
  std::atomic<int> openStreams = 0;
};

void append(Store& store, store::Record record) {
  record.time = store::nanosecondsSince1970();
  const Bytes bytes = encode(record);
  if (write(store.file.get(), bytes.data(), bytes.size()) != static_cast<ssize_t>(bytes.size()))
    throw std::runtime_error("the file takes no more");
  store.messages += record.messages.size();
}

// It is kept from the oldest packet that its transmitter still has.
HeardStream streamOf(const Store& store, const Bytes& id, const Packet& packet, const Endpoint& from) {
  constexpr std::uint8_t tagModes[] = {0, 2, 1, 3};  // none, bitmap, label, name
  const StreamInfo info = streamInfoOf(packet);
  return {
      {id, topicNameOf(packet), from.address, packet.sourcePort, tagModes[info.mode >> 6], info.properties},
      {.sourcePort = packet.destinationPort,
       .destinationPort = packet.sourcePort,
       .type = Type::nak,
       .gsi = packet.gsi,
       .source = from.address,
       .group = store.group.address},
      packet.repairPort(),
      Assembler(packet.trail),
      packet.trail - 1};
}

void appendAssembled(Store& store, HeardStream& heard) {
  store::Record record{heard.stream};
  for (const Message& message : std::exchange(heard.assembler.messages(), {})) {
    if (!record.messages.empty() && record.packet != message.firstSequence)
      append(store, std::exchange(record, {heard.stream}));
    record.packet = message.firstSequence;
    ++heard.messages;
    record.messages.push_back({message.number != 0 ? message.number : heard.messages, message.label,
                               static_cast<std::uint32_t>(message.head.size()), message.head + message.data});
  }
  if (!record.messages.empty()) append(store, std::move(record));
}

void take(Store& store, const Datagram& datagram) {
  const Packet packet = decodeChecked(datagram.bytes, Carrier::udp);
  if (!packet.isData() && packet.type != Type::spm) return;
  const Bytes id = packet.gsi + u16(packet.sourcePort);
  if (!store.streams.contains(id)) {
    if (!packet.has(OptionType::streamInfo) || !packet.has(OptionType::topicName)) return;
    store.streams.emplace(id, streamOf(store, id, packet, datagram.from));
    ++store.openStreams;
  }
  HeardStream& heard = store.streams.at(id);
  if (heard.hasEnded) return;
  heard.assembler.add(packet);
  appendAssembled(store, heard);
  if (isAfter(packet.trail, heard.assembler.awaited()))
    throw Malformed("a missing packet has left the history");

  const std::uint32_t newest = packet.isData() ? packet.sequence : packet.lead;
  if (isAfter(newest, heard.lead)) heard.lead = newest;
  heard.isClosed = heard.isClosed || packet.has(OptionType::fin);
  heard.hasEnded = heard.isClosed && isAfter(heard.assembler.awaited(), heard.lead);
  if (!heard.hasEnded) return;
  append(store, {heard.stream});
  --store.openStreams;
}

void askForMissing(Store& store, const HeardStream& heard) {
  const std::vector<std::uint32_t> missing = heard.assembler.missing(heard.lead, LongestNak);
  if (missing.empty()) return;
  Packet nak = heard.nak;
  nak.sequence = missing[0];
  if (missing.size() > 1) nak.set(nakListOption({missing.begin() + 1, missing.end()}));
  store.socket.send({heard.stream.source, heard.repairPort}, encode(nak));
}

void listen(const std::stop_token& stop, Store& store) try {
  for (auto due = Clock::now(); !stop.stop_requested();) {
    if (const auto datagram = store.socket.receive(NakInterval)) take(store, *datagram);
    if (Clock::now() < due) continue;
    for (const auto& [id, heard] : store.streams) askForMissing(store, heard);
    due = Clock::now() + NakInterval;
  }
} catch (const std::exception& violation) {
  std::fprintf(stderr, "twbstore: %s\n", violation.what());
  _exit(1);
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 4) return std::fputs("usage: twbstore FILE GROUP PORT\n", stderr), 2;
  const Endpoint group{arguments[2], static_cast<std::uint16_t>(std::stoi(arguments[3]))};
  Store store{
      group, DatagramSocket(Carrier::udp, {group.isIpv6() ? "::" : "0.0.0.0", group.port}),
      Descriptor(checked(open(arguments[1], O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600), "open"))};
  store.socket.join(group.address);
  const std::jthread listener(listen, std::ref(store));
  say("ready");
  while (const auto line = hear()) {
    const bool awaitsEnd = *line == "ended";
    const std::uint64_t wanted = awaitsEnd ? 1 : std::stoull(*line);
    const auto isThere = [&] { return store.messages >= wanted && (!awaitsEnd || store.openStreams == 0); };
    say(!eventually(isThere) ? "only " + std::to_string(store.messages) : awaitsEnd ? "ended" : "stored");
  }
  return 0;
}
