// What the coordination-manager client adds to a map request: the time until its callback, against a bare
// exchange of the same datagrams with the same manager.
#include <cstdio>
#include <semaphore>

#include "bench/timing.h"
#include "lib/twb/src/coordination/client_operations.h"
#include "lib/twb/src/foundation/text.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/manager/manager.h"

namespace {

using namespace harness;
namespace twb = kx::twb;
namespace cm = kx::twb::cm;

constexpr int exchanges = 2000;

void require(bool condition, const char* what) {
  if (!condition) throw std::runtime_error(what);
}

double secondsBetween(Clock::time_point start, Clock::time_point end) {
  return std::chrono::duration<double>(end - start).count();
}

// The measured side. The library calls back on another thread, and done_ hands first the
// connection and then each answer over to the thread that waits.
class Client {
 public:
  explicit Client(const manager::Manager& manager) : manager_(manager) {
    twbCMServerAddress address;
    twbCMParameters parameters;
    cm::twbCMClientInitStructure(VYR_STRUCT_CM_SERVER_ADDRESS, &address, VYR_API_VERSION, nullptr);
    cm::twbCMClientInitStructure(VYR_STRUCT_CM_PARAMETERS, &parameters, VYR_API_VERSION, nullptr);
    twb::copyText(address.ip_address, manager.endpoint().address);
    address.port_number = manager.endpoint().port;
    parameters.twbcm_addrs = &address;
    parameters.twbcm_addrs_length = 1;

    cm::twbCMNodeParameters node;
    node.node_id = 1;
    node.node_type = cm::NodeType::tier;  // it has no API mutex for its callbacks to wait for
    const cm::twbCMListener listener{
        .user = this,
        .on_connected = connected,
        .on_disconnected = [](void*) { return 0; },
        .on_map_resolved = resolved,
        .on_dest_added = [](const cm::twbCMTmapDest*, std::int32_t, std::int32_t) { return 0; }};
    const cm::twbCMClientConfig config{cm::topicService, &parameters, &node, &listener};
    require(cm::twbCMClientInit(&handle_, &config, nullptr) == VYR_SUCCESS, "no client");
    // Uses up the signal of the connection, so that the first request starts with the semaphore at
    // zero and can't mistake that signal for its answer.
    done_.acquire();

    // The same entry serves all requests. Its name has to be in the manager's table, or the
    // callback would bring a reason other than 0.
    entry_.topic_name = "prices";
    entry_.topic_type = cm::tmapReceiverTopic;
    entry_.protocol = VYR_PGM_UDP;
    entry_.marker = TWBCM_TMAP_BASIC;
  }
  ~Client() { cm::twbCMClientStop(&handle_, 0, nullptr); }

  // Gives the time from just before the request until the callback was entered. Waking this thread
  // afterwards is not in it, since the callback reads the clock itself.
  double resolveMap() {
    cm::twbCMMapHandle map;
    const Clock::time_point start = Clock::now();
    require(cm::twbCMClientResolveMap(&handle_, &map, &entry_, this, 0, nullptr) == VYR_SUCCESS, "refused");
    // Besides waiting, this makes calledAt_ and reason_, which the other thread wrote before its
    // release, visible here.
    done_.acquire();
    require(reason_ == 0, "not resolved");

    // The manager's work grows with the maps that it keeps.
    const std::size_t removed = manager_.count(manager::RemoveMap);
    cm::twbCMClientRemoveMap(&map, nullptr);
    require(manager_.waitFor(manager::RemoveMap, removed + 1), "not removed");
    return secondsBetween(start, calledAt_);
  }

 private:
  static int connected(void* user, const twbCMServerAddress*, std::int32_t) {
    static_cast<Client*>(user)->done_.release();
    return 0;
  }
  static int resolved(const cm::twbCMTmapEntry*, std::int32_t reason, void* user) {
    Client& self = *static_cast<Client*>(user);
    self.calledAt_ = Clock::now();
    self.reason_ = reason;
    // Has to come last: the waiting thread reads the two fields as soon as it is released.
    self.done_.release();
    return 0;
  }

