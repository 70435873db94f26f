#include "lib/twb/src/receiver/packet_fetch.h"

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/network/tcp/handler.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/latency.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/ports.h"

namespace kx::twb::rx {
namespace {

using ReadyHold = std::unique_lock<std::mutex>;

constexpr std::chrono::milliseconds pauseAfterFailure{1};
constexpr std::uint32_t failuresLoggedEach = 1000;

// ---- Receiving ----

// A full pool must not close the port: heartbeats have to get in, and so has the repair that a stream waits
// for. A backlog, however, is worked off first.
BufferHold takeBuffer(const Processor& processor, bool hasBacklog) {
  VyrRxInstance& instance = processor.instance;
  void* memory = bpool_get(*instance.packetPool);
  if (memory == nullptr) processor.diagnostics.hit(Mishap::noBuffer);
  if (memory == nullptr && !hasBacklog) {
    memory = bpool_get(*instance.packetPool, whateverTheLimit);
    if (memory == nullptr) instance.stop.sleep(pauseAfterFailure);
  }
  return instance.hold(memory != nullptr ? new (memory) vyrRxPacket : nullptr);
}

void afterFailure(VyrRxInstance& instance, const RxPort& port, const NetworkError& error) {
  static constinit std::atomic<std::uint32_t> failures{0};
  if (const std::uint32_t count = ++failures; count < failuresLoggedEach || count % failuresLoggedEach == 0)
    vyr_log(instance.logger, message::receiveFailed, error.text, error.code, count);

  if (port.isSharedMemory() && SHM_is_unusable(*port.socket.region)) {
    vyr_log(instance.logger, message::segmentUnusable, SHM_name(*port.socket.region));
    putPortEvent(instance, VYR_RX_SHM_UNUSABLE, "Shared memory region is unusable.", port.entry);
    while (!port.socket.closing && instance.stop.sleep(longestWaitSlice)) continue;
  }
  instance.stop.sleep(pauseAfterFailure);
}

int receiveOnce(const Processor& processor, RxPort& port, vyrRxPacket& buffer) {
  VyrRxInstance& instance = processor.instance;
  const std::size_t size = instance.sizes.receiveSize;
  if (port.isTcp())
    return tcp_fetch_packet(port.socket, buffer.source, buffer.area(), size, &buffer.connection);
  NetworkError error;
  const int length =
      vyrRecvPacket(port.socket, buffer.source, buffer.area(), size, processor.interrupted, error);
  if (length < 0) afterFailure(instance, port, error);
  return length;
}

// False when the receive was interrupted, the port is closed or memory ran out.
bool pp_receive_loop(const Processor& processor, RxPort& port, vyrRxPacket& buffer) {
  VyrRxInstance& instance = processor.instance;
  int length = 0;
  instance.ready.receiving.add();
  port.attendance.beginReceive(instance.clock);
  runPass("PacketProcessor", [&] {
    while (length <= 0 && !port.socket.closing && !processor.interrupted())
      length = receiveOnce(processor, port, buffer);
  });
  port.attendance.endReceive(length > 0, instance.clock);
  instance.ready.receiving.add(-1);
  if (length <= 0) return false;

  buffer.length = static_cast<std::uint32_t>(length);
  buffer.ticket = port.nextTicket++;
  noteReceiveTime(instance, port, buffer);
  instance.counters.packets.count.add();
  instance.counters.bytes.count.add(buffer.length);
  return true;
}

bool isClosed(const VyrRxInstance& instance, const RxPort& port) {
  return port.socket.closing && !instance.stop.requested();
}

// ---- Shared ports ----

// Queues the port if there is something to do at it, and gives the lock back.
void putBack(ReadyPorts& ready, const PortRef& port, ReadyHold& hold) {
  const bool queued = !port->ready && (!port->backlog.empty() || !port->busy);
  if (queued) {
    const bool urgent = port->entry.port.priority == VYR_PORT_PRIORITY_HIGH;
    ready.queue.insert(urgent ? ready.queue.begin() : ready.queue.end(), port);
    port->ready = true;
  }
  const bool wakes = queued && ready.idleThreads > 0;
  hold.unlock();
  if (wakes) ready.changed.notify_one();
}

// Threads that wait at other ports, or in the application's callbacks, may not come back for a long time.
bool hasHelpers(const VyrRxInstance& instance) {
  const std::int32_t delivering = instance.advanced.UseNoMA != 0 ? instance.delivery.delivering.get() : 0;
  return instance.packetProcessorCount > 1 + instance.ready.receiving + delivering;
}

// Goes on until this thread had better work the backlog off itself. The lock is not held meanwhile.
void fillBacklog(const Processor& processor, const PortRef& port, ReadyHold& hold) {
  VyrRxInstance& instance = processor.instance;
  for (;;) {
    const bool hasBacklog = !port->backlog.empty();
    putBack(instance.ready, port, hold);
    BufferHold buffer = takeBuffer(processor, hasBacklog);
    if (buffer && !pp_receive_loop(processor, *port, *buffer)) buffer.reset();
    hold.lock();
    if (!buffer) return;
    port->backlog.push(*buffer.release());
    if (port->backlog.size() > instance.sizes.backlogLimit || !hasHelpers(instance)) return;
  }
}

// Null when the instance stops or a delivery was pending.
PortRef awaitPort(VyrRxInstance& instance, ReadyHold& hold) {
  ReadyPorts& ready = instance.ready;
  const auto calledAway = [&] { return instance.stop.requested() || ready.deliveryPending; };
  ++ready.idleThreads;
  ready.changed.wait(hold, [&] { return calledAway() || !ready.queue.empty(); });
  --ready.idleThreads;
  if (ready.queue.empty()) return nullptr;  // another thread may have taken the delivery over meanwhile
  if (calledAway()) {
    ready.changed.notify_one();
    return nullptr;
  }
  PortRef port = std::move(ready.queue.front());
  ready.queue.erase(ready.queue.begin());
  port->ready = false;
  return port;
}

void runPendingDeliveries(VyrRxInstance& instance) {
  if (instance.ready.deliveryPending && instance.ready.deliveryPending.exchange(false))
    deliver_ordered(instance, nullptr);
}

}  // namespace

bool interruptsReceive(const VyrRxInstance& instance) {
  // With a thread at every port and none besides, one of these has to deliver.
  return instance.stop.requested() ||
         (instance.ready.deliveryPending && instance.packetProcessorCount <= instance.portCount);
}

Fetched pp_get_packet_dedicated(Processor& processor) {
  VyrRxInstance& instance = processor.instance;
  if (interruptsReceive(instance)) runPendingDeliveries(instance);
  BufferHold buffer = takeBuffer(processor, false);
  if (buffer && pp_receive_loop(processor, *processor.ownPort, *buffer))
    return {processor.ownPort, std::move(buffer)};
  if (isClosed(instance, *processor.ownPort))
    removeClosedPort(instance, std::exchange(processor.ownPort, nullptr));
  return {};
}

Fetched pp_get_packet_shared(Processor& processor) {
  VyrRxInstance& instance = processor.instance;
  runPendingDeliveries(instance);
  ReadyHold hold(instance.ready.lock);
  const PortRef port = awaitPort(instance, hold);
  if (!port) return {};

  if (port->backlog.empty() && !port->busy) {
    port->busy = true;
    fillBacklog(processor, port, hold);
    if (isClosed(instance, *port)) {
      putBack(instance.ready, port, hold);  // for its backlog; it stays busy
      removeClosedPort(instance, port);
      return {};
    }
    port->busy = false;
  }
  BufferHold buffer = instance.hold(port->backlog.pop());
  putBack(instance.ready, port, hold);
  return {port, std::move(buffer)};
}

void offerPort(VyrRxInstance& instance, const PortRef& port) {
  ReadyPorts& ready = instance.ready;
  ReadyHold hold(ready.lock);
  // Room for all of them, so that putting one back cannot fail.
  ready.queue.reserve(ready.queue.capacity() + 1);
  putBack(ready, port, hold);
}

PortTurn::PortTurn(RxPort& port, std::uint32_t ticket) : port_(port), hold_(port.orderLock) {
  ++port.waitingForTurn;
  port.turnPassed.wait(hold_, [&] { return port.processedTickets == ticket; });
  --port.waitingForTurn;
}

void PortTurn::pass() {
  if (!hold_) return;
  ++port_.processedTickets;
  const bool awaited = port_.waitingForTurn > 0;
  hold_.unlock();
  if (awaited) port_.turnPassed.notify_all();
}

}  // namespace kx::twb::rx
