/*
 * Plays the cable between hosts: one thread reads Ethernet frames from a packet socket for each
 * host and sends them on to the others, while a rule may drop, copy or hold those of PGM. The
 * thread works in turns, each reading every port and then releasing held frames that are due. It
 * holds the mutex during a turn and lets go in between. Most public functions call settle() first,
 * so that they act after the frames already sent; waitFor() watches the record grow instead.
 */
#include "tests/twb/harness/wire.h"

#include <arpa/inet.h>
#include <linux/if_packet.h>
#include <net/ethernet.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>
#include <thread>
#include <tuple>

namespace harness {
namespace {

// A busy port gives way after so many frames, so that other ports and callers waiting for the
// mutex get their turn.
constexpr int FramesInTurn = 64;

// The far end of a host's cable.
struct Port {
  Descriptor socket;
  Bytes hardwareAddress;
  bool cutOff = false;
};

struct HeldFrame {
  int from, to;
  Bytes bytes;
  int packetsToPass;  // 0 for one that waits for its time
  // Not looked at while packetsToPass is above 0, so a verdict with both a count and a delay waits
  // for the packets alone.
  Clock::time_point due;
};

Port openPort(const Host& host) {
  // Without a protocol the socket hears nothing until it is bound to its interface.
  Descriptor socket(checked(::socket(AF_PACKET, SOCK_RAW | SOCK_CLOEXEC, 0), "packet socket"));
  const int on = 1;
  // Frames that leave through this port must not be read as if the host had sent them.
  checked(setsockopt(socket.get(), SOL_PACKET, PACKET_IGNORE_OUTGOING, &on, sizeof on), "packet socket");
  enlargeReceiveBuffer(socket.get());
  sockaddr_ll link{};
  link.sll_family = AF_PACKET;
  // All protocols, since frames other than PGM, such as ARP, cross the wire too.
  link.sll_protocol = htons(ETH_P_ALL);
  link.sll_ifindex = host.portIndex();
  checked(bind(socket.get(), reinterpret_cast<sockaddr*>(&link), sizeof link), "binding a packet socket");
  return {std::move(socket), host.hardwareAddress()};
}

bool isMeantFor(const Frame& frame, const Port& port) {
  // The destination comes first in a frame, and the lowest bit of its first byte marks multicast
  // and broadcast: 0x01 and 0xFF have it, 0x02 does not.
  const bool forMany = (frame.bytes[0] & 1) != 0;
  return forMany || frame.bytes.starts_with(port.hardwareAddress);
}

}  // namespace

// `ports` is filled before the thread starts and keeps its size, so run() can poll the sockets
// without the mutex.
struct Wire::State {
  std::vector<Port> ports;
  Descriptor wakeUp{checked(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK), "eventfd")};
  std::thread thread;

  std::mutex mutex;  // all that follows, and `Port::cutOff`
  std::condition_variable turnEnded;
  bool stopping = false;
  std::uint64_t turnsBegun = 0;
  std::uint64_t lastIdleTurn = 0;  // one that left no frame waiting
  Rule rule;
  // Counted for each pair of hosts, so a packet to a group is new once for every receiver.
  std::map<std::tuple<int, int, Type, std::uint32_t, Bytes>, int> seen;
  std::vector<HeldFrame> held;
  bool recording = true;
  std::deque<Frame> record;
  // Frames cleared from the record. Added to an index, it gives a number that stays valid across
  // forget().
  std::size_t forgotten = 0;
  std::map<std::pair<Type, int>, std::size_t> dropped;
  std::size_t overruns = 0;
  Bytes buffer = Bytes(LargestMtu + ETH_HLEN, '\0');

  void run();
  bool takeTurn();
  bool takeFrames(int from);
  void carry(const Frame& frame, int to);
  void releaseBehind(int from, int to);
  int releaseDue();
  void send(int to, const Bytes& bytes);
  std::unique_lock<std::mutex> settle();
};

void Wire::State::run() {
  std::vector<pollfd> sources{{wakeUp.get(), POLLIN, 0}};
  for (const Port& port : ports) sources.push_back({port.socket.get(), POLLIN, 0});
  // The lock is taken again after each poll, so `stopping` is read under the mutex.
  for (std::unique_lock lock(mutex); !stopping; lock.lock()) {
    const bool idle = takeTurn();
    const int untilNextDue = releaseDue();
    lock.unlock();
    turnEnded.notify_all();
    // After a busy turn this only glances and goes on. Otherwise it sleeps until a frame arrives,
    // a held one is due or a caller writes to `wakeUp`; -1 sets no time.
    poll(sources.data(), sources.size(), idle ? untilNextDue : 0);
  }
}

