// The structures of the service-provider verbs, as they travel: identifier, version, length, contents.
#pragma once

#include <kxclient/kxi.h>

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

// Places in the structures. A put and a get have the message descriptor in the in/out structure, and their
// options behind it.
constexpr std::size_t spiMessageDescriptor = 12;
constexpr std::size_t spiPutOptions = 12;  // put, in
constexpr std::int32_t spiPutWithoutReply = 0x8;
constexpr std::size_t spiPutDataLength = 16;
constexpr std::size_t spiPutData = 32;
constexpr std::size_t spiGetBufferLength = 20;  // get, in
constexpr std::size_t spiGetDataLength = 16;    // get, out
constexpr std::size_t spiGetData = 36;
constexpr std::size_t spiOpenOptions = 20;  // open, in and out
constexpr std::size_t spiOpenDefPersistence = 28;
constexpr std::size_t spiOpenDefPutResponse = 32;
constexpr std::size_t spiOpenDefReadAhead = 36;
constexpr std::size_t spiSubscribeHandle = 12;  // subscribe, in and out
constexpr std::size_t spiSubscribeDefReadAhead = 72;
constexpr std::size_t spiSubscribeExtra = 128;  // for message protection
constexpr std::size_t spiSubscribeDescriptor = 212;
constexpr std::size_t spiSubscribeOptions = spiSubscribeDescriptor + offsetof(KXSD, Options);
constexpr std::size_t spiUnitOfWorkAction = 16;  // end of a unit of work, in/out
constexpr std::int32_t spiCommit = 4;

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

constexpr std::size_t spiAnyRoom = static_cast<std::size_t>(-1);

// The structure that begins here; of none, the length is 0.
SpiBlock spiBlockAt(const void* data, std::size_t room = spiAnyRoom);

// The descriptor of an open, in or out.
std::size_t objectDescriptorPlace(const SpiBlock& block);
KXOD objectDescriptorIn(const SpiBlock& block);

// The three structures of the verb. False when the verb has ended, since one of them cannot be sent.
bool checkSpiBlocks(VerbCall& call, SpiBlocks* blocks);
void addSpiBlocks(RequestParts& request, const VerbCall& call, const SpiBlocks& blocks);

// Takes a returned structure into the application's, as far as there is room, and writes down how long it is
// now.
void takeSpiBlock(const SpiBlock& returned, void* to, const SpiBlock& room);

}  // namespace kx
