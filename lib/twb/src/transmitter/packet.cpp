#include "lib/twb/src/transmitter/packet.h"

#include <algorithm>
#include <new>

namespace kx::twb::tx {

bool Askers::has(DestinationSerial serial) const {
  const auto listed = std::span(serials).first(count);
  return std::ranges::find(listed, serial) != listed.end();
}

bool Askers::add(DestinationSerial serial) {
  if (has(serial)) return false;
  if (count < serials.size()) serials[count++] = serial;
  return true;
}

PacketPtr takePacket(VyrBufferPool& pool, int tries, PoolState* state) {
  void* buffer = bpool_get(pool, tries, state);
  if (buffer == nullptr) return nullptr;
  const auto capacity = static_cast<std::uint32_t>(pool.settings.bufferSize - sizeof(Packet));
  return PacketPtr(new (buffer) Packet{.pool = &pool, .capacity = capacity});
}

}  // namespace kx::twb::tx