bool Wire::State::takeTurn() {
  eventfd_t ignored;
  // Emptied before the ports are read, so that a request made from here on still wakes the next
  // poll.
  eventfd_read(wakeUp.get(), &ignored);
  ++turnsBegun;
  bool idle = true;
  // The &= keeps reading the remaining ports after one that has more.
  for (std::size_t from = 0; from < ports.size(); ++from) idle &= takeFrames(static_cast<int>(from));
  if (idle) lastIdleTurn = turnsBegun;
  return idle;
}

// True when the port has no more.
bool Wire::State::takeFrames(int from) {
  for (int taken = 0; taken < FramesInTurn; ++taken) {
    const ssize_t length = recv(ports[from].socket.get(), buffer.data(), buffer.size(), MSG_DONTWAIT);
    if (length <= 0) return true;
    Frame frame = readFrame(buffer.substr(0, length), from);
    for (int to = 0; to < std::ssize(ports); ++to) {
      // What a host sends while cut off is still read and recorded, but goes nowhere.
      if (to != from && !ports[from].cutOff && isMeantFor(frame, ports[to])) carry(frame, to);
    }
    if (recording) record.push_back(std::move(frame));
  }
  // Exactly 64 waiting frames end here too; the next turn then finds the port empty.
  return false;
}

void Wire::State::carry(const Frame& frame, int to) {
  if (!frame.isPgm) return send(to, frame.bytes);
  Verdict verdict = Pass;
  // Counting without a rule lets one that is set later know what has passed. With neither rule nor
  // record it stops, so that the map does not grow.
  if (rule || recording) {
    const int seenBefore = seen[{frame.from, to, frame.type, frame.sequence, frame.stream}]++;
    if (rule) verdict = rule({frame.from, to, frame.type, frame.sequence, seenBefore, frame});
  }
  if (verdict.copies == 0) {
    ++dropped[{frame.type, to}];
  } else if (verdict.behindPackets > 0 || verdict.delay > Duration::zero()) {
    // The delay runs from the time of the frame, not from now. A held frame is kept once, whatever
    // `copies` says.
    held.push_back({frame.from, to, frame.bytes, verdict.behindPackets, frame.time + verdict.delay});
  } else {
    for (int copy = 0; copy < verdict.copies; ++copy) send(to, frame.bytes);
    // Only a packet that went through counts for those held, and once however many copies were
    // sent.
    releaseBehind(frame.from, to);
  }
}

void Wire::State::releaseBehind(int from, int to) {
  for (auto frame = held.begin(); frame != held.end();) {
    // A frame held behind 2 falls to 1 with the first packet between the same hosts and follows
    // the second. The countdown stands last, so that it touches no other pair and no frame that
    // waits for its time.
    if (frame->from == from && frame->to == to && frame->packetsToPass > 0 && --frame->packetsToPass == 0) {
      send(to, frame->bytes);
      frame = held.erase(frame);
    } else {
      ++frame;
    }
  }
}

// Gives the milliseconds until the next is due, or -1.
int Wire::State::releaseDue() {
  const auto now = Clock::now();
  auto next = Clock::time_point::max();
  for (auto frame = held.begin(); frame != held.end();) {
    if (frame->packetsToPass == 0 && frame->due <= now) {
      send(frame->to, frame->bytes);
      frame = held.erase(frame);
    } else {
      if (frame->packetsToPass == 0) next = std::min(next, frame->due);
      ++frame;
    }
  }
  if (next == Clock::time_point::max()) return -1;
  // With 200 microseconds left this gives 1; rounding down to 0 would make run() spin until then.
  return static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(next - now).count());
}

void Wire::State::send(int to, const Bytes& bytes) {
  // Frames for a host that is cut off vanish without being counted.
  if (!ports[to].cutOff && ::send(ports[to].socket.get(), bytes.data(), bytes.size(), 0) < 0) ++overruns;
}

