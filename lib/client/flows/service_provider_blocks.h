// The structures of the service-provider verbs, as they travel: identifier, version, length, contents.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/client/flows/request_parts.h"
#include "lib/client/flows/verb_call.h"

namespace kx {

struct SpiHeader {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t length;  // version 0 ends before it
};
constexpr std::int32_t shortestSpiBlock = offsetof(SpiHeader, length);

// One structure, which may end anywhere.
struct SpiBlock {
  const char* data = nullptr;
  std::int32_t version = 0;
  std::int32_t length = 0;

  std::int32_t number(std::size_t offset) const;  // 0 behind the end
  std::size_t lengthFrom(std::size_t offset) const;
};

struct SpiBlocks {
  SpiBlock inOut;
  SpiBlock in;
  SpiBlock out;
};

// The structure that begins here; of none, the length is 0.
SpiBlock spiBlockAt(const void* data, std::size_t room);

// The three structures of the verb. False when the verb has ended, since one of them cannot be sent.
bool checkSpiBlocks(VerbCall& call, SpiBlocks* blocks);
void addSpiBlocks(RequestParts& request, const VerbCall& call, const SpiBlocks& blocks);

// Takes a returned structure into the application's, as far as there is room, and writes down how long it is
// now.
void takeSpiBlock(const SpiBlock& returned, void* to, const SpiBlock& room);

}  // namespace kx
