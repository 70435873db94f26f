/*
 * Measures the structures of a service-provider verb, checks them, and moves them into a request
 * and out of a reply. spiBlockAt makes an SpiBlock of raw memory, with the length that its header
 * states; number and lengthFrom keep reads within that length. checkSpiBlocks must come before
 * addSpiBlocks, which casts the lengths to unsigned as they are.
 */
#include "lib/client/flows/service_provider_blocks.h"

#include <algorithm>
#include <cstring>

#include "lib/client/flows/structure_records.h"

namespace kx {
namespace {

// The highest versions that are sent, by verb.
struct VersionLimits {
  std::int32_t inOut, in, out;
};
// The row is SpiVerb - 1. A row of zeros admits no version above 0.
constexpr VersionLimits versionLimits[] = {
    {2, 2, 2}, {1, 3, 1}, {2, 2, 3}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1},
    {1, 1, 1}, {0, 0, 0}, {0, 0, 0}, {1, 1, 1}, {1, 2, 2}, {0, 0, 0}, {0, 0, 0},
};

}  // namespace

std::int32_t SpiBlock::number(std::size_t offset) const {
  std::int32_t value = 0;
  // A number that the end cuts through counts as 0 too: length 30 and offset 28 leave only 2
  // bytes.
  if (lengthFrom(offset) >= sizeof value) std::memcpy(&value, data + offset, sizeof value);
  return value;
}

std::size_t SpiBlock::lengthFrom(std::size_t offset) const {
  const auto end = static_cast<std::size_t>(std::max(length, 0));
  return offset < end ? end - offset : 0;
}

SpiBlock spiBlockAt(const void* data, std::size_t room) {
  SpiHeader header{};
  if (data == nullptr || room < shortestSpiBlock) return {};
  // Copies 8 bytes first, because a version 0 structure may end there; only another version has a
  // length field to read.
  std::memcpy(&header, data, shortestSpiBlock);
  SpiBlock block{static_cast<const char*>(data), header.version, shortestSpiBlock};
  if (header.version == 0) return block;
  if (room < sizeof header) return {};
  std::memcpy(&header, data, sizeof header);
  // Taken as stated, even beyond the room; findReturned compares it with the reply.
  block.length = header.length;
  return block;
}

std::size_t objectDescriptorPlace(const SpiBlock& block) {
  return block.version == 1 ? 44 : 100;
}

KXOD objectDescriptorIn(const SpiBlock& block) {
  const std::size_t place = objectDescriptorPlace(block);
  return ResolveODStrings(const_cast<char*>(block.data) + place, block.lengthFrom(place));
}

bool checkSpiBlocks(VerbCall& call, SpiBlocks* blocks) {
  const VerbRequest& verb = call.verb;
  *blocks = {spiBlockAt(verb.SpiInOut), spiBlockAt(verb.SpiIn), spiBlockAt(verb.SpiOut)};
  // SpiVerb 0 wraps to a huge index, so one comparison refuses numbers below 1 and above 14.
  const auto index = static_cast<std::size_t>(verb.SpiVerb - 1);
  if (index >= std::size(versionLimits) || blocks->inOut.version > versionLimits[index].inOut ||
      blocks->in.version > versionLimits[index].in || blocks->out.version > versionLimits[index].out) {
    call.refuse(KXRC_NOT_SUPPORTED);
  } else if (blocks->inOut.length < shortestSpiBlock || blocks->in.length < shortestSpiBlock ||
             blocks->out.length < 0) {
    // Only the out structure may be absent, with length 0.
    call.refuse(KXRC_BUFFER_LENGTH_INVALID);
  }
  return !call.failed();
}

void addSpiBlocks(RequestParts& request, const VerbCall& call, const SpiBlocks& blocks) {
  request.value(call.verb.SpiVerb);
  request.value(blocks.out.version);
  request.value(blocks.out.length);
  request.bytes(blocks.inOut.data, static_cast<std::size_t>(blocks.inOut.length));
  request.bytes(blocks.in.data, static_cast<std::size_t>(blocks.in.length));
}

void takeSpiBlock(const SpiBlock& returned, void* to, const SpiBlock& room) {
  const std::int32_t length = std::min(returned.length, room.length);
  if (length > 0) std::memcpy(to, returned.data, static_cast<std::size_t>(length));
  // The copied header states the sender's length. When 120 bytes meet room for 100, it must say
  // 100.
  if (length >= static_cast<std::int32_t>(sizeof(SpiHeader)))
    std::memcpy(static_cast<char*>(to) + offsetof(SpiHeader, length), &length, sizeof length);
}

}  // namespace kx
