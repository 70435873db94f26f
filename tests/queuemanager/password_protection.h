#pragma once

#include <array>
#include <cstdint>
#include <string>

// The protection of passwords on their way, which client and queue manager share: three passes of a block
// cipher, whose keys are a table that both have, mixed with the random bytes that they exchanged. It hides,
// it does not secure.
namespace standin {

using PasswordTable = std::array<std::uint8_t, 24>;

constexpr PasswordTable DefaultPasswordTable = {0x6B, 0x1F, 0xD3, 0x88, 0x2A, 0xE5, 0x47, 0x9C,
                                                0x31, 0xB6, 0x0E, 0x75, 0xC2, 0x59, 0xFA, 0x14,
                                                0x8D, 0x63, 0xA0, 0x3F, 0xD7, 0x4C, 0x92, 0xEB};

constexpr std::uint16_t NoProtection = 0;
constexpr std::uint16_t BlockProtection = 1;

// A protected password is filled with zeros up to the next multiple of the block.
constexpr std::size_t ProtectionBlock = 8;
constexpr std::size_t fullBlocks(std::size_t length) {
  return (length + ProtectionBlock - 1) / ProtectionBlock * ProtectionBlock;
}

// Each byte of the key is one of the table xor one of the client's random bytes, then the queue manager's.
std::string removeProtection(std::string password, const PasswordTable& table,
                             const std::uint8_t (&clientRandom)[12], const std::uint8_t (&ownRandom)[12]);

}  // namespace standin