// Waits for a whole turn that begins from now on and leaves nothing behind. Senders that never pause get a
// second.
std::unique_lock<std::mutex> Wire::State::settle() {
  std::unique_lock lock(mutex);
  // A turn keeps the mutex to its end, so none is half done here. With 8 begun, turn 9 is the
  // first sure to see frames sent before this call.
  const std::uint64_t begun = turnsBegun;
  eventfd_write(wakeUp.get(), 1);
  turnEnded.wait(lock, [&] { return turnsBegun > begun; });
  turnEnded.wait_for(lock, std::chrono::seconds(1), [&] { return lastIdleTurn > begun; });
  // The caller gets the lock too, so no frame moves while it works on the state.
  return lock;
}

Wire::Wire(const std::vector<Host>& hosts) : state_(std::make_unique<State>()) {
  for (const Host& host : hosts) state_->ports.push_back(openPort(host));
  // Started last, because run() makes its list of sockets from `ports` once.
  state_->thread = std::thread(&State::run, state_.get());
}

Wire::~Wire() {
  {
    const std::lock_guard lock(state_->mutex);
    state_->stopping = true;
    eventfd_write(state_->wakeUp.get(), 1);
  }
  // The mutex must be free by now, or the thread could not take it to see `stopping`.
  state_->thread.join();
}

void Wire::setRule(Rule rule) {
  // Frames sent before the call thus still meet the old rule.
  const auto lock = state_->settle();
  state_->rule = std::move(rule);
}

void Wire::cutOff(int host, bool cut) {
  const auto lock = state_->settle();
  state_->ports.at(host).cutOff = cut;
}

std::vector<Frame> Wire::frames(const FrameTest& wanted) {
  const auto lock = state_->settle();
  std::vector<Frame> found;
  for (const Frame& frame : state_->record) {
    // Runs under the mutex, so the test must not call back into this Wire.
    if (!wanted || wanted(frame)) found.push_back(frame);
  }
  return found;
}

std::vector<Packet> Wire::packets(Type type) {
  std::vector<Packet> found;
  for (const Frame& frame : frames([&](const Frame& any) { return any.is(type); })) {
    found.push_back(frame.packet());
  }
  return found;
}

std::size_t Wire::count(Type type) {
  const auto lock = state_->settle();
  return std::ranges::count_if(state_->record, [&](const Frame& frame) { return frame.is(type); });
}

std::optional<Frame> Wire::waitFor(const FrameTest& wanted, Duration limit) {
  std::unique_lock lock(state_->mutex);
  std::size_t next = 0;  // counts the forgotten frames too
  const auto arrived = [&] {
    // Had forget() cleared 10 frames while `next` was 4, the search would go on at 10, the start
    // of the new record.
    next = std::max(next, state_->forgotten);
    for (; next - state_->forgotten < state_->record.size(); ++next) {
      if (wanted(state_->record[next - state_->forgotten])) return true;
    }
    return false;
  };
  if (!state_->turnEnded.wait_for(lock, limit, arrived)) return std::nullopt;
  // `next` still points at the match, since the search returns before counting on.
  return state_->record[next - state_->forgotten];
}

std::optional<Frame> Wire::waitFor(Type type, std::uint32_t sequence, Duration limit) {
  return waitFor([&](const Frame& frame) { return frame.is(type) && frame.sequence == sequence; }, limit);
}

void Wire::forget() {
  const auto lock = state_->settle();
  // Counted before the record is cleared, or a waiting waitFor() would lose its place.
  state_->forgotten += state_->record.size();
  state_->record.clear();
}

void Wire::stopRecording() {
  const auto lock = state_->settle();
  state_->recording = false;
}

std::size_t Wire::dropped(Type type, int to) {
  const auto lock = state_->settle();
  // A pair that lost nothing is entered here with 0.
  return state_->dropped[{type, to}];
}

std::size_t Wire::overruns() {
  const auto lock = state_->settle();
  for (const Port& port : state_->ports) {
    tpacket_stats counts{};
    socklen_t size = sizeof counts;
    checked(getsockopt(port.socket.get(), SOL_PACKET, PACKET_STATISTICS, &counts, &size),
            "packet statistics");
    // Adds the frames that the kernel dropped before they could be read to the failed sends
    // already counted.
    state_->overruns += counts.tp_drops;  // reading them sets them to 0
  }
  return state_->overruns;
}

}  // namespace harness