  const manager::Manager& manager_;
  cm::twbCMClientHandle handle_;
  cm::twbCMTmapEntry entry_;
  // Two values are enough because one request is under way at a time.
  std::binary_semaphore done_{0};
  Clock::time_point calledAt_;
  std::int32_t reason_ = 0;
};

// One thread on one socket.
class BareClient {
 public:
  explicit BareClient(const manager::Manager& manager) : manager_(manager) {
    // The manager is told the port of this socket, which the system chose.
    exchange(manager::Connect, u16(socket_.port()) + u32(60000));
    const Bytes noTexts(6, '\0'), noLists(3, '\0'), noLongTexts(12, '\0');
    exchange(manager::ConnectNode, u64(id) + u8(manager::TierNode) + noTexts + noLists + noLongTexts);
  }

  double resolveMap() {
    const Bytes baseBlock = u8(VYR_PGM_UDP) + u32(0), marker = u32(TWBCM_TMAP_BASIC);
    const double seconds = exchange(manager::ResolveRxMap, u64(id) + manager::shortText("prices") + u32(0) +
                                                               baseBlock + marker + marker + marker);
    // As the other client, pause included: a thread that has slept takes longer to wake.
    const std::size_t removed = manager_.count(manager::RemoveMap);
    send(manager::RemoveMap, u64(id) + u32(0));
    // The manager's answer to the removal has to be taken off the socket as well. Left there, it
    // would be read as the answer to the next request.
    require(manager_.waitFor(manager::RemoveMap, removed + 1) && socket_.receive(), "not removed");
    return seconds;
  }

 private:
  // Differs from the node_id of the other client, as both are connected to the same manager at
  // once.
  static constexpr std::uint64_t id = 2;

  // Gives the time at which the datagram was ready.
  Clock::time_point send(int type, const Bytes& body) {
    // A Connect goes to destination 0, later packets to the manager's id. Initialisers in braces
    // run from left to right, so the number raised for the header is the one that the message
    // repeats; the first is 1.
    const Bytes datagram = encode(manager::Packet{.source = id,
                                                  .destination = type == manager::Connect ? 0 : manager_.id(),
                                                  .sequence = ++sequence_,
                                                  .messages = {u16(type) + u32(sequence_) + u8(0) + body}});
    // Read after the datagram has been encoded, so the yardstick is charged for the system calls
    // and the manager's work but not for building the request.
    const Clock::time_point start = Clock::now();
    socket_.send(manager_.endpoint(), datagram);
    return start;
  }

  double exchange(int type, const Bytes& body) {
    constexpr std::size_t statusOffset = 11;
    const Clock::time_point start = send(type, body);
    const std::optional<Datagram> answer = socket_.receive();
    // Taken before the answer is examined. The library's time, in contrast, includes its own
    // decoding, which is part of what it adds.
    const Clock::time_point end = Clock::now();
    // The two bytes at offset 11 of the first message must be zero. An answer with no message, or
    // one shorter than that, throws as well.
    require(answer && manager::decodePacket(answer->bytes).messages.at(0).substr(statusOffset, 2) == u16(0),
            "no good answer");
    return secondsBetween(start, end);
  }

  const manager::Manager& manager_;
  // Port 0 lets the system choose a free one.
  DatagramSocket socket_{Carrier::udp, {"0.0.0.0", 0}};
  std::uint32_t sequence_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  if (const auto why = isolate(argc, argv)) {
    std::printf("Nothing measured: %s\n", why->c_str());
    return 0;
  }
  const BridgedNetwork network(2);
  const manager::Manager manager(network[1], {.table = {{"prices", {.group = "239.1.2.3", .port = 6000}}}});
  // Both clients open their sockets during this visit, so that they reach the manager over the
  // same way across the bridge.
  const auto visit = network[0].enter();
  Client client(manager);
  BareClient bare(manager);

  std::vector<double> ofClient, ofBare;
  // The two alternate, so that a slow spell of the machine falls on both.
  for (int i = 0; i < exchanges; ++i) {
    ofClient.push_back(client.resolveMap());
    ofBare.push_back(bare.resolveMap());
  }
  // The medians are in seconds and are printed in microseconds. The bound is on their quotient: 50
  // against 10 would just meet it.
  const double clientTime = bench::median(ofClient), bareTime = bench::median(ofBare);
  std::printf("map request %.0f us / bare exchange %.0f us: %.2f   must at most 5, goal 2.5%s\n",
              clientTime * 1e6, bareTime * 1e6, clientTime / bareTime,
              clientTime <= 5 * bareTime ? "" : "   MISSED");
}
